/*
 * Pins the encoders to exact octets and their refusals to the words that a user reads. Tables of
 * rows drive `EncodeConstructedValue`, with small builders for the parts that rows share. Whole
 * requests follow, for audit logs, file records and list elements, the last of them by way of the
 * form parser. Inputs mix numbers, strings and booleans on purpose, since the encoders have to
 * accept values as forms deliver them.
 */
import { describe, expect, it } from 'vitest';
import { EncodeConstructedValue } from './constructedPropertyValues';
import { ParseDestinationElements } from './listParameters';
import { EncodeAtomicWriteFileRecordRequest, EncodeAuditLogQueryRequest, EncodeDestination } from './rawRequests';
import { EncodeListElementRequest } from './rawRequests';

const hex = (octets: Uint8Array) => Buffer.from(octets).toString('hex');
/**
 * Lets the expected octets be spaced by tag and written in capitals, while `hex` yields lower case
 * without gaps.
 */
const plain = (spaced: string) => spaced.replaceAll(' ', '').toLowerCase();

const reference = { objectType: 0, objectInstance: 1, propertyIdentifier: 85 };
/**
 * 0C is context tag 0 with four octets: type 0 in the upper 10 bits, instance 1 in the lower 22.
 * 19 is context tag 1 with one octet, and 55 is 85.
 */
const REFERENCE = '0C 00000001 19 55';
/**
 * Data type 1 is Boolean, whose value sits in the tag octet itself, so 'true' shows up as 11.
 * Exceptions leave the day undefined, as their rows belong to no weekday.
 */
const on = (time: string, day?: number) => ({ day, time, dataType: 1, value: 'true' });
/**
 * Each event row gets all four, whether its algorithm uses them or not: command-failure writes the
 * delay alone. The algorithm also decides the datatype, so a low limit of 2 is 40000000 as a Real
 * and 02 as an Unsigned.
 */
const limits = { timeDelay: 1, lowLimit: 2, highLimit: 3, deadband: 4 };
/**
 * `fields` comes last and so overrides a limit, as the row with a low limit of -1 needs.
 */
const event = (algorithm: string, fields = {}) => ['eventParameters', { algorithm, ...limits, ...fields }] as const;
const fault = (algorithm: string, fields = {}) => ['faultParameters', { algorithm, ...fields }] as const;

