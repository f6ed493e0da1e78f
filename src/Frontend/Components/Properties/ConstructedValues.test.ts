/*
 * Checks how the property pane shows values made of several parts, such as schedules, calendars,
 * recipients, references, addresses and time stamps. A pane comes from `OpenPane`, is given values
 * by `show` or `read`, and is judged by its text, its buttons and the read tasks it queues. The
 * builders at the top make decoded values, and `piecesOf` flattens a rendered value to text joined
 * by bars. Later tests cover what depends on more than the value itself: the device's object list,
 * its clock, and which edits can be sent.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { nextTick } from 'vue';
import { any, Decode, Frames } from '../../../../test/Packets';
import { Tagged } from '../../../../test/site/Values';
import { ReadPropertyACK } from '../../BACnetResponse/Acknowledgements';
import { emitter } from '../../Common/EventBus';
import { KelvinToHex, XyToHex } from '../../Common/Values/Colors';
import { programInfo } from '../../stores/ProgramInfo';
import { DEVICE, OpenPane } from './testing';

/**
 * 255 in a field means unspecified, which matches any date.
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
const anyTime = { hour: 255, minute: 255, second: 255, hundredths: 255 };
const at = (hour: number, minute = 0, second = 0, hundredths = 0) => ({ hour, minute, second, hundredths });
/**
 * Years count from 1900 and weekdays from Monday as 1, so this is Thursday 17 September 2026,
 * 14:30.
 */
const dateTime = { date: { year: 126, month: 9, day: 17, weekday: 4 }, time: at(14, 30) };
const never = { dateTime: { date: anyDate, time: anyTime } };
/**
 * Object type 0 is an analog input and property 85 is Present_Value.
 */
const point = (instance: number) => ({ objectIdentifier: { type: 0, instance }, propertyIdentifier: 85 });
const address = (networkNumber: number, hex: string) => ({ networkNumber, macAddress: Buffer.from(hex, 'hex') });
/**
 * 130 lies in the range for vendors' own object types, so the pane shows the number in place of a
 * name.
 */
const member = (...properties: number[]) => ({
    objectIdentifier: { type: 130, instance: 7 },
    listOfPropertyReferences: properties.map(propertyIdentifier => ({ propertyIdentifier, propertyArrayIndex: 0 })),
});
/**
 * `days` runs from Monday, so `1100000` is Monday and Tuesday. `more` is spread last so that a
 * case can replace any default.
 */
const destination = (recipient: object, days: string, more?: object) => ({
    validDays: [...days].map(day => day === '1'),
    fromTime: at(0),
    toTime: at(23, 59, 59, 99),
    recipient,
    processIdentifier: 1,
    issueConfirmedNotifications: false,
    transitions: [true, true, true],
    ...more,
});

/** The pieces of a value's text, in reading order. */
function piecesOf(pane: ReturnType<typeof OpenPane>, property: number): string {
    // Raw HTML, because the formatted kind adds line breaks and indents of its own.
    const html = pane.view.get(`[data-property="${property}"] [data-value]`).html({ raw: true });
    // Cuts at each tag, so that the text of neighbouring cells stays apart: cells with Device 9
    // and Local give `Device 9|Local`.
    return html
        .split(/<[^>]*>/)
        .map(piece => piece.trim())
        .filter(Boolean)
        .join('|');
}

