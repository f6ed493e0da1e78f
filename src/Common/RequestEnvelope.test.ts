/*
 * Pins the rules by which a destination becomes a network key, typed field text becomes numbers,
 * and a broadcast is given its connection string or refused for a confirmed request. The tables
 * pair inputs with exact results, so a change in key layout, number parsing or the order of
 * refusals shows up as one failing row. Nothing is mocked and no state is shared beyond constant
 * destinations, which the rows spread into variants.
 */
import { describe, expect, it } from 'vitest';
import {
    CreateDefaultApdu,
    CreateDefaultNpdu,
    DescribeBroadcastDestination,
    EnvelopeToNetworkKey,
    GetConfirmedApduMeta,
    ResolveBroadcastConnectionString,
    ToDeviceInstance,
} from './RequestEnvelope';
import type { RequestEnvelopeDestination } from './RequestEnvelope';

const ROUTED = { mode: 'address', networkType: 'IP', connectionString: '192.0.2.1:47808', dnet: 201, dadr: '05' } as const;
const LOCAL = { mode: 'address', networkType: 'IP', connectionString: '192.0.2.10:47808' } as const;
const DEVICE = { ...LOCAL, mode: 'device', device: { instance: 401, networkKey: '/IP/192.0.2.10:47808/0//401' } } as const;

describe('EnvelopeToNetworkKey', () => {
    // Expected keys read type, connection, network, address, device, object type, object instance.
    // On LOCAL, object 2,3 is dropped because no device is known, while 8,401 names the device
    // itself and so fills the device place. A known `deviceInstance` of 401 wins over 8,99;
    // 4194303 names no single device and leaves the place empty. Broadcast rows ignore
    // `deviceInstance` 120, and an empty `networkKey` in device mode falls back to the address
    // fields.
    it.each<[Partial<RequestEnvelopeDestination>, (number | string)[], string | false]>([
        [{ ...ROUTED, deviceInstance: 120 }, [], '/IP/192.0.2.1:47808/201/05/120'],
        [{ ...ROUTED, deviceInstance: 120 }, [2, '3'], '/IP/192.0.2.1:47808/201/05/120/2/3'],
        [{ ...ROUTED, dadr: '' }, [], false],
        [{ ...ROUTED, dadr: '0x0a' }, [], '/IP/192.0.2.1:47808/201/0A'],
        [LOCAL, [2, 3], '/IP/192.0.2.10:47808/0/'],
        [LOCAL, [8, 401], '/IP/192.0.2.10:47808/0//401'],
        [{ ...LOCAL, deviceInstance: 0 }, [], '/IP/192.0.2.10:47808/0//0'],
        [{ ...LOCAL, deviceInstance: 401 }, [8, 99], '/IP/192.0.2.10:47808/0//401'],
        [{ ...LOCAL, deviceInstance: 4194303 }, [], '/IP/192.0.2.10:47808/0/'],
        [{ ...LOCAL, connectionString: 'nowhere' }, [], false],
        [DEVICE, [2], '/IP/192.0.2.10:47808/0//401'],
        [DEVICE, [2, 3], '/IP/192.0.2.10:47808/0//401/2/3'],
        [{ ...ROUTED, mode: 'device', device: { instance: 1, networkKey: '' } }, [], '/IP/192.0.2.1:47808/201/05'],
        [{ ...ROUTED, mode: 'broadcast', broadcastScope: 'global', deviceInstance: 120 }, [], '/IP/192.0.2.1:47808/65535/'],
        [
            { ...ROUTED, mode: 'broadcast', broadcastScope: 'remote', dadr: 'ff', deviceInstance: 120 },
            [],
            '/IP/192.0.2.1:47808/201/FF',
        ],
        [{ ...ROUTED, mode: 'broadcast', broadcastScope: 'remote', dadr: undefined }, [], false],
        [{ mode: 'broadcast', broadcastScope: 'local', networkType: 'MSTP', connectionString: '255' }, [], '/MSTP/255/0/'],
    ])('%j with object %j gives %s', (destination, object, key) => {
        const meta = { requestId: '', origin: 'user', reference: '', priority: 50 } as const;
        // `hopCount` comes first so that a row could override it; the key doesn't depend on it.
        const envelope = {
            destination: { hopCount: 255, ...destination } as RequestEnvelopeDestination,
            npdu: CreateDefaultNpdu(),
            meta,
        };
        expect(EnvelopeToNetworkKey(envelope, ...object)).toBe(key);
    });
});

