import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { ChannelHub } from '../../src/Platform/Shell/ChannelHub';
import { NodeWindow } from '../../src/Platform/Shell/NodeWindow';

const hub = new ChannelHub();
const next = (channel: string) =>
    new Promise(resolve => {
        const listener = (_: unknown, payload: unknown) => {
            hub.unlisten(channel, listener);
            resolve(payload);
        };
        hub.listen(channel, listener);
    });
let client: NodeWindow;

afterEach(() => client.destroy());

// Nobody asks it to connect, so it opens no socket and needs no network of its own.
it('reports ready, leaves no request without an answer, and says when it has stopped', async () => {
    const ready = Promise.all([next(BrokerNames.EVENT_BACNET_CLIENT_READY), next(BrokerNames.EVENT_MAIN_WINDOW_READY)]);
    client = new NodeWindow(hub, 'bacnetClient', join('dist', 'BACnetClient.js'));
    expect(await ready).toEqual([undefined, 'bacnet-client']);

    const answered = Promise.all([
        next(BrokerNames.EVENT_BROKER_COMMAND_RESULT),
        next(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE),
    ]);
    const action = BrokerNames.EVENT_BACNET_CLIENT_SEND_WHO_IS;
    const task = { action, parameters: { networkKey: '/IP/127.0.0.1:47808/0', _meta: { requestId: 'r1' } } };
    client.send(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH, task);
    expect(await answered).toMatchObject([{ requestId: 'r1', ok: false, action }, task]);

    const closed = next(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSED);
    client.send(BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSING);
    await closed;
});
