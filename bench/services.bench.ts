/*
 * Measures what cloud services that are silent or fail cost the program. For closing and for
 * pushing, the real program runs beside services that never answer; for memory, a PushLoop in this
 * process gets 503 for each upload until its buffer is full. Closing is timed in two separate
 * programs, with and without such services, and only the difference is reported. Without isolation
 * none of it runs, not even the part in this process.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { loggerObj } from '../src/Common/Host/Logger';
import { MAX_BUFFER, PushLoop } from '../src/PushToCloud/PushLoop';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import type { NotedRequest } from '../test/program/Services';
import { until } from '../test/shell/Parts';
import { Campus } from '../test/site';
import { bar, median, type Benchmark, type BenchmarkResult } from './Benchmark';
import { watchPage, workDuring } from './UserAtWork';

const OBJECTS = 50;
const MB = 1e6;

/** In seconds, after a full scan. */
async function timeClose(devices: number, withSilentServices: boolean): Promise<number> {
    const program = await Driver.start({
        devices: Campus({ devices, objects: OBJECTS / 10 }),
        services: withSilentServices && (services => (services.otherwise = { silent: true })),
    });
    try {
        await StartFullScan(program);
        await ScanEnded(program);
        // The clock starts after the scan has ended and stops before the cleanup in finally, so it
        // covers quit() alone.
        const start = performance.now();
        await program.quit();
        return (performance.now() - start) / 1000;
    } finally {
        await program.end();
    }
}

/** The user works while the values of many points go to a service that doesn't answer. */
async function pushPoints(devices: number, phaseMs: number): Promise<BenchmarkResult[]> {
    const program = await Driver.start({
        devices: Campus({ devices, objects: OBJECTS, value: () => () => Math.random() }),
        services: services => (services.otherwise = { silent: true }),
    });
    try {
        // Twenty devices of 50 objects give 1000 keys. They are built by hand and must have the
        // form that the program uses itself, or no point would be monitored or pushed.
        const keys = program.site.devices.flatMap(({ address, instance }) =>
            Array.from({ length: OBJECTS }, (_, index) => `/IP/${address}/0//${instance}/0/${index + 1}`),
        );
        const write = (name: string, content: unknown) => writeFileSync(join(program.documents, name), JSON.stringify(content));
        // The program is down while its files are written, so it cannot overwrite them, and it
        // comes up again with the points already enabled.
        await program.quit();
        write('monitor_list.json', { pollingRate: 1000, monitoredNetworkKeys: keys });
        const site = { siteId: 'a', token: 'b', name: 'c', mode: 'anonymous', registeredAt: new Date().toISOString() };
        write('push_to_cloud.json', { isEnabled: true, activeSiteId: 'a', savedSites: [site], enabledKeys: keys });
        await program.restart();
        await program.main.getByRole('button', { name: 'Monitor List' }).click();
        // Splitting gives one piece more than there are marks: 1000 points make 1001 pieces, so an
        // upload with 999 is not yet whole.
        const isWhole = ({ body }: NotedRequest) => String(body).split('_updatedAt').length > keys.length;
        const uploads = () => program.services!.requestsTo('/api/telemetry');
        // Clicks are counted only once an upload holds every point; before that the load would be
        // lighter than the one named in the result.
        await until('all points are pushed', () => uploads().some(isWhole), 120_000);
        // No scan runs here, so no replies are expected.
        await program.main.evaluate(watchPage, 0);
        const { clicks } = await workDuring(program, sleep(phaseMs));
        const name = `Click to next frame while ${keys.length} points are pushed`;
        return [bar(`${name}, worst`, Math.max(0, ...clicks), 'ms', 100), bar(`${name}, median`, median(clicks), 'ms', 100)];
    } finally {
        await program.end();
    }
}

/** Of this process, when as many uploads wait as may. */
async function fillRetryBuffer(points: number): Promise<BenchmarkResult> {
    // Each call makes new strings, so that the uploads kept in the buffer share no values.
    const readValues = () =>
        Object.fromEntries(
            Array.from({ length: points }, (_, index) => [
                `Zone_${index}_Temp`,
                { value: String(Math.random() * 40), _updatedAt: new Date().toISOString() },
            ]),
        );
    const source = {
        IsEnabled: () => true,
        GetToken: () => 'token',
        GetData: () => ({ Controller: readValues() }),
        Upload: async () => 503,
        NoteProblem: () => undefined,
    };
    const loop = new PushLoop(source, loggerObj);
    const used = () => {
        globalThis.gc?.();
        // Buffers live outside the JavaScript heap and are counted as external, so both are added.
        const { heapUsed, external } = process.memoryUsage();
        return heapUsed + external;
    };
    const before = used();
    for (let push = 0; push < MAX_BUFFER; push++) await loop.PushOnce();
    // Read before Stop(), while the loop still holds its uploads.
    const size = used() - before;
    loop.Stop();
    return bar(`Retry buffer with ${MAX_BUFFER} uploads of ${points} points`, size / MB, 'MB', 200);
}

/** The program beside services that take a question and say nothing. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const [scanned, pushing, phaseMs, points] = load === 'full' ? [1000, 20, 60_000, 1000] : [20, 1, 15_000, 50];
    const alone = await timeClose(scanned, false);
    // If closing takes 0.8 s alone and 1.1 s beside silent services, 300 ms are reported. The two
    // runs vary by themselves, so the difference can fall below zero.
    const longer = (await timeClose(scanned, true)) - alone;
    return [
        bar(`Close after a scan of ${scanned} devices while all services are silent, longer by`, 1000 * longer, 'ms', 1500),
        ...(await pushPoints(pushing, phaseMs)),
        await fillRetryBuffer(points),
    ];
};

export default benchmark;
