/*
 * Registers the client with a BBMD as a foreign device and follows what happens when the link
 * moves, when renewals stay unanswered and when the BBMD turns a broadcast away. The tests play
 * the BBMD by handing its replies to the adapter, and let time pass with run, which brings the
 * renewals on.
 */
import { expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { OWN_INSTANCE, StartTestClient } from '.';

const BBMD = '10.99.0.1:47808';

it('reaches the devices around it when an unbound link has moved, until the BBMD answers there too', async () => {
    const client = await StartTestClient();
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE, { networkKey: `/IP/${BBMD}/0`, timeToLive: 600 });
    for (const ms of [20_000, 1000]) {
        // Our own devices' questions, which go both ways, lead to a renewal.
        client.adapter.receive(Buffer.from('810000060000', 'hex'), BBMD);
        await client.run(ms);
    }
    const whoIs = async () => {
        client.adapter.sent.length = 0;
        await client.ask(N.EVENT_BACNET_CLIENT_SEND_WHO_IS, {
            networkKey: '/IP/255.255.255.255:47808/0',
            broadcast: true,
        });
        // The second octet of a BACnet/IP frame is its function, which is enough to tell a
        // broadcast through the BBMD from a local one and from a registration.
        return client.adapter.sent.map(({ frame }) => frame[1]);
    };
    const [REGISTER, DISTRIBUTE, BROADCAST] = [5, 9, 11];
    expect(await whoIs()).toEqual([DISTRIBUTE]);
    client.adapter.reports?.linkMoved();
    // After the move the registration may no longer hold, so the search goes out locally as well
    // and a new registration follows. The BBMD's answer below ends the extra broadcast.
    expect(await whoIs()).toEqual([DISTRIBUTE, BROADCAST, REGISTER]);
    client.adapter.receive(Buffer.from('810000060000', 'hex'), BBMD);
    await client.run();
    expect(await whoIs()).toEqual([DISTRIBUTE]);
});

it('tells the user once when a BBMD has stopped answering the renewals of our registration', async () => {
    const client = await StartTestClient();
    const told = () => client.sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH).map(message => JSON.stringify(message));
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE, { networkKey: `/IP/${BBMD}/0`, timeToLive: 60 });
    // Four rounds of 31 seconds, each with an answer, outlast the 60 seconds of the registration
    // twice without a word to the user. Only the silence afterwards may lead to the message.
    for (let round = 0; round < 4; round++) {
        client.adapter.receive(Buffer.from('810000060000', 'hex'), BBMD);
        await client.run(31_000);
    }
    expect(told().join()).not.toContain(BBMD);
    await client.run(120_000);
    expect(told().filter(text => text.includes(BBMD))).toEqual([expect.stringContaining('has not answered the renewals')]);
});

it('tells of what reached nobody when a BBMD has forgotten us, and not of a search, which it repeats', async () => {
    const client = await StartTestClient();
    const told = () => client.sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH).map(message => JSON.stringify(message));
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE, { networkKey: `/IP/${BBMD}/0`, timeToLive: 600 });
    const broadcast = async (action: typeof N.EVENT_BACNET_CLIENT_SEND_WHO_IS | typeof N.EVENT_BACNET_CLIENT_SEND_I_AM) => {
        client.adapter.receive(Buffer.from('810000060000', 'hex'), BBMD);
        await client.run(60_000);
        await client.ask(action, { networkKey: '/IP/255.255.255.255:47808/0', broadcast: true, deviceInstance: OWN_INSTANCE });
        client.adapter.receive(Buffer.from('810000060060', 'hex'), BBMD);
        await client.run();
        return told().join().includes('reached nobody');
    };
    // The messages add up over the whole test, so the search has to come first: after the I-Am has
    // been reported, the result would stay true.
    expect(await broadcast(N.EVENT_BACNET_CLIENT_SEND_WHO_IS)).toBe(false);
    expect(await broadcast(N.EVENT_BACNET_CLIENT_SEND_I_AM)).toBe(true);
});
