/*
 * Checks how the three argument groups are read into one address, and which arguments are refused.
 * Each accepted row is written once in the fullest form, then cut down to the shorter forms, so
 * that all of them must give the same result. Refusals are tried with the form that carries both
 * the counts and the broadcast flag.
 */
import { describe, expect, it } from 'vitest';
import { addressGroups } from './AddressGroups';

const octets = (hex: string) => Buffer.from(hex, 'hex');
const text = (value: Uint8Array) => Buffer.from(value).toString('hex');
const none = Buffer.alloc(0);
const node = octets('c0000202bac0');
const hub = Buffer.from('wss://hub.test/');
const virtualAddress = octets('aabbccddeeff');

describe('the arguments that name a destination', () => {
    it.each<[string, unknown[], string]>([
        ['a node of BACnet/IP', [node, 6, 56, false, 0, none, 0], 'c0000202bac0 0 - one'],
        ['all of BACnet/IP, whatever the connection string says', [none, 0, 56, true, 0, none, 0], '- 0 - all'],
        ['a node behind a router', [node, 6, 56, false, 5, octets('07'), 1], 'c0000202bac0 5 07 one'],
        ['a flag left out', [node, 6, 56, undefined, 65535, none, 0], 'c0000202bac0 65535 - one'],
        ['a node of MS/TP', [octets('05'), 1, 58, false, 0, none, 0], '05 0 - one'],
        [
            'a hub with settings behind it',
            [Buffer.concat([hub, Buffer.from(';x')]), 17, 57, false, 0, virtualAddress, 6],
            `${text(hub)} 0 aabbccddeeff one`,
        ],
    ])('are taken for %s', (_name, [connection, count, port, broadcast, network, address, addressCount], expected) => {
        const shown = (group: keyof typeof addressGroups, values: unknown[]) => {
            // A refused row gives undefined here, so the property access below throws and fails
            // the test.
            const read = addressGroups[group].read(values)!;
            return [text(read.connection) || '-', read.network, text(read.address) || '-', read.broadcast ? 'all' : 'one'].join(
                ' ',
            );
        };
        expect(shown('A7', [connection, count, port, broadcast, network, address, addressCount])).toBe(expected);
        expect(shown('A5', [connection, port, broadcast, network, address])).toBe(expected);
        // A6 has no broadcast flag and reads as false, so the broadcast row can't match it. A flag
        // left out is undefined and does go through this check.
        if (!broadcast) expect(shown('A6', [connection, count, port, network, address, addressCount])).toBe(expected);
    });

    // Each row breaks one rule and leaves the rest valid: 65536, for instance, is one above the
    // global broadcast network 65535, which an accepted row uses.
    it.each<[string, unknown[]]>([
        ['a count that is not the buffer’s', [node, 5, 56, false, 0, none, 0]],
        ['a network type in place of the port', [node, 6, 0, false, 0, none, 0]],
        ['a connection string of another link', [octets('05'), 1, 56, false, 0, none, 0]],
        ['a network that does not exist', [node, 6, 56, false, 65536, none, 0]],
        ['an address on the local network of BACnet/IP', [node, 6, 56, false, 0, octets('07'), 1]],
        ['a virtual address of five octets', [hub, hub.length, 57, false, 0, virtualAddress.subarray(1), 5]],
        ['text in place of octets', ['c0000202bac0', 6, 56, false, 0, none, 0]],
        ['nothing', []],
    ])('are refused with %s', (_name, values) => {
        expect(addressGroups.A7.read(values)).toBeUndefined();
    });
});
