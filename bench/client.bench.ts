/*
 * Measures what the client spends on each reply when thousands are waiting at once. The client
 * runs against an adapter and a wire held in memory, and the benchmark sends no requests: it
 * enters them into `inFlight` by hand, so that the prepared replies find them. Sender address and
 * invoke id tie the two together, and both sides derive them from the same index. Decoding the
 * same frames alone comes first, as the yardstick.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { BrindorConfiguration } from '../src/BACnetClient/config/BrindorConfiguration';
import { CreateClient } from '../src/BACnetClient/runtime/CreateClient';
import { BrokerNames } from '../src/Common/BrokerNames';
import { MergeSettings } from '../src/Common/Settings';
import { CreateBACnetStack } from '../src/Platform/BACnetStack';
import { Endpoint } from '../src/Platform/Shell/Endpoint';
import { MemoryAdapter } from '../test/client/MemoryAdapter';
import { Decode, Frames } from '../test/Packets';
import { MemoryWire } from '../test/site/Wire';
import type { BenchmarkLoad, BenchmarkResult } from './Benchmark';

/**
 * Index 260 belongs to device 10 with invoke id 1. The full load uses ids 0 to 39, so no pair of
 * device and id comes twice.
 */
const DEVICES = 250;
const OUTSTANDING = 256;

/** Thirty values, as a read of all of an object's properties brings them. */
function replyOf(index: number, invokeId: number): Uint8Array {
    const values = {
        'object-name': 'Zone Temp',
        'present-value': 21.5,
        'status-flags': [false, false, false, false],
        units: 62,
        'out-of-service': false,
        'cov-increment': 0.5,
    };
    return Frames.ReadPropertyMultipleAck(
        [0, 1, 2, 3, 4].map(object => [[0, index * 5 + object], values]),
        { invokeId },
    );
}

/** Replies that all wait at the link when the client wakes. */
export default async function measureBurst(load: BenchmarkLoad): Promise<BenchmarkResult[]> {
    const count = load === 'full' ? 10_000 : 500;
    const folder = mkdtempSync(join(tmpdir(), 'brindor-bench-'));
    const adapter = new MemoryAdapter(new MemoryWire(), '10.47.0.2:47808');
    // Counted in `post`, which returns true each time because the count rises first.
    let messages = 0;
    const client = CreateClient({
        stack: CreateBACnetStack(),
        link: new Endpoint({ post: () => ++messages > 0 }),
        settings: { settings: MergeSettings({ apduTimeout: 600 }), load: () => true },
        configuration: new BrindorConfiguration(join(folder, 'brindor.json')),
        adapters: { BACnetIP: adapter },
    });
    await client.StartClient();
    const { inFlight, scanLog } = client.runtime;
    // Built ahead, so that encoding is in neither time.
    const frames = Array.from({ length: count }, (_, index) => replyOf(index, Math.floor(index / DEVICES)));

    let start = performance.now();
    for (const frame of frames) Decode(frame);
    const decoding = performance.now() - start;

    const senderOf = (index: number) => `10.47.1.${index % DEVICES}:47808`;
    let asked = 0;
    /** No more requests are out at a time than a scan has. */
    const askMore = () => {
        // Tops up to 256 as answered requests leave `inFlight`, and stops for good at `count`.
        for (; asked < count && inFlight.size() < OUTSTANDING; asked++) {
            const parameters = { networkKey: `/IP/${senderOf(asked)}/0//${asked % DEVICES}`, _meta: { discoveryRunId: 'run' } };
            inFlight.set(parameters.networkKey, Math.floor(asked / DEVICES), {
                action: BrokerNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY,
                parameters,
            });
        }
    };
    // Nothing is awaited between here and the first `askMore`, so requests are entered before the
    // event loop can turn to the replies.
    frames.forEach((frame, index) => adapter.receive(frame, senderOf(index)));
    // Forgets what was posted during the start.
    messages = 0;
    start = performance.now();
    let longestTurn = 0;
    while (asked < count || inFlight.size() > 0) {
        scanLog.run('tasks', true, askMore);
        const before = performance.now();
        // One turn of the event loop: the client works here, and the longest turn shows how long
        // it holds up everything else.
        await nextTurn();
        longestTurn = Math.max(longestTurn, performance.now() - before);
    }
    const taken = performance.now() - start;
    await client.StopClient();
    rmSync(folder, { recursive: true });

    const name = `client, burst of ${count.toLocaleString('en')} replies`;
    // Milliseconds for all become µs for one: 500 ms for 10,000 replies are 50.
    return [
        { name, figure: (taken / count) * 1000, unit: 'µs each', ratio: taken / decoding, yardstick: 'decoding alone' },
        { name: `${name}, longest turn`, figure: longestTurn, unit: 'ms' },
        { name: `${name}, messages to the main process`, figure: messages / count, unit: 'each' },
    ];
}
