/*
 * Drives the form of the command window as its user would, by choosing pages and setting fields,
 * and checks mostly the network key that comes out. One helper opens a window on a node of the
 * device tree, another walks a list of steps through it, and tables pair such walks with the
 * expected key. Other groups cover what a page remembers when the user returns, what is dropped
 * when the destination or the network changes, and which typed values are refused. The device
 * tree, the active network and the local devices are stores shared by the module, so they are set
 * anew before each test.
 */
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { effectScope, nextTick, shallowRef } from 'vue';
import { PropertyValue, any } from '../../../../../test/Packets';
import { EncodeConnectionString, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { DeviceText } from '../../../../Common/ProcedureWords';
import { FakeBridge } from '../../../bridge/testing';
import {
    ByAnyHub,
    CleanStep,
    GetFieldDefinitionsForCommand,
    GetParameterSectionsForCommand,
    type CommandForm,
} from '../../../Common/Commands';
import { BuildCommandCatalogContext } from '../../../Layout/Controller/CommandContext';
import { ActiveNetworkType, LocalDeviceInstances } from '../../../stores/Brindor';
import { deviceTree } from '../../../stores/DeviceTreeDatabase';
import { propertyMap } from '../../../stores/PropertyMap';
import { BuildNetworkKey } from '../Pages/PageDestination';
import { BuildPayload } from '../Sending/CommandSending';
import { DestinationText } from '../../../Common/Wording/RequestText';
import { ContextChips, type OpeningOptions } from './Context';
import { BuildDefaultRow } from './DefaultForm';
import { ListedDevices } from './FieldPresentation';
import { DescribeFieldProblems, GetFieldValidationError, IsFieldDisabled } from './FieldRules';
import { GetCommandFacts, GetSectionSummaryChips } from './Summaries';
import { useCommandForm } from './useCommandForm';

/**
 * A key reads: network type, connection, destination network, address there, device instance.
 * Network 0 is the local one, where an IP device needs no further address, hence the two slashes
 * in a row.
 */
const A = '/IP/10.0.0.11:47808/0//1200';
const B = '/IP/10.0.0.12:47808/0//1201';
const ROUTED = '/IP/10.0.0.1:47808/5/0A/2101';
/**
 * Behind the same router, on a network whose addresses have six bytes where network 5 has one. A
 * one-byte broadcast address doesn't fit there, which the tests for broadcasts to nobody rely on.
 */
const ON_IP_BEHIND = '/IP/10.0.0.1:47808/2001/0A5C0002BAC0/2201';
const ON_MSTP = '/MSTP/12/0//3001';
/**
 * The hub is a URL with slashes of its own, so it is encoded to remain one segment of the key.
 */
const ON_HUB = `/SC/${EncodeConnectionString('wss://10.0.0.2:4443/')}/0/0A2F14010001/5001`;
/**
 * The IP broadcast address together with network 65535, which BACnet reserves for all networks.
 */
const EVERYWHERE = '/IP/255.255.255.255:47808/65535';

beforeEach(() => {
    FakeBridge();
    ActiveNetworkType.value = 'IP';
    // The instances that count as our own; the tests on pages sent in our own name expect one of
    // these two.
    LocalDeviceInstances.value = [4001, 4002];
    deviceTree.Clear();
    // The instance is read back from each key, so the tree can't disagree with the constants
    // above.
    for (const key of [A, B, ROUTED, ON_IP_BEHIND, ON_MSTP, ON_HUB])
        deviceTree.InsertDevice(key, Number(networkKeyDecoder.GetDeviceInstance(key)));
});

/**
 * Gives a window on a node, with readers for its state, its problem text and its key. Tests act
 * through `SetField` and `SelectCommand` and then read again.
 */
function Open(node: string, commandName?: string, parameterOverrides?: CommandForm) {
    // A second opening is played by replacing the whole value, since a shallow ref doesn't notice
    // changes inside it. A test that does so waits for the next tick before it looks.
    const opening = shallowRef<OpeningOptions>({ context: BuildCommandCatalogContext(node), commandName, parameterOverrides });
    // There is no component here to own the watchers and computed values of the form, so a scope
    // does, and it is stopped with the test. Without that they would go on reacting to the shared
    // stores in later tests.
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const window = scope.run(() => useCommandForm(() => opening.value))!;
    // Reads the refs at each call. A state taken once would keep an old page or form after the
    // next step.
    const state = () => ({ page: window.selectedCommand.value, form: window.parameterState.value });
    const problem = () => DescribeFieldProblems(GetParameterSectionsForCommand(state().page.name), state());
    /** The pages with a list of their own are asked for Analog Input 1. */
    function key(): unknown {
        // Object type 0 and instance 1 are where the ending `/0/1` in the expected keys comes
        // from. Pages without a component of their own get the key of their payload, which ends at
        // the device or the address.
        const { page, form } = state();
        const built = page.customPageComponent
            ? BuildNetworkKey(form, 0, 1)
            : BuildPayload(page.name, form).parameters.networkKey;
        // A trailing slash is dropped so that the tables can write `/0` at the end. A missing key
        // stays undefined and isn't turned into text.
        return typeof built === 'string' ? built.replace(/\/$/, '') : built;
    }
    return { ...window, opening, state, problem, key };
}

describe('where a request goes', () => {
    /** A page's name without "Send", the fields that the user changes there, or something that happens meanwhile. */
    type Step = string | CommandForm | (() => void);
    // What a user types into the address field, as against a device picked from the list in the
    // next helper. The first may or may not lead to a known device, the second names one.
    const typed = (connectionString: string) => ({ connectionString });
    const chosen = (destinationDevice: string) => ({ destinationDevice });
    // Steps run in order, and the window opens at the first page name. What stands before it, such
    // as a change of network, has therefore happened when the form is made.
    function Walk(node: string, steps: readonly Step[]) {
        let window: ReturnType<typeof Open> | undefined;
        for (const step of steps) {
            if (typeof step === 'function') step();
            else if (typeof step === 'string') (window ??= Open(node)).SelectCommand(`Send${step}`);
            else for (const [field, value] of Object.entries(step)) window?.SetField(field, value);
        }
        // Holds as long as a walk names at least one page, since nothing else opens the window.
        return window!;
    }
    // Returns a function so that the store changes when the walk gets there and not while the
    // table is being built, which would be before the reset.
    const onNetwork = (type: 'MSTP' | 'SC') => () => (ActiveNetworkType.value = type);

    // prettier-ignore
    const sequences: [what: string, node: string, steps: Step[], key: string | undefined][] = [
        ['Who-Is is for everyone, whatever is selected', ROUTED, ['WhoIs'], EVERYWHERE],
        ['a confirmed page after it returns to the node', ROUTED, ['WhoIs', 'ReadProperty'], `${ROUTED}/0/1`],
        ['or asks for an address when there is no node', '', ['WhoIs', 'ReadProperty'], undefined],
        ['a chosen device has its own instance', A, ['ReadProperty', chosen(B)], `${B}/0/1`],
        ['also on a generic page', A, ['ReadProperty', chosen(B), 'ReinitializeDevice'], B],
        ['a typed address takes the instance of the device there', A, ['ReadProperty', typed('10.0.0.12:47808')], `${B}/0/1`],
        ['and none where the tree knows none', A, ['ReadProperty', typed('10.0.0.50:47808')], '/IP/10.0.0.50:47808/0'],
        ['a broadcast sets the choice aside', A, ['ReadProperty', chosen(B), 'WhoIs'], EVERYWHERE],
        ['it comes back after several', A, ['ReadProperty', chosen(ROUTED), 'WhoIs', 'IAm', 'WriteProperty'], `${ROUTED}/0/1`],
        ['and after the tree was cleared', A, ['ReadProperty', chosen(B), 'WhoIs', () => deviceTree.Clear(), 'WriteProperty'], `${B}/0/1`],
        ['an address without a network is local', '', ['ReadProperty', typed('10.0.0.50:47808'), 'WriteGroup'], '/IP/10.0.0.50:47808/0'],
        ['a broadcast that is switched off reaches one address', '', ['TimeSynchronization', { broadcast: false }, typed('10.0.0.1:47808')], '/IP/10.0.0.1:47808/0'],
        ['which the next page takes over', A, ['ReadProperty', 'WhatIsNetworkNumber', { broadcast: false }, typed('10.0.0.12:47808'), 'WriteProperty'], `${B}/0/1`],
        ['but no address with all networks behind it', ROUTED, ['WhoIs', { broadcast: false }, { destinationNetworkBroadcast: true }, typed('10.0.0.12:47808'), 'ReadProperty'], `${ROUTED}/0/1`],
        ["the network's number is asked locally", ROUTED, ['ReadProperty', 'WhatIsNetworkNumber'], '/IP/255.255.255.255:47808/0'],
        ['even of a routed device', '', ['WhatIsNetworkNumber', chosen(ROUTED)], '/IP/10.0.0.1:47808/0'],
        ['and so are the routers, for their networks', ROUTED, ['WhoIsRouterToNetwork'], '/IP/255.255.255.255:47808/0'],
        ['the BBMD pages share their address', A, ['ReadForeignDeviceTable', typed('10.0.0.9:47808'), 'ReadBroadcastDistributionTable'], '/IP/10.0.0.9:47808/0'],
        ['and keep it to themselves', A, ['ReadProperty', 'ReadForeignDeviceTable', typed('10.0.0.9:47808'), 'ReadProperty'], `${A}/0/1`],
        ['and take neither a routed device nor its router', '', ['ReadProperty', chosen(ROUTED), 'WriteBroadcastDistributionTable'], undefined],
        ['nor a node behind one', ROUTED, ['WriteBroadcastDistributionTable'], undefined],
        ['nor a route', ROUTED, ['ReadForeignDeviceTable', typed('10.0.0.9:47808')], '/IP/10.0.0.9:47808/0'],
        ['but hand the device back', '', ['ReadProperty', chosen(ROUTED), 'ReadForeignDeviceTable', 'ReadProperty'], `${ROUTED}/0/1`],
        ["a typed address leaves the node's route behind", ROUTED, ['ReinitializeDevice', typed('10.0.0.12:47808')], '/IP/10.0.0.12:47808/0'],
        ['also when another device was chosen since', ROUTED, ['ReinitializeDevice', { reinitializedStateOfDevice: 1 }, 'ReadProperty', chosen(B), 'ReinitializeDevice', typed('10.0.0.13:47808')], '/IP/10.0.0.13:47808/0'],
        ['which is there again with its address', ROUTED, ['ReinitializeDevice', typed('10.0.0.1:4780'), typed('10.0.0.1:47808')], ROUTED.replace('/2101', '')],
        ['unless its user wants the router itself', ROUTED, ['ReinitializeDevice', { destinationAddress: '' }, { destinationNetwork: '0' }, typed('10.0.0.1:4780'), typed('10.0.0.1:47808')], '/IP/10.0.0.1:47808/0'],
        ["and no device leaves the device's", A, ['ReadProperty', chosen(ROUTED), chosen('')], '/IP/10.0.0.1:47808/0'],
        ['but a typed route stays', ROUTED, ['ReadProperty', { destinationAddress: '0B' }, typed('10.0.0.3:47808')], '/IP/10.0.0.3:47808/5/0B'],
        ['MS/TP broadcasts to 255', '', [onNetwork('MSTP'), 'WhoIs'], '/MSTP/255/65535'],
        ['and comes back to the node', ON_MSTP, [onNetwork('MSTP'), 'WhoIs', 'ReadProperty'], `${ON_MSTP}/0/1`],
        ['also when its broadcast was switched on and off', ON_MSTP, [onNetwork('MSTP'), 'WhoIs', { broadcast: true }, { broadcast: false }], '/MSTP/12/0'],
        ['a BBMD page takes no MS/TP address', ON_MSTP, [onNetwork('MSTP'), 'ReadProperty', 'ReadForeignDeviceTable'], undefined],
        ['and leaves the MS/TP device as it was', '', [onNetwork('MSTP'), 'ReadProperty', chosen(ON_MSTP), 'WhoIs', 'RegisterForeignDevice', 'WriteProperty'], `${ON_MSTP}/0/1`],
        ['BACnet/SC stays on its hub', '', [onNetwork('SC'), 'RegisterForeignDevice', 'WhoIs'], '/SC/(existing SC connection)/65535'],
        ['where a device keeps the key that it has in the tree', ON_HUB, [onNetwork('SC'), 'ReadProperty'], decodeURIComponent(`${ON_HUB}/0/1`)],
    ];

    it.each(sequences)('%s', (_what, node, steps, key) => {
        const window = Walk(node, steps);
        // The hub's URL may be encoded in one key and plain in the other, so both sides are
        // decoded. An expected undefined is compared as it is; as a text it would become the word
        // "undefined".
        expect(typeof key === 'string' ? decodeURIComponent(String(window.key())) : window.key()).toBe(key);
    });

    // These name the two positions of the broadcast switch. The walks below turn it back and forth
    // and look at what comes back with it: the address, the route, or neither.
    const toOne = { broadcast: false };
    const toAll = { broadcast: true };
    const everywhere = (destinationNetworkBroadcast: boolean) => ({ destinationNetworkBroadcast });

    // prettier-ignore
    it.each<[what: string, node: string, steps: Step[], key: string | undefined]>([
        ['comes back over the address that took its place', ROUTED, ['TimeSynchronization', toOne, toAll], EVERYWHERE],
        ['is for this network over another one, be it half typed', '', ['TimeSynchronization', toOne, typed('10.0'), toAll], '/IP/255.255.255.255:47808/0'],
        ['is for the network that was typed', A, ['TimeSynchronization', toOne, { destinationNetwork: '7' }, { destinationAddress: '03' }, toAll], '/IP/255.255.255.255:47808/7/FF'],
        ['gives half an address back', '', ['UnconfirmedTextMessage', typed('10.0.0.'), toAll, toOne, typed('10.0.0.9:47808')], '/IP/10.0.0.9:47808/0'],
        ['on all networks gives the route back', ROUTED, ['UnconfirmedTextMessage', everywhere(true), everywhere(false)], ROUTED.replace('/2101', '')],
        ['also that to everyone on one network', '', ['TimeSynchronization', { destinationNetwork: '7' }, everywhere(true), everywhere(false)], '/IP/255.255.255.255:47808/7/FF'],
        ['but no route that was left before', ROUTED, ['UnconfirmedTextMessage', everywhere(true), typed('10.0.0.2:47808'), everywhere(false)], '/IP/10.0.0.2:47808/0'],
        ['leaves a typed route behind the next router', '', ['UnconfirmedTextMessage', typed('10.0.0.1:47808'), { destinationNetwork: '5' }, { destinationAddress: '0B' }, toAll, toOne, typed('10.0.0.2:47808')], '/IP/10.0.0.2:47808/5/0B'],
        ['gives no address back that is everybody\'s', A, ['UnconfirmedTextMessage', { destinationNetworkBroadcast: true }, toAll, toOne], '/IP/10.0.0.11:47808/0'],
        ['is for nobody without a network', '', ['TimeSynchronization', { destinationNetwork: '' }], undefined],
        ['is for nobody on a network with longer addresses', ON_IP_BEHIND, ['UnconfirmedTextMessage', toAll], undefined],
        ['also when the number of that network is typed', '', ['TimeSynchronization', { destinationNetwork: '2001' }], undefined],
        ['even over the address of a device on another network', ROUTED, ['UnconfirmedTextMessage', { destinationNetwork: '2001' }, toAll], undefined],
    ])('a broadcast %s', (_what, node, steps, key) => expect(Walk(node, steps).key()).toBe(key));

    it('a broadcast that is switched off for a device chosen before goes back to it, and can be switched on again', () => {
        // By the address alone it would be either of the two, and nothing would say that the chosen one has left.
        deviceTree.InsertDevice(B.replace('1201', '1300'), 1300);
        // The broadcast page is entered with a device chosen before, and its switch is then turned
        // off.
        const { key, state, SetField, SelectCommand } = Walk('', ['ReadProperty', chosen(B), 'TimeSynchronization', toOne]);
        const field = GetFieldDefinitionsForCommand('SendTimeSynchronization').find(each => each.key === 'broadcast')!;
        // The key must carry the chosen instance 1201, and the switch must stay editable: a choice
        // of device that locked it would leave no way back to the broadcast.
        expect([key(), IsFieldDisabled(field, state())]).toEqual([B, false]);
        SetField('broadcast', true);
        expect(key()).toBe(EVERYWHERE);
        SetField('broadcast', false);
        // The choice has to outlast a second round of the switch and then a change to a confirmed
        // page, where the object is added to the key.
        SelectCommand('SendWriteProperty');
        expect(key()).toBe(`${B}/0/1`);
    });

    it('finds what a stored request by any hub has changed in the tree, under its hub', () =>
        expect(BuildNetworkKey({ networkKey: ByAnyHub(`${ON_HUB}/17/1`) }, 17, 1)).toBe(`${ON_HUB}/17/1`));

    it('broadcasts from the UDP port of the settings', () => {
        // Replaces the bridge from the setup, and does so before the window opens, so the form
        // starts with these settings. The port 47809 must then appear in the broadcast address.
        FakeBridge({ settings: { network: { BACnetIP: { udp_port: 47809 } } } });
        expect(Walk('', ['UnconfirmedTextMessage', toAll]).key()).toBe('/IP/255.255.255.255:47809/0');
    });

    it.each<[steps: Step[], destinationNetwork: unknown]>([
        [['TimeSynchronization'], '65535'],
        [['UnconfirmedTextMessage', toAll], '0'],
        [['UnconfirmedTextMessage', chosen(ROUTED)], '5'],
        // Left empty, it would be all networks there.
        [['UnconfirmedTextMessage', typed('255.255.255.255'), { destinationNetwork: '' }], 0],
    ])('is kept by a test step in the fields alone: %j', (steps, destinationNetwork) => {
        // The second column is compared strictly, so it keeps apart the text `'0'` of a broadcast
        // on the local network and the number 0 that stands in for an emptied field.
        const { page, form } = Walk(A, steps).state();
        const step = CleanStep({ commandName: page.name, title: '', action: '', payload: {}, formParameters: form });
        // The emptied network must be stored as 0. Stored as empty it would mean something else
        // when the step is run.
        expect(step.formParameters).toMatchObject({ destinationNetwork });
        // A step holds plain fields. The destination that the form works with is left out and has
        // to be derivable from them.
        expect(step.formParameters).not.toHaveProperty('destination');
        const keyOf = (fields: CommandForm) => BuildPayload(page.name, fields).parameters.networkKey;
        // Builds the key once from the stored fields and once from the live form. If they differ,
        // a stored step would go somewhere else than the request it was made from.
        expect(keyOf(step.formParameters!)).toBe(keyOf(form));
    });

    // A detour: another page, with another device chosen there. A page that holds something of the
    // user's must come back to its own target in spite of it, while an untouched page follows to
    // the new device.
    const elsewhere: Step[] = ['ReadProperty', chosen(B)];

    // prettier-ignore
    it.each<[what: string, steps: Step[], key: string, fields?: CommandForm]>([
        ['a time that was typed for one device', ['TimeSynchronization', chosen(A), { useSystemTime: false, date: '2026-12-31' }, ...elsewhere, 'TimeSynchronization'], A, { date: '2026-12-31' }],
        ['an object that was typed over the selected one', ['DeleteObject', { objectInstance: 5 }, ...elsewhere, 'DeleteObject'], '/IP/10.0.0.11:47808/0', { objectInstance: 5 }],
        ['the table of a BBMD', ['WriteBroadcastDistributionTable', typed('10.92.0.2:47808'), ...elsewhere, 'WriteBroadcastDistributionTable'], '/IP/10.92.0.2:47808/0'],
        ['the table of a router', ['InitializeRoutingTable', typed('10.0.0.1:47808'), 'WhoIs', 'InitializeRoutingTable'], '/IP/10.0.0.1:47808/0'],
        ['a device, with nothing typed', ['GetAlarmSummary', chosen(A), ...elsewhere, 'GetAlarmSummary'], A],
        ['a text, when a broadcast was switched on and off again', ['UnconfirmedTextMessage', { message: 'Fire drill' }, ...elsewhere, 'UnconfirmedTextMessage', { broadcast: true }, { broadcast: false }], '/IP/10.0.0.11:47808/0'],
        ['a device that had followed there and was chosen again', ['GetAlarmSummary', chosen(A), 'GetEventInformation', chosen(A), ...elsewhere, 'GetEventInformation'], A],
        ['but the last choice follows to a new page', ['GetAlarmSummary', chosen(A), ...elsewhere, 'GetAlarmSummary', 'GetEventInformation'], B],
        ['without the object of another device', ['DeleteObject', ...elsewhere, 'DeleteObject'], B, { objectInstance: null }],
        ['and a new page is for one device, though a broadcast stands before it', ['WhoIs', 'InitializeRoutingTable'], '/IP/10.0.0.11:47808/0'],
        ['or was sent there, behind a router', ['UnconfirmedTextMessage', typed('10.0.0.1:47808'), { destinationNetwork: 5, destinationAddress: 'FF' }, 'UnconfirmedPrivateTransfer'], '/IP/10.0.0.11:47808/0'],
    ])('comes back to its target: %s', (_what, steps, key, fields = {}) => {
        // The node is an object, Analog Value 4, so a page can start with an object filled in.
        // That object belongs to the first device, which is why the instance is null after a page
        // has followed to another one.
        const window = Walk(`${A}/2/4`, steps);
        expect(window.key()).toBe(key);
        // Rows without fields of their own compare with an empty object, which matches whatever
        // the form holds; there the key alone decides.
        expect(window.state().form).toMatchObject(fields);
    });

    it.each([
        [{ connectionString: '10.0.0.50:47808' }, 'One device', 'Local network'],
        [{ connectionString: '10.0.0.50:47808', destinationNetwork: '65535' }, 'Every network', 'All networks (65535)'],
        [{ broadcast: true }, 'Broadcast', 'Local network'],
        [{ broadcast: true, destinationNetwork: '65535' }, 'Broadcast', 'All networks (65535)'],
        [{ connectionString: '10.0.0.1:47808', destinationNetwork: '5', destinationAddress: 'FF' }, 'Broadcast', '5 / FF'],
    ])('says of %j what the request does', (fields, to, chip) => {
        const window = Open('', 'SendReadProperty');
        window.SelectCommand('SendUnconfirmedTextMessage');
        for (const [field, value] of Object.entries(fields)) window.SetField(field, value);
        // The reach is taken from the finished key and not from the switch. The last row leaves
        // the switch alone and types the address `FF` on network 5, and still has to read
        // "Broadcast".
        expect(GetCommandFacts(window.state())).toContainEqual({ label: 'To', value: to });
        // The route is shown by a chip of its own: two rows with the same route, network 65535,
        // differ in their reach, and two with the same reach differ in their route.
        expect(GetSectionSummaryChips('npduRouting', window.state())[0]?.value).toBe(chip);
    });

    it('says of a page without a destination nothing about where it sends', () => {
        const { state } = Open('', 'SendUnconfirmedTextMessage');
        // There is no key yet, so the reach is an empty text and its chip is dropped, label
        // included.
        expect(GetCommandFacts(state()).map(({ label }) => label)).not.toContain('To');
        expect(GetSectionSummaryChips('npduRouting', state())).toEqual([]);
    });
});

it('forgets a password when the destination changes, on every page', async () => {
    // Both pages have a password field, and each keeps its own text while the user moves between
    // them.
    const window = Open(A, 'SendDeviceCommunicationControl');
    const password = () => window.state().form.password;
    window.SetField('password', 'one');
    window.SelectCommand('SendReinitializeDevice');
    window.SetField('password', 'two');
    window.SelectCommand('SendDeviceCommunicationControl');
    // Proves first that the password does survive a change of page. Without this the empty fields
    // below could come from the page change and would say nothing about the destination.
    expect(password()).toBe('one');
    // A new device is a new destination, and a password typed for the old one must not reach it.
    window.SetField('destinationDevice', B);
    expect(password()).toBe('');
    window.SelectCommand('SendReinitializeDevice');
    // The page wasn't showing when the device changed, so clearing the visible form alone wouldn't
    // be enough here.
    expect(password()).toBe('');
    window.SetField('password', 'three');
    // A new opening on another node changes the destination as well, without the user touching a
    // field.
    window.opening.value = { context: BuildCommandCatalogContext(ROUTED) };
    await nextTick();
    expect(password()).toBe('');
});

it('comes back to the device that it was opened for, with what its opener brought', () => {
    // Rows that the opener hands over. They stand for work that would be lost if the page began
    // anew on the user's return.
    const timeValues = [{ day: 1, time: '18:00', dataType: 4, value: '21' }];
    const window = Open(`${A}/17/1`, 'SendWriteWeeklySchedule', { timeValues });
    window.SelectCommand('SendReadProperty');
    // The other device is chosen on another page. It must not follow back, because the schedule
    // page was opened for a certain object with values that belong to it.
    window.SetField('destinationDevice', B);
    window.SelectCommand('SendWriteWeeklySchedule');
    // The key ends at the address, as on other generic pages, and the object is checked in the
    // form, where instance 1 comes from the node.
    expect([window.key(), window.state().form]).toMatchObject(['/IP/10.0.0.11:47808/0', { objectInstance: 1, timeValues }]);
});

describe.each(['IP', 'MSTP', 'SC'] as const)('on the next network, %s,', type => {
    // Fills a page on device A while the network is IP, then closes the window and changes the
    // network, and returns the window for the user's next visit.
    async function Leave(page: string, fields: CommandForm) {
        const window = Open(A);
        window.SelectCommand(page);
        for (const [field, value] of Object.entries(fields)) window.SetField(field, value);
        // An opening without a context or a command: no node is selected any more.
        window.opening.value = {};
        // Waits here and again after the change of network, so that the form handles the two
        // events one after the other. In a single tick the watchers would see just the final
        // state.
        await nextTick();
        // For IP this assigns the value that is there already and sets nothing off, so that round
        // tests the closing alone.
        ActiveNetworkType.value = type;
        await nextTick();
        return window;
    }

    it.each([
        ['SendTimeSynchronization', { useSystemTime: false, date: '2026-12-31', time: '23:59' }],
        ['SendUnconfirmedTextMessage', { message: 'Leave the building' }],
        ['SendReinitializeDevice', { reinitializedStateOfDevice: 0 }],
    ])('%s keeps what was typed, and is sent only with a new destination', async (page, fields) => {
        const window = await Leave(page, fields);
        // Leaves for another page and returns, to show that the values are kept with the page and
        // not merely still on display.
        for (const other of ['SendWhoIs', page]) window.SelectCommand(other);
        expect(window.state().form).toMatchObject(fields);
        // Which field is named depends on the network. The connection string is asked for where it
        // can be typed; on BACnet/SC it is locked, and the device is reported instead.
        expect(window.problem()).toMatch(/^Complete required fields: (Connection String|Device)$/);
        // Takes a device of the network under test. Nothing else is filled in, so the empty
        // problem text afterwards shows that the destination was the one thing missing.
        window.SetField('destinationDevice', { IP: B, MSTP: ON_MSTP, SC: ON_HUB }[type]);
        expect(window.problem()).toBe('');
    });

    it('a broadcast that was switched off before stays forgotten', async () => {
        const window = await Leave('SendTimeSynchronization', { useSystemTime: false, broadcast: false });
        window.SetField('broadcast', true);
        // The page by itself would broadcast to all networks. That was given up when the switch
        // went off on the network left behind, so switching on again must give a broadcast on the
        // local network.
        expect(GetSectionSummaryChips('npduRouting', window.state())).toEqual([{ label: 'Destination', value: 'Local network' }]);
    });

    it('a page that held nothing begins anew, and so does one that can only broadcast', async () => {
        // With nothing typed there is nothing to keep, so the page starts with its own broadcast
        // again and is ready to send.
        expect((await Leave('SendTimeSynchronization', {})).problem()).toBe('');
        // The typed network number goes as well: the page has no single destination that could be
        // asked for again, so it returns ready and empty.
        const window = await Leave('SendRouterBusyToNetwork', { networks: '5' });
        expect([window.problem(), window.state().form.networks]).toEqual(['', null]);
    });
});

it('forgets a chosen device with each network that is left, and keeps what else was typed', async () => {
    const window = Open(A, 'SendReinitializeDevice');
    window.SetField('reinitializedStateOfDevice', 1);
    // Goes round twice, since a choice forgotten the first time could still be kept the second.
    // The state typed before the loop must last through both.
    for (const device of [ROUTED, B]) {
        window.SetField('destinationDevice', device);
        window.opening.value = {};
        await nextTick();
        expect([window.key(), window.state().form.reinitializedStateOfDevice]).toEqual([undefined, 1]);
    }
});

describe('what a page starts with', () => {
    it("keeps a page's own fields for the user's return, and the opener's values to their page", () => {
        // The property 102 is meant for the opened page. It is passed along to see whether it
        // leaks into another page that has a field of the same name.
        const window = Open(`${A}/0/1`, 'SendReinitializeDevice', { reinitializedStateOfDevice: 7, propertyIdentifier: 102 });
        expect(window.state().form.reinitializedStateOfDevice).toBe(7);
        window.SetField('reinitializedStateOfDevice', 1);
        window.SetField('timeoutMs', '9000');
        window.SelectCommand('SendSubscribeCOVProperty');
        // The property is that page's own default 85 and not the opener's 102. The object instance
        // comes from the node, and the timeout follows the user, as it is shared by ordinary
        // pages.
        expect(window.state().form).toMatchObject({ propertyIdentifier: 85, monitoredObjectInstance: 1, timeoutMs: '9000' });
        window.SelectCommand('SendReinitializeDevice');
        // On return the user's 1 stands, not the 7 that the opener brought: a later change
        // outranks an override.
        expect(window.state().form.reinitializedStateOfDevice).toBe(1);
        window.SelectCommand('RunBackupRestore');
        // The backup page keeps a timeout of its own, so the 9000 typed elsewhere doesn't show
        // here. The checks after it run the other way: 20000 stays on this page, and 9000 is still
        // there on the others.
        expect(window.state().form.timeoutMs).toBeNull();
        window.SetField('timeoutMs', '20000');
        window.SelectCommand('SendReadProperty');
        expect(window.state().form.timeoutMs).toBe('9000');
        window.SelectCommand('RunBackupRestore');
        expect(window.state().form.timeoutMs).toBe('20000');
    });

    it('waits for an answer as long as the settings say', () => {
        // The setting is in seconds and the field in milliseconds, so 10 becomes 10000.
        FakeBridge({ settings: { apduTimeout: 10 } });
        expect(Open(A, 'SendReadProperty').state().form.timeoutMs).toBe(10_000);
    });

    it('takes the page, the values and the destination of a second opening', async () => {
        const window = Open(A, 'SendReinitializeDevice');
        // The user changes both the device and the state first. The second opening names the same
        // page, so anything remembered for that page would show if it won over the new values.
        window.SetField('destinationDevice', ROUTED);
        window.SetField('reinitializedStateOfDevice', 0);
        const parameterOverrides = { reinitializedStateOfDevice: 7 };
        window.opening.value = {
            context: BuildCommandCatalogContext(B),
            commandName: 'SendReinitializeDevice',
            parameterOverrides,
        };
        await nextTick();
        // The address now comes from the node of the second opening, and the device choice is
        // empty because a node was opened and nobody picked from the list.
        expect(window.state().form).toMatchObject({
            ...parameterOverrides,
            connectionString: '10.0.0.12:47808',
            destinationDevice: '',
        });
    });

    it("fits its own rows to the schedule's datatype, but never the device's rows or the locked target", () => {
        const schedule = `${A}/17/1`;
        // The Schedule's default value has datatype 9, and that datatype is what the page's own
        // rows should take on. It is put into the property map under 174, as if the device had
        // been read.
        const value = PropertyValue('schedule', 'schedule-default', any(9, 0));
        propertyMap.Ensure(schedule)[174] = { PropertyValue: value } as never;
        const timeValues = [{ day: 1, time: '18:00', dataType: 9, value: '0' }];
        // Rows handed over come from the device and must arrive unchanged, down to the value
        // `'0'`.
        expect(Open(schedule, 'SendWriteWeeklySchedule', { timeValues }).state().form.timeValues).toEqual(timeValues);
        // Without such rows the page fills in its own, now with datatype 9 and a value that suits
        // it.
        expect(Open(schedule, 'SendWriteWeeklySchedule').state().form.timeValues).toContainEqual(
            expect.objectContaining({ dataType: 9, value: '1' }),
        );
        expect(Open(schedule, 'SendWriteWeeklySchedule').state().form).toMatchObject({ objectType: 17, objectInstance: 1 });
        // The node is no Schedule here. The type stays locked to 17, and the instance is left
        // empty instead of borrowing the 1 of another kind of object.
        expect(Open(`${A}/1/1`, 'SendWriteWeeklySchedule').state().form).toMatchObject({ objectType: 17, objectInstance: null });
    });

    it.each([
        ['that of the others', [9, 0, '9'], 9],
        ["the Schedule's where they differ", [9, 4], 2],
        ["the Schedule's where none has a value", [0], 2],
    ])('gives a new time %s', (_, datatypes, expected) => {
        // The default value is stored for Schedule 3 on device B, while the window is opened on
        // Schedule 1 of device A. A lookup by the opened node would find nothing.
        const value = PropertyValue('schedule', 'schedule-default', any(2, 0));
        propertyMap.Ensure(`${B}/17/3`)[174] = { PropertyValue: value } as never;
        // A row needs just its datatype for this. In the first case 0 has no value and is passed
        // over, and 9 counts the same as number and as text, so the rows agree on 9. With 9 and 4
        // they disagree, and with 0 alone there is none, so the Schedule's 2 is taken.
        const rows = datatypes.map(dataType => ({ dataType }));
        for (const page of ['SendWriteWeeklySchedule', 'SendWriteExceptionSchedule']) {
            const { SetField, state } = Open(`${A}/17/1`, page);
            // Moves the form to the other device and object, which is where the datatype has to be
            // looked up.
            SetField('destinationDevice', B);
            SetField('objectInstance', '3');
            const list = GetFieldDefinitionsForCommand(page).find(({ key }) => key === 'timeValues')!;
            // Time and datatype are suggested, but the value starts empty, so the user must enter
            // one.
            expect(BuildDefaultRow(list, rows, state().form)).toMatchObject({ time: '08:00', dataType: expected, value: '' });
        }
    });

    it.each([
        [A, 'SendIAm', 4001],
        ['/IP/10.0.0.2:47808/9/01/4002', 'SendUnsubscribedUnconfirmedCOVNotification', 4002],
    ])('opened on %s, %s is sent as one of our own devices', (node, page, instance) => {
        // Device 1200 isn't ours, so the first of our instances is used. The second node carries
        // 4002, which is one of ours and is therefore taken itself.
        expect(Open(node, page).state().form.deviceInstance).toBe(instance);
    });
});

it.each([
    ['SendSubscribeCOV', { lifetime: '' }, /^Complete required fields: Lifetime/],
    ['SendSubscribeCOV', { lifetime: 0 }, /^$/],
    ['SendSubscribeCOV', { lifetime: ' ' }, /^Fix invalid fields: Lifetime/],
    ['SendSubscribeCOV', { lifetime: '21,5', subscriberProcessIdentifier: '' }, /^Complete required fields: [^,]*$/],
    ['SendSubscribeCOV', { lifetime: '4294967296' }, /^Fix invalid/],
    ['SendSubscribeCOV', { connectionString: '10.0.0.257:47808' }, /^Fix invalid fields: Connection String$/],
    ['SendSubscribeCOV', { connectionString: ' 10.0.0.50 ' }, /^$/],
    ['SendSubscribeCOV', { destinationNetwork: '', destinationAddress: '0A' }, /^Fix invalid fields: Destination Address$/],
    ['SendSubscribeCOV', { destinationNetwork: '5', destinationAddress: '0A' }, /^$/],
    ['SendRawConfirmedRequest', { serviceChoice: 12, serviceBytesHex: 'ABC' }, /^Fix invalid/],
    ['SendWriteGroup', { changeList: [] }, /^Complete required/],
    ['SendWriteGroup', { changeList: [{ channel: '2.5', dataType: 4, value: '1' }] }, /^Fix invalid/],
    ['SendWriteGroup', { changeList: [{ channel: 2, dataType: 4, value: '' }] }, /^Fix invalid/],
    ['SendWriteGroup', { changeList: [{ channel: 2, dataType: '7', value: '' }] }, /^$/],
    ['SendWriteGroup', { changeList: [{ channel: 2, dataType: 6, value: '0xFF' }] }, /^$/],
])('%s with %j says %s', (page, fields, reason) => {
    // The fields arrive with the opening and not through typing, and the first bad one is enough
    // to be noticed. The pattern `^$` demands no problem: a lifetime of 0 counts as filled in,
    // while a single blank is wrong and not missing. In the fourth row two fields are at fault,
    // and the message must name just the empty one.
    expect(Open(`${A}/0/1`, page, fields).problem()).toMatch(reason);
});

it.each<[page: string, field: string, typed: unknown, problem: string]>([
    ['DeleteObject', 'objectInstance', '1.5', 'Must be a whole number, without a point'],
    ['DeleteObject', 'objectInstance', '10.000', 'Must be a whole number, without a point'],
    ['RawUnconfirmedRequest', 'serviceBytesHex', '1 2 3 4', 'Whole bytes of hex only (0-9, A-F, two digits a byte)'],
    [
        'WriteBroadcastDistributionTable',
        'entries',
        [{ address: '10.20.0.5', mask: '24' }],
        'Row 1: Broadcast mask is wrong. Must be a subnet mask like 255.255.255.0: ones, then zeros',
    ],
    ['TimeSynchronization', 'date', '2026-13-01', "Date doesn't exist: 2026-13-01"],
    ['TimeSynchronization', 'date', '*-01-07', 'Date must be YYYY-MM-DD, as in 2026-09-16'],
    ['UTCTimeSynchronization', 'time', '6:00 PM', 'Time must be HH:MM or HH:MM:SS, from 00:00 to 23:59:59'],
    ['ReadRange', 'referenceDateTime', '07/01/2026 06:00', 'Date must be YYYY-MM-DD, as in 2026-09-16'],
    ['DeleteObject', 'connectionString', '10.0.0.5:0', 'Nothing can be sent to port 0. BACnet/IP devices most often have 47808.'],
    ['WriteTimerStateChangeValue', 'value', '21,5', 'Must be a number, with a point as in 21.5'],
    ['WriteLightingCommand', 'targetLevel', '42,5', 'Must be a number, with a point as in 21.5'],
    ['WriteDateTimeValue', 'date', '2026-13-40', 'Date has a year, month or day out of range: 2026-13-40'],
    ['WriteDateTimeValue', 'time', '25:00', 'Time has a field out of range: 25:00'],
    [
        'WriteWeeklySchedule',
        'timeValues',
        [{ day: 1, time: '25:00', dataType: 4, value: '1' }],
        'Row 1: Time is wrong. Time has a field out of range: 25:00',
    ],
    [
        'WriteWeeklySchedule',
        'timeValues',
        [{ day: 1, time: '8:00', dataType: 4, value: '1e39' }],
        'Row 1: Value is wrong. Too large for a Real, which ends at 3.4e38',
    ],
])('says on the page %s what is wrong with %s = %j, before it is sent', (page, key, typed, problem) => {
    // Datatype 4 is given with the opening, because a text in a value field can't be judged
    // without the datatype beside it. The reason for `1e39` speaks of a Real for that reason.
    const window = Open('', `Send${page}`, { dataType: 4 });
    window.SetField(key, typed);
    // Searched in all sections of the page, whether they show the field at the moment or not.
    const field = GetParameterSectionsForCommand(`Send${page}`)
        .flatMap(({ fields }) => fields)
        .find(each => each.key === key)!;
    // Asks for the reason of one field directly. The text for the whole page gives labels only, so
    // the exact wording couldn't be checked there.
    expect(GetFieldValidationError(field, window.state())).toBe(problem);
});

it('takes no date that BACnet has no year for', () => {
    const window = Open('', 'SendTimeSynchronization');
    // The system time is switched off first, so that the typed date and time are what counts.
    for (const [key, value] of Object.entries({ useSystemTime: false, date: '2200-01-01', time: '10:00' }))
        window.SetField(key, value);
    // A BACnet date keeps its year in one byte counted from 1900. The year 2200 would need 300,
    // although the text itself is a proper date.
    expect(window.problem()).toBe('Fix invalid fields: Date');
});

it('never gives a bare number for a station of an MS/TP trunk', () => {
    // One key with a device instance and one without. Both must say MAC, or the station's 12 could
    // be taken for a device number.
    const texts = [ON_MSTP, '/MSTP/12/0'].map(networkKey => DestinationText({ networkKey }));
    expect(texts).toEqual(['to device 3001 at MAC 12', 'to MAC 12']);
});

it.each([
    ['0/0A2F14010002', '0A2F14010002', 'MAC 0A2F14010002', '(address 0A2F14010002)'],
    ['7/18', '7 / 18', 'network 7 / 18', '(network 7, address 18)'],
])('tells a device at a hub by its address from one of the same number, wherever it is named: %s', (place, ...named) => {
    ActiveNetworkType.value = 'SC';
    // Keeps the type and the hub of the existing key and puts another place behind them, with the
    // same instance 5001. The encoded hub contains no slash, so the first `/0/` is where the
    // network begins.
    const key = `${ON_HUB.slice(0, ON_HUB.indexOf('/0/'))}/${place}/5001`;
    deviceTree.InsertDevice(key, 5001);
    // The window is opened on the one device and the other is then chosen, so a text that still
    // shows the opened node would give the wrong address.
    const { SetField, state, opening } = Open(ON_HUB, 'SendGetAlarmSummary');
    SetField('destinationDevice', key);
    // The same place in three wordings: as the bare address, after the device on a card, and in
    // brackets within a sentence.
    const [address, onCard, inText] = named;
    expect(ListedDevices().find(({ value }) => value === key)?.note).toBe(address);
    // Both the chips at the top and those of the routing section must tell the two devices apart,
    // as the instance can't.
    for (const chips of [ContextChips(state(), opening.value.context), GetSectionSummaryChips('npduRouting', state())])
        expect(chips.map(({ value }) => value)).toContain(address);
    expect(DestinationText({ networkKey: key })).toBe(`to device 5001 at wss://10.0.0.2:4443/, ${onCard}`);
    expect(DeviceText(key)).toBe(`Device 5001 at wss://10.0.0.2:4443/ ${inText}`);
});

it('names no device at the top once its broadcast is switched on, on BACnet/SC too', () => {
    ActiveNetworkType.value = 'SC';
    const { state, opening, SetField } = Open(ON_HUB, 'SendUnconfirmedTextMessage');
    // Reads the labels anew at each call, so the same helper serves before and after the switch.
    const named = () => ContextChips(state(), opening.value.context).map(({ label }) => label);
    // Makes sure that the device is named to begin with; otherwise its absence after the switch
    // would prove nothing.
    expect(named()).toContain('Device');
    SetField('broadcast', true);
    expect(named()).not.toContain('Device');
});