it('reads what is typed into the fields', () => {
    // The first nine give null: 12.5 passes the digit pattern but is no integer, while -1 and 0x10
    // fail the pattern, though `Number` would accept both.
    const typed = ['', '  ', null, undefined, '4194303', 12.5, -1, 'abc', '0x10', '0', 4194302, ' 12 '];
    expect(typed.map(ToDeviceInstance)).toEqual([...Array(9).fill(null), 0, 4194302, 12]);

    // An empty field is left out, not read as 0, so it can't overwrite a task's own value; a real
    // 0 is kept.
    expect(GetConfirmedApduMeta({ timeoutMs: '5000', retryCount: '' })).toEqual({ timeoutMs: 5000 });
    expect(GetConfirmedApduMeta({ timeoutMs: 'abc', retryCount: 0 })).toEqual({ retryCount: 0 });
    expect(GetConfirmedApduMeta(null)).toEqual({});
    expect(CreateDefaultApdu({ timeoutMs: 10000 })).toMatchObject({ timeoutMs: 10000, maxApduAccepted: 1476, invokeId: 'auto' });
});

it('finds the connection string of a broadcast', () => {
    const resolved = [
        ResolveBroadcastConnectionString('IP', ''),
        ResolveBroadcastConnectionString('IP', '192.0.2.10:047809'),
        ResolveBroadcastConnectionString('MSTP', '12'),
        ResolveBroadcastConnectionString('SC', 'wss://hub'),
        ResolveBroadcastConnectionString('SC'),
    ];
    // The port goes through `Number`, so 047809 loses its zero; MS/TP gives the number 255, not
    // text.
    expect(resolved).toEqual(['255.255.255.255:47808', '255.255.255.255:47809', 255, 'wss://hub', '']);
});

describe('DescribeBroadcastDestination', () => {
    // The first reason that applies is the one shown: the first row also has network 65535 but is
    // refused for its host. 0201 is read as network 201, and FFFFFFFFBAC0 is four FF bytes
    // followed by a port.
    it.each([
        ['/IP/255.255.255.255/65535/', 'not the broadcast address 255.255.255.255'],
        ['/MSTP/0255/0/', 'not the broadcast MAC 255'],
        ['/MSTP/255/65535/', 'not the broadcast MAC 255'],
        ['/IP/192.0.2.10:47808/65535/', 'destination network 65535'],
        ['/IP/192.0.2.1:47808/0201/ff/120', 'on network 201, not the broadcast MAC FF'],
        ['/IP/192.0.2.1:47808/201/FFFFFFFFBAC0', 'on network 201, not the broadcast MAC FFFFFFFFBAC0'],
        ['/SC/wss%3A%2F%2Fhub/0/FFFFFFFFFFFF', 'not the broadcast MAC FFFFFFFFFFFF'],
        ['/SC/wss%3A%2F%2Fhub/0/', "needs the device's MAC address"],
    ])('refuses %s', (key, reason) => expect(DescribeBroadcastDestination(key)).toContain(reason));

    // FF on network 0 passes because the MAC rule for IP needs a network above 0. An empty or null
    // key has no type and its network is NaN, so no reason applies.
    it.each(['/IP/192.0.2.1:47808/0/FF', '/IP/192.0.2.1:47808/201/05/120', '/SC/wss%3A%2F%2Fhub/0/0A0B0C0D0E0F', '', null])(
        'lets %s pass',
        key => expect(DescribeBroadcastDestination(key)).toBe(''),
    );
});
