/**
 * What a page of the commands window holds for one target is never sent to another. Every page is driven as its user does it, and
 * judged by the task that leaves the window.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { EncodeConnectionString, type NetworkTypeName } from '../../src/Common/NetworkKey';
import type { Task } from '../../src/Common/Tasks';
import { BACNET_COMMAND_DEFINITIONS, type CommandDefinition } from '../../src/Frontend/Common/Commands';
import { deviceTree } from '../../src/Frontend/stores/DeviceTreeDatabase';
import { BroughtFor, OpenCommands, StandOn, type CommandsWindow } from './CommandsWindow';

// Its cards cost more time than all the rest, and change no request.
vi.mock('../../src/Frontend/Components/Commands/Results/CommandResultPane.vue', () => ({ default: { render: () => null } }));

const HUB = EncodeConnectionString('wss://10.0.0.2:4443/');
const OTHER_HUB = EncodeConnectionString('wss://10.9.0.2:4443/');

/** On each network a device that is selected in the tree, and three others; `routed` stands behind a router where there is one. */
const SITES = {
    IP: {
        selected: '/IP/10.0.0.11:47808/0//1200',
        near: '/IP/10.0.0.12:47808/0//1201',
        third: '/IP/10.0.0.13:47808/0//1202',
        routed: '/IP/10.0.0.1:47808/5/0A/2101',
    },
    MSTP: {
        selected: '/MSTP/11/0//3001',
        near: '/MSTP/12/0//3002',
        third: '/MSTP/13/0//3003',
        routed: '/MSTP/1/7/0B/3101',
    },
    SC: {
        selected: `/SC/${HUB}/0/0A2F14010001/5001`,
        near: `/SC/${HUB}/0/0A2F14010002/5002`,
        third: `/SC/${HUB}/0/0A2F14010003/5003`,
        routed: `/SC/${HUB}/0/0A2F14010004/5004`,
    },
} as const;
/** What is connected next, with a device there that has the others' numbers. */
const NEXT: Record<NetworkTypeName, { network: NetworkTypeName; device: string }> = {
    IP: { network: 'SC', device: `/SC/${OTHER_HUB}/0/0A2F14010001/1200` },
    MSTP: { network: 'IP', device: '/IP/10.9.0.11:47808/0//3001' },
    SC: { network: 'SC', device: `/SC/${OTHER_HUB}/0/0A2F14010009/5001` },
};
const LABELS = { IP: 'BACnet/IP', MSTP: 'MS/TP', SC: 'BACnet/SC' };

/** They speak to everybody unless they are told otherwise. Any other page is for one device. */
const OPEN_ON_BROADCAST = [
    ...['WhoIs', 'IAm', 'WhoHas', 'IHave', 'WhoAmI', 'YouAre', 'TimeSynchronization', 'UTCTimeSynchronization'],
    ...['WhoIsRouterToNetwork', 'ICouldBeRouterToNetwork', 'RouterBusyToNetwork', 'RouterAvailableToNetwork'],
    ...['WhatIsNetworkNumber', 'NetworkNumberIs'],
].map(name => `Send${name}`);
const EVERYBODY = 'everybody';

const TYPED_INSTANCE = 770077;
const SELECTED_INSTANCE = 110011;

const pageNamed = (wanted: string) => BACNET_COMMAND_DEFINITIONS.find(({ name }) => name === wanted)!;
/** The page that is looked at meanwhile, and one that nobody has been to. */
const ELSEWHERE = ['SendGetAlarmSummary', 'SendGetEventInformation', 'SendReinitializeDevice'].map(pageNamed);

const pagesOn = (network: NetworkTypeName) =>
    BACNET_COMMAND_DEFINITIONS.filter(
        ({ sections, sendDisabledReason, lockedNetworkType }) =>
            sections.includes('networkTarget') && !sendDisabledReason && (lockedNetworkType ?? network) === network,
    );

