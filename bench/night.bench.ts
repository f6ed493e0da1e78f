/*
 * Lets the program run with polling, subscriptions, cloud uploads, a graph and a capture, and
 * checks that nothing grows that should stay level. After a warm-up it gauges the processes, pages
 * and log sizes, waits, and gauges again. Before the second gauging it insists that the background
 * activities still make progress, since a stalled program would look pleasantly steady. Memory is
 * reported relative to the first gauging, and logs by how much they grew, which the full form
 * projects to a night.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { DEVICE_TEMPLATES } from '../src/BACnetClient/hosted/objects/DeviceTemplates';
import { BrokerNames } from '../src/Common/BrokerNames';
import type { CovSubscription } from '../src/Common/Records/CovSubscriptions';
import { Driver } from '../test/program/Driver';
import { ADAPTER, canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { until } from '../test/shell/Parts';
import { Campus, MemoryWire } from '../test/site';
import { bar, type Benchmark, type BenchmarkResult } from './Benchmark';

const [DEVICES, OBJECTS, SUBSCRIPTIONS] = [4, 25, 10];
const GRAPHED = 5;
const FIRST = 100_000;
const MB = 1e6;
/** On a machine that is busy with other things. */
const LONG_MS = 120_000;
const NIGHT_SECONDS = 8 * 3600;
/** What the program keeps of its logs, and where a capture ends. */
const KEPT_MB = { application: 5 * 20 * 1.048_576, memory: 20 * 20 * 1.048_576, capture: 512 * 1.048_576 };

/** By process, and by unit in each. */
type Gauged = Record<string, Record<string, number>>;

/**
 * Resident memory, turned from the kernel's kB of 1024 octets into MB of a million.
 */
const residentOf = (id: number) => (Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]) * 1024) / MB;

/**
 * The metrics domain has to be enabled before it gives figures, and garbage is collected first so
 * that only what is still held counts. A metric the browser doesn't list becomes NaN rather than a
 * misleading 0.
 */
async function gaugePage(page: Page): Promise<Record<string, number>> {
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable');
    await session.send('HeapProfiler.collectGarbage');
    const { metrics } = await session.send('Performance.getMetrics');
    await session.detach();
    const figure = (name: string) => metrics.find(metric => metric.name === name)?.value ?? NaN;
    return { 'MB of heap': figure('JSHeapUsedSize') / MB, nodes: figure('Nodes'), listeners: figure('JSEventListeners') };
}

/**
 * The signal asks the process to write its figures to a file named after its id. That needs the
 * gauge module preloaded through NODE_OPTIONS, because SIGUSR2 by default ends a process that
 * doesn't handle it.
 */
async function gaugeNode({ home }: Driver, id: number): Promise<Record<string, number>> {
    const file = join(home.temporary, `gauge-${id}.json`);
    process.kill(id, 'SIGUSR2');
    // A missing or empty file gives an empty text, which keeps `until` waiting.
    const text = await until(
        'the process has noted its figures',
        () => (existsSync(file) ? readFileSync(file, 'utf8') : ''),
        LONG_MS,
    );
    // Removed so that the next gauging waits for new figures and doesn't read these again.
    rmSync(file);
    return { ...(JSON.parse(text) as Record<string, number>), 'MB resident': residentOf(id) };
}

async function gaugeAll(program: Driver, list: Page): Promise<Gauged> {
    const { processes } = program.process;
    const client = processes.find(({ command }) => command.includes('BACnetClient'))!;
    // The browser is spread over several processes, recognised by their arguments. Their resident
    // memory is summed, so pages they share count more than once; the sum serves comparison over
    // time.
    const browser = processes.filter(({ command }) => command.includes('--remote-debugging-pipe') || command.includes('--type='));
    return {
        'main process': await gaugeNode(program, processes.find(({ command }) => /^\S*node .*main\.js/.test(command))!.id),
        'client process': await gaugeNode(program, client.id),
        'main window': await gaugePage(program.main),
        'monitor list': await gaugePage(list),
        browser: { 'MB resident': browser.reduce((sum, { id }) => sum + residentOf(id), 0), processes: browser.length },
    };
}

