/*
 * Measures a request queue under a large number of waiting reads: the memory it adds per task, and
 * the mean time of its operations. All steps work on one queue, so their order counts: it is
 * filled, then popped with free slots, then drained until no connection takes more, and only then
 * are replies played. The run is dropped last, since the other steps need its tasks.
 */
import { CBACnetConfirmRequestCatch } from '../src/BACnetClient/requests/BACnetConfirmRequestCatch';
import { CreateBACnetQueue } from '../src/BACnetClient/scheduling/BACnetQueue';
import type { Task, TaskMeta } from '../src/Common/Tasks';
import type { BenchmarkLoad, BenchmarkResult } from './Benchmark';

const DEVICES = 200;

/** One of a scan's reads as it comes from another process: each record is its own. */
function makeRead(index: number): Task {
    // Reads go round the devices in turn: index 205 belongs to device 5, as index 5 does, but asks
    // for another object.
    const device = index % DEVICES;
    const networkKey = `/IP/10.0.0.${device}:47808/0//${device}`;
    const properties = [{ objectType: 2, objectInstance: index, propertyIdentifier: 85, usePropertyArrayIndex: false }];
    const _meta: TaskMeta = { reference: `discover-${networkKey}`, priority: 200, origin: 'discovery', discoveryRunId: 'run' };
    return structuredClone({ action: 'bacnetClient:SendReadProperty', parameters: { networkKey, properties, _meta } });
}

function heapUsed(): number {
    globalThis.gc?.();
    return process.memoryUsage().heapUsed;
}

export default function measureQueue(load: BenchmarkLoad): BenchmarkResult[] {
    const waiting = load === 'full' ? 100_000 : 2_000;
    const some = waiting / 10;
    const results: BenchmarkResult[] = [];
    const report = (name: string, figure: number, unit: string) =>
        results.push({ name: `queue with ${waiting.toLocaleString('en')} tasks, ${name}`, figure, unit });
    const measure = (name: string, times: number, run: (index: number) => unknown) => {
        const start = performance.now();
        for (let index = 0; index < times; index++) run(index);
        // Milliseconds for all runs become microseconds for one: 20 ms over 10,000 runs is 2 µs.
        report(name, ((performance.now() - start) / times) * 1000, 'µs');
    };

    const inFlight = new CBACnetConfirmRequestCatch();
    const queue = CreateBACnetQueue(inFlight);
    const tasks = Array.from({ length: waiting + some }, (_, index) => makeRead(index));
    // Every seventh read up to 69,993 at full load, so each equals one that is already in the
    // queue.
    const repeated = Array.from({ length: some }, (_, index) => makeRead(index * 7));
    const before = heapUsed();
    // The tasks exist before the first heap reading, so only what the queue itself adds is
    // counted.
    for (const task of tasks.slice(some)) queue.push(task);
    report('memory beside each task', (heapUsed() - before) / waiting, 'bytes');

    measure('push', some, index => queue.push(tasks[index] as Task));
    measure('push of a repeated read', some, index => queue.push(repeated[index] as Task));

    const sent: Task[] = [];
    const send = () => {
        const task = queue.pop();
        // push returns the new length, so the first task sent gets number 1 and the 256th gets 0.
        // The reply step below computes the same number from its index.
        if (task) inFlight.set(task.parameters.networkKey, sent.push(task) % 256, task);
        return task;
    };
    // These tasks are not entered in inFlight, so they take no slots there.
    measure('pop while slots are free', some, () => queue.pop());
    while (send());
    measure('pop while every connection is busy', some, () => queue.pop());
    measure('reply, and pop of the task that takes its slot', some, index => {
        const answered = sent[index] as Task;
        inFlight.get(answered.parameters.networkKey, (index + 1) % 256);
        return send();
    });
    measure('diagnostics', 100, () => queue.diagnostics());
    measure('dropping the whole scan', 1, () => queue.removeRun('run'));
    return results;
}