/** The address, and the device that it says stands there. */
function partsOf(key = '') {
    const [, type = '', connection = '', network = '', address = '', device = '', , instance = ''] = key.split('/');
    return { type, connection: type === 'SC' ? '' : connection, network: Number(network), address, device, instance };
}

function isForEverybody(key = ''): boolean {
    const { type, connection, address } = partsOf(key);
    return type === 'SC' ? address === '' : /^255(\.255\.255\.255:\d+)?$/.test(connection);
}

/** Empty when the task goes to the wanted device, or to everybody, and the window says so. */
function describeFault(window: CommandsWindow, { task, refusal }: { task?: Task; refusal: string }, wanted: string): string {
    if (!task) return `can't be sent: ${refusal}`;
    const key = task.parameters.networkKey;
    if (wanted === EVERYBODY) return isForEverybody(key) ? '' : `went to ${key}`;
    const [seen, meant] = [partsOf(key), partsOf(wanted)];
    const isSame = (['type', 'connection', 'network', 'address'] as const).every(part => seen[part] === meant[part]);
    if (!isSame || ![meant.device, ''].includes(seen.device)) return `went to ${key}`;
    const shown = [
        meant.connection && window.field('connectionString'),
        Number(window.field('destinationNetwork')),
        window.field('destinationAddress'),
        window.context('Device'),
    ].join('/');
    const told = [meant.connection, meant.network, meant.address, meant.device].join('/');
    return shown === told ? '' : `went there while the window shows ${shown}`;
}

beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
    onTestFinished(() => {
        deviceTree.Clear();
        vi.useRealTimers();
    });
});

/** Drives each page of the network in a window of its own, and gathers what goes wrong. */
async function faultsOn(network: NetworkTypeName, drive: (trial: Trial) => Promise<void>): Promise<string[]> {
    const faults: string[] = [];
    for (const page of pagesOn(network)) {
        deviceTree.Clear();
        StandOn(network, Object.values(SITES[network]));
        const site = SITES[network];
        const hasRoute = !page.lockedNetworkType && !page.fieldOverrides.destinationNetwork?.readOnlyReason;
        const note = (when: string, fault: string, wanted = '') =>
            fault && faults.push(`${page.title} on ${LABELS[network]}, ${when}: ${wanted && `wanted ${wanted}, `}${fault}`);
        await drive({ page, site, far: hasRoute ? site.routed : site.third, note });
    }
    return faults;
}
interface Trial {
    page: CommandDefinition;
    site: (typeof SITES)[NetworkTypeName];
    /** A device that this page can reach; behind a router, if it can. */
    far: string;
    note: (when: string, fault: string, wanted?: string) => void;
}

describe.each(['IP', 'MSTP', 'SC'] as const)('on %s', network => {
    it('a page that was filled in goes where it was meant to', async () => {
        const faults = await faultsOn(network, async ({ page, site, far, note }) => {
            const [other, fresh] = ELSEWHERE.filter(each => each !== page) as [CommandDefinition, CommandDefinition];
            const type = page.defaultParameters.objectType ?? 2;
            const window = OpenCommands(`${site.selected}/${String(type)}/${SELECTED_INSTANCE}`);
            async function judge(when: string, wanted: string): Promise<void> {
                const outcome = await window.send();
                note(when, describeFault(window, outcome, wanted), wanted);
            }
            async function lookElsewhere(device: string): Promise<void> {
                await window.select(other);
                await window.chooseDevice(device);
                await window.select(page);
            }

            await window.select(page);
            const isFilled = await window.fill(page, TYPED_INSTANCE);
            const typed = window.shown();
            await lookElsewhere(site.near);
            const first = OPEN_ON_BROADCAST.includes(page.name) ? EVERYBODY : isFilled ? site.selected : site.near;
            note('filled in and come back to', typed.join() === window.shown().join() ? '' : `had ${typed.join()}; now ${window.shown().join()}`);
            await judge('filled in for the selected device', first);

            if (await window.chooseDevice(far)) {
                await lookElsewhere(site.near);
                await judge('filled in for a chosen device', far);
            }
            window.close();
        });
        expect(faults).toEqual([]);
    });
});
