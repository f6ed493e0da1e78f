/*
 * Times how soon the reference guide and the help of a property row appear in the real program.
 * Displays are timed by clocks inside the pages, put on a common scale by adding
 * performance.timeOrigin, so that a request in the main window can be compared with a paint in the
 * guide's window. The phases depend on each other: the last round of opening leaves a guide window
 * for the page changes and searches, and a device is opened afterwards for the rows.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { Driver } from '../test/program/Driver';
import { canIsolate } from '../test/program/Namespace';
import { OpenDevice } from '../test/program/PropertyPane';
import { bar, median, type Benchmark } from './Benchmark';

/** Milliseconds without a key after which the reader searches. */
const SEARCH_DELAY_MS = 150;
/**
 * None of these is 'Analog Output', the page that openNew leaves on screen; its title would be
 * found at once and the time would mean nothing.
 */
const PAGES = ['Device', 'Schedule', 'Network Port', 'Trend Log', 'Analog Input'];
/** The first stands in the text of a page only, so that it is found once that has been read. */
const QUERIES = ['umlauts', 'e', 'why does my write not work', 'present', 'bbmd'];
const PROPERTIES = [87, 85, 104, 77, 79];

/** In the page: the time, on the clock that all pages share, at which an element with that text is laid out. */
const shownAt = (page: Page, selector: string, text: string, step = ''): Promise<[number, number]> =>
    page.evaluate(`new Promise(resolve => {
        const now = () => performance.timeOrigin + performance.now();
        const start = now();
        const look = () => {
            if (![...document.querySelectorAll('${selector}')].some(element => element.textContent.includes('${text}'))) return;
            watcher.disconnect();
            document.body.offsetHeight;
            resolve([start, now()]);
        };
        const watcher = new MutationObserver(look);
        watcher.observe(document.body, { childList: true, subtree: true, characterData: true });
        ${step};
        look();
    })`);

/**
 * 'Network Port' becomes 'objects/network-port.md'. Only the first space is replaced, which is
 * enough for titles of two words.
 */
const pageOf = (title: string) => `objects/${title.toLowerCase().replace(' ', '-')}.md`;

/** From the request in the main window, which answers when. */
const ask = (main: Page, title: string) =>
    main.evaluate<number>(`
        MessageChannels.send('referenceGuide:Open', { path: '${pageOf(title)}', anchor: '' });
        performance.timeOrigin + performance.now()`);

/** Whoever attaches to a new window comes too late to see its text appear: the browser remembers when it has painted it. */
async function openNew(program: Driver): Promise<number> {
    const asked = await ask(program.main, 'Analog Output');
    const guide = await program.page('ReferenceGuide');
    // With buffered set, the observer also receives paints from before it existed. Entries outside
    // an article are passed over, and startTime counts from this window's own origin, which must
    // be added before it can be compared with the main window's time.
    const painted = await guide.evaluate<number>(`new Promise(resolve =>
        new PerformanceObserver(list => {
            const text = list.getEntries().find(({ element }) => element?.closest('article'));
            if (text) resolve(performance.timeOrigin + text.startTime);
        }).observe({ type: 'largest-contentful-paint', buffered: true }))`);
    return painted - asked;
}

async function openAnother({ main }: Driver, guide: Page, title: string): Promise<number> {
    // Not awaited yet: the watcher has to be asked for before the page is, or a fast change could
    // be over before anyone looks. Its own start time is ignored, because the request comes from
    // the other window.
    const shown = shownAt(guide, 'article h1', title);
    const asked = await ask(main, title);
    return (await shown)[1] - asked;
}

async function search(guide: Page, query: string): Promise<number> {
    // A result still on the page would end the timing at once, as the empty text passed below
    // matches any result.
    await guide.getByRole('searchbox').fill('');
    // The whole query is set in one step with a single input event, so the delay for typing runs
    // once.
    const type = `const box = document.querySelector('input[type=search]');
        box.value = '${query}';
        box.dispatchEvent(new Event('input'))`;
    const [typed, found] = await shownAt(guide, '.results .result', '', type);
    // The wait for further keys is not the search's own time: typed at 1000 and found at 1190
    // gives 40 ms.
    return found - typed - SEARCH_DELAY_MS;
}

async function explainRow(main: Page, property: number): Promise<number> {
    const row = `[data-property="${property}"]`;
    // The click is made by the script in the page once its observer is in place, so both times
    // come from one clock and exclude the way from this process.
    const [clicked, shown] = await shownAt(main, row, 'More information', `document.querySelector('${row} .row').click()`);
    return shown - clicked;
}

async function each<Item>(items: readonly Item[], measure: (item: Item) => Promise<number>): Promise<number[]> {
    const times: number[] = [];
    // One after the other, so that no measurement runs beside another.
    for (const item of items) times.push(await measure(item));
    return times;
}

/** The reference and the help in the real program. */
const benchmark: Benchmark = async load => {
    if (!canIsolate) return [];
    const program = await Driver.start();
    try {
        const { main } = program;
        // Must come before any guide is opened, since that would load such files itself.
        const readAtStart = await main.evaluate<number>(
            `performance.getEntriesByType('resource').filter(({ name }) => /\\/(reference|help)\\//.test(name)).length`,
        );
        const opened: number[] = [];
        for (let round = load === 'full' ? 5 : 1; round > 0; round--) {
            opened.push(await openNew(program));
            // The last window stays open for the measurements that follow; a small load opens just
            // this one.
            if (round === 1) break;
            await (await program.page('ReferenceGuide')).close();
            await delay(1000);
        }
        const guide = await program.page('ReferenceGuide');
        const pages = await each(PAGES, title => openAnother(program, guide, title));
        // The first search is kept apart, with a limit of 500 ms against 50 for the later ones.
        const [first = 0, ...later] = await each(QUERIES, query => search(guide, query));

        const { open } = await OpenDevice(program, 1001);
        await open('AO: 2');
        // explainRow clicks without waiting, so the rows have to be there before it starts.
        await main.locator(`[data-property="${PROPERTIES[0]}"]`).waitFor();
        const rows = await each(PROPERTIES, property => explainRow(main, property));
        return [
            { name: 'Files of the reference read at the start', figure: readAtStart, unit: 'of 0 allowed' },
            bar('A new reference window shows its page, median', median(opened), 'ms', 1000),
            bar('An open one shows another, median', median(pages), 'ms', 100),
            bar('The first search', first, 'ms', 500),
            bar('A later search, slowest', Math.max(...later), 'ms', 50),
            bar("A row's description opens, slowest", Math.max(...rows), 'ms', 100),
        ];
    } finally {
        await program.end();
    }
};

export default benchmark;
