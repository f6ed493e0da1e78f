/*
 * Measures what a site of virtual devices costs: the time of a simulation step, and the start,
 * scan, answers to writes and memory of the whole program. The step is timed in this process on a
 * stack and store of its own, so it gives a figure even where programs can't be isolated. The rest
 * compares a program holding the devices with one that has none, or holds its figures against
 * fixed limits. The order matters: the silence check follows the writes, and the memory is read at
 * the very end.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AddHostedDeviceObjects, NotifyValueChanged } from '../src/BACnetClient/hosted/server/HostedObjects';
import { DeviceStore } from '../src/BACnetClient/hosted/store/DeviceStore';
import { SimulationRunner } from '../src/BACnetClient/hosted/virtual/SimulationRunner';
import { BrokerNames } from '../src/Common/BrokerNames';
import { CreateBACnetStack } from '../src/Platform/BACnetStack';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { bar, median, type Benchmark, type BenchmarkResult } from './Benchmark';
import { documents, FIRST, NETWORK, objectsOf, OWN, PeerAtWork } from './VirtualPlant';

const MB = 1e6;

/**
 * Registers each device with the same objects in both the stack and the store, because the runner
 * works from the store while its changes are announced through the stack.
 */
function measureSteps(devices: number): BenchmarkResult {
    const [stack, store] = [CreateBACnetStack(), new DeviceStore()];
    stack.AddDevice(OWN);
    stack.AddVirtualNetwork(OWN, NETWORK, 60);
    for (let instance = FIRST; instance < FIRST + devices; instance++) {
        const objects = objectsOf(instance);
        stack.AddDeviceToVirtualNetwork(instance, NETWORK);
        store.Register({ instance, role: 'virtual', name: '', id: `device-${instance}`, objects });
        AddHostedDeviceObjects(stack, instance, objects);
    }
    // Stands for the devices outside: no value is known and no source is named, so the steps
    // measure the simulation alone.
    const remote = { Use() {}, Value: () => undefined, SourcesOf: () => [] };
    const runner = new SimulationRunner(store, remote, (object, properties) => NotifyValueChanged(stack, object, properties));
    // Runs seconds 0 to 29 back to back, without waiting for real time to pass. The time includes
    // the notifications that a tick sends before it returns.
    const steps = Array.from({ length: 30 }, (_, second) => {
        const start = performance.now();
        runner.Tick(second);
        return performance.now() - start;
    });
    return bar('simulation step, median', median(steps), 'ms', 25);
}

function clientMemory({ process }: Driver): number {
    const client = process.processes.find(({ command }) => command.includes('BACnetClient'))!;
    // The kernel gives VmRSS in units of 1024 bytes, the result is in millions of bytes: 200,000
    // becomes 204.8.
    return (Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${client.id}/status`, 'utf8'))?.[1]) * 1024) / MB;
}

/**
 * Reads the program's own figure from its log: "startup +2350ms Startup complete" gives 2.35
 * seconds.
 */
const startOf = (program: Driver) => Number(/startup \+(\d+)ms Startup complete/.exec(program.log())?.[1]) / 1000;

/** A peer writes to all devices in turn, while the user clicks on rows of the tree. */
async function measureWrites(program: Driver, devices: number, seconds: number): Promise<BenchmarkResult[]> {
    const { main } = program;
    await main.evaluate(() => {
        const clicks: number[] = [];
        Object.assign(window, { clicks });
        // An event's timeStamp and performance.now share one clock. The timeout set within the
        // frame callback fires after that callback, so the time covers the wait for the frame and
        // the work done in it.
        const note = ({ timeStamp }: MouseEvent) =>
            requestAnimationFrame(() => setTimeout(() => clicks.push(performance.now() - timeStamp)));
        // Capturing on the window notes the click before a handler further down could stop it.
        addEventListener('click', note, true);
    });
    const { x, y, height } = (await main.getByRole('treeitem').first().boundingBox())!;
    const peer = await PeerAtWork(program, devices);
    const start = performance.now();
    for (let turn = 0; performance.now() - start < seconds * 1000; turn++) {
        // Row heights are counted from the first row's top: 2.5 is the middle of the third row,
        // and the turns go on to the sixth before they begin again, so each click lands on another
        // row than the last.
        await main.mouse.click(x + 200, y + height * (2.5 + (turn % 4)));
        await sleep(300);
    }
    const { times, missing } = await peer.stop();
    // Unanswered writes end the benchmark with an error, so that the worst time is never reported
    // as if all had been answered.
    if (missing > 0) throw new Error(`${missing} writes were not answered.`);
    const clicks = await main.evaluate(() => (window as unknown as { clicks: number[] }).clicks);
    return [
        bar('write of a peer answered, worst', Math.max(...times), 'ms', 250),
        bar('click to next frame meanwhile, worst', Math.max(...clicks), 'ms', 100),
    ];
}

/** Throws when the program saves or publishes anything with nobody at work. */
async function checkSilence(program: Driver): Promise<void> {
    // What the writes have left to tell.
    await sleep(5000);
    // Listening begins only after the first wait, so what the writes still cause in those five
    // seconds doesn't count.
    const states = await program.listen(BrokerNames.EVENT_BRINDOR_CONFIG_STATE);
    const savedAt = () => statSync(join(program.documents, 'brindor.json')).mtimeMs;
    const before = savedAt();
    await sleep(5000);
    if (states.length > 0 || savedAt() !== before) throw new Error('The program saves or publishes while it is left alone.');
}

/** The real program with a large virtual site, beside one without. */
const benchmark: Benchmark = async load => {
    const [devices, seconds] = load === 'full' ? [100, 15] : [3, 1];
    const results = [measureSteps(devices)];
    if (canIsolate) {
        const plain = await Driver.start({ devices: [], documents: documents(0) });
        // Both are read before the program ends, as its entry under /proc goes with the process.
        const [plainStart, plainMemory] = [startOf(plain), clientMemory(plain)];
        await plain.end();
        const program = await Driver.start({ devices: [], documents: documents(devices) });
        try {
            results.push(bar('start, longer than without', startOf(program) - plainStart, 's', 1));
            const start = performance.now();
            await StartFullScan(program);
            await ScanEnded(program);
            results.push(bar('full scan', (performance.now() - start) / 1000, 's', 20));
            results.push(...(await measureWrites(program, devices, seconds)));
            await checkSilence(program);
            // Taken after the scan and the writes, so it includes what they have left in memory,
            // while the plain program was read right after its start.
            results.push(bar("client's memory, more than without", clientMemory(program) - plainMemory, 'MB', 150));
        } finally {
            await program.end();
        }
    }
    return results.map(result => ({ ...result, name: `${devices} virtual devices: ${result.name}` }));
};

export default benchmark;