describe('constructed values', () => {
    // Some rows pin rules that the octets alone don't explain. A blank ramp rate is left out, not
    // sent as 0. The weekly schedule sorts 08:00 before 18:00 and writes an empty 0E 0F for each
    // day without rows. Alarm texts are split at line ends, and blank lines are dropped. Status
    // flags 1, true and 'false' with the fourth one missing give 04C0: four unused bits, then
    // 1100.
    it.each<readonly [string, object, string]>([
        ['lightingCommand', { operation: 1, targetLevel: '5e1', rampRate: '', fadeTime: ' 1000 ' }, '09 01 1C 42480000 4A 03E8'],
        ['xyColor', { x: 0.5, y: 0.25 }, '44 3F000000 44 3E800000'],
        [
            'colorCommand',
            { operation: 1, targetColorX: 0, targetColorY: 1, rampRate: 5 },
            '09 01 1E 44 00000000 44 3F800000 1F 49 05',
        ],
        ['dateRange', { startDate: '2026-01-01', endDate: '*-*-*' }, 'A4 7E010104 A4 FFFFFFFF'],
        ['dateTime', { date: '2026-01-01', time: '8:15' }, 'A4 7E010104 B4 080F0000'],
        ['deviceObjectPropertyReference', { ...reference, arrayIndex: 0, deviceInstance: 0 }, `${REFERENCE} 29 00 3C 02000000`],
        [
            'weeklySchedule',
            { timeValues: [on('18:00', 2), on('08:00', 2), on('09:00', 7)] },
            `0E0F 0E B4 08000000 11 B4 12000000 11 0F ${'0E0F'.repeat(4)} 0E B4 09000000 11 0F`,
        ],
        [
            'specialEvent',
            { periodKind: 'calendarReference', calendarInstance: 5, timeValues: [], eventPriority: 16 },
            '1C 01800005 2E 2F 39 10',
        ],
        [
            'specialEvent',
            { periodKind: 'date', date: '*-12-25', timeValues: [on('0:00')], eventPriority: 1 },
            '0E 0C FF0C19FF 0F 2E B4 00000000 11 2F 39 01',
        ],
        ['dateList', { entries: [{ kind: 'weekNDay', month: 'any', weekOfMonth: 6, dayOfWeek: 5 }] }, '2B FF0605'],
        ['dateList', { entries: [] }, ''],
        ['hostNPort', { hostKind: 'ipAddress', ipAddress: '192.168.1.10', port: 47808 }, '0E 1C C0A8010A 0F 1A BAC0'],
        ['hostNPort', { hostKind: 'name', hostName: ' a ', port: 1 }, '0E 2A 0061 0F 19 01'],
        ['timerStateChangeValue', { kind: 'noValue' }, '08'],
        ['timerStateChangeValue', { kind: 'dateTime', date: '*-*-*', time: '*:*' }, '2E A4 FFFFFFFF B4 FFFFFFFF 2F'],
        ['applicationPrimitive', { dataType: 10, value: '*-13-32' }, 'A4 FF0D20FF'],
        [...event('change-of-bitstring', { bitmask: '11', alarmValues: 'b10, b01' }), '0E 0901 1A 06C0 2E 820680 820640 2F 0F'],
        [...event('change-of-value', { increment: 0.5 }), '2E 0901 1E 1C 3F000000 1F 2F'],
        [...event('command-failure', { reference }), `3E 0901 1E ${REFERENCE} 1F 3F`],
        [
            ...event('floating-limit', { reference, lowDiffLimit: 2, highDiffLimit: 3 }),
            `4E 0901 1E ${REFERENCE} 1F 2C 40000000 3C 40400000 4C 40800000 4F`,
        ],
        [...event('out-of-range'), '5E 0901 1C 40000000 2C 40400000 3C 40800000 5F'],
        [...event('buffer-ready', { notificationThreshold: 5, previousNotificationCount: 6 }), 'AE 0905 1906 AF'],
        [...event('unsigned-range'), 'BE 0901 1902 2903 BF'],
        [...event('signed-out-of-range', { lowLimit: -1 }), 'FE0F 0901 19FF 2903 3904 FF0F'],
        [...event('change-of-characterstring', { alarmValues: 'a\r\nb\n\n' }), 'FE11 0901 1E 720061 720062 1F FF11'],
        [
            ...event('change-of-status-flags', { selectedFlags: { inAlarm: 1, fault: true, overridden: 'false' } }),
            'FE12 0901 1A 04C0 FF12',
        ],
        [...event('none'), 'F8 14'],
        [...fault('fault-characterstring', { faultValues: ['a'] }), '1E 0E 720061 0F 1F'],
        [...fault('fault-listed', { reference }), `7E 0E ${REFERENCE} 0F 7F`],
        [
            ...fault('fault-out-of-range', { valueType: 'integer', minNormalValue: -1, maxNormalValue: 1 }),
            '6E 0E 31FF 0F 1E 3101 1F 6F',
        ],
    ])('%s %j', (valueType, value, octets) => {
        expect(hex(EncodeConstructedValue(valueType, value))).toBe(plain(octets));
    });

    // Near misses, each with the start of its message. The name 'toString' must not be found as an
    // inherited member, and 1e-46 would become 0 as a 32-bit float. The bad time is the second row
    // given but row 1 of day 3, as rows are counted within their day. An address ending in a dot
    // has an empty fourth octet, which must not pass for 0.
    it.each<readonly [string, unknown, string]>([
        ['toString', {}, 'Value type: must be one of lightingCommand, colorCommand, '],
        ['xyColor', [], 'Value: must be an object'],
        ['lightingCommand', { operation: 1, fadeTime: '1e3' }, 'Lighting command fade time: must be a whole number from 100 to'],
        ['lightingCommand', { operation: 1, targetLevel: 1e-46 }, 'Real must be a finite number'],
        ['colorCommand', { operation: 1, targetColorX: 0 }, 'Color command target color: needs both x and y'],
        ['dateRange', { startDate: '*-01-01' }, 'Date range start date: must be a specific date'],
        [
            'weeklySchedule',
            { timeValues: [on('8:00', 1), on('8:*', 3)] },
            'Weekly schedule day 3 row 1 time: must be a specific time',
        ],
        ['weeklySchedule', { timeValues: [null] }, 'Weekly schedule row 1 day: must be a whole number from 1 to 7'],
        ['specialEvent', {}, 'Exception period: kind must be date, dateRange or weekNDay'],
        ['dateList', { entries: Array(257).fill({}) }, 'Date list: has more than 256 entries'],
        [
            'hostNPort',
            { hostKind: 'ipAddress', ipAddress: '10.0.0.' },
            'Host and port IP address octet 4: must be a whole number',
        ],
        [...event('floating-limit'), 'Event parameters setpoint reference object type: must be a whole number from 0 to 1023'],
        [...event('change-of-characterstring'), 'Event parameters alarm values: must have at least one value'],
        [...fault('fault-out-of-range', { valueType: 'float' }), 'Fault parameters minimum normal value: value type must be'],
    ])('names the field that is wrong: %s', (valueType, value, words) => {
        // A string given to `toThrow` needs only to occur in the message, so rows may stop before
        // the variable end.
        expect(() => EncodeConstructedValue(valueType, value)).toThrow(words);
    });

    // The third argument adds the brackets of the Channel value: tag 2 for a colour command, tag 0
    // for a lighting command. A date list is refused there, though an empty one by itself encodes
    // to no octets.
    it('wraps for a Channel only what a Channel takes', () => {
        expect(hex(EncodeConstructedValue('colorCommand', { operation: 1 }, true))).toBe('2e09012f');
        expect(hex(EncodeConstructedValue('lightingCommand', { operation: 1 }, true))).toBe('0e09010f');
        expect(() => EncodeConstructedValue('dateList', { entries: [] }, true)).toThrow(/^Channel value: /);
    });
});

