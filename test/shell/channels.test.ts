/*
 * Tests the messages between the program and its two kinds of partner, a page in a window and a
 * client process without one. One Shell, one hidden page and one client are started up front and
 * shared by the tests, so a test that kills its partner starts its own. Both partners answer the
 * same channels, which lets the first group run unchanged against either. The program side sends
 * or invokes, the partner calls back on another channel, and the test compares what returns.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { Shell, type AppWindow } from '../../src/Platform/Shell';
import { Needs } from '../Machine';
import { buildParts, until, useOwnDisplay, type Parts } from './Parts';
import { contentSecurityPolicy } from './Policy';

let parts: Parts;
let shell: Shell;
let stopDisplay: (() => void) | undefined;
/**
 * Filled during the set-up, after the test groups have been declared; tests therefore look their
 * window up by name when they run.
 */
const windows: Record<string, AppWindow> = {};

const loaded = (window: AppWindow) => new Promise<void>(resolve => window.once('loaded', resolve));

beforeAll(async () => {
    if (!Needs('display of its own (Xvfb)')) return;
    // The display must be there before the Shell opens a window, while building the parts can go
    // on beside it.
    [parts, stopDisplay] = await Promise.all([buildParts(), useOwnDisplay()]);
    shell = new Shell({ name: 'shell-test', ...parts, contentSecurityPolicy });
    shell.handle('answer', (from, payload) => {
        // The code is set on the error so that a test can see it arrive at the far end together
        // with the message.
        if (payload === 'fail') throw Object.assign(new Error('It did not work'), { code: 'no-luck' });
        return { from: from.name, payload };
    });
    windows.client = shell.createNodeWindow('client', parts.client);
    // The listener is attached before the next await, as the client may finish loading while the
    // page's window is still being created.
    const clientLoaded = loaded(windows.client);
    windows.page = await shell.createWindow({
        name: 'page',
        page: 'first.html',
        show: false,
        // Every channel but one is allowed, so that a refusal can be told from a channel that
        // works.
        channels: channel => channel !== 'forbidden',
    });
    await Promise.all([clientLoaded, loaded(windows.page)]);
});

afterAll(async () => {
    // The Shell quits while its display still exists, and the files go last. The question marks
    // cover a set-up that returned early and left these unset.
    await shell?.quit();
    stopDisplay?.();
    parts?.remove();
});

describe.each(['page', 'client'])('the %s', name => {
    it('answers requests and makes them, failures included', async () => {
        const window = windows[name]!;
        expect(await window.invoke('double', 21)).toBe(42);
        // This one makes a round trip: the partner handles 'ask' by invoking 'answer' in the
        // program, which adds the name of the sender. U+2028 is a line separator that older
        // JavaScript did not accept inside a string, though JSON does.
        expect(await window.invoke('ask', { text: 'größer\u2028' })).toEqual({ from: name, payload: { text: 'größer\u2028' } });
        // The error is thrown in the program, passes through the partner and comes back, and must
        // keep its code and message both ways.
        await expect(window.invoke('ask', 'fail')).rejects.toMatchObject({ code: 'no-luck', message: 'It did not work' });
        await expect(window.invoke('unknown')).rejects.toMatchObject({ code: 'no-handler' });
    });

    it('gets and sends a burst of messages whole and in order', async () => {
        const window = windows[name]!;
        const returned: unknown[] = [];
        const listener = (from: AppWindow, payload: unknown) => from === window && returned.push(payload);
        shell.listen('echoed', listener);
        // Six of the 3000 payloads are huge: index 7 becomes 100,000 characters, 507 becomes
        // 300,000 and 2507 becomes 400,000. Small ones sent right behind them would show up early
        // if long messages were overtaken.
        const sent = Array.from({ length: 3000 }, (_, index) => (index % 500 === 7 ? `${index}`.repeat(100_000) : index));
        for (const payload of sent) expect(window.send('echo', payload)).toBe(true);
        await until('all messages are back', () => returned.length >= sent.length);
        shell.unlisten('echoed', listener);
        expect(returned).toEqual(sent);
    });
});

describe('the client', () => {
    it("survives a terminal's Ctrl+C, which reaches the program as well", async () => {
        const client = windows.client!;
        const { processId } = (await client.memory())!;
        // These signals would by default end a process; the answer to the next request shows that
        // it lives on.
        for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.kill(processId, signal);
        expect(await client.invoke('double', 4)).toBe(8);
        expect(client.crashed).toBe(false);
    });

    it('is reported when it ends by itself', async () => {
        const client = shell.createNodeWindow('short-lived', parts.client);
        await loaded(client);
        // The handler never settles, so the request can end only through the death of the process.
        // The expectation is attached before the kill, or the rejection could arrive unhandled.
        const request = expect(client.invoke('never')).rejects.toMatchObject({ code: 'gone' });
        const gone = new Promise(resolve => client.once('pageGone', (...values) => resolve(values)));
        process.kill((await client.memory())!.processId, 'SIGKILL');
        expect(await gone).toEqual(['killed', 0]);
        await request;
        expect([client.crashed, client.send('echo')]).toEqual([true, false]);
    });
});

