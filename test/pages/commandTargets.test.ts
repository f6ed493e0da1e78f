/**
 * What a page of the commands window holds for one target is never sent to another. Every page is driven as its user does it, and
 * judged by the task that leaves the window.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { EncodeConnectionString } from '../../src/Common/NetworkKey';
import { BACNET_COMMAND_DEFINITIONS, SendsToOneDevice, type CommandDefinition } from '../../src/Frontend/Common/Commands';
import { deviceTree } from '../../src/Frontend/stores/DeviceTreeDatabase';
import { ReachOf } from './FrameReach';
import { BroughtFor, OpenCommands, StandOn, type CommandsWindow } from './CommandsWindow';

// These take more time than all the rest. A list is still chosen from, and the cards change no request.
vi.mock('../../src/Frontend/Components/Commands/Results/CommandResultPane.vue', () => import('./PlainControls'));
vi.mock('../../src/PageCommon/Kit/KitIcon.vue', () => import('./PlainControls'));
vi.mock('../../src/PageCommon/Kit/KitHelpButton.vue', () => import('./PlainControls'));
// A component is taken from the `default` export of its module, so a factory that wants a named
// control has to wrap it. Each factory imports PlainControls itself, because vitest lifts
// `vi.mock` above the imports of this file.
vi.mock('../../src/PageCommon/Kit/KitSideNav.vue', async () => ({ default: (await import('./PlainControls')).PlainNav }));
vi.mock('../../src/PageCommon/Kit/KitSelect.vue', async () => ({ default: (await import('./PlainControls')).PlainSelect }));

const HUB = EncodeConnectionString('wss://10.0.0.2:4443/');
const OTHER_HUB = EncodeConnectionString('wss://10.9.0.2:4443/');

/** On each network the device that is selected in the tree, and others; `far` stands behind a router where there is one. */
const SITES = {
    IP: {
        selected: '/IP/10.0.0.11:47808/0//1200',
        near: '/IP/10.0.0.12:47808/0//1201',
        third: '/IP/10.0.0.13:47808/0//1202',
        far: '/IP/10.0.0.1:47808/5/0A/2101',
    },
    MSTP: {
        selected: '/MSTP/11/0//3001',
        near: '/MSTP/12/0//3002',
        third: '/MSTP/13/0//3003',
        far: '/MSTP/1/7/0B/3101',
    },
    SC: {
        selected: `/SC/${HUB}/0/0A2F14010001/5001`,
        near: `/SC/${HUB}/0/0A2F14010002/5002`,
        third: `/SC/${HUB}/0/0A2F14010003/5003`,
        far: `/SC/${HUB}/0/0A2F14010004/5004`,
    },
} as const;
/** What is connected next, and the one device there. */
const NEXT = {
    IP: { network: 'SC', device: `/SC/${OTHER_HUB}/0/0A2F14010001/1200` },
    MSTP: { network: 'IP', device: '/IP/10.9.0.11:47808/0//3001' },
    SC: { network: 'SC', device: `/SC/${OTHER_HUB}/0/0A2F14010001/5009` },
} as const;

/** These speak to everybody unless they are told otherwise. Any other page is for one device. */
const OPEN_ON_BROADCAST = [
    ...['WhoIs', 'IAm', 'WhoHas', 'IHave', 'WhoAmI', 'YouAre', 'TimeSynchronization', 'UTCTimeSynchronization'],
    ...['WhoIsRouterToNetwork', 'ICouldBeRouterToNetwork', 'RouterBusyToNetwork', 'RouterAvailableToNetwork'],
    ...['WhatIsNetworkNumber', 'NetworkNumberIs'],
].map(name => `Send${name}`);

const EVERYBODY = 'everybody';
const NOBODY = 'nobody before a destination is chosen';

/** Numbers that stand nowhere else. */
const TYPED_INSTANCE = 770077;
/**
 * The window opens on an object with this number, while the pages are filled with the other. If
 * 110011 turns up in a field or a request, it was taken over from the selection and not typed.
 */
const SELECTED_INSTANCE = 110011;

