/*
 * Measures how fast 1 KB messages travel between the main process and a browser page, and how long
 * a single request to the page takes. One headless shell with one window serves all three
 * measurements, which run one after another so that they don't compete. Each flood attaches its
 * listener before the first message leaves, and its clock stops when the last expected message has
 * arrived.
 */
import { join } from 'node:path';
import { Shell, type AppWindow } from '../src/Platform/Shell';
import type { Benchmark } from './Benchmark';

/** Counts what arrives on a channel and tells when it is all there. */
function arrivals(shell: Shell, channel: string, count: number): Promise<void> {
    return new Promise(resolve => {
        let left = count;
        // With a count of 3, the first two messages leave 2 and 1 to go; the third reaches 0,
        // detaches the listener and resolves.
        const listener = () => {
            if (--left > 0) return;
            shell.unlisten(channel, listener);
            resolve();
        };
        shell.listen(channel, listener);
    });
}

async function perSecond(count: number, work: () => Promise<unknown>): Promise<number> {
    const start = performance.now();
    await work();
    return (1000 * count) / (performance.now() - start);
}

async function measure(shell: Shell, page: AppWindow, count: number) {
    const payload = 'x'.repeat(1024);
    const fromPage = await perSecond(count, async () => {
        const all = arrivals(shell, 'flood', count);
        // The loop runs inside the page, so the count is written into the script's text and the
        // payload is built there.
        await page.evaluate(`for (let i = 0; i < ${count}; i++) channels.send('flood', 'x'.repeat(1024))`, 60_000);
        await all;
    });
    const thereAndBack = await perSecond(count, async () => {
        const all = arrivals(shell, 'echoed', count);
        for (let i = 0; i < count; i++) page.send('echo', payload);
        await all;
    });
    // Each request waits for the one before it, so fewer are made: 500 messages become 10
    // requests.
    const requests = Math.ceil(count / 50);
    const roundTrips = await perSecond(requests, async () => {
        for (let i = 0; i < requests; i++) await page.invoke('double', i);
    });
    // Turns a rate into a duration: 200 requests per second are 5 ms each.
    return { fromPage, thereAndBack, roundTrip: 1000 / roundTrips };
}

/** Messages of 1 KB between the main process and a page of the installed browser. */
const benchmark: Benchmark = async load => {
    process.env.SHELL_HEADLESS = '1';
    const shell = new Shell({
        name: 'shell-bench',
        pageRoot: join('test', 'shell', 'pages'),
        pageScript: join('dist', 'scripts', 'PageScript.js'),
        contentSecurityPolicy: "default-src 'self'",
    });
    const page = await shell.createWindow({ name: 'page', page: 'first.html', channels: () => true });
    await new Promise<void>(resolve => page.once('loaded', resolve));
    const { fromPage, thereAndBack, roundTrip } = await measure(shell, page, load === 'full' ? 50_000 : 500);
    await shell.quit();
    return [
        { name: 'Page to main process', figure: fromPage, unit: 'messages/s' },
        { name: 'Main process to page and back', figure: thereAndBack, unit: 'messages/s' },
        { name: 'Request to a page', figure: roundTrip, unit: 'ms' },
    ];
};

export default benchmark;