// Each row gives an object type, a property number, a decoded value and the expected pieces.
// Hundredths of 255 are left off, as in 09:00:00 beside 08:00:00.00, a target level of 0 still
// appears, and priorities count from 1. Button labels are part of the text, so a lost or added
// button fails the row too. `%#` puts the row number in the title, as several rows share type and
// property.
it.each<[string, number, unknown, string]>([
    ['schedule', 32, { startDate: anyDate, endDate: anyDate }, 'Any date (always in effect)|Edit'],
    ['schedule', 32, { startDate: { ...anyDate, weekday: 1 }, endDate: anyDate }, 'Any Monday to Any date|Edit'],
    ['schedule', 38, [], 'No exceptions.|Add exception'],
    [
        'schedule',
        38,
        [
            {
                period: { calendarReference: { type: 6, instance: 3 } },
                listOfTimeValues: [8, 9].map(hour => ({ time: at(hour, 0, 0, hour === 9 ? 255 : 0), value: Tagged.Null })),
                eventPriority: 5,
            },
        ],
        '#|When|Times and values|Priority|1|The dates of Calendar 3|08:00:00.00 → Release|09:00:00 → Release|5|Edit|Add exception',
    ],
    ['calendar', 23, [], 'No dates. Nothing matches this calendar.|Add date'],
    [
        'calendar',
        23,
        [{ date: { ...anyDate, month: 12, day: 25 } }, { weekNDay: Uint8Array.of(255, 6, 1) }],
        'Date|*-Dec-25|Remove|Pattern|Monday, last 7 days, any month|Remove|Add date',
    ],
    [
        'notification-class',
        102,
        [
            destination({ device: { type: 8, instance: 1514 } }, '1111111'),
            destination({ address: address(0, 'C0A803FFBAC0') }, '1100000', { transitions: [false, true, false] }),
            destination({ address: address(5, '') }, '1111111', { fromTime: at(8), issueConfirmedNotifications: true }),
        ],
        'Recipient|Process|Notifications|Transitions|When|Device 1514|1|Unconfirmed|All|Always|Remove|' +
            '192.168.3.255:47808|1|Unconfirmed|to fault|Mon, Tue|Remove|' +
            'Network 5, Broadcast|1|Confirmed|All|Every day, 08:00:00.00 to 23:59:59.99|Remove|Add recipient',
    ],
    [
        'trend-log-multiple',
        132,
        [point(1), point(2)],
        'Device|Object|Property|This device|Analog input 1|Present value (85)|This device|Analog input 2|Present value (85)',
    ],
    ['loop', 109, new Uint8Array(), 'No references.|Edit'],
    ['group', 53, [member(9000)], '#|Object|Properties|1|Type 130 7|Property 9000, index 0|Remove|Add member'],
    [
        'group',
        85,
        [
            {
                objectIdentifier: { type: 0, instance: 1 },
                listOfResults: [{ propertyIdentifier: 600, result: { propertyValue: Buffer.concat([any(4, 1), any(1, true)]) } }],
            },
        ],
        'Object|Property|Value|Analog Input 1|600|1.0; true',
    ],
    ['device', 30, [], "No bindings. The device isn't holding an address for any other device."],
    [
        'device',
        30,
        ['05', '0A0B0C'].map((mac, network) => ({
            deviceIdentifier: { type: 8, instance: 9 },
            deviceAddress: address(network, mac),
        })),
        'Device|Network|Address|Device 9|Local|5 (0x05)|Device 9|1|0A 0B 0C',
    ],
    ['device', 4194345, [], 'No authorization policies.'],
    ['network-port', 406, [Uint8Array.of(10, 0, 0, 53)], '10.0.0.53|(1)'],
    ['network-port', 418, { host: { ipAddress: Uint8Array.of(10, 0, 0, 1) }, port: 47809 }, '10.0.0.1:47809'],
    [
        'network-port',
        418,
        { host: { ipAddress: Buffer.from('20010db8000000000000000000000001', 'hex') }, port: 1 },
        '[2001:db8::1]:1',
    ],
    [
        'network-port',
        4194307,
        { timestamp: dateTime, result: { errorClass: 4, errorCode: 84 } },
        'Healthy|Updated 2026-Sep-17 (Thu) 14:30:00.00',
    ],
    [
        'analog-value',
        130,
        [never, { time: anyTime }, { sequenceNumber: 12 }],
        'To off-normal|Never|To fault|Unspecified|To normal|Sequence 12',
    ],
    ['analog-value', 430, [never, { dateTime }], 'Priority 1|Never|Priority 2|2026-Sep-17 (Thu) 14:30:00.00'],
    ['analog-value', 431, { null: null }, 'None'],
    ['analog-value', 434, Array(16).fill({ none: null }), '16 priorities, nothing written at any of them.'],
    ['analog-value', 434, [{ none: null }, { address: address(2, '7F') }], 'Priority 2|Network 2, 127 (0x7F)'],
    ['lighting-output', 380, { operation: 1, targetLevel: 0 }, 'Fade to, level 0.0'],
    ['channel', 85, Tagged.Boolean(true), 'True'],
    ['channel', 85, Tagged.Enumerated(1000), '1000'],
    [
        'event-enrollment',
        83,
        {
            changeOfLifeSafety: {
                timeDelay: 5,
                listOfLifeSafetyAlarmValues: [2],
                listOfAlarmValues: [],
                modePropertyReference: point(1),
            },
        },
        'Event algorithm: Change of life safety|Time delay|5|List of life safety alarm values|Alarm|List of alarm values|Empty list.|' +
            'Mode property reference|Analog input 1, Present value (85)',
    ],
])('%s, property %i (%#)', async (type, property, value, text) => {
    const pane = OpenPane();
    await pane.show([type, 1], { [property]: value });
    expect(piecesOf(pane, property)).toBe(text);
});

