/*
 * Takes a test client through start, a question about itself, and stop, while single collaborators
 * or stack functions are replaced by ones that hang, throw or take their time. Time passes through
 * client.run, and what the client has told the rest of the program is read from its list of
 * messages. The replacements go in before the start where the start or the stop meets them, and
 * into the running client where only a later question does.
 */
import { expect, it, vi } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import { CreateBACnetStack } from '../../src/Platform/BACnetStack';
import { CreateTestClient, OWN_INSTANCE, StartTestClient } from '.';

const broken = () => {
    throw new Error('broken');
};

it('is ready only when the requests of the main window have their handlers', async () => {
    // Receives the resolver once StartDB is called, so the start hangs at that point until the
    // test calls loaded().
    let loaded = () => {};
    const client = await CreateTestClient([], {
        collaborators: ({ ownDevice, covSubscriptions }) => ({
            ownDevice: { ...ownDevice, StartDB: () => new Promise<void>(resolve => (loaded = resolve)).then(ownDevice.StartDB) },
            covSubscriptions: { ...covSubscriptions, RegisterCovSubscriptionsControl: broken },
        }),
    });
    const starting = client.StartClient();
    await client.run(1000);
    expect(client.messages).toEqual([]);
    loaded();
    await starting;
    // The order counts: the client reports itself ready before the main window does, and nothing
    // may follow the two. That they come at all shows that the handler registration which throws
    // doesn't hold up the start.
    expect(client.messages.map(({ channel }) => channel).slice(-2)).toEqual([
        N.EVENT_BACNET_CLIENT_READY,
        N.EVENT_MAIN_WINDOW_READY,
    ]);
    client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET);
    expect(client.sent(N.EVENT_BROKER_BRINDOR_CONFIG_STATE).at(-1)).toMatchObject({ firstRun: true });
});

it("does not start when the stack can't be loaded", async () => {
    const stack = {
        ...CreateBACnetStack(),
        LoadBACnetFunctions: () => false,
        QRVBACnetStackAdapter_LastError: () => 'no memory',
    };
    const client = await CreateTestClient([], { stack });
    await expect(client.StartClient()).rejects.toThrow('LoadBACnetFunctions() failed: no memory');
    // A failed start must leave nothing behind: no message that could pass for a started client,
    // and no timer that keeps running.
    expect([client.messages, vi.getTimerCount()]).toEqual([[], 0]);
});

it('says what it is, and leaves out what it cannot tell', async () => {
    const client = await StartTestClient();
    // Empties the messages first, so that the first queued message found is the answer to this
    // question and not to the one before.
    const ask = async () => {
        client.messages.length = 0;
        client.tell(N.EVENT_BACNET_CLIENT_GET_BACNET_INFO);
        const answer = await vi.waitUntil(() => client.sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH)[0], { timeout: 20_000 });
        return (answer.parameters as { info: object }).info;
    };
    expect(await ask()).toMatchObject({
        networkInterface: { unbound: {} },
        bacnetStackCapabilities: { readProperty: 'true', vtOpen: 'false' },
        bacnetStackMacros: expect.arrayContaining(['BACNET_IP']),
        isTestToolBuild: true,
        localDeviceInstances: [OWN_INSTANCE],
        brindorState: { activeTransport: 'BACnetIP' },
    });
    // Replaced in the running client, so the second answer differs by these two failures alone: a
    // stack function that throws loses its key, a state that can't be built becomes null, and the
    // rest of the answer is still given.
    Object.assign(client.runtime.stack, { IsTestToolBuild: broken });
    Object.assign(client.runtime.ownDevice, { BuildState: broken });
    const info = await ask();
    expect(info).toMatchObject({ brindorState: null, localDeviceInstances: [OWN_INSTANCE] });
    expect(info).not.toHaveProperty('isTestToolBuild');

    client.tell(N.EVENT_BACNET_CLIENT_MSTP_RESET_OBSERVED_MACS);
    expect(client.sent(N.EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT)).toEqual([
        { success: false, message: expect.any(String) },
    ]);
});

it('stops step by step, ticks while it says goodbye, and waits for no link that is stuck', async () => {
    const steps: string[] = [];
    const client = await StartTestClient([], {
        collaborators: ({ procedures, covSubscriptions, ownDevice, stack }) => {
            const ticks = vi.spyOn(stack, 'Tick');
            // Each slow step counts the ticks of its own 500 ms, since the count is cleared when
            // it begins, and then fails. The steps after it thus also show that one failure
            // doesn't end the stop.
            const slow = (name: string) => async () => {
                ticks.mockClear();
                await new Promise(resolve => setTimeout(resolve, 500));
                steps.push(`${name} ${ticks.mock.calls.length > 0 ? 'with' : 'without'} ticks`);
                throw new Error('broken');
            };
            // Starts a save that nobody can wait for and then throws at once: the rejection of the
            // slow part is swallowed here, and the caller sees just the error of broken().
            vi.spyOn(ownDevice, 'Flush').mockImplementation(() => (void slow('save')().catch(() => {}), broken()));
            return {
                covSubscriptions: {
                    ...covSubscriptions,
                    HasLiveCovSubscriptions: () => true,
                    CancelCovSubscriptionsForShutdown: slow('subscriptions'),
                },
                procedures: {
                    ...procedures,
                    IsFileDownloadRunning: broken,
                    IsBackupRestoreRunning: () => true,
                    CancelBackupRestoreForShutdown: slow('restore'),
                },
            };
        },
    });
    // This promise never settles, so only a time limit in the client can end the stop: it must not
    // have ended after 3490 ms, and must have by 3510 ms.
    client.adapter.Disconnect = () => new Promise(() => {});
    void client.StopClient().then(() => steps.push('stopped'));
    await client.run(3490);
    expect(steps).toEqual(['subscriptions with ticks', 'restore with ticks', 'save without ticks']);
    await client.run(20);
    expect(steps.at(-1)).toBe('stopped');
});
