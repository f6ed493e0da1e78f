/*
 * Times how quickly the device tree answers clicks, keys and filter text in the running program.
 * The tree is filled once, then each measure sends its steps as source text into the page, where
 * the time until the layout is redone is taken. The sorted times come back, and their median is
 * held against the allowed limit. All measures work on the same page, so each starts from the
 * state that the one before has left.
 */
import type { Page } from 'playwright-core';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { bar, median, type Benchmark } from './Benchmark';
import { FillTree } from './FillTree';

/**
 * Objects per device: 3000 devices with 49 objects each make 3000 * 50 = 150,000 rows' worth of
 * entries.
 */
const OBJECTS = 49;
/**
 * One frame at 60 Hz, about 16.7 ms.
 */
const FRAME_MS = 1000 / 60;
const OPEN_MS = 50;

/** Milliseconds from each event until the page is laid out anew, in rising order. One step runs in each frame. */
const time = (page: Page, steps: string[], rounds: number) =>
    page.evaluate<number[]>(`(async () => {
        const click = name => document.querySelector('[aria-label="' + name + '"]').click();
        const press = key => document.querySelector('[role=tree]').dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
        const filter = value => Object.assign(document.querySelector('[type=search]'), { value }).dispatchEvent(new Event('input'));
        const times = [];
        for (let round = 0; round < ${rounds}; round++) {
            for (const step of [${steps.map(step => `() => ${step}`).join()}]) {
                await new Promise(requestAnimationFrame);
                const start = performance.now();
                step();
                for (let turn = 0; turn < 5; turn++) await null;
                document.body.offsetHeight;
                times.push(performance.now() - start);
            }
        }
        return times.sort((a, b) => a - b);
    })()`);

/** The device tree of the real program, with 150,000 objects and devices. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const program = await Driver.start({ devices: [], settings: { showNotificationWindowOnError: false } });
    try {
        const { main } = program;
        await FillTree(main, load === 'full' ? 3000 : 30, OBJECTS);
        const rounds = load === 'full' ? 20 : 1;
        // Each step is an expression that calls the helpers defined in the page's script. The
        // filter comes last because its text stays in the field: a measure placed after it would
        // work on a filtered tree.
        const measures = [
            ['Collapse All, Expand All', ["click('Collapse All')", "click('Expand All')"], rounds, OPEN_MS],
            ['Arrow key', ["press('ArrowDown')"], rounds * 10, FRAME_MS],
            ['Jump to the end and back', ["press('End')", "press('Home')"], rounds, OPEN_MS],
            ['A row closes, opens', ["press('ArrowLeft')", "press('ArrowRight')"], rounds, FRAME_MS],
            ['Filter typed', ["filter('unit 1')", "filter('unit 12')"], rounds, OPEN_MS],
        ] as const;
        const results = [];
        for (const [name, steps, times, allowed] of measures) {
            const taken = await time(main, [...steps], times);
            // Relies on the rising order of the times. Of 40 times it takes index 36, the 37th; of
            // only 2 it takes index 1, the slower one.
            const most = taken[Math.floor(taken.length * 0.9)]!.toFixed(1);
            results.push(bar(`${name} (nine in ten within ${most} ms)`, median(taken), 'ms', allowed));
        }
        return results;
    } finally {
        await program.end();
    }
};

export default benchmark;
