/*
 * Times full scans while a user clicks and reads, and notes the page's memory and the size of the
 * log as well. The watcher is installed in the page before the scan starts, and workDuring calls
 * back during it, which serves to sample the peak memory and to block the page once. When devices
 * answer without delay, the same program then exports its database and writes its reports under
 * the same user. A count of replies, objects or folders that is not as expected throws instead of
 * giving a figure.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { NumberOf } from '../src/Common/Packet';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ReportsWritten } from '../test/program/Reporting';
import { ExportDatabase, ExportedEntries, ScanEnded, StartFullScan } from '../test/program/Scanning';
import { ReadCsv } from '../test/ReadCsv';
import { Campus } from '../test/site';
import { bar, median, type Benchmark, type BenchmarkResult } from './Benchmark';
import { watchPage, workDuring, type Watched } from './UserAtWork';

const DEVICES = 1000;
const OBJECTS = 50;
/**
 * An exported object counts as whole only with at least this many values.
 */
const PROPERTIES = 30;
/**
 * Serves only to compute the yardstick below; it does not set the program's own limit.
 */
const OUTSTANDING_LIMIT = 256;
const MB = 1e6;

/** Runs in the page: as a long collection or a hung script would. */
function stand(ms: number): void {
    // Playwright sends this function to the page as source text, so it can use its argument and
    // the page's globals but no constant of this module.
    const page = window as unknown as Watched;
    page.notes.isStanding = true;
    page.ask();
    // A busy loop keeps the page's thread, so no click, timer or frame gets through until the time
    // is up. The mark is taken back a second after that, since the timer is set only once the loop
    // has ended.
    for (const end = performance.now() + ms; performance.now() < end;);
    setTimeout(() => (page.notes.isStanding = false), 1000);
}

/** The browser resets the system's mark of a page's peak whenever it measures itself: it must be read again and again. */
function watchPeakMemory({ process }: Driver): () => number {
    // Looked up once, when the watch begins: a renderer that starts later is not counted.
    const pages = process.processes.filter(({ command }) => command.includes('--type=renderer'));
    const markOf = ({ id }: { id: number }) => Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]);
    let peak = 0;
    // The system gives the mark in units of 1024 bytes. Each call takes a sample and returns the
    // highest so far, so marks of 300, 500 and 200 MB leave 500.
    return () => (peak = Math.max(peak, ...pages.map(page => markOf(page) * 1024)));
}

async function memoryOf({ main }: Driver, peak: number): Promise<BenchmarkResult[]> {
    const session = await main.context().newCDPSession(main);
    // Without a collection first, the heap would include objects that nothing refers to any more.
    await session.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
    return [
        bar("page's heap after a collection, with its buffers", (usedSize + backingStorageSize) / MB, 'MB', 300),
        bar("page's peak memory", peak / MB, 'MB', 1000),
    ];
}

/** Exports all, and throws unless every object has all its values and its own Present_Value. */
async function checkExport(program: Driver, devices: number): Promise<BenchmarkResult[]> {
    const start = performance.now();
    const exporting = ExportDatabase(program);
    // The export is already running but not awaited; waiting for its log line makes the clicks
    // fall into the export and not before it.
    await program.logged('Exporting to');
    const { clicks } = await workDuring(program, exporting);
    // Taken before the file is read back, so the check does not count as export time.
    const seconds = (performance.now() - start) / 1000;
    let whole = 0;
    for await (const [key, entry] of ExportedEntries(await exporting)) {
        // A key that ends in /100003/0/5 gives device 100003 and object 5, whose value must be 3 +
        // 5/64 = 3.078125. Neighbouring objects differ by 1/64, far more than the tolerance of
        // 0.001, so a value that went to the wrong object is noticed. A key of another form gives
        // NaN, which fails the comparison, and the entry is not counted.
        const [, device, object] = /\/(1\d{5})\/0\/(\d+)$/.exec(key) ?? [];
        const isOwn =
            Math.abs(Number(NumberOf(entry[85]?.PropertyValue, 'Real')) - (Number(device) - 100_000 + Number(object) / 64)) <
            0.001;
        if (isOwn && Object.values(entry).filter(node => node.PropertyValue).length >= PROPERTIES) whole++;
    }
    if (whole !== devices * OBJECTS)
        throw new Error(`The export holds all values of ${whole} objects, not of ${devices * OBJECTS}.`);
    return [
        { name: `export, ${Math.round(statSync(await exporting).size / MB)} MB with every value`, figure: seconds, unit: 's' },
        bar('click to next frame during the export, worst', Math.max(0, ...clicks), 'ms', 100),
    ];
}

