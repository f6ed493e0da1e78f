/*
 * Drives the property pane as a user would: it feeds in replies, selects keys, presses buttons,
 * and checks the drawn words, the emitted events and the tasks sent. `OpenPane` gives each test
 * its own pane, whose `show` reads values into an object and selects it, while `read` and `select`
 * do one half each. Tests about age, polls and silence run on fake time and move the clock by
 * hand. Others set the Brindor or device health stores directly, because the pane draws from them
 * too.
 */
import { flushPromises } from '@vue/test-utils';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { nextTick } from 'vue';
import { any, Refused } from '../../../../test/Packets';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import { ClockUserCount } from '../../../PageCommon/SharedClock';
import { BACnetEnumerations } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { useBrindorStore } from '../../stores/Brindor';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { DeviceReadMode } from '../../stores/DeviceSettings';
import { DEVICE, OpenPane } from './testing';

// Runs after failed tests as well, so that fake time from one doesn't leak into the next.
afterEach(() => void vi.useRealTimers());

/**
 * Six properties, few enough for the pane to offer no filter. The first two flags are set, which
 * gives the marks "In Alarm, Fault".
 */
const point = {
    'object-name': 'Zone',
    'present-value': 21.5,
    units: 62,
    'out-of-service': false,
    'event-state': 3,
    'status-flags': [true, true, false, false],
};
/**
 * Nine properties. The filter test adds three more to reach its 12.
 */
const longPoint = { ...point, description: 'North', 'cov-increment': 1, reliability: 0 };

// Each row gives the object type, its values, and the expected label and text at the top. An
// unknown Present Value gives way to the name, but one that may not be read stays and shows its
// error. For a Network Port the choice follows the network type: address and UDP port, MAC
// address, or hub URI, and the name when there is nothing better.
it.each<[string, Record<string, unknown>, string, string]>([
    ['analog-value', point, 'Present Value', '21.50Degrees Celsius'],
    ['analog-value', { 'object-name': 'Zone', 'present-value': new Refused() }, 'Object Name (77)', 'Zone'],
    [
        'analog-value',
        { 'object-name': 'Zone', 'present-value': new Refused(2, 27) },
        'Present Value',
        'Error Class: Property (2), Error Code: Read Access Denied (27)',
    ],
    ['event-enrollment', { reliability: 0, 'object-name': 'E' }, 'Reliability (103)', 'No Fault Detected (0)'],
    [
        'network-port',
        { 'network-type': 5, 'ip-address': any(6, Uint8Array.of(192, 168, 1, 20)), 'bacnet-ip-udp-port': 47808 },
        'IP Address (400)',
        '192.168.1.20: 47808',
    ],
    ['network-port', { 'network-type': 2, 'mac-address': any(6, Uint8Array.of(16)) }, 'MAC Address (423)', '16 (0x10)'],
    ['network-port', { 'network-type': 11, 'sc-primary-hub-uri': 'wss://hub' }, 'SC Primary Hub URI (4194325)', 'wss://hub'],
    ['network-port', { 'network-type': 7, 'object-name': 'Port' }, 'Object Name (77)', 'Port'],
])('puts the most telling value of a %s at the top (%#)', async (type, values, label, text) => {
    const pane = OpenPane();
    await pane.show([type, 1], values);
    expect([pane.words('.hero h2'), pane.words('[data-hero]')]).toEqual([label, text]);
});

it('switches a device to one property at a time and back', async () => {
    const pane = OpenPane();
    pane.read(['device', 1200], { 'system-status': 0 });
    await pane.select(DEVICE);
    const modes = [];
    // The same button is a toggle: the first press sets the mode, the second returns to automatic.
    for (let presses = 0; presses < 2; presses++) {
        await pane.press('ReadProperty only');
        // Asked with the path of an object, to show that the mode set on the device's page holds
        // for the objects in it.
        modes.push(DeviceReadMode(`${DEVICE}/2/1`));
    }
    expect(modes).toEqual(['readProperty', 'auto']);
});

