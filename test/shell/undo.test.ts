/** Undo and redo as real keys and an input method reach them: what those do to a text only a browser knows. */
import { readFileSync } from 'node:fs';
import { chromium, type CDPSession, type Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { findBrowsers } from '../../src/Platform/Shell/FindBrowsers';
import { buildParts } from './Parts';

/**
 * One step of a case. It gets the page for keys and the session for what only the browser's
 * protocol can do.
 */
type Act = (page: Page, session: CDPSession) => Promise<unknown>;

const type =
    (text: string): Act =>
    ({ keyboard }) =>
        keyboard.type(text);
const press =
    (key: string, times = 1): Act =>
    async ({ keyboard }) => {
        for (let time = 0; time < times; time++) await keyboard.press(key);
    };
/** An input method shows each text in turn, and settles for the last. */
const compose =
    (...texts: string[]): Act =>
    async (_, session) => {
        // The caret is put behind the text each time, as it is while somebody composes.
        for (const text of texts)
            await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
        // Inserting the text ends the composition; the earlier texts were passing states, and undo
        // must not bring them back.
        await session.send('Input.insertText', { text: texts.at(-1)! });
    };

/**
 * The last member lists what the field holds after each undo, newest first; its length is also the
 * number of undos and redos.
 */
const cases: [what: string, acts: Act[], back: string[]][] = [
    ['letters', [type('Supply')], ['']],
    ['typed, then deleted with a held key', [type('Supply'), press('Backspace', 6)], ['Supply', '']],
    ['replaced by another text', [type('Supply'), press('Control+a'), type('Return')], ['Supply', '']],
    ['lines', [type('1'), press('Enter'), type('2'), press('Enter'), press('Control+a'), press('Delete')], ['1\n2\n', '1\n2']],
    ['what an input method has settled for', [type('1'), compose('k', 'か', 'かn', '漢'), press('Backspace')], ['1漢', '']],
];

it('undo and redo bring back each text that was made and lost, step by step', async () => {
    const [parts, browser] = await Promise.all([buildParts(), chromium.launch({ executablePath: findBrowsers()[0] })]);
    // Registered at once, so that the browser and the built files go even when a case fails.
    onTestFinished(async () => {
        await browser.close();
        parts.remove();
    });
    const setup = JSON.stringify({ post: 'post', receive: 'receive', accelerators: [] });
    // The page script runs here without a Shell: a setup with names for both directions is put
    // before it, and messages to the program go nowhere.
    const script = `window.post = () => 0; const shellSetup = ${setup}; ${readFileSync(parts.pageScript, 'utf8')}`;
    for (const [what, acts, back] of cases) {
        const page = await browser.newPage();
        const session = await page.context().newCDPSession(page);
        // Must come before goto(), as such a script runs only in documents that are loaded
        // afterwards.
        await page.addInitScript(script);
        await page.goto('data:text/html,<textarea></textarea>');
        const field = page.locator('textarea');
        await field.focus();
        for (const act of acts) await act(page, session);
        // The text before the first undo is what the final redo has to restore.
        const last = await field.inputValue();
        const seen: string[] = [];
        for (const key of [...back.map(() => 'Control+z'), ...back.map(() => 'Control+y')]) {
            await page.keyboard.press(key);
            seen.push(await field.inputValue());
        }
        // For back = ['Supply', ''] and last = 'Return', the undos show 'Supply' and '', then the
        // redos 'Supply' and 'Return'. The reversed list loses its first entry because the undos
        // end there already.
        expect(seen, what).toEqual([...back, ...back.toReversed().slice(1), last]);
    }
});
