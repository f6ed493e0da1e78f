/*
 * Builds a table of tasks, each an action name, its parameters and the words that must turn up in
 * the decoded frame. The small objects above the table are spread into its rows, and a key written
 * later in a row wins over the spread one, so changing a shared object moves the expectations of
 * all rows that use it. Rows without a `networkKey` go to the bench's default device. Many numbers
 * are given as text in one row and as numbers in another, so both forms get read.
 */
import { encodeReadPropertyArrays, encodeWritePropertyArrays } from '../../../Platform/BACnetStack';
import type { Case } from './ActionBench';
import { BROADCAST_KEY } from './ActionBench';

/** Good tasks for discovery and property access, with what tshark shows of their frames. */

export const property = { objectType: 2, objectInstance: 5, propertyIdentifier: 85 };
/**
 * All three are text; the rows expect them back as "trend-log, 1" and "log-buffer".
 */
export const log = { objectType: '20', objectInstance: '1', propertyIdentifier: '131' };
/**
 * The year counts from 1900, so 126 is 2026, and weekday 3 is a Wednesday. The seconds are left to
 * the row, which adds 5 and expects "14:30:05.0".
 */
export const since = {
    referenceYear: 126,
    referenceMonth: 9,
    referenceDay: 16,
    referenceWeekday: 3,
    referenceHour: 14,
    referenceMinute: 30,
};
/**
 * Takes `unknown` so that a row can mix forms, as in `limits('0', 0)`, or leave a limit empty, as
 * in `limits(100, '')`.
 */
export const limits = (low: unknown, high: unknown) => ({ deviceInstanceRangeLowLimit: low, deviceInstanceRangeHighLimit: high });
/**
 * The umlaut takes two bytes in UTF-8, so the model name has 6 characters but 7 bytes, and must
 * still be shown whole.
 */
export const identity = { vendorId: '260', modelName: 'Zähler', serialNumber: 'S-1' };
const element = { ...property, propertyArrayIndex: -1 };
export const readHex = (count: number) => encodeReadPropertyArrays(Array(count).fill(element)).buffer.toString('hex');
/**
 * The field is spelled `datatype` here and in the SendWritePropertyMultiple row, but `dataType` in
 * the SendWriteProperty rows.
 */
export const writeHex = (count: number) =>
    encodeWritePropertyArrays(Array(count).fill({ ...element, priority: 8, datatype: 4, value: '2.5' })).buffer.toString('hex');
/**
 * Its row overrides the object type and property after the spread, so only the instance of
 * `property` remains.
 */
export const exception = {
    ...property,
    valueType: 'specialEvent',
    value: { periodKind: 'weekNDay', timeValues: [], eventPriority: 9 },
};
export const everyone = { networkKey: BROADCAST_KEY };

/**
 * Words are matched as plain substrings of the whole decoded text. Some rows pin a conversion:
 * instance 8.9 must go out as "analog-value, 8".
 */
export const propertyCases: Case[] = [
    ['DiscoverDevices', { ...everyone, ...limits('0', 0) }, 'who-Is', 'Low Limit: 0', 'High Limit: 0', 'Network Address: 65535'],
    ['SendWhoIs', { ...everyone, remoteNetwork: '5' }, 'Original-Broadcast', 'Network Address: 5', 'Address Length: 0'],
    ['SendWhoIs', { broadcast: 'false', ...limits(100, '') }, 'Original-Unicast', 'who-Is'],
    [
        'SendWhoHasWithObjectIdentifier',
        { ...property, ...limits(3, 4), broadcast: 'yes' },
        'Original-Broadcast',
        'analog-value, 5',
        'High Limit: (Unsigned) 4',
    ],
    ['SendWhoHasWithObjectName', { objectName: ' Pump', broadcast: '0' }, 'Original-Unicast', 'who-Has', ' Pump'],
    ['SendIHave', { ...property, deviceInstance: 12, objectName: 'Pump' }, 'i-Have', 'device, 12', 'analog-value, 5', 'Pump'],
    ['SendWhoAmI', identity, 'who-am-I', '260', 'Zähler', 'S-1'],
    ['SendYouAre', { ...identity, useDeviceIdentifier: '1', deviceInstance: 4194303 }, 'you-are', 'device, 4194303'],
    [
        'SendReadProperty',
        {
            networkKey: '/IP/10.0.0.7/5/0A/7',
            properties: [{ ...property, usePropertyArrayIndex: 'true', propertyArrayIndex: '0' }],
        },
        'Network Address: 5',
        'Index (Unsigned) 0',
    ],
    ['SendReadPropertyMultiple', { properties: [property, log] }, 'readPropertyMultiple', 'analog-value, 5', 'log-buffer'],
    [
        'SendWriteProperty',
        { properties: [{ ...property, dataType: '4', value: 21.5, usePriority: true, priority: '8' }] },
        '21.5',
        'Priority: (Unsigned) 8',
    ],
    ['SendWriteProperty', { properties: [{ ...property, dataType: 10, value: '2026-09-16(3)' }] }, 'September 16, 2026'],
    ['SendWritePropertyMultiple', { properties: [{ ...property, datatype: 0 }] }, 'writePropertyMultiple', 'NULL'],
    [
        'SendWritePropertyConstructed',
        { ...exception, objectType: 17, propertyIdentifier: 38, usePropertyArrayIndex: true, propertyArrayIndex: 2 },
        'exception-schedule',
        'Index (Unsigned) 2',
    ],
    ['SendReadPropertyAsync', { propertyArraysHex: `0x${readHex(1)}` }, 'readProperty (12)', 'present-value'],
    ['SendReadPropertyMultipleAsync', { propertyArraysHex: readHex(1), propertyArraysCount: 0 }, 'readPropertyMultiple'],
    ['SendReadPropertySingleAsync', { ...property, objectInstance: 8.9, usePropertyArrayIndex: 'false' }, 'analog-value, 8'],
    ['SendWritePropertyAsync', { propertyArraysHex: writeHex(2), propertyArraysCount: '2' }, 'writePropertyMultiple', '2.5'],
    ['SendReadRange', log, 'readRange', 'trend-log, 1'],
    ['SendReadRangeWithPosition', { ...log, referenceIndex: '120', count: -50 }, 'Index: (Unsigned) 120', '(Signed) -50'],
    ['SendReadRangeWithSequenceNumber', { ...log, referenceSequenceNumber: 70000, count: 5 }, '(Unsigned) 70000'],
    ['SendReadRangeWithTime', { ...log, ...since, referenceSecond: 5, count: 5 }, 'September 16, 2026', '14:30:05.0'],
];
