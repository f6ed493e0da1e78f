/*
 * Measures how long clicks and keys wait for the next frame while a scan fills the activity log,
 * and then while that log is exported. A listener put into the page collects the waits in an array
 * on `window`, and the benchmark empties it between the phases, so each phase gets its own
 * figures. The first phase, with the list paused, gives the waits to compare the busy one with.
 * The browser's own worst time is not reset between phases and is read before the export begins.
 */
import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { ScanBar, StartFullScan } from '../test/program/Scanning';
import { Campus } from '../test/site';
import { bar, type Benchmark } from './Benchmark';

const ALLOWED_MS = 100;

type Watched = { waits: number[]; worstShown: number };

/**
 * Runs in the page: from each click and key to the frame that answers it. The timer that ends a wait may itself wait behind
 * later work, so the browser's own time until the frame was on screen is noted too.
 */
function watchInput(): void {
    const page = window as unknown as Watched;
    // The listener keeps this very array, so it has to be emptied in place, as `taken` does with
    // `splice`; a new array on `window` would stay empty.
    const waits: number[] = (page.waits = []);
    page.worstShown = 0;
    // Events shorter than 16 ms are not reported, so `worstShown` stays 0 when all were quick.
    new PerformanceObserver(list => {
        const inputs = list.getEntries().filter(({ name }) => /^(click|key)/.test(name));
        page.worstShown = Math.max(page.worstShown, ...inputs.map(({ duration }) => duration));
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit);
    // `timeStamp` is when the input happened, so time spent queued before the listener ran counts
    // too. The frame callback runs ahead of painting, the timer after it.
    const note = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp)));
    for (const kind of ['click', 'keydown']) addEventListener(kind, note, true);
}

/** A user opens messages and searches in a full activity log while a scan runs. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const [devices, kept] = load === 'full' ? [500, 10_000] : [10, 100];
    const program = await Driver.start({
        devices: Campus({ devices, objects: 50 }),
        settings: { activityLogMaxRecordCount: kept },
    });
    try {
        const { main } = program;
        await StartFullScan(program);
        await main.getByRole('button', { name: 'Activity Log', exact: true }).click();
        await main.getByText(`of ${kept} messages kept`).waitFor({ timeout: 300_000 });
        const search = (await main.getByLabel('Search').boundingBox())!;
        await main.evaluate(watchInput);
        const taken = async () =>
            (await main.evaluate(() => (window as unknown as Watched).waits.splice(0))).sort((a, b) => a - b);

        // What the scan alone costs, on this machine at this moment.
        await main.getByRole('button', { name: 'Pause' }).click();
        // Drops the waits of the clicks so far, so that the next list holds Shift presses only.
        await taken();
        for (let turn = 0; turn < 20; turn++) await main.keyboard.press('Shift', { delay: 150 });
        const paused = await taken();
        await main.getByRole('button', { name: 'Resume' }).click();
        do {
            await main.mouse.click(search.x + 700, search.y + 200);
            await sleep(300);
            await main.mouse.click(search.x + 100, search.y + 8);
            // Backspace takes the letter back, so each turn begins with the same search.
            for (const key of ['a', 'Backspace']) await main.keyboard.press(key, { delay: 150 });
        } while (await ScanBar(program).isVisible());
        const working = await taken();
        const worstShown = await main.evaluate(() => (window as unknown as Watched).worstShown);

        // The answer must be ready before the click that opens the dialog.
        program.dialogs.answer(program.file('log.json'));
        await main.getByRole('button', { name: 'Export JSON' }).click();
        const start = performance.now();
        while (!(await main.getByText(/^Saved \d+/).isVisible())) await main.keyboard.press('Shift', { delay: 150 });
        const seconds = (performance.now() - start) / 1000;
        const exporting = await taken();

        // Nearest rank in a sorted list: of 20 waits, share 0.5 takes index 9 and share 1 index
        // 19. An empty list gives index -1 and so 0.
        const result = (name: string, waits: number[], share: number) =>
            bar(name, waits[Math.ceil(share * waits.length) - 1] ?? 0, 'ms', ALLOWED_MS);
        return [
            result('idle key to next frame with the list paused, median', paused, 0.5),
            result('idle key to next frame with the list paused, worst', paused, 1),
            result('opening or searching to next frame, median', working, 0.5),
            result('opening or searching to next frame, worst', working, 1),
            bar(
                "any click or key until its frame is on screen, by the browser's own timing, worst",
                worstShown,
                'ms',
                ALLOWED_MS,
            ),
            { name: `JSON export, ${Math.round(statSync(program.file('log.json')).size / 1e6)} MB`, figure: seconds, unit: 's' },
            result('idle key to next frame during the export, worst', exporting, 1),
        ];
    } finally {
        await program.end();
    }
};

export default benchmark;