/** Writes the report set, and throws unless it lists every object once and has every device's folder. */
async function checkReports(program: Driver, devices: number): Promise<BenchmarkResult[]> {
    const start = performance.now();
    await program.main.getByRole('button', { name: 'Report', exact: true }).click();
    const writing = ReportsWritten(program);
    const { clicks, reads } = await workDuring(program, writing);
    const seconds = (performance.now() - start) / 1000;
    const folder = await writing;
    // Keeps the rows of the played devices, whose numbers are a 1 and five digits, and of objects
    // of type 0. Headings and the devices' other rows drop out.
    const listed = ReadCsv(readFileSync(join(folder, 'ede.csv'), 'utf8'), ';').filter(
        ([, device = '', , type]) => /^1\d{5}$/.test(device) && type === '0',
    );
    const folders = readdirSync(folder).filter(name => /^1\d{5}-/.test(name));
    // Rows in excess fail just as missing ones do.
    if (listed.length !== devices * OBJECTS || folders.length !== devices)
        throw new Error(`The reports hold ${listed.length} objects and ${folders.length} device folders.`);
    const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
    const size = files.reduce((sum, name) => sum + statSync(join(folder, name)).size, 0);
    return [
        { name: `report set, ${Math.round(size / MB)} MB`, figure: seconds, unit: 's' },
        bar('click to next frame during the reports, worst', Math.max(0, ...clicks), 'ms', 100),
        bar('click to next frame during the reports, median', median(clicks), 'ms', 100),
        // A read passes the main process, which writes the reports, twice.
        bar("user's read during the reports, worst", Math.max(0, ...reads), 'ms', 250),
        bar("user's read during the reports, median", median(reads), 'ms', 250),
    ];
}

async function scan(devices: number, delayMs: number, standMs: number): Promise<BenchmarkResult[]> {
    // One reply is expected for each object: 1000 devices make 50,000.
    const requests = devices * OBJECTS;
    const program = await Driver.start({ devices: Campus({ devices, objects: OBJECTS, delayMs }) });
    try {
        await program.main.evaluate(watchPage, requests);
        await StartFullScan(program);
        await program.main.getByText('Step 3 of 3').waitFor({ timeout: 120_000 });
        // Without a time to stand, the page counts as having stood already and is never blocked.
        let hasStood = standMs === 0;
        const peakMemory = watchPeakMemory(program);
        const notes = await workDuring(program, ScanEnded(program), async ({ replies }) => {
            peakMemory();
            // The page stands once, when a quarter of the replies are in: after 12,500 of 50,000.
            // By then the scan is well under way and most of it is still to come.
            if (hasStood || replies < requests / 4) return;
            hasStood = true;
            await program.main.evaluate(stand, standMs);
        });
        if (notes.replies !== requests) throw new Error(`${notes.replies} replies of ${requests} reached the page.`);

        // Runs from the first reply to the last, so neither the start of the program nor the
        // search for devices counts. The time the page stood is taken off: 27 s with a stand of 12
        // s is reported as 15.
        const seconds = (notes.lastReply - notes.firstReply - standMs) / 1000;
        // If 256 requests are always out and each takes 50 ms, 50,000 need 50,000 / 256 x 50 ms,
        // about 9.8 s. Without a delay this is 0, which is why the ratio is then left out.
        const least = ((requests / OUTSTANDING_LIMIT) * delayMs) / 1000;
        const logs = readdirSync(program.documents).filter(name => name.startsWith('application'));
        // The entries are worked out in order: the log and the memory are measured before the
        // export and the reports can add to them.
        const results = [
            bar(
                `${requests} reads, none lost${standMs ? `, beside the ${standMs} ms that the page stood` : ''}`,
                seconds,
                's',
                delayMs ? 60 : 40,
            ),
            ...(delayMs
                ? [
                      {
                          name: 'the same',
                          figure: seconds,
                          unit: 's',
                          ratio: seconds / least,
                          yardstick: 'the least that the limits allow',
                      },
                  ]
                : []),
            bar('click to next frame, worst', Math.max(0, ...notes.clicks), 'ms', 100),
            bar('click to next frame, median', median(notes.clicks), 'ms', 100),
            bar("user's read, worst", Math.max(0, ...notes.reads), 'ms', 250),
            {
                name: 'requests left on the bar, furthest from the truth',
                figure: (100 * notes.progressOff) / requests,
                unit: '% of all',
            },
            bar('log written', logs.reduce((sum, name) => sum + statSync(join(program.documents, name)).size, 0) / MB, 'MB', 5),
            ...(await memoryOf(program, peakMemory())),
            ...(delayMs ? [] : [...(await checkExport(program, devices)), ...(await checkReports(program, devices))]),
        ];
        return results.map(result => ({ ...result, name: `Scan, answers after ${delayMs} ms: ${result.name}` }));
    } finally {
        await program.end();
    }
}

/** The real program scans a large played site in a network of its own, with the tree on screen and a user at work. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    // 1000 reads without delay, which still include the export and the reports with their checks.
    if (load === 'small') return scan(20, 0, 0);
    return [...(await scan(DEVICES, 0, 0)), ...(await scan(DEVICES, 50, 12_000))];
};

export default benchmark;
