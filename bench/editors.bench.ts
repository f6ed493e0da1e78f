/*
 * Measures the settings page and the object editor of the program while a peer keeps writing to
 * its virtual devices and the tree holds thousands of discovered ones. The steps build on each
 * other: the page opened last is unfolded to reach the Edit buttons, and the dialog opened last
 * stays open for typing and for the list of sources. The times are taken inside the page, from a
 * click or key until after a paint, so the way between test and browser does not count.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { bar, median, type Benchmark, type BenchmarkResult } from './Benchmark';
import { FillTree } from './FillTree';
import { documents, PeerAtWork } from './VirtualPlant';

const OPEN_MS = 100;
const KEY_MS = 50;
const SOURCES_MS = 1000;
const TEXT = 'The quick brown fox jumps over the lazy dog';

/** Milliseconds from a click until what it opens is there and painted. */
const open = (control: Locator, element: string) =>
    control.last().evaluate(async (clicked: HTMLElement, selector) => {
        const frame = () => new Promise(requestAnimationFrame);
        await frame();
        const start = performance.now();
        clicked.click();
        // Looks once a frame, and at least once. The selector must match nothing before the click,
        // or the first frame would end the wait.
        do await frame();
        while (!document.querySelector(selector));
        // Frame callbacks run before painting, a timer after it.
        await new Promise(resolve => setTimeout(resolve));
        return performance.now() - start;
    }, element);

/** From the last device up, so that the next one is always among the rows that are drawn. */
const expandAll = (page: Page) =>
    page
        .locator('[data-kind=device]')
        .first()
        .evaluate(async row => {
            let scroller = row.parentElement!;
            while (!/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement!;
            scroller.scrollTop = scroller.scrollHeight;
            do {
                await new Promise(requestAnimationFrame);
                // Unfolding pushes only what lies below, so rows further up keep their place; the
                // lowest folded row is taken each time.
                const folded = [...scroller.querySelectorAll<HTMLElement>('[data-kind=device] [aria-expanded=false]')].at(-1);
                // Ends only when nothing drawn is folded and the top is reached; the browser stops
                // `scrollTop` at 0, so steps of 300 cannot pass it.
                if (folded) folded.click();
                else if (scroller.scrollTop === 0) return;
                else scroller.scrollTop -= 300;
            } while (true);
        });

/** From each key until its letter is painted. Throws when the field has lost the focus, or letters. */
async function typeText(page: Page, label: string): Promise<number[]> {
    const field = page.getByRole('dialog').getByLabel(label, { exact: true });
    await field.click();
    await page.evaluate(() => {
        const keys: number[] = [];
        Object.assign(window, { keys });
        const note = ({ timeStamp }: Event) =>
            requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp)));
        addEventListener('keydown', note, true);
    });
    await page.keyboard.type(TEXT, { delay: 70 });
    // Lets the frame of the last letter pass before the times are read.
    await sleep(100);
    if ((await field.inputValue()) !== TEXT) throw new Error(`The field ${label} holds "${await field.inputValue()}".`);
    return page.evaluate(() => (window as unknown as { keys: number[] }).keys);
}

/**
 * For the 43 keys of TEXT it takes index 38, the 39th smallest.
 */
const mostOf = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.9)]!.toFixed(0);

/**
 * The first opening is in the median too: of 7 times, the fourth smallest.
 */
const opened = (name: string, times: number[], allowed: number): BenchmarkResult[] => [
    bar(`${name}, first time`, times[0]!, 'ms', allowed),
    bar(`${name}, median`, median(times), 'ms', allowed),
];

/** The editors of many virtual devices in the real program, while a peer writes to all of them. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const [devices, discovered, rounds] = load === 'full' ? [100, 3000, 7] : [3, 30, 1];
    const program = await Driver.start({ devices: [], documents: documents(devices) });
    try {
        const { main } = program;
        await program.logged('BACnet network connected');
        await FillTree(main, discovered, 49);
        // Until the program has asked all of them whether they are still there.
        await sleep(load === 'full' ? 10_000 : 0);
        // From here on the peer writes during every measurement, until `stop`.
        const peer = await PeerAtWork(program, devices);
        await main.getByRole('button', { name: 'Settings', exact: true }).click();
        const pages: number[] = [];
        const dialogs: number[] = [];
        const turnTo = (name: RegExp) => main.getByRole('navigation', { name: 'Settings pages' }).getByRole('button', { name });
        for (let round = 0; round < rounds; round++) {
            // Leaving for another page takes the device rows away; otherwise `open` would find
            // them at once.
            await turnTo(/^About/).click();
            pages.push(await open(turnTo(/^Virtual devices/), '[data-kind=device]'));
        }
        await expandAll(main);
        for (let round = 0; round < rounds; round++) {
            const edit = main.getByRole('button', { name: `Edit Value ${round}`, exact: true }).first();
            dialogs.push(await open(edit, 'form .property'));
            // The last dialog stays open for what follows: Value 6 or, with the small load, Value
            // 0, both even and so with a simulation from `objectsOf`.
            if (round < rounds - 1) await main.keyboard.press('Escape');
        }
        const keys = await typeText(main, 'Description');
        await main.getByLabel('Algorithm').click();
        await main.getByRole('option', { name: 'Follow another object' }).click();
        const sources = await open(main.getByRole('combobox', { name: 'Object' }), '[role=listbox] [role=option]');
        // Only ends the writes; the answer times are not reported.
        await peer.stop();
        return [
            ...opened('page opens', pages, OPEN_MS),
            ...opened('object dialog opens', dialogs, OPEN_MS),
            bar(`keystroke, worst (nine in ten within ${mostOf(keys)} ms)`, Math.max(...keys), 'ms', KEY_MS),
            bar(`sources of ${discovered} devices`, sources, 'ms', SOURCES_MS),
        ].map(result => ({ ...result, name: `${devices} virtual devices: ${result.name}` }));
    } finally {
        await program.end();
    }
};

export default benchmark;