const WRITE = { objectType: 2, propertyIdentifier: 85, dataType: 4, value: '21.5' };

const pageNamed = (name: string) => BACNET_COMMAND_DEFINITIONS.find(page => page.name === `Send${name}`)!;
const objectOn = (device: string, { defaultParameters }: CommandDefinition, instance: number) =>
    `${device}/${String(defaultParameters.objectType ?? 2)}/${instance}`;
/** Their views begin anew at each visit. */
const isProcedure = ({ customPageComponent }: CommandDefinition) => /Procedure$/.test(customPageComponent ?? '');

function partsOf(key = '') {
    const [, type = '', connection = '', network = '', address = '', device = '', , instance = ''] = key.split('/');
    // A request names the hub that the program is at, whichever that is.
    return { type, connection: type === 'SC' ? '' : connection, network: Number(network), address, device, instance };
}

function isForEverybody(key = ''): boolean {
    const { type, connection, address } = partsOf(key);
    return type === 'SC' ? address === '' : /^255(\.255\.255\.255:\d+)?$/.test(connection);
}

/** Empty when the request goes where it was meant to, with the object that was typed, and the window says so. */
function faultOf(window: CommandsWindow, { task, refusal }: Awaited<ReturnType<CommandsWindow['send']>>, wanted: string): string {
    const key = task?.parameters.networkKey ?? '';
    // The wishes that are no keys are settled before `partsOf` is asked. For NOBODY a refusal is
    // the right end, so this has to come before the line that takes a missing task for a fault.
    if (wanted === NOBODY) return task ? `went to ${key}` : '';
    if (!task) return `couldn't be sent: ${refusal}`;
    if (wanted === EVERYBODY) return isForEverybody(key) ? '' : `went to ${key}`;
    const [seen, meant] = [partsOf(key), partsOf(wanted)];
    const isThere = (['type', 'connection', 'network', 'address'] as const).every(part => seen[part] === meant[part]);
    // The place must match in full, but a key may leave out the device or the object. If they are
    // there, they have to be the right ones: 110011 as the object is a fault even at the right
    // device.
    const isDevice = ['', meant.device].includes(seen.device);
    const isObject = ['', String(TYPED_INSTANCE)].includes(seen.instance);
    if (!isThere || !isDevice || !isObject) return `went to ${key}`;
    const told = [meant.connection, meant.network, meant.address, meant.device].join('/');
    const shown = [
        meant.connection && window.field('connectionString'),
        Number(window.field('destinationNetwork')),
        window.field('destinationAddress'),
        window.context('Device') ?? meant.device,
    ].join('/');
    return shown === told ? '' : `went there while the window showed ${shown}`;
}

/** What is no longer as it was. */
function changeOf(before: readonly string[], after: readonly string[]): string {
    // Lines are compared by their text, so another order is no change. With an empty `before`,
    // whatever is in `after` is reported, which is how passwords that were left behind are found.
    const [lost, found] = [before.filter(line => !after.includes(line)), after.filter(line => !before.includes(line))];
    return lost.length + found.length === 0 ? '' : `wanted "${lost.join(', ')}", had "${found.join(', ')}"`;
}

/** As `ReachOf` tells it. */
function reachSaidBy(window: CommandsWindow, network: keyof typeof SITES): string {
    if (!window.says('To')) return NOBODY;
    const isForOne = window.says('To') === 'One device';
    // The text has the same form as in `reachesFrom`, station first and then the routed part, so
    // that the two can be compared as they are. An empty part is dropped together with its space.
    const station = isForOne ? window.field(network === 'SC' ? 'destinationAddress' : 'connectionString') : 'everyone';
    const isForAllNetworks = window.says('Destination') === 'All networks (65535)';
    return [station, isForAllNetworks ? '65535' : window.says('Routed to')].filter(Boolean).join(' ');
}

