/*
 * Starts the built client process by itself and talks to it over a ChannelHub that lives in the
 * test. Each wait is registered through next before the start or the send that brings its message,
 * since a message that comes with nobody listening would be missed. The one test follows the
 * process from ready, through a request that fails, to its closing.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { appPaths } from '../../src/Common/Host/Paths';
import { ChannelHub } from '../../src/Platform/Shell/ChannelHub';
import { NodeWindow } from '../../src/Platform/Shell/NodeWindow';
import { canIsolate, Namespace } from './Namespace';

const hub = new ChannelHub();
/**
 * Resolves with the payload of the next message on the channel and then stops listening, so a
 * later message needs a new call.
 */
const next = (channel: string) =>
    new Promise(resolve => {
        const listener = (_: unknown, payload: unknown) => {
            hub.unlisten(channel, listener);
            resolve(payload);
        };
        hub.listen(channel, listener);
    });

/** The client process alone, in a network of its own: its Node is a script that enters the namespace first. */
async function startClient(): Promise<NodeWindow> {
    const namespace = await Namespace.open();
    const { execPath } = process;
    const script = join(appPaths.PATH_DOCUMENTS_DIR, 'node');
    writeFileSync(script, `#!/bin/sh\nexec ${namespace.command(JSON.stringify(execPath)).join(' ')} "$@"\n`, { mode: 0o755 });
    // NodeWindow has to take process.execPath up in its constructor, because the real path is put
    // back right after it.
    process.execPath = script;
    const client = new NodeWindow(hub, 'bacnetClient', join('dist', 'BACnetClient.js'));
    process.execPath = execPath;
    // The namespace is closed once destroy has settled, and finally does so even where destroy
    // fails.
    onTestFinished(() => client.destroy().finally(() => namespace.close()));
    return client;
}

it.runIf(canIsolate)('reports ready, leaves no request without an answer, and says when it has stopped', async () => {
    const ready = Promise.all([next(BrokerNames.EVENT_BACNET_CLIENT_READY), next(BrokerNames.EVENT_MAIN_WINDOW_READY)]);
    const client = await startClient();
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
