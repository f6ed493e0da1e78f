/*
 * Pins down which network keys are valid, how they are taken apart, cut short and built from
 * parts, and that each thing has one written form. The sample keys are in that form already, so
 * they serve both as input and as expected result. Tables cover the known cases; a closing
 * property test feeds random keys to every operation of the decoder.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { networkKeyDecoder } from './NetworkKey';

const { IsValid, UpdateNetworkKey, GetNetworkObject } = networkKeyDecoder;

/**
 * Device 120 at address 05 on network 201, reached through the connection's address.
 */
const ROUTED_DEVICE = '/IP/192.0.2.1:47808/201/05/120';
/**
 * The local network needs no destination address, but its empty part stays, so that 401 keeps its
 * position as the device instance.
 */
const LOCAL_DEVICE = '/IP/192.0.2.10:47808/0//401';
/**
 * The connection string is percent-encoded, since its own slashes would otherwise split the key.
 */
const SC_DEVICE = '/SC/wss%3A%2F%2F192.0.2.20%3A443%2Fhub/0/02AB34CD56EF/801';

describe('IsValid', () => {
    // Just the networks 0 and 65535 may go without an address, so "201/" fails. An address needs
    // whole pairs of hex digits: "0a0B" passes, "0A0" doesn't. "constructor" must not be found as
    // a network type, which a lookup in a plain object would allow. The last long key has nine
    // parts, one above the limit of eight.
    it.each([
        [LOCAL_DEVICE, true],
        [SC_DEVICE, true],
        ['/IP/255.255.255.255/65535/', true],
        ['/IP/123456/0', false],
        ['/MSTP/0255/0', true],
        ['/MSTP/256/0', false],
        ['/MSTP/FF/0', false],
        ['/SC/%/0', true],
        ['/SC//0', false],
        ['/ip/192.0.2.1:47808/0', false],
        ['/constructor/192.0.2.1:47808/0', false],
        ['/IP/192.0.2.1:47808', false],
        ['/IP/192.0.2.1:47808/0/0a0B', true],
        ['/IP/192.0.2.1:47808/0/0A0', false],
        ['/IP/192.0.2.1:47808//0A', false],
        ['/IP/192.0.2.1:47808/201/', false],
        ['/IP/192.0.2.1:47808/201/ZZ', false],
        ['/IP/192.0.2.1:47808/65535/ZZ', false],
        ['/IP/192.0.2.1:47808/x', false],
        [`${LOCAL_DEVICE}/0/1/2`, false],
        ['', false],
    ])('%s: %s', (key, valid) => expect(IsValid(key)).toBe(valid));
});

describe('the readers', () => {
    // The expected values follow the property order of GetNetworkObject. Readers don't rewrite:
    // "012" stays as it is. A device key reads as object type 8 with the device's own instance,
    // and under type 8 a differing instance (7) gives way to 401. An invalid key yields false
    // throughout, except for network 0.
    it.each([
        [`${ROUTED_DEVICE}/2/3`, ['IP', '192.0.2.1:47808', 201, '05', 120, 2, 3]],
        [LOCAL_DEVICE, ['IP', '192.0.2.10:47808', 0, '', 401, 8, 401]],
        [`${LOCAL_DEVICE}/`, ['IP', '192.0.2.10:47808', 0, '', 401, 8, 401]],
        [`${LOCAL_DEVICE}/8/7`, ['IP', '192.0.2.10:47808', 0, '', 401, 8, 401]],
        [SC_DEVICE, ['SC', 'wss://192.0.2.20:443/hub', 0, '02AB34CD56EF', 801, 8, 801]],
        ['/MSTP/012/0/', ['MSTP', '012', 0, false, false, false, false]],
        ['/IP/192.0.2.1:47808/201', [false, false, 0, false, false, false, false]],
    ])('take %s apart', (key, parts) => expect(Object.values(GetNetworkObject(key))).toEqual(parts));
});

