/*
 * Checks how the route to a BACnet/SC hub is worded and when it comes with a warning. Most cases
 * go through `ask`, which replaces name lookup, route probe and adapter list, so the answers
 * depend on the table alone. The last test leaves the system's own functions in place for a
 * loopback hub, then covers bad addresses and a lookup that hangs.
 */
import { expect, test } from 'vitest';
import { ParseHubHostPort, ResolveRouteToHub } from './BacnetScRoute';

const adapter = (address: string, netmask = '255.255.255.0') =>
    ({ address, netmask, family: 'IPv4', internal: false, mac: '', cidr: null }) as const;
/**
 * `lo` is internal and so never listed as an adapter. `Odd` has a mask of zero, under which every
 * hub would seem to be on its network if the mask were not tested first.
 */
const interfaces = {
    lo: [{ ...adapter('127.0.0.1'), internal: true }],
    Ethernet: [adapter('10.16.134.1')],
    'Wi-Fi': [adapter('192.168.1.20')],
    Odd: [adapter('1.2.3.4', '0.0.0.0')],
};

function ask(hub: string, bound: string, routeAddress: string) {
    // An empty address stands for a system without a route: the probe rejects, and the resolver
    // must carry on with ''.
    const probeSource = () => (routeAddress ? Promise.resolve(routeAddress) : Promise.reject(new Error('ENETUNREACH')));
    const lookup = async (host: string) => host;
    return ResolveRouteToHub(`wss://${hub}:4443`, bound, { lookup, probeSource, networkInterfaces: () => interfaces });
}

test.each([
    ['10.16.134.9', ' unbound ', '10.16.134.1', 'Ethernet (10.16.134.1), chosen by this computer', ''],
    [
        '10.16.134.9',
        '',
        '192.168.1.20',
        'Wi-Fi (192.168.1.20), chosen by this computer',
        'Choose Ethernet under Network adapter.',
    ],
    ['10.16.134.9', 'Wi-Fi', '10.16.134.1', 'Wi-Fi (192.168.1.20)', 'is reached through Ethernet, not Wi-Fi.'],
    ['192.168.1.5', 'Wi-Fi', '10.16.134.1', 'Wi-Fi (192.168.1.20)', ''],
    ['10.16.134.9', 'Wi-Fi', '', 'Wi-Fi (192.168.1.20)', "is on Ethernet's network, not Wi-Fi's."],
    ['8.8.8.8', '', '', 'the adapter this computer chooses', ''],
    ['10.16.134.9', 'Gone', '10.16.134.1', 'Gone, which is not connected now', 'has no IPv4 address now'],
    ['127.0.0.1', 'Gone', '127.0.0.1', 'this PC (the hub is on this computer, so no adapter is involved)', ''],
    ['[::1]', '', '::1', 'this PC (the hub is on this computer, so no adapter is involved)', ''],
])('to %s bound to "%s", routed by "%s"', async (hub, bound, routeAddress, usesText, warning) => {
    const route = await ask(hub, bound, routeAddress);
    expect(route.usesText).toBe(`Brindor will use: ${usesText}`);
    // An empty cell demands that there is no warning at all; otherwise the cell is only a part of
    // the sentence.
    expect(route.warning).toEqual(warning ? expect.stringContaining(warning) : '');
});

test('asks the system itself, and gives up on a name that nobody answers for', async () => {
    expect(await ResolveRouteToHub('wss://127.0.0.1', '')).toMatchObject({ hubIp: '127.0.0.1', loopback: true });
    await expect(ResolveRouteToHub('10.0.0.5:4443', '')).rejects.toThrow('Enter the hub address first');
    // This promise never settles, so only the 5 ms limit can end the call.
    const lookup = () => new Promise<string>(() => undefined);
    await expect(ResolveRouteToHub('wss://slow', '', { lookup, timeoutMs: 5 })).rejects.toThrow(
        'Looking up slow took longer than 5 ms',
    );
    expect(['ws://10.0.0.5', 'wss://[::1]', 'http://a', 'wss://'].map(ParseHubHostPort)).toEqual([
        { host: '10.0.0.5', port: 80 },
        { host: '::1', port: 443 },
        null,
        null,
    ]);
});