/** Whom a page reaches that was opened on the device, with its broadcast off and on. */
function reachesFrom(device: string, { name, fieldOverrides, defaultParameters }: CommandDefinition) {
    const { type, connection, network, address } = partsOf(device);
    const isRouted = network > 0 && !fieldOverrides.destinationNetwork?.readOnlyReason;
    const off = [type === 'SC' ? address : connection, isRouted && `${network} / ${address}`].filter(Boolean).join(' ');
    const isForAllNetworks = defaultParameters.destinationNetwork === 65535;
    const own = isForAllNetworks ? 'everyone 65535' : 'everyone';
    // A page that opens on a broadcast goes by its own default, wherever it was opened. Another
    // one that is told to broadcast stays with the network of its device: from the far IP device
    // it reaches `everyone 5 / FF`.
    const on = OPEN_ON_BROADCAST.includes(name) ? own : isRouted ? `everyone ${network} / FF` : 'everyone';
    return { off: off || NOBODY, on };
}

/**
 * What a test is given for one page. Its helpers add to the list of `faultsOn` and don't throw for
 * a fault, so the trial goes on and one run can name several pages.
 */
interface Trial {
    page: CommandDefinition;
    site: (typeof SITES)[keyof typeof SITES];
    /** Gathers what went wrong; an empty text is no fault. */
    note: (when: string, fault: string) => void;
    expectSent: (window: CommandsWindow, wanted: string, when: string) => Promise<void>;
    /** Another page, on which another device is chosen; then back. */
    lookElsewhere: (window: CommandsWindow, device: string) => Promise<void>;
}

/** Drives each page that the network has in a window of its own. */
async function faultsOn(
    network: keyof typeof SITES,
    drive: (trial: Trial) => Promise<CommandsWindow>,
    isTried: (page: CommandDefinition) => boolean = () => true,
): Promise<string[]> {
    const faults: string[] = [];
    const pages = BACNET_COMMAND_DEFINITIONS.filter(isTried).filter(
        ({ sections, sendDisabledReason, lockedNetworkType }) =>
            sections.includes('networkTarget') && !sendDisabledReason && (lockedNetworkType ?? network) === network,
    );
    for (const page of pages) {
        // The page to look at in between must not be the one under trial, or that one would never
        // be left.
        const elsewhere = pageNamed(page.name === 'SendGetAlarmSummary' ? 'GetEventInformation' : 'GetAlarmSummary');
        const site = SITES[network];
        const note = (when: string, fault: string) => fault && faults.push(`${page.title} on ${network}, ${when}: ${fault}`);
        // Set up anew for each page, because a trial may have ended on another network.
        StandOn(network, Object.values(site));
        const window = await drive({
            page,
            site,
            note,
            async expectSent(window, wanted, when) {
                const fault = faultOf(window, await window.send(), wanted);
                note(when, fault && `wanted ${wanted}, ${fault}`);
            },
            async lookElsewhere(window, device) {
                await window.select(elsewhere);
                await window.chooseDevice(device);
                await window.select(page);
            },
        });
        // A drive has to hand back its open window, even if it gives up early, so that it is
        // closed before the next page opens one.
        window.close();
    }
    return faults;
}

const orEverybody = ({ name }: CommandDefinition, device: string) => (OPEN_ON_BROADCAST.includes(name) ? EVERYBODY : device);

beforeEach(() => {
    // Just these clocks stand still until they are moved. Promises and whatever else isn't listed
    // go on by themselves, so awaited steps can still finish.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
    onTestFinished(() => {
        // The tree is shared by all tests here, and devices left in it would be there for the next
        // one.
        deviceTree.Clear();
        vi.useRealTimers();
    });
});