describe('UpdateNetworkKey', () => {
    it.each<[Parameters<typeof UpdateNetworkKey>, string | false]>([
        [['', 'IP', '192.0.2.1:47808', 201, '05', 120], ROUTED_DEVICE],
        [['', 'IP', '192.0.2.1:47808', 201], false],
        [['', 'IP', '192.0.2.10/24'], false],
        [['', 'IP', '192.0.2.1:47808', 201, '05/120'], false],
        [['', 'SC', 'wss://192.0.2.20:443/hub', '0', '02AB34CD56EF', 801], SC_DEVICE],
        [['', 'SC', 'half a pair \uD800'], '/SC/half%20a%20pair%20%EF%BF%BD/0/'],
        [[false, 'MSTP', '255'], '/MSTP/255/0/'],
        // Only the text "0" leads to the local network.
        [[ROUTED_DEVICE, null, null, 0], ROUTED_DEVICE],
        [[ROUTED_DEVICE, null, null, '0'], '/IP/192.0.2.1:47808/0/05/120'],
        // Object parts: both or none, and a Device object is named by its device key.
        [[LOCAL_DEVICE, null, null, null, null, null, 0, 0], `${LOCAL_DEVICE}/0/0`],
        [[`${LOCAL_DEVICE}/0/1`, null, null, null, null, null, 2], `${LOCAL_DEVICE}/0/1`],
        [[`${LOCAL_DEVICE}/0/1`, null, null, null, null, null, 8, 401], LOCAL_DEVICE],
        [['/IP/192.0.2.10:47808/0/', null, null, null, null, null, 8, 401], LOCAL_DEVICE],
        [['/IP/192.0.2.10:47808/0/', null, null, null, null, null, 0, 1], '/IP/192.0.2.10:47808/0/'],
    ])('%j gives %s', (parts, key) => expect(UpdateNetworkKey(...parts)).toBe(key));

    it('gives one written form, however the key or its parts came', () => {
        // Pairs of another form and the written one. In the second, leading zeros go, the bare
        // colon becomes the default port, "0x" is taken off and the hex digits turn to capitals.
        // Zeros in an address stay, since there they are digits of an octet.
        const sameKey = [
            ['/IP/192.0.2.1/201/0a0b/120', '/IP/192.0.2.1:47808/201/0A0B/120'],
            ['/IP/192.0.2.001:/0201/0x0a0B/0120/', '/IP/192.0.2.1:47808/201/0A0B/120'],
            ['/MSTP/012/00//0701///', '/MSTP/12/0//701'],
            ['/SC/wss%3a%2f%2fhub/0/02ab34cd56ef', '/SC/wss%3A%2F%2Fhub/0/02AB34CD56EF'],
        ] as const;
        for (const [other, key] of sameKey) expect(UpdateNetworkKey(other)).toBe(key);
        // The same keys again, now built from parts over an empty key.
        expect(UpdateNetworkKey('', 'IP', '192.0.2.1', '0201', '0x0a0b', '0120')).toBe(sameKey[0][1]);
        expect(UpdateNetworkKey('', 'MSTP', '012', null, null, 701)).toBe(sameKey[2][1]);
    });
});

describe('the cutters', () => {
    const { GetConnectionNetworkKey, GetRouterNetworkKey, GetDeviceNetworkKey, GetObjectNetworkKey } = networkKeyDecoder;

    // A cut needs the parts it ends with: a router key gives a device key with an empty instance,
    // but no object key. A missing network counts as 0, whose router key ends in "/" because the
    // empty address is still a part.
    it.each([
        // key, connection key, router key, device key, object key
        [`${ROUTED_DEVICE}/2/3`, '/IP/192.0.2.1:47808/201', '/IP/192.0.2.1:47808/201/05', ROUTED_DEVICE, `${ROUTED_DEVICE}/2/3`],
        [LOCAL_DEVICE, '/IP/192.0.2.10:47808/0', '/IP/192.0.2.10:47808/0/', LOCAL_DEVICE, `${LOCAL_DEVICE}//`],
        ['/IP/192.0.2.1/201/0a', '/IP/192.0.2.1:47808/201', '/IP/192.0.2.1:47808/201/0A', '/IP/192.0.2.1:47808/201/0A/', false],
        ['/IP/192.0.2.10:47808', '/IP/192.0.2.10:47808/0', '/IP/192.0.2.10:47808/0/', false, false],
        ['/IP/192.0.2.1:47808/201', false, false, false, false],
        ['/IP', false, false, false, false],
    ])('%s', (key, ...cuts) => {
        // In the order of the table's columns.
        const cutters = [GetConnectionNetworkKey, GetRouterNetworkKey, GetDeviceNetworkKey, GetObjectNetworkKey];
        expect(cutters.map(cut => cut(key))).toEqual(cuts);
    });

    it('tell the kinds apart', () => {
        const keys = [
            '/IP/192.0.2.1:47808/0',
            LOCAL_DEVICE,
            `${LOCAL_DEVICE}/`,
            `${LOCAL_DEVICE}/0`,
            `${LOCAL_DEVICE}/0/1`,
            '/IP',
        ];
        // The key that ends after an object type has seven parts, which is neither a device nor an
        // object.
        expect(keys.map(networkKeyDecoder.GetNetworkKeyType)).toEqual(['router', 'device', 'device', false, 'object', false]);
    });
});

it('takes any text without throwing, and leaves a written key as it is', () => {
    const anyText = fc.string({ unit: 'binary' });
    // Real type names are mixed in, because random text alone would hardly ever get past the type
    // check.
    const type = fc.oneof(fc.constantFrom('IP', 'MSTP', 'SC'), anyText);
    const connection = fc.oneof(fc.constantFrom('192.0.2.01', '010', '%2f', '%'), anyText);
    const part = fc.oneof(fc.constantFrom('', '0', '00', '65535', '0x0a', '8'), anyText);
    // With the empty first part, type and connection, up to eight more parts go well beyond the
    // eight a key may have.
    fc.assert(
        fc.property(type, connection, fc.array(part, { maxLength: 8 }), (...parts) => {
            const key = `/${parts.flat().join('/')}`;
            // Called with the key alone, so UpdateNetworkKey just rewrites it.
            for (const operation of Object.values(networkKeyDecoder) as ((key: string) => unknown)[]) operation(key);
            const normal = UpdateNetworkKey(key);
            // An invalid key gives false and has no written form to compare.
            if (normal) expect(UpdateNetworkKey(normal)).toBe(normal);
        }),
    );
});
