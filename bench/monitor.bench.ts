/*
 * Runs the whole program against a simulated campus and measures whether it keeps up while a user
 * clicks. It first prepares the list of watched objects and the cloud upload as documents,
 * restarts the program and fills the graph's buffers. After a settling phase it notes memory and
 * counters, clicks in two windows for twice that phase, and compares. Memory is given relative to
 * the earlier reading, rates relative to the number of watched objects, and clicks against a fixed
 * limit.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { Campus } from '../test/site';
import { bar, type Benchmark, type BenchmarkResult } from './Benchmark';

const OBJECTS = 50;
const GRAPHED = 10;
const ALLOWED_MS = 100;
const MB = 1e6;

/** Ten thousand samples would take three hours to come. */
const FILL_BUFFERS = `{
    const stores = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s;
    const view = stores.get('monitorView');
    for (const key of view.graphedKeys) {
        for (let left = 10000; left > 0; left--) {
            const PropertyValue = { Real: { _datatype: '4', _value: String(20 + Math.sin(left / 200)) }, lastUpdated: Date.now() - left * 1000 };
            stores.get('monitorBuffer').pushSample(key, { 85: { PropertyValue } });
        }
    }
    view.setTimeframe(10000);
}`;

/**
 * The listener runs in the capture phase, ahead of handlers on the elements themselves. A timeout
 * set within an animation frame fires after that frame's callbacks, so the figure covers the
 * handling and the frame. `timeStamp` is on the same clock as `performance.now()` and includes any
 * wait behind a busy main thread.
 */
const NOTE_CLICKS = `{
    window.clicks = [];
    addEventListener('click', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => clicks.push(performance.now() - timeStamp))), true);
}`;

/**
 * Garbage is collected first, so that the figure shows what is still held and two readings can be
 * compared.
 */
async function heapOf(page: Page): Promise<number> {
    const session = await page.context().newCDPSession(page);
    await session.send('HeapProfiler.collectGarbage');
    const { usedSize } = await session.send('Runtime.getHeapUsage');
    await session.detach();
    return usedSize / MB;
}

/**
 * Looks at the latest upload only, and adds up the objects within each group of its `data`. Groups
 * with 50 and 3 objects give 53; no upload yet gives 0.
 */
function pointsOf({ services }: Driver): number {
    const { data = {} } = JSON.parse(String(services?.requestsTo('/api/telemetry').at(-1)?.body ?? '{}')) as {
        data?: Record<string, object>;
    };
    return Object.values(data).reduce((sum, objects) => sum + Object.keys(objects).length, 0);
}

/**
 * The kernel gives kB of 1024 octets: 100,000 kB become 102.4 MB. A process that was not found
 * falls back to id 0, which has no folder in /proc, so the read throws instead of yielding a
 * figure.
 */
const residentOf = (id = 0) => (Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]) * 1024) / MB;

