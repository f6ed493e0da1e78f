/*
 * Runs the adapter listing and the three route-table parsers on fixed input, so that no result
 * depends on the machine. One invented host takes the place of the system's interfaces, DNS
 * servers and gateways, and its adapters cover the odd netmasks and the addresses to be left out.
 * The parsers get short excerpts in which several default routes compete.
 */
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, it } from 'vitest';
import { ParseLinuxIpRoute, ParseMacNetstat, ParseWindowsRoutePrint } from './DefaultGateways';
import { GetAdapterByName, Ipv4DnsServers, ListAdapters } from './GetAdapters';

const at = (address: string, netmask: string, more = {}) =>
    ({
        address,
        netmask,
        family: 'IPv4',
        mac: '02:00:00:00:00:01',
        internal: false,
        cidr: null,
        ...more,
    }) as NetworkInterfaceInfo;

const host = {
    networkInterfaces: () => ({
        lo: [at('127.0.0.1', '255.0.0.0', { internal: true })],
        eth0: [at('192.0.2.5', '255.255.255.0'), at('10.1.2.3', '255.255.240.0')],
        six: [at('fe80::1', 'ffff::', { family: 'IPv6' })],
        vpn: [at('198.51.100.7', '255.255.255.255')],
        lower: [at('198.51.100.8', '255.255.255.254')],
        upper: [at('198.51.100.9', '255.255.255.254')],
    }),
    // One of these four survives as a DNS server: IPv6, an address with a port and an octet of 256
    // are dropped.
    getServers: () => ['::1', '10.0.0.53', '10.0.0.54:5353', '10.0.0.256'],
    GetDefaultGateways: async () => ({ byAddress: {}, byName: { eth0: '10.1.0.1' } }),
};

it('lists the IPv4 adapters in order, "unbound" last', async () => {
    const adapters = Object.entries(await ListAdapters(host));
    expect(
        adapters.map(([name, each]) => [name, each.address, each.broadcastIpAddress, each.ipDefaultGateway, ...each.dnsServers]),
    ).toEqual([
        ['eth0', '10.1.2.3', '10.1.15.255', '10.1.0.1', '10.0.0.53'],
        ['vpn', '198.51.100.7', '198.51.100.7', null, '10.0.0.53'],
        ['lower', '198.51.100.8', '198.51.100.9', null, '10.0.0.53'],
        ['upper', '198.51.100.9', '198.51.100.8', null, '10.0.0.53'],
        ['unbound', '0.0.0.0', '255.255.255.255', '0.0.0.0', '0.0.0.0'],
    ]);
    // Names are case-sensitive, and "constructor" must not be found on the object's prototype.
    for (const name of ['ETH0', 'lo', 'constructor']) expect(await GetAdapterByName(name, host)).toBe(false);
    expect(Ipv4DnsServers(['::1'])).toEqual(['0.0.0.0']);
});

it('reads the default routes of each system', () => {
    const windows = [
        'On-link 10.0.0.9 1',
        '10.0.0.1 10.0.0.5 50',
        '10.0.0.2 10.0.0.5 25',
        '10.0.0.3 10.0.0.5 25',
        '10.0.0.4 10.0.0.5 1 x',
    ];
    // Metric 25 beats 50, and of two equal metrics the first stands. The line with a trailing "x"
    // doesn't count, though its metric is the lowest.
    expect(ParseWindowsRoutePrint(windows.map(line => `   0.0.0.0  0.0.0.0  ${line}`).join('\r\n')).byAddress).toEqual({
        '10.0.0.5': '10.0.0.2',
    });
    expect(
        ParseLinuxIpRoute('default dev tun0\ndefault via 10.0.0.1 dev eth0 proto dhcp\ndefault via 10.0.0.2 dev eth0').byName,
    ).toEqual({ eth0: '10.0.0.1' });
    expect(ParseMacNetstat('default link#4 UCS utun0\ndefault  10.0.0.1  UGScg  en0 \ndefault 10.0.0.2 en1').byName).toEqual({
        en0: '10.0.0.1',
    });
});
