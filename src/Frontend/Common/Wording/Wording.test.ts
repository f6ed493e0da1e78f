/*
 * Checks the exact wording that values, property names, numbers and addresses get. The largest
 * part is a table whose rows become property values through the PropertyValue helper and are then
 * read by ValueLabel, so a row covers building a value as well as wording it. The constants and
 * small builders at the top make the inputs that several rows share. The tests after the table
 * cover property names, descriptions by members, and the conversion of numbers and addresses.
 */
import { expect, it } from 'vitest';
import { any, Decode, Frames, PropertyValue, utf8 } from '../../../../test/Packets';
import { BodyOf, Member } from '../../../Common/Packet';
import { ConvertScientificNotationToReadable } from '../Values/Math';
import { IpAddressToOctets, OctetsToIpAddress } from '../Values/IpAddressOctets';
import { PropertyLabel, SpacedWords, ValueLabel } from './ActivityLogSummary';
import { DescribeValue } from './DecodedValueText';
import { GetPropertyName } from './PropertyNames';

/**
 * The year counts from 1900, so 126 is 2026. A weekday of 255 is left open, and the label doesn't
 * mention it.
 */
const date = { year: 126, month: 12, day: 25, weekday: 255 };
/**
 * With 255 in every part the date is fully open and reads "any date".
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
/**
 * Only the hour is required. at(255, 255) leaves second and hundredths at 0, and the label is
 * still "any time".
 */
const at = (hour: number, minute = 0, second = 0) => ({ hour, minute, second, hundredths: 0 });
const object = (type: number, instance: number) => ({ type, instance });
/**
 * Used in both schedule cases, whose labels count the changes and never show this value.
 */
const change = { time: at(8), value: any(4, 21) };
/**
 * Fills 16 slots, numbered from 1, with null wherever no value is given. The test with `in` lets a
 * slot hold 0, which a check of the value itself would take for a free one.
 */
const slots = (held: Record<number, number>) =>
    Array.from({ length: 16 }, (_, index) => (index + 1 in held ? any(4, held[index + 1]) : any(0, null)));
/**
 * The default times cover the whole day, so the label leaves them out. The case with at(8) and
 * at(17) is there to show them.
 */
const destination = (recipient: object, fromTime = at(0), toTime = at(23, 59, 59)) => [
    {
        validDays: new Array(7).fill(true),
        fromTime,
        toTime,
        recipient,
        processIdentifier: 1,
        issueConfirmedNotifications: true,
        transitions: [true, true, true],
    },
];
const address = (networkNumber: number, hex: string) => ({ address: { networkNumber, macAddress: Buffer.from(hex, 'hex') } });

// Each row holds object type, property, value and expected label. A property given as a number,
// such as 600, has no name to look up, so its value must be worded from its datatype alone.
it.each<[string, string | number, unknown, string]>([
    ['analog-value', 'present-value', 72.5, '72.5'],
    ['analog-value', 'object-name', 'AHU-1', '"AHU-1"'],
    ['analog-value', 'description', '', '""'],
    ['analog-value', 600, Uint8Array.of(0x09, 1), '(value not decoded)'],
    ['analog-value', 600, any(12, object(200, 5)), '200 (5)'],
    ['analog-value', 600, Buffer.concat([any(4, 21.5), any(7, utf8('°C')), any(4, 22)]), '21.5, 22.0, "°C"'],
    [
        'event-enrollment',
        'object-property-reference',
        { objectIdentifier: object(1, 2), propertyIdentifier: 87, propertyArrayIndex: 8, deviceIdentifier: object(8, 11) },
        'device 11, analog output (2) Priority Array, index 8',
    ],
    ['trend-log', 'client-cov-increment', { realIncrement: 0.5 }, '0.5'],
    ['multi-state-value', 'state-text', ['Off', 'On'], 'Off, On'],
    ['device', 'object-list', [], ''],
    [
        'device',
        'object-list',
        [0, 1, 2, 3, 4, 5].map(n => object(13, n)),
        `${[0, 1, 2, 3].map(n => `multi state input (${n})`).join(', ')} and 2 more`,
    ],
    ['analog-output', 'priority-array', slots({}), '16 slots, none in use'],
    ['analog-output', 'priority-array', slots({ 8: 0, 16: 70 }), 'priority 8 = 0.0, priority 16 = 70.0'],
    ['schedule', 'effective-period', { startDate: anyDate, endDate: date }, 'any date to 2026-Dec-25'],
    [
        'schedule',
        'weekly-schedule',
        [[change, change], [], [], [], [change], [], []].map(daySchedule => ({ daySchedule })),
        '7 days, 3 changes',
    ],
    [
        'schedule',
        'exception-schedule',
        [{ period: { calendarEntry: { date } }, listOfTimeValues: [change], eventPriority: 10 }],
        '2026-Dec-25, 1 time, priority 10',
    ],
    [
        'notification-class',
        'recipient-list',
        destination({ device: object(8, 5) }, at(8), at(17)),
        'device (5), process 1, confirmed, 08:00:00.00 to 17:00:00.00',
    ],
    ['notification-class', 'recipient-list', destination(address(0, 'C0A8010ABAC0')), '192.168.1.10:47808, process 1, confirmed'],
    ['notification-class', 'recipient-list', destination(address(5, '07')), 'network 5, 7 (0x07), process 1, confirmed'],
    [
        'trend-log',
        'log-device-object-property',
        { objectIdentifier: object(0, 3), propertyIdentifier: 85, deviceIdentifier: object(8, 11) },
        'device 11, analog input (3) Present Value',
    ],
    [
        'lighting-output',
        'lighting-command',
        { operation: 1, targetLevel: 75, fadeTime: 2000, priority: 8 },
        'fade to, level 75.0, fade 2000 ms, priority 8',
    ],
    ['color', 'present-value', { xCoordinate: 0.25, yCoordinate: 0.5 }, 'x 0.25, y 0.5'],
    ['network-port', 'fd-bbmd-address', { host: { name: utf8('hub.test') }, port: 47808 }, 'hub.test:47808'],
    [
        'analog-input',
        'event-time-stamps',
        [{ sequenceNumber: 42 }, { time: at(255, 255) }, { dateTime: { date, time: at(8) } }],
        'sequence 42, any time, 2026-Dec-25 08:00:00.00',
    ],
])('%s %s reads as one line (%#)', (type, property, value, label) => {
    expect(ValueLabel(PropertyValue(type, property, value))).toBe(label);
});

