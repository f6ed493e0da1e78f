/*
 * Measures how fast the commands window, its device picker and its pages open when the tree holds
 * thousands of devices. `FillTree` provides the devices, then a script text runs all rounds inside
 * the page, so that its times leave out the way between test and browser. It returns three lists
 * of times, each reported as median and slowest.
 */
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { bar, median, type Benchmark } from './Benchmark';
import { FillTree } from './FillTree';

const OPEN_MS = 100;

/** Milliseconds from each click until the page is laid out anew, by what was opened. */
const MEASURE = (rounds: number) => `(async () => {
    const times = { window: [], picker: [], page: [] };
    async function time(list, step) {
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        step();
        for (let turn = 0; turn < 20; turn++) await null;
        document.body.offsetHeight;
        list.push(performance.now() - start);
    }
    const all = selector => [...document.querySelectorAll(selector)];
    const toolbarButton = all('[role=toolbar] button').find(button => button.textContent.trim() === 'Commands');
    for (let round = 0; round < ${rounds}; round++) {
        await time(times.window, () => toolbarButton.click());
        await time(times.picker, () => document.querySelector('[data-field=destinationDevice] input').click());
        for (const group of all('.k-nav-group[aria-expanded=false]')) await time([], () => group.click());
        for (const page of all('.k-nav-item').reverse()) await time(times.page, () => page.click());
        await time([], () => toolbarButton.click());
    }
    return times;
})()`;

/** The commands window of the real program, with 3,000 devices to choose from. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const program = await Driver.start({ devices: [], settings: { showNotificationWindowOnError: false } });
    try {
        await FillTree(program.main, load === 'full' ? 3000 : 30, 5);
        // The text is an async call, and `evaluate` waits for its promise. Clicks that only unfold
        // a group or close the window are timed into throwaway lists.
        const times = await program.main.evaluate<Record<string, number[]>>(MEASURE(load === 'full' ? 5 : 1));
        // Window and picker give one time a round, so with the small load's single round their
        // median and slowest are the same.
        return Object.entries(times).flatMap(([what, taken]) => [
            bar(`A ${what} opens, median`, median(taken), 'ms', OPEN_MS),
            bar(`A ${what} opens, slowest`, Math.max(...taken), 'ms', OPEN_MS),
        ]);
    } finally {
        await program.end();
    }
};

export default benchmark;