it('lets values age without new data, until a reply makes them fresh', async () => {
    // Switched on before the pane opens, so that the time of the reply and the pane's clock are
    // both fake.
    vi.useFakeTimers();
    // The limit is in seconds: 600 is the "10 min" in the label of the stale button further down.
    const pane = OpenPane({ settings: { dataAgeLimit: 600 } });
    await pane.show(['analog-value', 1], point);
    const marks = () => pane.view.findAll('.hero [data-mark]').map(mark => `${mark.text()} ${mark.attributes('data-mark')}`);
    const isOld = (selector: string) => pane.view.get(selector).classes('k-stale');
    expect(marks()).toEqual(['False good', 'High Limit bad', 'In Alarm, Fault bad']);
    // The steps add up: 3, 4, 120 and 121 seconds after the reply. The value at the top is still
    // fresh at exactly 120 and old at 121, although the age reads "2 minutes ago" both times.
    for (const [seconds, age, isStale] of [
        [3, 'now', false],
        [1, '4 seconds ago', false],
        [116, '2 minutes ago', false],
        [1, '2 minutes ago', true],
    ] as const) {
        await vi.advanceTimersByTimeAsync(seconds * 1000);
        expect([pane.words('.hero dl > :last-child dd'), isOld('[data-hero]')]).toEqual([age, isStale]);
    }
    // 121 + 479 = 600 seconds, exactly the limit, and the row isn't old yet; one second more makes
    // it so. The rows follow the setting, while the value at the top went grey long before.
    await vi.advanceTimersByTimeAsync(479_000);
    expect(isOld('[data-property="85"] [data-value]')).toBe(false);
    await vi.advanceTimersByTimeAsync(1000);
    expect(isOld('[data-property="85"] [data-value]')).toBe(true);
    await pane.press('Stale (10 min): Refresh');
    expect(pane.view.emitted('refresh')).toEqual([[`${DEVICE}/2/1`]]);

    // The reply holds the Present Value alone. That becomes fresh, another value in the hero stays
    // old, and the unit is still known from the first reply.
    await pane.show(['analog-value', 1], { 'present-value': 22 });
    expect([isOld('[data-hero]'), isOld('.hero dd > div'), pane.valueOf(85)]).toEqual([false, true, '22.00 Degrees Celsius']);
    await pane.select('');
    // With nothing selected, no part of the pane may go on using the shared clock; a count above 0
    // would mean a user that wasn't released.
    expect(ClockUserCount()).toBe(0);
});

// Another object that has been read, one that hasn't, the device of the object, another device,
// and nothing at all: leaving the object by any of these ways ends the refresh.
it.each([`${DEVICE}/2/2`, `${DEVICE}/2/99`, DEVICE, '/IP/10.0.0.5:47808/0', ''])(
    'turns auto refresh off when "%s" is selected',
    async next => {
        const pane = OpenPane();
        pane.read(['analog-value', 2], point);
        await pane.show(['analog-value', 1], point);
        await pane.press('Auto refresh');
        // New data for the same object isn't a change of selection, so it must not switch the
        // refresh off.
        await pane.show(['analog-value', 1], point);
        expect(pane.view.emitted('autoRefresh')).toEqual([[true]]);
        await pane.select(next);
        expect(pane.view.emitted('autoRefresh')).toEqual([[true], [false]]);
    },
);