it('names properties, also those that no table knows', () => {
    // Runs the number through an encoded and decoded answer, so PropertyLabel gets the identifier
    // node as the decoder builds it.
    const identifier = (property: number) =>
        Member(BodyOf(Decode(Frames.ReadPropertyAck([2, 1], property, any(0, null))))?.node, 'PropertyIdentifier');
    // PropertyLabel is meant for a running line and has no number beside a known name, while
    // GetPropertyName below adds it in brackets.
    expect([85, 1000].map(number => PropertyLabel(identifier(number)))).toEqual(['Present Value', 'property 1000']);
    // 512 and 4194303 are both expected to be proprietary, whereas 4294967295 is unknown.
    expect([85, 511 + 1, 4194303, 4294967295].map(GetPropertyName)).toEqual([
        'Present Value (85)',
        'Proprietary Property (512)',
        'Proprietary Property (4194303)',
        'Unknown (4294967295)',
    ]);
    // Covers all three splits: a capital after a small letter (subscribe|COV), the last capital
    // before a small letter (COV|Property), and the hyphen and underscore, which become spaces.
    expect(SpacedWords('subscribeCOVProperty-x_y')).toBe('subscribe COV Property x y');
});

it('describes a value of any type by its members', () => {
    const limits = { outOfRange: { timeDelay: 10, lowLimit: 5, highLimit: 30, deadband: 1 } };
    // The EventParameter node goes in without its wrapper, and the chosen algorithm heads the list
    // of its members.
    expect(DescribeValue(Member(PropertyValue('event-enrollment', 'event-parameters', limits), 'EventParameter'))).toBe(
        'Out of range: Time delay: 10; Low limit: 5.0; High limit: 30.0; Deadband: 1.0',
    );
    // A plain text beside the decoded member must not turn up in the description.
    expect(DescribeValue({ ...PropertyValue('analog-input', 'event-state', 3), lastUpdated: 'today' })).toBe(
        'Event state: High limit',
    );
});

it('writes numbers with an exponent only where their digits fit no line, and addresses both ways', () => {
    // At least two decimals are shown, and more where a small number needs them: 72.4567 becomes
    // 72.457, but 0.0005 keeps all four. Negative zero loses its sign.
    expect(
        ['21.5', 72.4567, 1e21, 1e-7, -0.0004, -0, 0.0005, 'NaN', '-Infinity'].map(ConvertScientificNotationToReadable),
    ).toEqual(['21.50', '72.457', `1${'0'.repeat(21)}.00`, '0.0000001', '-0.0004', '0.00', '0.0005', 'NaN', '-∞']);
    // These would need too many digits, so they come back just as they were given.
    expect(['1e-38', '-3.4028235e+38'].map(ConvertScientificNotationToReadable)).toEqual(['1e-38', '-3.4028235e+38']);
    // Spaces around the address and leading zeros are accepted, and so is hex of only two octets.
    // An octet of 256, three parts, a space inside the hex and an empty text all give null.
    expect(
        [' 192.168.001.10 ', '0xc0a8010a', '0A0B', '10.0.0.256', '192.168.1', 'C0 A8', ''].map(text => IpAddressToOctets(text)),
    ).toEqual(['C0A8010A', 'C0A8010A', '0A0B', null, null, null, null]);
    // Four octets become a dotted address; five come back unchanged.
    expect(['0xC0A8010A', '0xC0A8010A00'].map(text => OctetsToIpAddress(text))).toEqual(['192.168.1.10', '0xC0A8010A00']);
});
