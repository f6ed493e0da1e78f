/*
 * Encodes a readProperty answer to fixed octets and decodes it again, and checks that absent
 * optional fields stay absent.
 */
import { describe, expect, it } from 'vitest';
import { confirmedServices, unconfirmedServices } from '../Messages/Services';
import { decodeApplicationValue, encodeApplicationValue } from './ApplicationValue';
import { decode, encode } from './Type';

describe('first', () => {
    it('turns', () => {
        const octets = encode(confirmedServices.readProperty.ack, {
            objectIdentifier: { type: 2, instance: 1 },
            propertyIdentifier: 85,
            propertyValue: encodeApplicationValue({ datatype: 4, value: 72.5 }),
        });
        // Type 2 and instance 1 pack into 00800001, 0x55 is 85, and tags 3e and 3f enclose the
        // real 42910000, 72.5.
        expect(Buffer.from(octets).toString('hex')).toBe('0c0080000119553e44429100003f');
        const back = decode(confirmedServices.readProperty.ack, octets);
        expect(decodeApplicationValue(back.propertyValue)).toEqual({ datatype: 4, value: 72.5 });
        // No octets are left, so each optional field is skipped.
        expect(decode(unconfirmedServices.whoIs.request, new Uint8Array())).toEqual({});
        expect(back.propertyArrayIndex).toBe(undefined);
    });
});