it("filters a long object only, and copies all of it, with the user's names", async () => {
    // Taken before the spy is set. Looked up inside the mock, the name would lead to the mock
    // itself and recurse without end.
    const { GetNameByValue } = BACnetEnumerations;
    const names = vi.spyOn(BACnetEnumerations, 'GetNameByValue');
    // Gives type 600 a user's name and passes everything else on to the real function.
    names.mockImplementation((value, table) => (value === '600' ? 'chiller' : GetNameByValue(value, table)));
    onTestFinished(() => void names.mockRestore());
    const pane = OpenPane();
    const rows = () => pane.view.findAll('[data-property]').map(row => row.attributes('data-property'));
    // A type known by its user-given name, an array, and a property given by its number that the
    // device refuses: each takes its own way into the copied text.
    const more = {
        'object-identifier': { type: 600, instance: 3 },
        'event-message-texts': ['High', 'Fault', 'Normal'],
        59: new Refused(),
    };
    await pane.show(['analog-value', 1], { ...longPoint, ...more });
    // Case and extra spaces don't count, and both words must occur in the row's label, number or
    // value. Only Present Value (85) has both, so 1 of the 9 + 3 = 12 rows remains.
    await pane.view.get('input').setValue(' PRESENT   85');
    expect([rows(), pane.words('.k-bar [role=status]')]).toEqual([['85'], '1 of 12']);

    // The filter is still set, yet the copy must hold all rows, among them Description and Low
    // Limit, which are hidden now.
    await pane.press('Copy');
    await flushPromises();
    const lines = (await navigator.clipboard.readText()).split('\n');
    // The copied text opens with the path, the value at the top and an empty line. The number is
    // copied as 21.5, without the padding to 21.50 that the page shows.
    expect(lines.slice(0, 3)).toEqual([`Object: ${DEVICE}/2/1`, 'Present Value: 21.5', '']);
    expect(lines).toEqual(
        expect.arrayContaining([
            'Description (28): North',
            'Object Identifier (75): chiller:3',
            'Event Message Texts (351): High, Fault, Normal',
            'Low Limit (59): Error Class: Property (2), Error Code: Unknown Property (32)',
        ]),
    );
    expect(pane.buttons('Copied')).toHaveLength(1);

    // The filter of the object before must not linger: all six rows are drawn, though there is no
    // input left to clear it with.
    await pane.show(['analog-value', 2], point);
    expect([rows().length, pane.view.find('input').exists()]).toEqual([6, false]);
});

it('opens one row, which stays open through a reply, and reads its property again', async () => {
    const pane = OpenPane();
    await pane.show(['analog-value', 1], point);
    // Opened by a click, and closed again when the space key opens row 85: one row is open at a
    // time.
    await pane.view.get('[data-property="77"] [role=button]').trigger('click');
    await pane.view.get('[data-property="85"] [role=button]').trigger('keydown', { key: ' ' });
    await pane.press('Show Raw');
    await pane.show(['analog-value', 1], { 'present-value': 7 });
    expect(pane.view.findAll('[data-open]')).toHaveLength(1);
    // The raw text must already hold the 7 of the second reply, which shows that the open row is
    // redrawn and not merely kept.
    expect(pane.words('[data-open]')).toMatch(/Real \(4\).*"_value": "7.0"/);
    expect(pane.buttons('Write')).toHaveLength(1);
    // The hero has a Refresh button as well. The -1 picks the last one, which lies in the open row
    // and reads its single property.
    await pane.press('Refresh', -1);
    expect(pane.tasks()).toMatchObject([
        { parameters: { properties: [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85 }] } },
    ]);
});

it('closes a row that was clicked anywhere with the next key', async () => {
    const pane = OpenPane();
    await pane.show(['analog-value', 1], point);
    // Clicks the value and not the row's button, as a user may hit any part of the row.
    const value = pane.view.get('[data-property="77"] [data-value]');
    await value.trigger('click');
    expect(pane.view.findAll('[data-open]')).toHaveLength(1);
    // A browser gives the focus to the nearest element that takes it.
    value.element.closest('[tabindex]')?.dispatchEvent(new KeyboardEvent('keydown', { key: ' ' }));
    // `dispatchEvent` doesn't wait for Vue as `trigger` does, so the redraw has to be awaited
    // here.
    await nextTick();
    expect(pane.view.findAll('[data-open]')).toHaveLength(0);
});

