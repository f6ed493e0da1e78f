/*
 * Checks when a network scan ends and what it reports about devices, mostly by driving the tool as
 * the client would. A fake bridge records what is sent, and the tests hand command results,
 * progress and read outcomes back by hand. Each test makes its own Pinia before it touches stores
 * or starts a run. A run that a test doesn't let end by itself is cancelled, since its summary
 * comes only through the `ended` promise.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, it, vi } from 'vitest';
import type { DiscoveryProgress } from '../../Common/Records/Discovery';
import type { NetworkErrorCode } from '../../Common/Records/Network';
import { EventNames } from '../bridge';
import { FakeBridge } from '../bridge/testing';
import { MAX_OBJECT_LIST_PLACES } from '../Common/Values/ObjectLists';
import { useNetworkStateStore } from '../stores/NetworkState';
import { PropertyMap, propertyMap } from '../stores/PropertyMap';
import { Queue } from '../stores/Queue';
import { DiscoverTool } from './DiscoverTool';
import { Sightings } from './Scan/Sightings';

// Runs after a failed test too, so that a faked clock can't reach the next one, which may wait on
// real time.
afterEach(() => void vi.useRealTimers());

// The last column names the one list of the summary that must hold the device.
it.each([
    ['as far as any', MAX_OBJECT_LIST_PLACES, 'tooLong'],
    ['not so far', MAX_OBJECT_LIST_PLACES - 1, 'cutShort'],
])('tells whether another scan may find more of a long Object_List: one read %s', (_, read, kind) => {
    FakeBridge();
    setActivePinia(createPinia());
    const DEVICE = '/IP/10.0.0.5:47808/0//7';
    // Places that were not read are null. In the second case that is just the last one.
    const places = Array.from({ length: MAX_OBJECT_LIST_PLACES }, (_, at) =>
        at < read ? { _text: `analog-value, ${at}` } : null,
    );
    const properties = new PropertyMap();
    properties.Ensure(DEVICE)[76] = { PropertyValue: { ObjectIdentifier: places, _size: 20_001 } } as never;
    const sightings = new Sightings();
    for (const sighting of ['read', 'answered'] as const) sightings.Note(DEVICE, sighting);
    // The computed key comes last and overrides its empty default: for 'tooLong' this expects the
    // device there and `cutShort` empty.
    expect(sightings.Summary(properties)).toMatchObject({ tooLong: [], cutShort: [], [kind]: [DEVICE] });
});

it('gives devices their time to answer from the moment on at which the link could take the question', async () => {
    vi.useFakeTimers();
    setActivePinia(createPinia());
    const host = FakeBridge();
    const tool = new DiscoverTool(propertyMap, new Queue());
    const run = tool.HandleDiscovery({
        devices: true,
        devicesObjectsAndProperties: true,
        networks: { BACnetMSTP: { enabled: true } },
    });
    // Nobody has said yet that the question left, so even 20 seconds don't use up the time to
    // answer.
    await vi.advanceTimersByTimeAsync(20_000);
    expect([run.message, run.step]).toEqual(['Step 1 of 3: finding devices ...', 1]);

    const whoIs = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).at(-1)!;
    const { requestId = '' } = whoIs.parameters._meta!;
    // The id must be the one that was pushed: the tool finds the run by its prefix.
    tool.TakeCommandResult({ requestId, ok: true, outcome: 'sent', action: whoIs.action, timeStamp: '' });
    await vi.advanceTimersByTimeAsync(2900);
    expect([run.message, run.tasksCount]).toEqual([expect.stringContaining('Waiting 3 seconds for I-Am replies'), -1]);
    // 2900 and 200 ms make 3100, just past the 3 seconds that began with the 'sent' result.
    await vi.advanceTimersByTimeAsync(200);
    expect(run.step).toBeGreaterThan(1);
    tool.CancelAll();
    expect((await run.ended).sendFailures).toEqual([]);
});

it('ends when the link can send nothing for a minute, and not before', async () => {
    vi.useFakeTimers();
    setActivePinia(createPinia());
    const host = FakeBridge();
    const { applyStateChange } = useNetworkStateStore();
    const note = (message?: string, code: NetworkErrorCode = 'NO_TOKEN') =>
        applyStateChange({
            networkName: 'BACnetMSTP',
            enabled: true,
            success: true,
            state: 'connected',
            error: message ? { code, message } : null,
        });
    const tool = new DiscoverTool(propertyMap, new Queue());
    const idle = { totalPendingByDiscoveryRunId: {}, activeConfirmedByDiscoveryRunId: {} } as DiscoveryProgress;
    // Every send is answered with idle progress that carries its own number. The microtask lets
    // the tool return that number to the run before the answer arrives.
    host.onSend = (_, payload) => queueMicrotask(() => tool.TakeProgress(idle, Object(payload).asked));
    const run = tool.HandleDiscovery({ devices: true, networks: { BACnetMSTP: { enabled: true } } });
    const ended = vi.fn();
    void run.ended.then(ended);
    // An empty message clears the error. The link is thus without a token for 55 seconds twice,
    // 110 in all, but never for 60 in a row.
    for (const problem of ['No token.', '', 'No token.']) {
        note(problem);
        await vi.advanceTimersByTimeAsync(55_000);
    }
    expect(ended).not.toHaveBeenCalled();
    // Another error code, even for 70 seconds, doesn't count towards the minute.
    note('No other station is heard.', 'UNHEARD');
    await vi.advanceTimersByTimeAsync(70_000);
    expect(ended).not.toHaveBeenCalled();
    note('No token.');
    // The minute starts anew with the last note, so 61 seconds are enough, and its message becomes
    // the error of the run.
    await vi.advanceTimersByTimeAsync(61_000);
    expect(ended).toHaveBeenCalledWith(expect.objectContaining({ error: 'No token.', cancelled: false }));
});

it('has all from a device whose reads were answered after their timeout, and not from one that left one open', async () => {
    setActivePinia(createPinia());
    FakeBridge();
    const tool = new DiscoverTool(propertyMap, new Queue());
    const run = tool.HandleDiscovery({ devices: true, networks: { BACnetIP: { enabled: true } } });
    const read = (device: number, propertyIdentifier: number) => ({
        parameters: {
            networkKey: `/IP/10.0.0.1:47808/0//${device}`,
            properties: [{ objectType: 8, objectInstance: device, propertyIdentifier }],
            _meta: { discoveryRunId: run.id },
        },
    });
    // Both devices start with two reads timed out, 76 and 77.
    for (const device of [1, 2]) for (const property of [76, 77]) tool.TakeOutcome(read(device, property), 'timedOut');
    // Device 1 gets both answered. Device 2 gets 76 and 75, and as 75 had never timed out, its 77
    // stays open.
    for (const [device, property] of [
        [1, 76],
        [1, 77],
        [2, 76],
        [2, 75],
    ] as const)
        tool.TakeOutcome(read(device, property), 'answered');
    tool.CancelAll();
    // The property number 0 plays no part; the helper is called just for the key of device 2.
    expect((await run.ended).incomplete).toEqual([read(2, 0).parameters.networkKey]);
});