/** In MB. */
function sizeOf(folder: string, files: RegExp): number {
    return readdirSync(folder)
        .filter(name => files.test(name))
        .reduce((sum, name) => sum + statSync(join(folder, name)).size / MB, 0);
}

/**
 * The optional digits in the patterns take in numbered log files beside the current one, so the
 * sizes cover the whole set.
 */
const written = ({ documents }: Driver): typeof KEPT_MB => ({
    application: sizeOf(documents, /^application\d*\.log$/),
    memory: sizeOf(documents, /^memory\d*\.log$/),
    capture: sizeOf(join(documents, 'sessions'), /\.pcap$/),
});

/** Subscribes to the first objects of the first device, and keeps them subscribed. */
async function subscribe(program: Driver, lifetime: number): Promise<CovSubscription[][]> {
    // Listening starts before the first request, so no update is missed. The array is returned to
    // the caller, who reads its last entry as the current state.
    const lists = await program.listen(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS);
    for (let instance = 1; instance <= SUBSCRIPTIONS; instance++) {
        const parameters = {
            networkKey: `/IP/${program.site.device(FIRST).address}/0//${FIRST}`,
            subscriberProcessIdentifier: instance,
            monitoredObjectType: 0,
            monitoredObjectInstance: instance,
            lifetime,
        };
        await program.send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, {
            action: BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV,
            parameters,
        });
    }
    const isActive = ({ status }: CovSubscription) => status === 'active';
    // The ids needed for renewal come from the program's own list, so it has to show all the
    // subscriptions as active first.
    await until('all are subscribed', () => lists.at(-1)?.filter(isActive).length === SUBSCRIPTIONS, LONG_MS);
    // In the full form a subscription lasts 60 s but the measurement 900 s, so without renewal the
    // notifications would stop early on.
    for (const { id } of lists.at(-1)!)
        await program.send(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });
    return lists;
}

