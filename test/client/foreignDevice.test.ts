import { expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { StartTestClient } from '.';

const BBMD = '10.99.0.1:47808';

it('tells the user once when a BBMD has stopped answering the renewals of our registration', async () => {
    const client = await StartTestClient();
    const told = () => client.sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH).map(message => JSON.stringify(message));
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE, { networkKey: `/IP/${BBMD}/0`, timeToLive: 60 });
    for (let round = 0; round < 4; round++) {
        client.adapter.receive(Buffer.from('810000060000', 'hex'), BBMD);
        await client.run(31_000);
    }
    expect(told().join()).not.toContain(BBMD);
    await client.run(120_000);
    expect(told().filter(text => text.includes(BBMD))).toEqual([expect.stringContaining('has not answered the renewals')]);
});