// The expected text is anchored at both ends, so an Add or Edit button beside the outline would
// fail it.
it.each([
    ['schedule', 123],
    ['schedule', 38],
    ['calendar', 23],
    ['notification-class', 102],
    ['trend-log', 132],
    ['network-port', 400],
    ['device', 120],
])('shows a %s whose property %i has another form as an outline, never as an empty list to edit', async (type, property) => {
    const pane = OpenPane();
    // One value decodes to a plain Real and the other doesn't decode. Both go to the same pane, so
    // the second must replace the first.
    for (const value of [any(4, 1.5), Tagged.Raw('7e 09 01 7f')]) {
        await pane.show([type, 1], { [property]: value, description: 'Still here' });
        expect(piecesOf(pane, property)).toMatch(/^(Real:\|1.5|\(value not decoded\))\|View JSON$/);
        // Property 28 is the description: one odd value mustn't take the rest of the object down
        // with it.
        expect(pane.valueOf(28)).toBe('Still here');
    }
});

// The device's object list holds device 1200, analog input 1 and analog value 1, so a reference to
// analog input 2, calendar 3 or notification class 7 points at something missing.
describe('an object that a value refers to', () => {
    const here = { type: 8, instance: 1200 };
    /** Index 0 holds the size. */
    const objectList = [any(2, 3), ...[here, { type: 0, instance: 1 }, { type: 2, instance: 1 }].map(id => any(12, id))];
    // Delivers one element of property 76, the object list, as when the list is read index by
    // index.
    const readIndex = ({ properties, deviceTree }: ReturnType<typeof OpenPane>, arrayIndex: number) => {
        const packet = Decode(Frames.ReadPropertyAck(['device', 1200], 76, objectList[arrayIndex]!, { arrayIndex }));
        ReadPropertyACK(DEVICE, { BACnetPacket: packet }, properties, deviceTree);
    };
    // Without `device` the reference names no device, which means the one that holds it.
    const reference = (instance: number, device?: number) => ({
        ...point(instance),
        ...(device && { deviceIdentifier: { type: 8, instance: device } }),
    });
    const calendar = { period: { calendarReference: { type: 6, instance: 3 } }, listOfTimeValues: [], eventPriority: 5 };
    const gone = /not on this device/;

    // The last column says whether the notice is expected. It isn't for an object of device 1300,
    // which this list can't speak for, for instance 4194303, which marks an unset reference, or
    // for the notification class of an object whose three event flags are off.
    it.each<[string, string, Record<string, unknown>, boolean]>([
        ['a log', 'trend-log', { 132: reference(2) }, true],
        ['a log that names its device', 'trend-log', { 132: reference(2, 1200) }, true],
        ['a log of several', 'trend-log-multiple', { 132: [reference(1), reference(2)] }, true],
        ["a loop's setpoint", 'loop', { 109: { setpointReference: reference(2) } }, true],
        ['an exception', 'schedule', { 38: [calendar] }, true],
        ['a group', 'group', { 53: [{ ...member(85), objectIdentifier: { type: 0, instance: 2 } }] }, true],
        ['a view', 'structured-view', { 211: [{ objectIdentifier: { type: 29, instance: 5 } }] }, true],
        ['an object with alarms', 'analog-input', { 17: 7, 35: [true, false, false] }, true],
        ['an object without any', 'analog-input', { 17: 7, 35: [false, false, false] }, false],
        ['a log of what is there', 'trend-log', { 132: reference(1) }, false],
        ["a log of another device's", 'trend-log', { 132: reference(2, 1300) }, false],
        ['a log of nothing yet', 'trend-log', { 132: reference(4194303) }, false],
    ])('is called gone if the whole Object_List lacks it: %s', async (_, type, values, isGone) => {
        const pane = OpenPane();
        await pane.show([type, 1], values);
        // Index 0 gives a size of 3 and two elements arrive, so the missing object might still be
        // the third: no notice and no task yet.
        for (const index of [0, 1, 2]) readIndex(pane, index);
        await nextTick();
        expect([pane.view.text().match(gone), pane.tasks()]).toEqual([null, []]);
        readIndex(pane, 3);
        await nextTick();
        expect(gone.test(pane.view.text())).toBe(isGone);
        expect(pane.tasks()).toHaveLength(isGone ? 1 : 0);
    });

    it('is asked for its name, since it may be newer than the list: at once, by Refresh, and else each minute', async () => {
        vi.useFakeTimers({ now: new Date('2026-12-30T12:00:00') });
        onTestFinished(() => void vi.useRealTimers());
        const pane = OpenPane();
        pane.read(['device', 1200], { 76: [here] });
        const asked = () => pane.tasks().map(({ parameters }) => parameters.properties);
        const name = [{ objectType: 0, objectInstance: 2, propertyIdentifier: 77 }];
        // Seconds since the previous step, and reads queued in all so far. At 6 s the first
        // question still counts; at 66 s a second one is due.
        for (const [seconds, reads] of [
            [1, 1],
            [5, 1],
            [60, 2],
        ] as const) {
            vi.advanceTimersByTime(seconds * 1000);
            await pane.show(['trend-log', 1], { 132: reference(2) });
            expect(asked()).toEqual(Array(reads).fill(name));
        }
        await pane.press('Refresh');
        expect(asked()).toEqual([name, name, name]);
        // A name that arrives proves the object exists, so the notice goes while the list is still
        // the old one.
        pane.read(['analog-input', 2], { 'object-name': 'New' });
        await nextTick();
        expect(pane.valueOf(132)).not.toMatch(gone);
    });
});