describe.each(['IP', 'MSTP', 'SC'] as const)('on %s, each page', network => {
    it('keeps what was typed for the selected device to that device', async () => {
        const faults = await faultsOn(network, async ({ page, site, note, expectSent, lookElsewhere }) => {
            const window = OpenCommands(objectOn(site.selected, page, SELECTED_INSTANCE));
            await window.select(page);
            const isFilled = await window.fill(page, TYPED_INSTANCE);
            const typed = window.shown();
            await lookElsewhere(window, site.near);
            // A procedure has lost its fields on the way, so it is filled again and has to follow
            // the user to `near`.
            if (isProcedure(page)) {
                await window.fill(page, TYPED_INSTANCE);
                await expectSent(window, site.near, 'begun anew');
                return window;
            }
            note('filled in and left', changeOf(typed, window.shown()));
            // A page that had nothing to fill holds nothing for the selected device, and goes to
            // `near`, the last choice. One that was filled stays with `selected`.
            const wanted = isFilled ? site.selected : site.near;
            await expectSent(window, orEverybody(page, wanted), isFilled ? 'filled in and left' : 'only looked at');
            return window;
        });
        expect(faults).toEqual([]);
    });

    it('keeps what an opener brought to the object that it was brought for', async () => {
        const faults = await faultsOn(network, async ({ page, site, note, expectSent, lookElsewhere }) => {
            const window = OpenCommands(objectOn(site.selected, page, TYPED_INSTANCE), {
                commandName: page.name,
                parameterOverrides: BroughtFor(page, TYPED_INSTANCE),
                prefillWriteProperty: { ...WRITE, objectInstance: TYPED_INSTANCE },
            });
            const isWithoutValues = isProcedure(page) || page.customPageComponent === 'ReadPropertyMulti';
            if (isWithoutValues) return window;
            const brought = window.shown();
            await lookElsewhere(window, site.near);
            note('opened with values and left', changeOf(brought, window.shown()));
            await expectSent(window, orEverybody(page, site.selected), 'opened with values and left');
            return window;
        });
        expect(faults).toEqual([]);
    });

    it('takes the device that follows the user, then keeps the one that he chooses on it, but not on the next network', async () => {
        const faults = await faultsOn(network, async ({ page, site, note, expectSent, lookElsewhere }) => {
            const window = OpenCommands(objectOn(site.selected, page, SELECTED_INSTANCE));
            await lookElsewhere(window, site.near);
            // Nothing has been typed yet, so 110011 could only be left from the opening, and would
            // now be asked of `near`. Pages that broadcast are excused, as they aren't aimed at
            // `near`.
            const stranger = window.shown().find(line => line.includes(String(SELECTED_INSTANCE)));
            if (stranger && orEverybody(page, site.near) === site.near)
                note('looked at', `wanted no object of the selected device, had "${stranger}"`);
            await window.fill(page, TYPED_INSTANCE);
            await window.typePasswords('sesame');
            await expectSent(window, orEverybody(page, site.near), 'filled in for the device that follows');

            // No router passes these on.
            const isLocal = Boolean(page.fieldOverrides.destinationNetwork?.readOnlyReason);
            const chosen = isLocal ? site.third : site.far;
            const typed = window.shown();
            if (!(await window.chooseDevice(chosen))) return window;
            if (!isProcedure(page)) note('aimed at another device', changeOf(typed, window.shown()));
            // Typed values survive a change of destination, but passwords do not: `sesame` was
            // typed for the device before.
            note('aimed at another device', changeOf([], window.passwords().filter(Boolean)));
            await lookElsewhere(window, site.near);
            if (isProcedure(page)) await window.fill(page, TYPED_INSTANCE);
            else note('aimed at a device and left', changeOf(typed, window.shown()));
            // The page now has a choice of its own and keeps it, though the user has gone on to
            // `near`. That is so for the broadcasting pages too, hence no `orEverybody` from here
            // on.
            await expectSent(window, chosen, 'aimed at a device and left');
            await window.reconnect();
            // Nobody is expected even of a page that opened on a broadcast: once it was aimed at a
            // device, it must not fall back to everybody by itself.
            await expectSent(window, NOBODY, 'after a Connect');

            const next = NEXT[network];
            // The next device shares something with the one selected before: number 1200 coming
            // from IP, 3001 from MS/TP, and the same node address on another hub for SC. Whoever
            // recognised it by that alone would send without a new choice.
            await window.changeNetwork(next.network, [next.device]);
            await expectSent(window, NOBODY, 'after a change of network');
            if (await window.chooseDevice(next.device))
                await expectSent(window, next.device, 'aimed at a device of the next network');
            return window;
        });
        expect(faults).toEqual([]);
    });

    it('has no destination where none was chosen, and broadcasts only if it is made for that or told to', async () => {
        const faults = await faultsOn(network, async ({ page, expectSent }) => {
            const window = OpenCommands('');
            await window.select(page);
            await window.fill(page, TYPED_INSTANCE);
            await expectSent(window, orEverybody(page, NOBODY), 'opened without a device');
            if (await window.turnBroadcast(true)) await expectSent(window, EVERYBODY, 'told to broadcast');
            return window;
        });
        expect(faults).toEqual([]);
    });

    it('reaches whom it names, with its broadcast switched off and on again', async () => {
        const faults = await faultsOn(
            network,
            async ({ page, site, note }) => {
                let window!: CommandsWindow;
                for (const device of ['', site.selected, site.far]) {
                    // Only the earlier windows are closed here, and on the first round there is
                    // none. The last one is closed by `faultsOn`.
                    window?.close();
                    window = OpenCommands(device);
                    await window.select(page);
                    await window.fill(page, TYPED_INSTANCE);
                    const { on, off } = reachesFrom(device, page);
                    const opensOn = OPEN_ON_BROADCAST.includes(page.name);
                    // Turn 0 takes the page as it opened, and the other three work the switch.
                    // Each state is thus judged twice, the second time after a return to it: on,
                    // off, on, off for `WhoIs`, the reverse for a page that opens on one device. A
                    // page whose switch can't be turned stops after turn 0.
                    for (const [turns, isOn] of [opensOn, !opensOn, opensOn, !opensOn].entries()) {
                        if (turns > 0 && !(await window.turnBroadcast(isOn))) break;
                        const { task } = await window.send();
                        const reached = task ? ReachOf(task, network) : NOBODY;
                        const wanted = isOn ? on : off;
                        const said = reachSaidBy(window, network);
                        // The frame, the words in the window and the switch have to agree. The
                        // frame alone wouldn't show a window that names the wrong station.
                        const isRight = reached === wanted && said === wanted && window.isBroadcastOn() === isOn;
                        note(
                            `broadcast ${isOn ? 'on' : 'off'} from ${device || 'no device'}`,
                            isRight ? '' : `wanted ${wanted}, said ${said}, reached ${reached}`,
                        );
                    }
                }
                return window;
            },
            page => !SendsToOneDevice(page),
        );
        expect(faults).toEqual([]);
    });

    it('that holds nothing goes by the last choice, not by a device that came back with its page', async () => {
        const { selected, near, third } = SITES[network];
        const next = NEXT[network];
        StandOn(network, Object.values(SITES[network]));
        const window = OpenCommands(selected);
        const faults: string[] = [];
        async function expectAt(name: string, wanted: string): Promise<void> {
            await window.select(pageNamed(name));
            const fault = faultOf(window, await window.send(), wanted);
            if (fault) faults.push(`${pageNamed(name).title} on ${network}: wanted ${wanted}, ${fault}`);
        }
        // Afterwards GetAlarmSummary holds `near`, but the last choice is `third`, made on
        // ReadRange.
        for (const [name, device] of [
            ['UTCTimeSynchronization', third],
            ['GetAlarmSummary', near],
            ['ReadRange', third],
        ] as const) {
            await window.select(pageNamed(name));
            await window.chooseDevice(device);
        }
        await expectAt('GetAlarmSummary', near);
        // GetAlarmSummary has just come back with `near`, yet this page was never aimed and takes
        // `third`: to return to a page is not to choose its device.
        await expectAt('GetEventInformation', third);
        await expectAt('WhoIs', EVERYBODY);
        await expectAt('InitializeRoutingTableQuery', third);
        await window.changeNetwork(next.network, [next.device]);
        // UTCTimeSynchronization would open on a broadcast, but it was aimed at `third` and is
        // left with nobody. WhoIsRouterToNetwork was never aimed, so it still speaks to everybody.
        for (const name of ['UTCTimeSynchronization', 'GetAlarmSummary', 'GetEnrollmentSummary']) await expectAt(name, NOBODY);
        await expectAt('WhoIsRouterToNetwork', EVERYBODY);
        window.close();
        expect(faults).toEqual([]);
    });
});