/** The real program polls a thousand objects every second and pushes them to the cloud, with ten full traces on the graph and a user who clicks. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const [devices, phaseMs] = load === 'full' ? [20, 60_000] : [1, 1000];
    let polls = 0;
    // Each call of the inner function counts as one reading, so `polls` tells how often the
    // simulated objects were read while their values keep drifting.
    const value = () => () => 20 + Math.sin(++polls / 7777);
    const program = await Driver.start({ devices: Campus({ devices, objects: OBJECTS, value }), services: true });
    try {
        // Index 0 is object 1 of device 100000, index 50 is object 1 of device 100001, and index
        // 999 is object 50 of device 100019.
        const monitoredNetworkKeys = Array.from({ length: devices * OBJECTS }, (_, index) => {
            const device = 100_000 + Math.floor(index / OBJECTS);
            return `/IP/${program.site.device(device).address}/0//${device}/0/${(index % OBJECTS) + 1}`;
        });
        writeFileSync(join(program.documents, 'monitor_list.json'), JSON.stringify({ pollingRate: 1000, monitoredNetworkKeys }));
        program.services?.answer('/api/telemetry', {});
        const site = { siteId: 'a', name: 'A', mode: 'anonymous', registeredAt: '', token: 'a' };
        const pushed = { savedSites: [site], activeSiteId: 'a', enabledKeys: monitoredNetworkKeys };
        writeFileSync(join(program.documents, 'push_to_cloud.json'), JSON.stringify(pushed), { mode: 0o666 });
        // Both documents are in place by now, so the program starts afresh with them.
        await program.restart();
        const { main } = program;
        await main.getByRole('button', { name: 'Monitor List' }).click();
        const list = await program.page('MonitorList');
        // This relies on a switch losing the name "Add to graph" once it is on, so that `first()`
        // finds another one in the next round.
        for (let count = 0; count < GRAPHED; count++) await list.getByRole('switch', { name: 'Add to graph' }).first().click();
        await list.evaluate(FILL_BUFFERS);
        const client = program.process.processes.find(({ command }) => command.includes('BACnetClient'));
        const memory = async () => ({
            "main window's heap": await heapOf(main),
            "monitor list's heap": await heapOf(list),
            'main process': residentOf(program.process.id),
            'client process': residentOf(client?.id),
        });

        await sleep(phaseMs); // until the bounded histories of all processes are full
        const before = await memory();
        // Taken after the memory reading, so that the time spent collecting garbage does not lower
        // the rate.
        const [pollsBefore, logBefore, start] = [polls, program.log().length, performance.now()];
        const targets = [
            ['main window', main, main.getByRole('treeitem').first()],
            [
                'monitor list',
                list,
                list
                    .getByRole('article')
                    .nth(GRAPHED - 1)
                    .getByRole('button', { name: 'Expand' }),
            ],
        ] as const;
        // Positions are looked up once, and the clicks then go to bare coordinates. No search for
        // an element adds load during the measurement, but the targets must stay where they are.
        const places = await Promise.all(targets.map(([, , target]) => target.boundingBox()));
        for (const [, page] of targets) await page.evaluate(NOTE_CLICKS);
        while (performance.now() - start < 2 * phaseMs) {
            for (const [index, [, page]] of targets.entries()) {
                const { x, y, width, height } = places[index]!;
                await page.mouse.click(x + width / 2, y + height / 2);
                // With two windows clicked in turn, each gets a click every 620 ms at best, or
                // about 190 in the 120 s of the full form.
                await sleep(310);
            }
        }
        const seconds = (performance.now() - start) / 1000;
        const rate = (polls - pollsBefore) / seconds;
        const results: BenchmarkResult[] = [
            {
                name: 'objects read',
                figure: rate,
                unit: 'a second',
                ratio: rate / monitoredNetworkKeys.length,
                yardstick: 'those watched',
            },
            {
                name: 'points in each upload to the cloud',
                figure: pointsOf(program),
                unit: 'points',
                ratio: pointsOf(program) / monitoredNetworkKeys.length,
                yardstick: 'those watched',
            },
            { name: 'log written', figure: (program.log().length - logBefore) / seconds, unit: 'octets a second' },
        ];
        for (const [name, page] of targets) {
            const clicks = (await page.evaluate<number[]>('clicks')).toSorted((a, b) => a - b);
            // Picks by rank from the sorted list: of 10 clicks the fifth is the median, and the
            // tenth is both the 95 in 100 and the worst. An empty list gives 0.
            const [median, most, worst] = [0.5, 0.95, 1].map(part => clicks[Math.ceil(clicks.length * part) - 1] ?? 0);
            const title = `${name}: click to next frame, worst (median ${median!.toFixed(0)} ms, 95 in 100 within ${most!.toFixed(0)} ms)`;
            results.push(bar(title, worst!, 'ms', ALLOWED_MS));
        }
        for (const [name, figure] of Object.entries(await memory())) {
            // A ratio near 1 means that memory has stayed level while the clicks went on.
            const ratio = figure / before[name as keyof typeof before];
            results.push({ name, figure, unit: 'MB', ratio, yardstick: `the same ${Math.round(seconds)} s earlier` });
        }
        return results.map(result => ({ ...result, name: `Monitor list: ${result.name}` }));
    } finally {
        await program.end();
    }
};

export default benchmark;