it('offers a log its viewer, and no button of another object type', async () => {
    // A count of 0 must reach the viewer as 0. Treated as missing, it would arrive as null.
    const log = { 'object-name': 'Log', 'record-count': 0 };
    const pane = OpenPane();
    await pane.show(['trend-log', 1], log);
    // The complete list, in order: a button of another type, such as a File's download, would make
    // this fail.
    expect(pane.view.findAll('.hero button').map(button => button.text())).toEqual([
        'Refresh',
        'Copy',
        'Add Object to Monitoring List',
        'View Activity Log',
        'View log',
        'Auto refresh',
    ]);
    await pane.press('View log');
    expect(pane.view.emitted('handleAction')).toEqual([
        [{ action: 'logViewer', path: `${DEVICE}/20/1`, objectName: 'Log', recordCount: 0 }],
    ]);
});

// An element of an array can be written by its index, so the context holds index 2 and just "On".
// The elements of a list have no index, so the context holds both values, 3 and 5.
it.each([
    [
        'array',
        'state-text',
        110,
        ['Off', 'On'],
        { arrayIndex: 2, property: { PropertyValue: { CharacterString: { _text: 'On' } } } },
    ],
    ['list', 'alarm-values', 7, [3, 5], { property: { PropertyValue: { UnsignedInteger: [{ _text: '3' }, { _text: '5' }] } } }],
])(
    'the menu of an element writes it alone in an array, and in a list the whole (%s)',
    async (_, name, number, values, context) => {
        const pane = OpenPane();
        await pane.show(['multi-state-value', 1], { [name]: values });
        // Elements are counted from 1, as in BACnet arrays: the second is "On" in one case and 5
        // in the other.
        await pane.view.get(`[data-property="${number}"] [data-element="2"]`).trigger('contextmenu');
        const menu = pane.view.findAllComponents({ name: 'KitMenu' }).find(each => each.props('label') === 'Property')!;
        (menu.props('items') as { label: string; run(): void }[]).find(({ label }) => label === 'Write')!.run();
        expect(pane.view.emitted('handleAction')).toMatchObject([[{ action: 'write', context }]]);
    },
);