describe('a page', () => {
    it('that is reloaded in the middle of a burst loses what was under way, and gets all that follows in order', async () => {
        const page = windows.page!;
        const returned: number[] = [];
        const listener = (_from: AppWindow, [index]: [number]) => void returned.push(index);
        shell.listen('echoed', listener);
        const send = (from: number, count: number) => {
            // Nine of ten messages are long and every tenth is short, so that sizes alternate
            // within the burst. The index tells later which ones came back.
            for (let index = from; index < from + count; index++) page.send('echo', [index, 'x'.repeat(index % 10 ? 3000 : 3)]);
        };
        send(0, 2000);
        // Waiting for a first echo makes sure that the reload falls into a burst that is already
        // flowing.
        await until('the first are back', () => returned.length > 0);
        const reloaded = loaded(page);
        // Not awaited, so that the next 2000 messages are sent while the page is being replaced.
        void page.load();
        send(2000, 2000);
        await reloaded;
        send(4000, 1000);
        await until('the last is back', () => returned.at(-1) === 4999);
        shell.unlisten('echoed', listener);
        // Gaps are allowed here, but no doubles and no swaps: [1, 2, 5] equals its sorted set,
        // whereas [1, 5, 2] and [1, 2, 2] do not.
        expect(returned).toEqual([...new Set(returned)].sort((one, other) => one - other));
        // What is sent after the page has loaded again, 4000 to 4999, must arrive without a gap.
        expect(returned.filter(index => index >= 4000)).toHaveLength(1000);
    });

    it('uses only the channels named for its window', async () => {
        const page = windows.page!;
        const refused: string[] = [];
        const heard: unknown[] = [];
        shell.on('refusedMessage', (from, channel) => refused.push(`${from.name} ${channel}`));
        // The channel gets a listener and a handler, so a refusal below comes from the window's
        // rule and not from a lack of somebody to answer.
        shell.listen('forbidden', (_, payload) => heard.push(payload));
        shell.handle('forbidden', (_, payload) => heard.push(payload));
        await page.evaluate(`channels.send('forbidden', 1)`);
        expect(await page.evaluate(`channels.invoke('forbidden', 2).catch(error => error.code)`)).toBe('refused');
        expect(
            await page.evaluate(`(() => { try { channels.invokeSync('forbidden', 3) } catch (error) { return error.code } })()`),
        ).toBe('refused');
        // The synchronous call works on a channel that is allowed, so the refusal before it was
        // not a failure of the call itself.
        expect(await page.evaluate(`channels.invokeSync('answer', 4)`)).toEqual({ from: 'page', payload: 4 });
        expect(refused).toEqual(['page forbidden', 'page forbidden', 'page forbidden']);
        expect(heard).toEqual([]);
        // neither the page's scripts nor a frame that they make find the way past the rule
        const names = `Object.getOwnPropertyNames(window).concat(Object.getOwnPropertyNames(document.body.appendChild(document.createElement('iframe')).contentWindow))`;
        expect(await page.evaluate(`${names}.filter(name => name.startsWith('post_') || name === 'shellChannels')`)).toEqual([]);
    });

    it('has its policy on every file, and nothing from outside its folder', async () => {
        const page = windows.page!;
        const policyOf = (file: string) =>
            page.evaluate(`fetch('${file}').then(answer => answer.headers.get('content-security-policy'))`);
        for (const file of ['first.html', 'page.js', 'missing.js']) expect(await policyOf(file)).toBe(contentSecurityPolicy);
        const inline = `document.body.append(Object.assign(document.createElement('script'), { textContent: 'window.inline = true' }))`;
        // An inline script that was allowed would run as soon as it is appended, and the flag
        // would be true by the time it is read.
        expect(await page.evaluate(`${inline}, window.inline`)).toBeUndefined();
        // The separators are encoded because the browser itself would resolve a plain "../" before
        // it sends the request. The last two are a NUL character and a byte that is not valid
        // UTF-8.
        for (const path of ['..%2fPolicy.ts', '%2e%2e%2fPolicy.ts', '..%5cPolicy.ts', '%00', '%ff']) {
            expect(await page.evaluate(`fetch('/${path}').then(answer => answer.status)`)).toBe(404);
        }
    });
});
