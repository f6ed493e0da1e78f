/*
 * Scans a simulated MS/TP trunk with the real program and measures the speed and timing of its
 * line process. The trunk runs as a child process: its first message carries the options for
 * starting the program, and after the scan it is asked to judge the traffic it saw. Notes kept in
 * the page and processor figures from /proc complete the results. Frames out of turn, or a scan
 * without replies, fail the run instead of giving figures.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Driver, type DriverOptions } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { bar, median, type Benchmark, type BenchmarkResult } from './Benchmark';
import type { TrunkFigures, TrunkLoad } from './Trunk';
import { watchPage, workDuring, type Watched } from './UserAtWork';

const TICKS_PER_SECOND = 100;
const KB_PER_MB = 1000;

/** Processor time in seconds, and the most memory so far. */
function usageOf(id: number): { seconds: number; peakMb: number } {
    const stat = readFileSync(`/proc/${id}/stat`, 'utf8');
    // The command name stands in parentheses and may itself hold spaces or parentheses, so
    // counting starts behind the last one. From there, items 11 and 12 are user and system time in
    // ticks: 250 and 50 make 3 s.
    const [user = 0, system = 0] = stat
        .slice(stat.lastIndexOf(')') + 2)
        .split(' ')
        .slice(11, 13)
        .map(Number);
    const [, peak] = /VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))!;
    return { seconds: (user + system) / TICKS_PER_SECOND, peakMb: Number(peak) / KB_PER_MB };
}

async function scan(load: TrunkLoad): Promise<BenchmarkResult[]> {
    // `trunk.js` must lie beside the script that is running. The empty `execArgv` keeps Node flags
    // of this process from being passed on to the child.
    const trunk = fork(join(dirname(process.argv[1]!), 'trunk.js'), [JSON.stringify(load)], { execArgv: [] });
    const [options] = (await once(trunk, 'message')) as [DriverOptions];
    const program = await Driver.start(options);
    try {
        await program.main.getByRole('button', { name: 'BACnet MS/TP' }).waitFor({ timeout: 60_000 });
        const line = program.process.processes.find(({ command }) => command.includes('MSTPLine.js'))!;
        await program.main.evaluate(watchPage, load.devices * load.objects);
        // Clock and processor time are read together here and again after the scan, so that their
        // differences cover the same span.
        const [start, before] = [performance.now(), usageOf(line.id)];
        await StartFullScan(program);
        await program.main.getByText('Step 3 of 3').waitFor({ timeout: 600_000 });
        // His reads go first: on a slow bus one who never rests leaves the scan no turn.
        const isUserAtWork = load.delayMs === 0;
        if (isUserAtWork) await workDuring(program, ScanEnded(program));
        else await ScanEnded(program);
        const { clicks, reads, replies } = await program.main.evaluate(() => (window as unknown as Watched).notes);
        const [seconds, after] = [(performance.now() - start) / 1000, usageOf(line.id)];
        trunk.send('judge');
        const [{ outOfTurn, delays, requests, requestsPerTurn }] = (await once(trunk, 'message')) as [TrunkFigures];
        // Splitting at a text gives one piece more than it has occurrences, hence the 1 taken off.
        const resent = program.log().split('Retrying confirmed request after timeout').length - 1;
        // Without this check, a scan that achieved nothing could still show good timings.
        if (replies === 0) throw new Error('The scan has read no object.');
        if (outOfTurn.length > 0) throw new Error(`Frames out of turn:\n${outOfTurn.slice(0, 9).join('\n')}`);
        // Of 200 sorted delays this takes index 198, the second longest.
        const late = delays.toSorted((a, b) => a - b)[Math.floor(delays.length * 0.99)]!;
        const name = `MS/TP at ${load.baudRate} baud, ${load.devices} devices${load.delayMs ? `, half of them after ${load.delayMs} ms` : ''}`;
        // Processor time is a share of the elapsed time: 3 s within a scan of 60 s are 5% of a
        // core. `Math.max` starts from 0 because it would give -Infinity for an empty list.
        return [
            { name: `scan with ${replies} objects`, figure: seconds, unit: 's' },
            bar('token to our first octet, median', median(delays), 'ms', 5),
            bar('token to our first octet, 99 in 100', late, 'ms', 15),
            {
                name: 'requests in a turn',
                figure: requestsPerTurn,
                unit: 'on average',
                ratio: requestsPerTurn / 4,
                yardstick: 'the 4 wanted',
            },
            ...(isUserAtWork
                ? [
                      bar("user's read, worst", Math.max(0, ...reads), 'ms', 1500),
                      bar('click to next frame, worst', Math.max(0, ...clicks), 'ms', 100),
                  ]
                : []),
            bar('requests sent again', (100 * resent) / requests, '% of all', 1),
            bar('processor time of the line', (100 * (after.seconds - before.seconds)) / seconds, '% of a core', 20),
            bar("the line's peak memory", after.peakMb, 'MB', 80),
        ].map(result => ({ ...result, name: `${name}: ${result.name}` }));
    } finally {
        // The program ends first, while the trunk is still there to talk to. Disconnecting then
        // closes the channel between this process and the child.
        await program.end();
        trunk.disconnect();
    }
}

/** The real program scans a played trunk with a user at work, and the capture on. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    if (load === 'small') return scan({ baudRate: 115_200, devices: 4, objects: 1, delayMs: 0 });
    // The scans run one after the other, so they don't compete for the processor.
    return [
        ...(await scan({ baudRate: 38_400, devices: 31, objects: 5, delayMs: 0 })),
        ...(await scan({ baudRate: 9600, devices: 31, objects: 2, delayMs: 300 })),
    ];
};

export default benchmark;