describe('the note of a Notification Class', () => {
    const time = (hour: number, minute = 0, second = 0, hundredths = 0) => ({ hour, minute, second, hundredths });
    // Turns "1100000" into seven truth values, the first two of them true: Monday and Tuesday.
    const bits = (text: string) => [...text].map(bit => bit === '1');
    // Builds one entry of a Recipient List. The defaults restrict nothing: all days, all
    // transitions, from midnight to the last hundredth of the day. Each case thus states just the
    // restriction that it is about.
    const to = (
        recipient: object,
        { days = '1111111', transitions = '111', from = time(0), until = time(23, 59, 59, 99) } = {},
    ) => ({
        validDays: bits(days),
        fromTime: from,
        toTime: until,
        recipient,
        processIdentifier: 1,
        issueConfirmedNotifications: false,
        transitions: bits(transitions),
    });
    const device = (instance: number) => ({ device: { type: 8, instance } });
    // An address in hexadecimal: four octets of the IP address and two of the port, or none for a
    // broadcast. Network number 0 means the local network.
    const address = (hex: string, networkNumber = 0) => ({ address: { networkNumber, macAddress: Buffer.from(hex, 'hex') } });
    const ALL = 'so it receives this class';
    const NONE = "isn't in this class's Recipient List";

    // Who is told, the list, and a part of the expected note; the empty text means that there must
    // be no note. An unrestricted entry for this Brindor outweighs one with limited hours. No note
    // appears where the alarms may reach this computer in another way: by a broadcast, by its own
    // address or by a virtual device.
    it.each<[string, object[], string]>([
        ['nobody', [], NONE],
        ['another device', [to(device(5))], NONE],
        ["another computer's address", [to(address('0A000063BAC0'))], NONE],
        ['this Brindor', [to(device(5)), to(device(77))], ALL],
        ['this Brindor at some hours and at any', [to(device(77), { from: time(8) }), to(device(77))], ALL],
        ['this Brindor and everybody', [to(address('')), to(device(77))], ALL],
        [
            'some days and transitions',
            [to(device(77), { days: '1100000', transitions: '001' })],
            'for this: to normal, Mon, Tue by',
        ],
        ['no transitions', [to(device(77), { transitions: '000' })], 'for this: no transitions. No other'],
        ['a night', [to(device(77), { from: time(22), until: time(6) })], 'some devices take for no time at all'],
        ['open hours', [to(device(77), { from: time(255, 255, 255, 255), until: time(255, 255, 255, 255) })], ALL],
        ['a virtual device', [to(device(78))], ''],
        ["a virtual device's address", [to(address('1388', 34316))], ''],
        ["this computer's address", [to(address('0A000007BAC0'))], ''],
        ['the same, seen from behind a router', [to(address('0A000007BAC0', 5))], ''],
        ['a broadcast', [to(address('', 65535))], ''],
        ["a subnet's broadcast", [to(address('C0A803FFBAC0'))], ''],
        ['this Brindor at some hours, and everybody', [to(device(77), { from: time(8) }), to(address(''))], ''],
    ])('goes by who is told, and what: %s', async (_, recipients, text) => {
        const pane = OpenPane();
        // This Brindor is device 77 at one host address and simulates device 78 on a network of
        // its own. The cases refer to these numbers; the cast allows for the parts of the state
        // that are left out.
        useBrindorStore().applyState({
            brindor: { instance: 77 },
            ownHosts: ['10.0.0.7'],
            simulation: { networkNumber: 34316, devices: [{ id: 'one', instance: 78 }] },
        } as BrindorState);
        // Before the Recipient List has been read nothing is known about who is told, so there
        // must be no note yet. The second reply adds the list to the same object.
        await pane.show(['notification-class', 4], { 'object-name': 'Alarms' });
        expect(pane.view.text()).not.toContain('Brindor');
        await pane.show(['notification-class', 4], { 'recipient-list': recipients });
        const notes = pane.view.findAll('.note').map(note => note.text());
        // Compares the whole list of notes, so that a second note would fail as well as a missing
        // one.
        expect(notes).toEqual(text ? [expect.stringContaining(text)] : []);
    });

    it('offers to add this Brindor', async () => {
        const pane = OpenPane();
        useBrindorStore().applyState({ brindor: { instance: 77 } } as BrindorState);
        // The list names device 5 alone, so device 77 isn't told, and the note comes with the
        // button that offers to change this.
        await pane.show(['notification-class', 4], { 'recipient-list': [to(device(5))] });
        const opened = vi.fn();
        // `on` returns the function that unsubscribes, which is run when the test ends; the
        // emitter is shared by all tests.
        onTestFinished(emitter.on('commands:open', opened));
        await pane.press('Send its alarms to this Brindor…');
        // The command is opened for the device, with the instance of the class, 4, and this
        // Brindor's own instance as the recipient already filled in.
        expect(opened.mock.calls).toMatchObject([
            [{ path: DEVICE, parameterOverrides: { objectInstance: 4, destinationElements: [{ recipientDeviceInstance: 77 }] } }],
        ]);
    });
});

// "Normal" is marked good in two places, the hero and the row, and only while detection is on and
// the algorithm isn't inhibited. Otherwise "Normal" says nothing about the point, and no such mark
// may appear.
it.each([
    [
        'looks for alarms',
        { 'event-detection-enable': true, 'event-algorithm-inhibit': false },
        ['Normal good', 'Normal (0) good'],
    ],
    ['is told not to', { 'event-detection-enable': false, 'event-algorithm-inhibit': false }, []],
    ['has its algorithm inhibited', { 'event-detection-enable': true, 'event-algorithm-inhibit': true }, []],
])('shows beside "Normal" whether the object looks for alarms: one that %s', async (_, how, marks) => {
    const pane = OpenPane();
    await pane.show(['analog-input', 1], { ...point, 'event-state': 0, 'time-delay': 5, reliability: 0, ...how });
    const normal = pane.view.findAll('[data-mark]').map(mark => `${mark.text()} ${mark.attributes('data-mark')}`);
    expect(normal.filter(text => text.startsWith('Normal'))).toEqual(marks);
    const rows = pane.view.findAll('[data-property]').map(row => row.attributes('data-property'));
    // The two switches, 353 and 354, stand directly behind Event State (36) and ahead of
    // Reliability (103). The rows go by weight first, so that what explains a state lies next to
    // it.
    expect(rows.slice(rows.indexOf('36'), rows.indexOf('103'))).toEqual(['36', '353', '354']);
});

