import { expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { OWN_ADDRESS, OWN_INSTANCE, StartTestClient } from '.';

const NETWORK = 900;
const keyOf = (mac: string, instance: number) => `/IP/${OWN_ADDRESS}/${NETWORK}/${mac}/${instance}`;

it('finds and reads the devices behind our own without a frame to them on the wire', async () => {
    const client = await StartTestClient([{ instance: 7 }]);
    const { stack, loopback } = client.runtime;
    expect(stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60)).toBe(true);
    for (const device of [5, 256]) expect(stack.AddDeviceToVirtualNetwork(device, NETWORK)).toBe(true);
    loopback.Configure({ virtualNetwork: () => NETWORK });

    const discover = async (remoteNetwork?: number) => {
        client.page.activity.length = 0;
        const networkKey = '/IP/255.255.255.255:47808/65535';
        await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey, remoteNetwork }, 2000);
        const heard = client.page.activity.filter(({ direction }) => direction === 'inbound').map(({ networkKey }) => networkKey);
        // A Who-Is names no device.
        return [...new Set(heard)].filter(key => !key?.endsWith('/')).sort();
    };
    const behind = [keyOf('0100', 256), keyOf('05', 5)];
    expect(await discover()).toEqual([...behind, client.keyOf(7), `/IP/${OWN_ADDRESS}/0//${OWN_INSTANCE}`].sort());
    expect(await discover(NETWORK)).toEqual(behind);

    const properties = [{ objectType: 8, objectInstance: 256, propertyIdentifier: 77 }];
    const { replies } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { networkKey: behind[0]!, properties });
    expect(JSON.stringify(replies)).toContain('device 256');
    expect(client.adapter.sent.map(({ to }) => to)).not.toContain(OWN_ADDRESS);
});

it('hears each of many devices that answer one Who-Is', async () => {
    const client = await StartTestClient();
    const { stack, loopback } = client.runtime;
    stack.AddVirtualNetwork(OWN_INSTANCE, NETWORK, 60);
    for (let device = 1000; device < 1400; device++) stack.AddDeviceToVirtualNetwork(device, NETWORK);
    loopback.Configure({ virtualNetwork: () => NETWORK });
    await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey: '/IP/255.255.255.255:47808/65535' }, 10_000);
    const heard = client.page.activity.flatMap(({ direction, networkKey = '' }) =>
        direction === 'inbound' && networkKey.includes(`/${NETWORK}/`) ? networkKey : [],
    );
    expect(new Set(heard).size).toBe(400);
    expect(client.logged()).toEqual([]);
});