/**
 * Makes a date in the device's form: `2026-12-30` becomes year 126, month 12, day 30, and `*`
 * becomes 255. The weekday is left unspecified.
 */
const day = (text: string) => {
    const [year = 0, month = 0, date = 0] = text.split('-').map(part => (part === '*' ? 255 : Number(part)));
    return { year: year === 255 ? year : year - 1900, month, day: date, weekday: 255 };
};

// The device says 2026-12-30. Both ends belong to a period, and a fixed end can rule today out
// even if the start has no year, as in `*-6-1` to `2025-8-31`. With no year at either end, months
// 13 and 14, or zeros for month and day, the pane makes no claim.
it.each([
    ['2026-1-1', '2026-12-30', false],
    ['2026-12-30', '*-*-*', false],
    ['2026-12-31', '*-*-*', true],
    ['*-*-*', '2026-12-29', true],
    ['2027-1-1', '2027-12-31', true],
    ['*-6-1', '*-8-31', false],
    ['2026-13-1', '2026-14-32', false],
    ['*-6-1', '2025-8-31', true],
    ['1900-0-0', '1900-0-0', false],
])("says that a period from %s to %s leaves out today, by the device's clock: %s", async (start, end, isOutside) => {
    const pane = OpenPane();
    // The computer's date differs from the device's, which shows whose is used. Without fake
    // timers this call changes only Date, and real timers keep running.
    vi.setSystemTime('2019-01-01T12:00:00');
    onTestFinished(() => void vi.useRealTimers());
    pane.read(['device', 1200], { 56: day('2026-12-30'), 57: at(12) });
    await pane.show(['schedule', 1], { 32: { startDate: day(start), endDate: day(end) } });
    const text = "Not in effect: the device's clock says 2026-Dec-30";
    expect(piecesOf(pane, 32).includes(text)).toBe(isOutside);
    // Two days later on the computer, the device's clock is taken to have moved on by as much:
    // 2026-12-30 becomes 2027-01-01, a day past the period's end.
    vi.setSystemTime('2019-01-03T12:00:00');
    await pane.show(['schedule', 1], { 32: { startDate: day('2026-1-1'), endDate: day('2026-12-31') } });
    expect(piecesOf(pane, 32)).toContain('clock says 2027-Jan-01');
});

it("goes by the computer's date while the device hasn't told its own, and asks for that", async () => {
    const pane = OpenPane();
    vi.setSystemTime('2019-01-01T12:00:00');
    onTestFinished(() => void vi.useRealTimers());
    // The device has answered, but with nothing specified, which counts as not having told its
    // date.
    pane.read(['device', 1200], { 56: day('*-*-*'), 57: anyTime });
    await pane.show(['schedule', 1], { 32: { startDate: day('2026-1-1'), endDate: anyDate } });
    expect(piecesOf(pane, 32)).toContain('Not in effect today, 2019-Jan-01');
    const asked = pane.tasks().flatMap(({ parameters }) => parameters.properties ?? []);
    // Properties 56 and 57, the local date and time, are requested from the device although a
    // schedule is on show.
    expect(asked).toMatchObject([56, 57].map(propertyIdentifier => ({ objectInstance: 1200, propertyIdentifier })));
});