it('asks a port for its pending changes, and for them alone, after each poll that its device answers', async () => {
    vi.useFakeTimers();
    const pane = OpenPane();
    const health = useDeviceHealthStore();
    await pane.show(['network-port', 1], { 'changes-pending': true, 'object-name': 'Port' });
    expect(pane.view.text()).toContain('Changes pending.');
    const asked = () => pane.tasks().map(({ parameters }) => [parameters.networkKey, parameters.properties]);
    // Ends polls one after another. The clock moves on before each, so no two end at the same
    // moment, and the wait for a tick lets the pane react to one before the next comes.
    const pollsEnd = async (...ends: (() => void)[]) => {
        for (const end of ends) {
            vi.advanceTimersByTime(1000);
            end();
            await nextTick();
        }
    };
    // One poll that succeeds, one that gets no answer, and one that the device refuses.
    await pollsEnd(
        () => health.recordSuccess(DEVICE, 0),
        () => health.recordFailure(DEVICE),
        () => health.recordNoStatus(DEVICE, 'Refused'),
    );
    const port = [`${DEVICE}/56/1`, [{ objectType: 56, objectInstance: 1, propertyIdentifier: 416 }]];
    // Two requests for three polls: a refusal is an answer too, but after a failure the device may
    // be gone, and asking it would be in vain. Each request is for property 416 alone.
    expect(asked()).toEqual([port, port]);

    // Once the port has nothing pending there is nothing left to ask for, so a further good poll
    // leaves the count at 2.
    pane.read(['network-port', 1], { 'changes-pending': false });
    await pollsEnd(() => health.recordSuccess(DEVICE, 0));
    expect(pane.view.text()).not.toContain('Changes pending.');
    expect(asked()).toHaveLength(2);
});

it('greys what a device said before it fell silent, and nothing that it has said since', async () => {
    vi.useFakeTimers();
    const pane = OpenPane();
    const health = useDeviceHealthStore();
    await pane.show(['analog-input', 1], point);
    const grey = () => pane.view.findAll('.k-stale').length;
    // Lets a second pass, so that events and replies have distinct times, and answers two things:
    // whether anything is grey, and whether the hero tells of a timeout.
    const after = async (happens: () => unknown) => {
        vi.advanceTimersByTime(1000);
        happens();
        await nextTick();
        return [grey() > 0, pane.words('.hero').includes('Timed out at')];
    };
    // A refusal is an answer and greys nothing, and a single failure isn't yet taken for silence.
    // The second failure is. A reply then frees its values from the grey, but the timeout stays in
    // the hero until a poll succeeds.
    expect(await after(() => health.recordNoStatus(DEVICE, 'Refused'))).toEqual([false, false]);
    expect(await after(() => health.recordFailure(DEVICE))).toEqual([false, false]);
    expect(await after(() => health.recordFailure(DEVICE))).toEqual([true, true]);
    expect(await after(() => pane.read(['analog-input', 1], point))).toEqual([false, true]);
    expect(await after(() => health.recordSuccess(DEVICE, 0))).toEqual([false, false]);
});