describe('raw requests', () => {
    it('asks an audit log by target and by source', () => {
        const query = {
            auditLogInstance: 1,
            deviceInstance: 100,
            objectType: 2,
            propertyIdentifier: 85,
            successFilter: 1,
            requestedCount: 10,
        };
        // Sequence number 0 has to appear as 29 00; taken for absent, it would vanish. 00800007 is
        // object type 2, instance 7.
        expect(
            hex(EncodeAuditLogQueryRequest({ ...query, queryBy: 'target', objectInstance: 7, startAtSequenceNumber: 0 })),
        ).toBe(plain('0C 0F400001 1E 0E 0C 02000064 2C 00800007 39 55 79 01 0F 1F 29 00 39 0A'));
        // 2 ** 53 - 1 is the largest integer that a number holds safely. It takes seven octets,
        // more than the tag octet can state, so 2D is followed by the length 07. The object type
        // and property of the shared query leave no trace when asking by source.
        expect(hex(EncodeAuditLogQueryRequest({ ...query, queryBy: 'source', startAtSequenceNumber: 2 ** 53 - 1 }))).toBe(
            plain('0C 0F400001 1E 1E 0C 02000064 49 01 1F 1F 2D 07 1FFFFFFFFFFFFF 39 0A'),
        );
    });

    // Start record -1, encoded as 31FF, stands for the end of the file. The count 2102 includes
    // the empty record, which is a bare 60.
    it('appends records, an empty one too', () => {
        const request = EncodeAtomicWriteFileRecordRequest(5, -1, [Buffer.from('AB'), new Uint8Array()]);
        expect(hex(request)).toBe(plain('C4 02800005 1E 31FF 2102 62 4142 60 1F'));
    });

    it('makes destinations of the rows of a form', () => {
        // Without days and times the row holds for the whole week, 01FE, from 0:00 to 23:59:59.99.
        // The three ways to say true all set their bit, which gives E0.
        const byDevice = { recipientDeviceInstance: '1234', processIdentifier: 1, toOffnormal: true, toFault: '1', toNormal: 1 };
        // The form 'address' decides, so the device instance 9 that is left in the row must not
        // reach the octets. The half second in the end time becomes 50 hundredths, or 32.
        const byAddress = {
            ...{ recipientForm: 'address', recipientNetworkNumber: 5, recipientMacAddress: 'c0:a8', recipientDeviceInstance: 9 },
            ...{ processIdentifier: 7, issueConfirmedNotifications: 'true', toOffnormal: true },
            ...{ validDays: 'b1111100', fromTime: '8:00', toTime: '17:30:00.5' },
        };
        // Rows that fail to parse make this `false`, which doesn't equal the expected text, so the
        // test fails there too.
        const rows = ParseDestinationElements([byDevice, byAddress]);
        expect(rows.ok && hex(EncodeListElementRequest(15, 1, 102, rows.elements.map(EncodeDestination)))).toBe(
            plain(
                '0C 03C00001 19 66 3E 8201FE B4 00000000 B4 173B3B63 0C 020004D2 2101 10 8205E0' +
                    '8201F8 B4 08000000 B4 111E0032 1E 2105 62 C0A8 1F 2107 11 820580 3F',
            ),
        );
    });
});