it("names a schedule's values as the object does that it writes to", async () => {
    const pane = OpenPane();
    // Object type 4 is a binary output, and that reference is what lets the enumerated 1 be named
    // Active.
    await pane.show(['schedule', 1], {
        'list-of-object-property-references': [{ ...point(1), objectIdentifier: { type: 4, instance: 1 } }],
        'weekly-schedule': [{ daySchedule: [] }, { daySchedule: [{ time: at(8), value: Tagged.Enumerated(1) }] }],
    });
    expect(piecesOf(pane, 123)).toBe('Monday|No transitions|Tuesday|08:00:00.00 → Active (1)|Edit weekly schedule');
});

it('offers only the changes that can be sent as they were read', async () => {
    const pane = OpenPane();
    const opened = vi.fn();
    onTestFinished(emitter.on('commands:open', opened));
    onTestFinished(() => void (programInfo.IsTestToolBuild = undefined));
    // One entry for each button with that label, true if it is disabled; no buttons give an empty
    // array.
    const refusals = (label: string) => pane.buttons(label).map(button => button.attributes('disabled') !== undefined);

    // The first member has a single property and can be removed. The second has two, and its
    // Remove is disabled.
    await pane.show(['group', 4], { 53: [member(85), member(85, 103)] });
    expect(refusals('Remove')).toEqual([false, true]);
    await pane.press('Add member');
    expect(opened).toHaveBeenLastCalledWith({
        path: DEVICE,
        commandName: 'SendAddListElement',
        parameterOverrides: expect.objectContaining({ objectType: 11, objectInstance: 4, propertyIdentifier: 53 }),
    });
    expect(pane.view.find('[data-open]').exists()).toBe(false);
    // With the flag false the group's buttons are gone, not just disabled. The schedule's Edit and
    // Add exception below still work.
    programInfo.IsTestToolBuild = false;
    await pane.view.vm.$nextTick();
    expect([...refusals('Remove'), ...refusals('Add member')]).toEqual([]);

    const event = (...octets: number[]) => ({
        period: { calendarEntry: { weekNDay: Uint8Array.from(octets) } },
        listOfTimeValues: [{ time: at(0, 0, 0, 255), value: Tagged.Null }],
        eventPriority: 1,
    });
    // A week-and-day pattern has three octets. The second one here has two, so its Edit is
    // refused.
    await pane.show(['schedule', 1], { 38: [event(1, 2, 3), event(1, 2)] });
    expect(refusals('Edit')).toEqual([false, true]);
    await pane.press('Edit');
    expect(opened.mock.lastCall?.[0].parameterOverrides.timeValues).toEqual([{ time: '00:00:00.00', dataType: 0, value: '' }]);
    await pane.press('Add exception');
    // Two exceptions exist, so the new one goes to index 3 and the array has to grow.
    expect(opened.mock.lastCall?.[0].parameterOverrides).toEqual({
        enlargeArray: true,
        usePropertyArrayIndex: true,
        propertyArrayIndex: 3,
    });
});

it('draws the rest of a long table when asked', async () => {
    const pane = OpenPane();
    // Array.from passes an undefined element and the index, so the instances run from 0 to 129 and
    // Device 129 is the last row.
    const binding = (_: unknown, instance: number) => ({
        deviceIdentifier: { type: 8, instance },
        deviceAddress: address(0, '01'),
    });
    await pane.show(['device', 1200], { 30: Array.from({ length: 130 }, binding) });
    expect(pane.valueOf(30)).not.toContain('Device 129');
    await pane.press('Show all 130 rows');
    expect(pane.valueOf(30)).toContain('Device 129');
});

it('shows the colour of a value that is one', async () => {
    // The blue and red primaries of sRGB and its D65 white point come out as the pure colours.
    expect([XyToHex(0.15, 0.06), XyToHex(0.64, 0.33), XyToHex(0.3127, 0.329)]).toEqual(['#0000ff', '#ff0000', '#ffffff']);
    // No colour rather than a wrong one: y can't be 0, x and y can't add up to more than 1, and
    // neither NaN nor 0 K describes a light.
    expect([XyToHex(0, 0), XyToHex(0.7, 0.4), XyToHex(NaN, 0.3), KelvinToHex(0)]).toEqual([null, null, null, null]);
    expect([KelvinToHex(2700), KelvinToHex(6500)]).toEqual(['#ffad59', '#fff9fe']);
    const pane = OpenPane();
    await pane.show(['color-temperature', 1], { 'present-value': 1000 });
    // 1000 K is drawn as 1667 K, and the tip says so, since the swatch's colour isn't that of the
    // value itself.
    expect(pane.words('[data-swatch]')).toBe(KelvinToHex(1667));
    expect(pane.view.get('[data-swatch]').attributes('data-tip')).toContain('drawn for 1667 K');
});
