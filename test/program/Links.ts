import type { Locator } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { StartProgram, until, type Driver } from '.';
import { PlayedTrunk } from '../bus/PlayedTrunk';
import type { DeviceDescription } from '../site';
import type { DriverOptions } from './Driver';
import type { Hand } from './Hands';
import type { Hubs } from './Hubs';

/** One of the three networks under the same site, as its user meets it. */
export interface Link {
    readonly program: Driver;
    /** Fills in the Connect page of a first run. */
    setUp(hand: Hand, dialog: Locator): Promise<void>;
    /** Under which the site's devices know us. */
    address(): string;
    /** The capture's file and the field of a frame's sender in it. */
    readonly capture?: { file: string; sender: string };
    /** On a busy machine the played stations can miss their turn: a scan may then miss one of them. */
    readonly losesFrames?: boolean;
    cut(): Promise<void>;
    mend(): Promise<unknown>;
    /** The lines that the cut leaves in the log. */
    readonly logged: RegExp;
    /** What the Connect page says of the cut; without it the program comes back by itself. */
    readonly loss?: RegExp;
}

export const choose = (hand: Hand, dialog: Locator, label: string) => hand.press(dialog.getByText(label, { exact: true }));

async function ByIP(options: DriverOptions): Promise<Link> {
    const program = await StartProgram(options);
    const { computer } = program;
    return {
        program,
        setUp: async () => undefined,
        address: () => `${computer.address}:47808`,
        capture: { file: 'session.pcap', sender: 'ip.src' },
        cut: () => computer.pullCable(),
        mend: () => computer.plugCable(),
        logged: /eth0 has lost its connection/,
    };
}

export const OUR_MAC = 20;

export async function chooseTrunk(hand: Hand, dialog: Locator): Promise<void> {
    await choose(hand, dialog, 'BACnet MS/TP');
    await hand.type(dialog.getByLabel('MS/TP MAC address'), String(OUR_MAC));
}

async function ByTrunk({ devices = [], ...options }: DriverOptions): Promise<Link> {
    const isRouted = ({ network }: DeviceDescription) => Number(network !== undefined);
    const placed = devices.toSorted((a, b) => isRouted(a) - isRouted(b)).map((device, at) => [at + 1, device] as const);
    const trunk = await new PlayedTrunk({ devices: Object.fromEntries(placed), managers: { maxMaster: OUR_MAC } }).open();
    onTestFinished(() => trunk.close());
    const { environment } = trunk.startOptions();
    const program = await StartProgram({ ...options, devices: [], environment });
    program.site.close();
    program.site = trunk.site;
    return {
        program,
        setUp: chooseTrunk,
        address: () => String(OUR_MAC),
        capture: { file: 'session-mstp.pcap', sender: 'mstp.src' },
        losesFrames: true,
        cut: async () => trunk.adapter.pullOut(),
        mend: async () => trunk.adapter.plugIn(),
        logged: /The MS\/TP (port has failed|link is lost)/,
        loss: /The MS\/TP port has failed/,
    };
}

export async function chooseHubs({ hubs, dialogs }: Driver, hand: Hand, dialog: Locator): Promise<void> {
    const { primary, failover, authority, identity } = hubs!;
    await choose(hand, dialog, 'BACnet/SC');
    await hand.type(dialog.getByLabel('Hub address', { exact: true }), primary.uri);
    await hand.type(dialog.getByLabel('Failover hub address'), failover.uri);
    const files = {
        'Issuer (CA) certificate': authority.certificate,
        "This Brindor's certificate": identity.certificate,
        'Private key': identity.key,
    };
    for (const [label, file] of Object.entries(files)) {
        dialogs.answer(file);
        await hand.press(dialog.getByRole('button', { name: label }));
        await dialog.locator(`[data-tip="${file}"]`).waitFor();
    }
}

/** Under which the devices behind the hubs know the program. */
export function nodeAddress({ primary, failover }: Hubs): string {
    const { address } = [...primary.nodes.values(), ...failover.nodes.values()][0]!;
    return `${address.subarray(0, 4).join('.')}:${address.readUInt16BE(4)}`;
}

async function ByHub(options: DriverOptions): Promise<Link> {
    const program = await StartProgram({ ...options, hubs: true });
    const { primary, failover } = program.hubs!;
    return {
        program,
        setUp: (hand, dialog) => chooseHubs(program, hand, dialog),
        logged: /The hub had accepted the Brindor|Nothing answered on port 4443/,
        address: () => nodeAddress(program.hubs!),
        async cut() {
            for (const hub of [primary, failover]) hub.die();
        },
        async mend() {
            for (const hub of [primary, failover]) await hub.start();
            await until('the program is back', () => primary.nodes.size + failover.nodes.size > 0, 60_000);
        },
    };
}

export const Links = { 'BACnet/IP': ByIP, 'MS/TP': ByTrunk, 'BACnet/SC': ByHub };
