/*
 * Opens the write page of a weekly schedule of 140 rows several times and times its first and its
 * last row. The timing runs as one script inside the page, so the way between this process and the
 * browser is not counted. Each round waits for the edit button, measures and leaves the dialog,
 * which brings back the state that the next round needs. The first opening is also reported by
 * itself.
 */
import { Driver } from '../test/program/Driver';
import { Mouse } from '../test/program/Hands';
import { canIsolate } from '../test/program/Namespace';
import { ScanEnded, StartFullScan } from '../test/program/Scanning';
import { Tagged } from '../test/site';
import { bar, median, type Benchmark } from './Benchmark';

const OPEN_MS = 100;
const ROWS_A_DAY = 20;
const ROWS = 7 * ROWS_A_DAY;

/**
 * The index serves as the hour, so there can be at most 24 rows a day.
 */
const daySchedule = Array.from({ length: ROWS_A_DAY }, (_, hour) => ({
    time: { hour, minute: 0, second: 0, hundredths: 0 },
    value: Tagged.Real(hour),
}));
/**
 * All seven days are the same object, so a change to one would show in each.
 */
const schedule = { id: 'schedule 1', name: 'Long Week', properties: { 'weekly-schedule': Array(7).fill({ daySchedule }) } };

/** Milliseconds from the click until the page is painted, and until its last row is. */
const MEASURE = `(async () => {
    const painted = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const edit = [...document.querySelectorAll('button')].find(button => button.textContent.trim() === 'Edit weekly schedule');
    await painted();
    const start = performance.now();
    edit.click();
    const until = async row => {
        do await painted();
        while (!document.querySelector('[aria-label="Remove row ' + row + '"]'));
        return performance.now() - start;
    };
    return [await until(1), await until(${ROWS})];
})()`;

/** A long weekly schedule on its write page, in the real program. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const program = await Driver.start({ devices: [{ instance: 1, name: 'Plant', objects: [schedule] }] });
    try {
        const { main } = program;
        await StartFullScan(program);
        await ScanEnded(program);
        await Mouse.select(main, schedule.name);
        const rounds: [first: number, last: number][] = [];
        while (rounds.length < (load === 'full' ? 7 : 1)) {
            // The script looks for the button only once and clicks what it finds, so the button
            // has to be there first.
            await main.getByRole('button', { name: 'Edit weekly schedule', exact: true }).first().waitFor();
            // Both times count from the same click: 60 and 180 mean that the last row came 120 ms
            // after the first.
            rounds.push(await main.evaluate<[number, number]>(MEASURE));
            await Mouse.leave(main.getByRole('dialog'));
        }
        const opens = `A schedule of ${ROWS} rows opens`;
        return [
            bar(`${opens}, the first time`, rounds[0]![0], 'ms', OPEN_MS),
            bar(`${opens}, median`, median(rounds.map(([first]) => first)), 'ms', OPEN_MS),
            { name: 'Its last row is drawn, median', figure: median(rounds.map(([, last]) => last)), unit: 'ms' },
        ];
    } finally {
        await program.end();
    }
};

export default benchmark;
