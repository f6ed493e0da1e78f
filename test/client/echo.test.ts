/*
 * Feeds the client's own Who-Is broadcast back to it, once from its own address and once from
 * another computer's, and reads from the activity page what was taken as heard.
 */
import { expect, it } from 'vitest';
import { GetConnectionBuffer } from '../../src/BACnetClient/requests/Connections';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { OWN_ADDRESS, StartTestClient } from '.';

it.each([
    ['looped and echoed', 900],
    ['only echoed', null],
])('hears an own broadcast once that is %s, and the same from another computer too', async (_, virtualNetwork) => {
    const client = await StartTestClient();
    client.runtime.loopback.Configure({
        virtualNetwork: () => virtualNetwork,
        ownAddress: () => GetConnectionBuffer(0, OWN_ADDRESS) || null,
    });
    await client.ask(BrokerNames.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, { networkKey: '/IP/255.255.255.255:47808/65535' });
    const whoIs = client.adapter.sent[0]!.frame;
    // Both frames carry the same octets, so the address alone tells the echo from a stranger's
    // request. Each has to show up exactly once, in this order.
    for (const from of [OWN_ADDRESS, '10.47.0.3:47808']) client.adapter.receive(whoIs, from);
    await client.run();
    const heard = client.page.activity.filter(
        ({ direction, payload }) => direction === 'inbound' && JSON.stringify(payload).includes('whoIs'),
    );
    expect(heard.map(({ connectionString }) => connectionString)).toEqual([OWN_ADDRESS, '10.47.0.3:47808']);
});