/** The real program, left alone overnight with all that goes on by itself; in the full form twenty minutes of it. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const [warmUpSeconds, seconds, lifetime] = load === 'full' ? [300, 900, 60] : [3, 8, 10];
    // The keys go into documents that are handed over at the start, so the addresses are needed
    // before the program's own site exists.
    const { addressOf } = new MemoryWire(); // the same on every wire
    const watched = Array.from({ length: DEVICES * OBJECTS }, (_, index) => {
        const device = Math.floor(index / OBJECTS);
        // Index 30 belongs to the second device, 100001, and is its object 6, since 30 % 25 + 1 =
        // 6.
        return `/IP/${addressOf(device)}/0//${FIRST + device}/0/${(index % OBJECTS) + 1}`;
    });
    // Resolved against the working directory, so the benchmark has to run from the folder that
    // holds `test`. `--import` takes the module as a URL.
    const gauge = pathToFileURL(resolve('test', 'program', 'Gauge.mjs')).href;
    const site = { siteId: 'a', name: 'A', mode: 'anonymous', registeredAt: '', token: 'a' };
    const program = await Driver.start({
        devices: Campus({ devices: DEVICES, objects: OBJECTS }),
        services: services => services.answer('/api/telemetry', {}),
        settings: {
            discoveryTimeout: 1,
            deviceHealthPollIntervalSec: 10,
            network: { BACnetIP: { enabled: true, adapter: ADAPTER, recordWiresharkLog: true } },
        },
        documents: {
            'monitor_list.json': { pollingRate: 1000, monitoredNetworkKeys: watched },
            'push_to_cloud.json': { savedSites: [site], activeSiteId: site.siteId, enabledKeys: watched },
        },
        environment: { NODE_OPTIONS: `--disable-warning=ExperimentalWarning --import=${gauge}` },
    });
    // Declared outside the `try` so that `finally` can stop it; clearing an undefined timer does
    // nothing.
    let changing: NodeJS.Timeout | undefined;
    try {
        // Within this block `site` is the simulated campus, and hides the cloud site of the same
        // name above.
        const { main, site, services } = program;
        await program.logged('BACnet network connected');
        // One virtual device is added for each template, numbered from 5000, so each kind takes
        // part in the run.
        for (const [index, { key: template }] of DEVICE_TEMPLATES.entries())
            await program.send(BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, {
                action: 'add',
                instance: 5000 + index,
                template,
            });
        await StartFullScan(program);
        await ScanEnded(program);
        await main.getByRole('button', { name: 'Monitor List' }).click();
        const list = await program.page('MonitorList');
        for (let count = 0; count < GRAPHED; count++) await list.getByRole('switch', { name: 'Add to graph' }).first().click();
        const subscriptions = await subscribe(program, lifetime);
        await main.getByRole('button', { name: 'Activity Log', exact: true }).click();
        let value = 20;
        changing = setInterval(() => {
            // The value climbs from 20 to 29 and starts again: 28 gives 20 + 9 % 10 = 29, and 29
            // gives 20 + 10 % 10 = 20. It differs from the previous second each time, which keeps
            // the subscriptions supplied with changes. The added fraction tells the objects apart
            // and stays below 1.
            value = 20 + ((value - 19) % 10);
            for (const device of site.devices)
                for (let instance = 1; instance <= OBJECTS; instance++)
                    device.object(`analog-input ${instance}`).set('present-value', value + instance / 64);
        }, 1000);

        await sleep(warmUpSeconds * 1000);
        // The entries are evaluated in order, so the clock starts only after the slow gauging is
        // done.
        const [before, writtenBefore, start] = [await gaugeAll(program, list), written(program), performance.now()];
        const count = () => ({
            polls: site.asked('readPropertyMultiple').length,
            notifications: subscriptions.at(-1)!.reduce((sum, { notifications }) => sum + notifications, 0),
            renewals: subscriptions.at(-1)!.reduce((sum, { renewals }) => sum + renewals, 0),
            uploads: services!.requestsTo('/api/telemetry').length,
        });
        await sleep(seconds * 1000);
        // Counted after the long wait, not before it, so each of the four tallies has to rise once
        // more at the end of the run. Activity that died halfway would otherwise go unnoticed. The
        // extra wait is part of `passed`.
        const countBefore = Object.values(count());
        const goesOn = () => Object.values(count()).every((now, index) => now > countBefore[index]!);
        await until('polls, notifications, renewals and uploads still go on', goesOn, LONG_MS);
        const passed = (performance.now() - start) / 1000;
        const results: BenchmarkResult[] = [];
        for (const [process, figures] of Object.entries(await gaugeAll(program, list)))
            for (const [unit, figure] of Object.entries(figures)) {
                const yardstick = `those of ${Math.round(passed)} s earlier`;
                // Process and unit names are the same in both gaugings, which is how a figure
                // finds its earlier counterpart.
                results.push({ name: process, figure, unit, ratio: figure / before[process]![unit]!, yardstick });
            }
        for (const [name, size] of Object.entries(written(program))) {
            const grown = size - writtenBefore[name as keyof typeof KEPT_MB];
            // A log that grew 3 MB in 900 s comes to 3 / 900 * 28,800 = 96 MB in a night, to be
            // held against what the program keeps of it.
            const night = (grown / passed) * NIGHT_SECONDS;
            // A few seconds tell nothing of a night.
            if (load === 'small') results.push({ name: `${name} log`, figure: grown, unit: 'MB written' });
            else
                results.push(bar(`${name} log, in eight hours at this rate`, night, 'MB', KEPT_MB[name as keyof typeof KEPT_MB]));
        }
        return results.map(result => ({ ...result, name: `Night: ${result.name}` }));
    } finally {
        // Stopped before the program ends, so that no tick sets values on a campus that is being
        // taken down.
        clearInterval(changing);
        await program.end();
    }
};

export default benchmark;
