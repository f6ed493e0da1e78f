/*
 * Pins down how one transport is kept, how adapters are ranked, which typed numbers pass and how
 * an instance is suggested. The random source is passed in, so that the suggestions are
 * predictable.
 */
import { expect, it } from 'vitest';
import {
    NormalizeToOneTransport,
    SUGGESTED_INSTANCE_FIRST,
    SUGGESTED_INSTANCE_LAST,
    SuggestDeviceInstance,
    UsableAdapters,
    ValidateDeviceInstanceText,
    ValidateUdpPortText,
} from './NetworkSelection';

// BACnetMSTP wins although BACnetSC stands first in the map, because the order of TRANSPORTS
// decides. The map is changed in place, so the second call finds nothing left to do.
it('keeps the first of several enabled transports, and adds no block', () => {
    const networks = { BACnetSC: { enabled: true }, BACnetMSTP: { enabled: true } };
    expect(NormalizeToOneTransport(networks)).toEqual({ changed: true, selected: 'BACnetMSTP' });
    expect(networks).toEqual({ BACnetSC: { enabled: false }, BACnetMSTP: { enabled: true } });
    expect(NormalizeToOneTransport(networks).changed).toBe(false);
    expect(NormalizeToOneTransport(undefined)).toEqual({ changed: false, selected: null });
});

it.each([
    [{ lo: { address: '127.0.0.1', internal: true }, wlan: { address: '10.0.0.5' }, net: { address: '192.168.1.2' } }, 'net'],
    [{ eth0: { address: '10.0.0.256' }, unbound: { address: '0.0.0.0' } }, undefined],
    [{ eth0: { address: '0.0.0.0' } }, undefined],
    [{ docker0: { address: '172.17.0.1' }, eth0: { address: '10.0.0.5' } }, 'eth0'],
    [{ 'vEthernet (WSL)': { address: '172.20.0.1' }, 'Wi-Fi': { address: '10.0.0.5' } }, 'Wi-Fi'],
    [{ docker0: { address: '172.17.0.1' } }, 'docker0'],
])('recommends of %j the adapter %s', (adapters, name) => expect(UsableAdapters(adapters)[0]).toBe(name));

// Four hundred nines convert to Infinity, which is capped to a safe integer so that the answer
// speaks of the range.
it.each([
    [ValidateDeviceInstanceText, [' 42 ', '0042', '0', '4194302'], ''],
    [ValidateDeviceInstanceText, ['-1', '+5', '1.5', '1e3', '12a'], 'The device instance must be a whole number.'],
    [ValidateDeviceInstanceText, ['4194303', '9'.repeat(400)], 'The device instance must be between 0 and 4194302.'],
    [ValidateUdpPortText, ['1', '65535'], ''],
    [ValidateUdpPortText, [' ', undefined], 'Enter a UDP port from 1 to 65535.'],
    [ValidateUdpPortText, ['0xBAC0'], 'The UDP port must be a whole number from 1 to 65535.'],
    [ValidateUdpPortText, ['0', '65536'], 'The UDP port must be between 1 and 65535.'],
])('checks typed numbers (%#)', (check, texts, problem) => {
    for (const text of texts) expect(check(text)).toBe(problem);
});

it('suggests an instance that is not taken', () => {
    // A source of 0 draws the taken first number each time, so the scan after the draws has to
    // find the next one.
    expect(SuggestDeviceInstance([String(SUGGESTED_INSTANCE_FIRST)], () => 0)).toBe(SUGGESTED_INSTANCE_FIRST + 1);
    // 0.99999 * 10000 rounds down to 9999, the last offset.
    expect(SuggestDeviceInstance([], () => 0.99999)).toBe(SUGGESTED_INSTANCE_LAST);
});