it("sums a device up, draws only the rows in view, and none behind an object's page", async () => {
    const pane = OpenPane();
    pane.read(['device', 1200], { 'object-name': 'AHU', 'system-status': 0, 'protocol-revision': 22 });
    await pane.select(DEVICE);
    expect(pane.words('.hero')).toMatch(/Operational \(0\)Device NameAHUProtocol Revision22/);
    expect(pane.view.text()).toContain('No Objects Discovered');

    // The objects are put into the tree without any values, as if discovered but not read. There
    // are enough of them that drawing all rows would clearly pass the bound of 80 below.
    for (let instance = 0; instance < 3000; instance++) pane.deviceTree.InsertObject(DEVICE, 5, instance);
    pane.read(['analog-input', 3], { 'object-name': 'Outside' });
    pane.read(['analog-input', 1], point);
    await flushPromises();
    const rows = pane.view.findAll('tbody tr').map(row =>
        row
            .findAll('td')
            .map(cell => cell.text())
            .join('|'),
    );
    // The device comes first, then its objects by type and instance, not in the order they were
    // added. "Not Available" is an object that was read without a Present Value; "not yet
    // discovered" is one of which nothing was read.
    expect(rows.slice(0, 4)).toEqual([
        'D: 1200|AHU|N/A|',
        'AI: 1|Zone|21.50 Degrees CelsiusIn AlarmFault|',
        'AI: 3|Outside|Not Available|',
        'BV: 0|Object not yet discovered||',
    ]);
    expect(rows.length).toBeLessThan(80);

    // A list that was read completely, with two elements for a size of two, needs no remark.
    pane.read(['device', 1200], { 'object-list': [8, 0].map(type => ({ type, instance: 1 })) });
    await flushPromises();
    expect(pane.view.text()).not.toContain('The device lists');
    const list = pane.properties.Peek(DEVICE)![76]!;
    // Changes the size alone and keeps the two elements, as when reading a long list has stopped
    // early. The entry is replaced by a new object instead of being altered in place.
    pane.properties.Ensure(DEVICE)[76] = { ...list, PropertyValue: { ...list.PropertyValue, _size: 3001 } };
    await flushPromises();
    expect(pane.view.text()).toContain('The device lists 3001 objects. 2 of them have been read.');

    // The first link belongs to the device's own row, so the second is Analog Input 1. The click
    // merely emits the key, and the test has to select it itself, as the main window would.
    await pane.view.findAll('tbody a')[1]!.trigger('click');
    await pane.select(`${DEVICE}/0/1`);
    expect(pane.words('nav')).toBe('IP (10.0.0.5) Device: 1200, Analog Input (1)');
    // The summary must be gone, not hidden: its thousands of objects would otherwise cost work
    // behind each object's page.
    expect(pane.view.find('table').exists()).toBe(false);
    await pane.view.get('nav a').trigger('click');
    expect(pane.view.emitted('select')).toEqual([[`${DEVICE}/0/1`], [DEVICE]]);
    // A device behind a router: the path then carries the network number and the MAC address, and
    // the breadcrumb shows both.
    await pane.select('/IP/10.0.0.1:47808/2001/18/2101');
    expect(pane.words('nav')).toBe('IP (10.0.0.1) Network: 2001 MAC: 0x18 Device: 2101');
});

it('draws a long page from its top in several frames, and to its end', async () => {
    const { view, read, select } = OpenPane();
    // The device object itself isn't read here, so it has no row, and the links are those of the
    // 40 inputs.
    for (let instance = 1; instance <= 40; instance++) read(['analog-input', instance], { 'present-value': instance });
    await select(DEVICE);
    const links = () => view.findAll('tbody a').map(link => link.text());
    // Right after the selection the first row is there and the last isn't, which shows that the
    // page isn't drawn in one go.
    expect(links()[0]).toBe('AI: 1');
    expect(links()).not.toContain('AI: 40');
    // The remaining rows arrive over later frames in real time, so this polls until all 40 are
    // there. The long limit leaves room for a slow machine.
    await vi.waitFor(() => expect(links()).toHaveLength(40), 20_000);
});
