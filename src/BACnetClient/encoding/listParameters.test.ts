import { describe, expect, it } from 'vitest';
import type { ListResult } from './listParameters';
import * as lists from './listParameters';

const value = { propertyIdentifier: 85, dataType: '4', value: '1.5' };
const monitored = { monitoredObjectType: 0, monitoredObjectInstance: 1, propertyIdentifier: 85 };
const subscriber = { processIdentifier: 1, recipientDeviceInstance: 2, timeRemaining: 3, toFault: true };
const text = (length: number) => ({ ...value, dataType: 7, value: 'a'.repeat(length) });

describe('list parameters', () => {
    it('packs rows, and leaves alone the cells whose flag is clear', () => {
        const packedHex = (list: ListResult<{ buffer: Buffer; count: number }>) =>
            list.ok && [list.count, list.buffer.toString('hex')];
        const rows = [
            { ...value, priority: 99, propertyArrayIndex: 'x' },
            { ...value, usePriority: true, priority: 8, usePropertyArrayIndex: '1', propertyArrayIndex: 0 },
        ];
        expect(packedHex(lists.EncodeInitialValues(rows))).toEqual([
            2,
            '550000000000000000000404000000c03f' + '550000000000000001080404000000c03f',
        ]);
        expect(packedHex(lists.EncodeInitialValues(undefined))).toEqual([0, '']);
        expect(packedHex(lists.EncodeChangeList([{ channel: 258, dataType: 0 }]))).toEqual([1, '020100000000']);
        expect(packedHex(lists.EncodeCovReferences([{ ...monitored, useCovIncrement: true, covIncrement: '1.5' }]))).toEqual([
            1,
            '000001000000550000000000000000010000c03f00',
        ]);
    });

    it('gives a recipient the fields of its own form alone', () => {
        const byAddress = { ...subscriber, recipientForm: 'address', recipientNetworkNumber: 0 };
        const common = { processIdentifier: 1, issueConfirmedNotifications: false, timeRemaining: 3 };
        expect(lists.ParseEventNotificationSubscriptionElements([subscriber, byAddress])).toStrictEqual({
            ok: true,
            elements: [
                { ...common, recipientDeviceInstance: 2 },
                { ...common, recipientNetworkNumber: 0, recipientMacAddress: new Uint8Array() },
            ],
        });
    });

    it.each<[string, ListResult<unknown>]>([
        ['Property values must be a list.', lists.EncodePropertyValues(undefined)],
        ['Change list must have at least one row.', lists.EncodeChangeList([])],
        ['Elements has 65 rows; at most 64 are allowed.', lists.ParseUnsignedElements(Array(65).fill(1))],
        ['Elements row 2 is not a row object.', lists.ParseUnsignedElements([{}, []])],
        [
            'Initial values row 2: dataType must be a whole number from 0 to 12.',
            lists.EncodeInitialValues([value, { ...value, dataType: '0x4' }]),
        ],
        ['Initial values row 1: Real must be', lists.EncodeInitialValues([{ ...value, value: '' }])],
        ['Initial values row 1: the value is too long.', lists.EncodeInitialValues([text(65536)])],
        ['Initial values are 71232 bytes together', lists.EncodeInitialValues(Array(64).fill(text(1100)))],
        ['The stack refused the list: ', lists.EncodeChangeList([{ ...text(65536), channel: 1 }])],
        ['row 1: covIncrement must be', lists.EncodeCovReferences([{ ...monitored, useCovIncrement: 1, covIncrement: '' }])],
        [
            'row 1: objectInstance must be',
            lists.ParseReadAccessSpecificationElements([{ objectType: 0, propertyIdentifier: 85 }]),
        ],
        ['row 1: recipientForm must be', lists.ParseDestinationElements([{ ...subscriber, recipientForm: '' }])],
        ['row 1: choose at least one transition', lists.ParseDestinationElements([{ ...subscriber, toFault: 'false' }])],
        ['row 1: validDays must be seven', lists.ParseDestinationElements([{ ...subscriber, validDays: 'b11111' }])],
        ['row 1: toTime must be a time of day', lists.ParseDestinationElements([{ ...subscriber, toTime: '*:00' }])],
        ['Elements row 1: kind must be date', lists.EncodeCalendarEntryElements([{}])],
    ])('refuses: %s', (words, result) => {
        expect(result).toEqual({ ok: false, reason: expect.stringContaining(words) });
    });
});
