/*
 * Tests windows, menu, mouse and keys with a real browser on a display of its own. Most checks
 * compare two views of the same thing: what the Shell reports, and what the window manager or the
 * page itself says. The display, the Shell and the list of chosen menu entries are shared, so
 * tests destroy the windows they open and one of them empties the list first. Much happens in
 * other processes, which is why listeners are attached before the action that triggers them and
 * states are polled until they hold.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { Shell, type AppWindow, type WindowEvents, type WindowOptions } from '../../src/Platform/Shell';
import { Needs } from '../Machine';
import { Keyboard } from '../program/Keyboard';
import { buildParts, standIn, until, useOwnDisplay, type Parts } from './Parts';
import { contentSecurityPolicy } from './Policy';
import { processTree } from './Processes';
import { WindowManager } from './WindowManager';

let parts: Parts;
let shell: Shell;
let manager: WindowManager;
let stopDisplay: (() => void) | undefined;
/**
 * Menu entries add to this when they run. It outlives a single test, so a test that needs it empty
 * has to clear it.
 */
const chosen: string[] = [];

beforeAll(async () => {
    if (!Needs('display of its own (Xvfb)')) return;
    [parts, stopDisplay] = await Promise.all([buildParts(), useOwnDisplay()]);
    // Connected before the Shell opens its first window, so that the count of windows on the
    // screen starts at none.
    manager = await WindowManager.connect();
    shell = new Shell({ name: 'shell-test', ...parts, contentSecurityPolicy, permissions: ['notifications'] });
    shell.setMenu([
        {
            label: 'File',
            items: [
                { label: '\u{1fffd} Settings', click: () => chosen.push('settings') },
                { separator: true },
                { label: 'Quit', accelerator: 'CommandOrControl+Q', click: focused => chosen.push(`quit from ${focused.name}`) },
                { label: 'Tools', accelerator: 'F12', hidden: true, click: () => chosen.push('tools') },
            ],
        },
    ]);
});

afterAll(async () => {
    // The Shell and the window manager's connection both need the display, so they end before it
    // does.
    await shell?.quit();
    manager?.close();
    stopDisplay?.();
    parts?.remove();
});

/**
 * Must be called before whatever causes the event, since one that has passed is not kept. It
 * resolves with the list of the event's values.
 */
const next = <Event extends keyof WindowEvents>(window: AppWindow, event: Event) =>
    new Promise<WindowEvents[Event]>(resolve => window.once(event, (...values) => resolve(values as WindowEvents[Event])));

/**
 * The given options override the defaults. It waits for the page, so a test can evaluate scripts
 * in it at once.
 */
async function open(options: Partial<WindowOptions> = {}): Promise<AppWindow> {
    const window = await shell.createWindow({ name: 'main', page: 'first.html', channels: () => true, ...options });
    await next(window, 'loaded');
    return window;
}

const isListed = async (window: AppWindow) => (await manager.listed()).includes(window.nativeHandle!);
/**
 * The window manager and the Shell learn of the focus separately; both must agree before a test
 * goes on.
 */
const hasFocus = async (window: AppWindow) => (await manager.active()) === window.nativeHandle && window.focused;

describe('a window', () => {
    it('is not seen until it is shown, and takes the focus only when it may', async () => {
        const first = await open({ show: false });
        const second = await open({ name: 'second', page: 'second.html', show: false, x: 900, y: 300, width: 500, height: 400 });
        // The count covers the whole time since the set-up, so this holds only while no earlier
        // test shows a window.
        expect(manager.appeared).toBe(0);
        expect([first.visible, second.visible]).toEqual([false, false]);
        // A window manager that was slow to hear of a window takes it in when it is hidden already.
        const isTaken = await manager.takeIn(first.nativeHandle!);
        // Hiding it again takes it out of the frame, which is what the returned check looks for.
        await until('the first window is hidden again', async () => !(await isTaken()));

        await first.show();
        await until('the first window has the focus', () => hasFocus(first));
        // It appears without taking the focus; the check for the first window below would fail if
        // it did.
        await second.show({ focus: false });
        await until('the second window is there', () => isListed(second));
        expect(await second.bounds()).toMatchObject({ x: 900, y: 300, width: 500, height: 400 });
        expect(await hasFocus(first)).toBe(true);
        await second.focus();
        await until('the second window has the focus', () => hasFocus(second));

        await Promise.all([first.destroy(), second.destroy()]);
    });

    it('is hidden and shown again with its page, as it was', async () => {
        const window = await open({ x: 100, y: 120, width: 640, height: 480 });
        await until('the window is there', () => isListed(window));
        // A variable in the page is lost on a reload, so finding it later proves that hiding kept
        // the page alive.
        await window.evaluate('window.kept = 5');
        const before = await window.bounds();
        await window.hide();
        await until('the window is gone', async () => !(await isListed(window)));
        await window.show();
        await until('the window is back', () => hasFocus(window));
        expect(await window.bounds()).toEqual(before);
        expect(await window.evaluate('window.kept')).toBe(5);

        await window.maximize();
        await until('the window is maximised', async () => (await window.bounds()).maximized);
        // While the window is maximised, its normal bounds must still give the size it will return
        // to.
        expect(await window.normalBounds()).toMatchObject({ width: 640, height: 480 });
        await window.hide();
        await window.show();
        await until('it is maximised again', async () => (await window.bounds()).maximized);
        await window.destroy();
    });

    it('fills a display that is too small for it, and never hangs over its edge', async () => {
        // The minimum width is larger than the display, so the two demands conflict: the window
        // can't be as wide as asked and also fit.
        const window = await open({ width: 2400, height: 900, minWidth: 2400, minHeight: 700, center: true });
        await until('the window is maximised', async () => (await window.bounds()).maximized);
        const { workArea } = await shell.displayOf();
        // The width is measured against the work area and not against the minimum, which must give
        // way to it.
        const isWithin = async () => {
            const { x, width, maximized } = await window.bounds();
            return !maximized && x >= workArea.x && width <= workArea.width;
        };
        await window.restore();
        await until('it fits when it is restored', isWithin);
        // 600 is below what the window may shrink to, so it has to grow again, yet no further than
        // the display.
        await window.setBounds({ width: 600, height: 600 });
        await until('it grows back', async () => (await window.bounds()).width > 600);
        expect(await isWithin()).toBe(true);
        await window.destroy();
    });

    it('asks before it closes, and closes unless that is refused', async () => {
        const window = await open();
        await until('the window is there', () => isListed(window));
        const refuse = (event: { refuse(): void }) => event.refuse();
        window.on('closeRequested', refuse);
        // The refusal is already in place here, so a reload that was mistaken for closing would be
        // refused and not finish.
        const reloaded = next(window, 'loaded');
        await window.evaluate('void location.reload()'); // the page's own reload is no request to close
        await reloaded;
        expect(await window.invoke('title')).toBe('First window');
        // Both ways to close, from the window manager and from the program, must ask first. The
        // page's answer afterwards shows that the refusal left it intact.
        for (const ask of [() => manager.pressCloseButton(window.nativeHandle!), () => window.close()]) {
            const asked = next(window, 'closeRequested');
            await ask();
            await asked;
            expect(await window.invoke('title')).toBe('First window');
        }
        window.off('closeRequested', refuse);
        // With the refusing listener gone, the same button closes the window: silence counts as
        // consent.
        const closed = next(window, 'closed');
        await manager.pressCloseButton(window.nativeHandle!);
        await closed;
        // Sending to a closed window answers false and does not throw.
        expect(window.send('anything')).toBe(false);
    });

    it('asks before it closes also while its page is loading', async () => {
        const picture = join(parts.pageRoot, 'unfinished.png');
        // A named pipe without a writer keeps the page loading for as long as the test needs.
        execFileSync('mkfifo', [picture]); // whoever reads it waits for what is written there
        onTestFinished(() => rmSync(picture));
        const window = await shell.createWindow({ name: 'slow', page: 'slow.html' });
        await until('the window is there', () => isListed(window));
        await window.evaluate('0'); // it takes its user's touch before that
        let isAsked = false;
        // It refuses each time, as the loop below may ask more than once before it looks at the
        // flag.
        window.on('closeRequested', event => (event.refuse(), (isAsked = true)));
        await until('it asks', async () => {
            await manager.pressCloseButton(window.nativeHandle!); // one that has just been shown can miss it
            await delay(500);
            return isAsked;
        });
        // Still loading shows that the request was heard during the load and not after it.
        expect([window.loading, window.destroyed]).toEqual([true, false]);
        const loaded = next(window, 'loaded');
        // Opening the pipe for writing and closing it gives the reader its end of file, so the
        // load can finish.
        writeFileSync(picture, '');
        await loaded;
        await window.destroy();
    });

    it('stays on its page, opens no other and gets no more than is granted', async () => {
        const window = await open({ show: false });
        // Each case names the event, the script that provokes it and the single value that the
        // event carries.
        const cases: [event: 'navigationRefused' | 'newWindowRefused' | 'permissionRefused', script: string, told: string][] = [
            ['navigationRefused', `document.getElementById('outside').click()`, 'https://outside.invalid/help'],
            ['navigationRefused', `location.assign('second.html')`, 'https://shell-test.invalid/second.html'],
            ['newWindowRefused', `document.getElementById('blank').click()`, 'https://outside.invalid/new'],
            ['newWindowRefused', `window.open('second.html')`, 'https://shell-test.invalid/second.html'],
            ['permissionRefused', `navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => 0)`, 'microphone'],
        ];
        for (const [event, script, told] of cases) {
            const refused = next(window, event);
            // With void the script has no result, so nothing is handed back that could not be
            // sent, such as a window.
            await window.evaluate(`void ${script}`);
            expect(await refused).toEqual([told]);
        }
        await window.evaluate(`document.getElementById('hash').click()`);
        // A link within the page changes only the part behind the hash and is let through.
        expect(await window.evaluate('location.href')).toBe('https://shell-test.invalid/first.html#part');
        // Notifications were granted in the set-up, whereas the microphone above was not.
        expect(await window.evaluate('Notification.permission')).toBe('granted');
        // Had one of the refused windows opened after all, it would be listed here.
        expect([...shell.windows]).toEqual([window]);
        await window.destroy();
    });

    it('outlives its page, which another load brings back', async () => {
        const window = await open();
        const { processId } = (await window.memory())!;
        const request = window.invoke('never');
        const gone = next(window, 'pageGone');
        // Attached before the kill, so that the rejection finds somebody waiting for it.
        const failed = expect(request).rejects.toMatchObject({ code: 'gone' });
        process.kill(processId, 'SIGKILL');
        expect((await gone)[0]).toBe('killed');
        await failed;
        // The window object stays usable without a page: it reports the crash, and sending answers
        // false.
        expect([window.crashed, window.send('anything')]).toEqual([true, false]);

        // the only other page has crashed, and still a window can be opened
        const second = await open({ name: 'second', page: 'second.html' });
        await second.destroy();
        const loaded = next(window, 'loaded');
        // Loading again starts a new page in the same window, and requests are answered as before.
        await window.load();
        await loaded;
        expect(await window.invoke('title')).toBe('First window');
        await window.destroy();
    });

    it('runs on while nobody looks at it', async () => {
        // The browser's own sleep for such pages, which else comes after hours.
        const sleepsSoon = '--enable-features=InfiniteTabsFreezing:num_protected_tabs/0/freezing_visible_protection_time/1s';
        vi.stubEnv('SHELL_BROWSER', standIn(parts, 'browser', `exec "$browser" "$@" ${sleepsSoon}`));
        const other = new Shell({ name: 'shell-sleep', ...parts, contentSecurityPolicy });
        // The variable is restored in any case, or later tests would start the altered browser.
        onTestFinished(() => (vi.unstubAllEnvs(), other.quit()));
        const window = await other.createWindow({ name: 'main', page: 'first.html' });
        await until('the window is there', () => isListed(window));
        // The browser fires this event just before it puts a page to sleep; the flag records it.
        await window.evaluate(`document.addEventListener('freeze', () => (window.sleeps = true))`);
        await manager.minimise(window.nativeHandle!);
        await until('the window is minimised', () => window.minimized);
        // Well beyond the one second after which the browser may put a hidden page to sleep.
        await delay(5_000);
        expect(await window.evaluate('window.sleeps')).toBeUndefined();
        // Taking the lock away proves the test itself: the page sleeps now, so the lock was what
        // had kept it awake.
        await window.evaluate(`navigator.locks.request('awake', { steal: true }, () => 0)`);
        await until('it sleeps without its lock', () => window.evaluate('window.sleeps'));
    });

    it('tells when its page cannot be loaded', async () => {
        const window = await shell.createWindow({ name: 'missing', page: 'missing.html', show: false });
        // The event carries the browser's error number, its name and the address, in this order.
        expect(await next(window, 'loadFailed')).toEqual([
            -6,
            'net::ERR_FILE_NOT_FOUND',
            'https://shell-test.invalid/missing.html',
        ]);
        // A failed load counts as finished, so nobody waits for it any longer.
        expect(window.loading).toBe(false);
        await window.destroy();
    });
});

describe('the menu', () => {
    it('runs by accelerator in every window, by click where it is drawn, and leaves editing keys alone', async () => {
        const main = await open({ menuBar: true });
        const second = await open({ name: 'second', page: 'second.html', show: false });
        const press = (window: AppWindow, key: string, more = '') =>
            window.evaluate<boolean>(`!dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', ${more} cancelable: true }))`);
        // The second window is hidden and draws no menu bar, yet its keys must reach the menu, and
        // the entry is told which window they came from.
        await press(second, 'q', 'ctrlKey: true,');
        // The entry is hidden, so it is not drawn, but its accelerator works.
        await press(main, 'F12');
        const entries = `[...document.querySelector('shell-menu-bar').shadowRoot.querySelectorAll('[role=menu] [role=menuitem]')]`;
        // The separator and the hidden entry are missing, and the symbol before "Settings" is not
        // part of the text. The accelerator is written the way this platform names its keys.
        expect(await main.evaluate(`${entries}.map(entry => entry.textContent)`)).toEqual(['Settings', 'QuitCtrl+Q']);
        await main.evaluate(`${entries}[0].click()`);
        await until('all three ran', () => chosen.length >= 3);
        // Sorted, because messages from two windows may arrive in either order.
        expect(chosen.toSorted()).toEqual(['quit from second', 'settings', 'tools']);

        // These would open a browser window, reload and go back; the page has to cancel them
        // although no menu entry uses them.
        const browserKeys = [
            await press(main, 'n', 'ctrlKey: true,'),
            await press(main, 'F5'),
            await press(main, 'ArrowLeft', 'altKey: true,'),
        ];
        expect(browserKeys).toEqual([true, true, true]);
        const typing = [
            await press(main, 'c', 'ctrlKey: true,'),
            await press(main, '@', 'ctrlKey: true, altKey: true, modifierAltGraph: true,'),
        ];
        expect(typing).toEqual([false, false]);
        await Promise.all([main.destroy(), second.destroy()]);
    });
});

describe('mouse and keys', () => {
    async function openWithField() {
        const [window, keyboard] = await Promise.all([open({ menuBar: true }), Keyboard.connect()]);
        // Registered before the first wait, so that the keyboard and the window are released even
        // if the focus never comes.
        onTestFinished(() => {
            keyboard.close();
            return window.destroy();
        });
        await until('it has the focus', () => hasFocus(window));
        const click = async (button: number, element: string) => {
            // Turns a place in the page into one on the screen, 8 pixels inside the element. With
            // screenY 100, an outer height of 600, an inner height of 580 and a box at 30, the
            // click lands at 100 + 20 + 30 + 8 = 158.
            const [x, y] = await window.evaluate<[number, number]>(
                `(box => [screenX + box.x + 8, screenY + outerHeight - innerHeight + box.y + 8])(${element}.getBoundingClientRect())`,
            );
            keyboard.click(button, Math.round(x), Math.round(y));
        };
        // The expression is also the label of the wait, so a timeout says what did not come true.
        const holds = (what: string) => until(what, () => window.evaluate<boolean>(`Boolean(${what})`));
        // The window may still move after it has the focus, so the place is worked out anew for
        // each try.
        await until('the window has found its place, and a click its field', async () => {
            await click(1, 'field');
            return window.evaluate<boolean>('document.activeElement === field');
        });
        // A click that is still on its way would move the caret later: it comes before a key.
        keyboard.press('f');
        await holds("field.value !== ''");
        // The test key has done its work, and each test starts with an empty field.
        await window.evaluate("field.value = ''");
        return { window, keyboard, click, holds };
    }
    const bar = "document.querySelector('shell-menu-bar').shadowRoot";
    // The page announces menu changes to screen readers in this element, which lets tests follow
    // them as text.
    const said = "document.querySelector('[aria-live]').textContent";
    // Undefined while there is no such menu, so it can serve as a condition both for being there
    // and for being gone.
    const textMenu = "document.querySelector('shell-text-menu')?.shadowRoot";

    it('for Back and Reload do nothing', async () => {
        const { window, keyboard, click, holds } = await openWithField();
        const closeRequested = vi.fn();
        window.on('closeRequested', closeRequested);
        // One letter before and one after the keys in question: 'fq' can only stand there if the
        // page was neither left nor reloaded, and if the keys in between have been dealt with.
        keyboard.press('f');
        await click(8, 'field');
        keyboard.press('Shift', 'F5');
        keyboard.press('Back');
        keyboard.press('Reload');
        keyboard.press('q');
        await holds("field.value === 'fq' && history.length === 1");
        expect(closeRequested).not.toHaveBeenCalled();
    });

    it('reach the same shortcuts on a keyboard of another script', async () => {
        const { window } = await openWithField();
        const passes = (key: string, code: string) => {
            const init = JSON.stringify({ key, code, ctrlKey: true, cancelable: true, bubbles: true });
            return window.evaluate<boolean>(`field.dispatchEvent(new KeyboardEvent('keydown', ${init}))`);
        };
        // The first two keys are Cyrillic and Greek letters on the places of C and V, and true
        // means that the browser may go on to copy and paste. The third lies on the place of R and
        // is cancelled, so that it can't reload the page.
        expect([await passes('с', 'KeyC'), await passes('ω', 'KeyV'), await passes('к', 'KeyR')]).toEqual([true, true, false]);
    });

    it('leave the focus in the field while the menu is used, and choose nothing after a minute away', async () => {
        const { window, keyboard, click, holds } = await openWithField();
        // Emptied in place, as the menu entries hold on to this same array.
        chosen.length = 0;
        await click(1, `${bar}.querySelector('button')`);
        await holds(`${bar}.querySelector('.open')`);
        keyboard.press('Escape');
        // Typed straight after Escape: the letter must land in the field without another click.
        keyboard.press('q');
        keyboard.press('Alt', 'f');
        await holds(`/^File menu, .+, 1 of /.test(${said})`);
        keyboard.press('Enter');
        await holds(`${said} === 'Menu closed'`);
        keyboard.press('f');
        await holds("field.value === 'qf'");
        await until('the first entry ran', () => chosen[0] === 'settings');
        keyboard.press('Alt', 'f');
        await holds(`/^File menu, .+, 1 of /.test(${said})`);
        // The page's clock jumps ahead by a minute, as if the user had left the menu open and come
        // back.
        await window.evaluate('{ const now = Date.now; Date.now = () => now() + 60_000; }');
        // The same key that chose an entry before now just closes the menu; the list at the end
        // still has one entry.
        keyboard.press('Enter');
        await holds(`${said} === 'Menu closed'`);
        keyboard.press('f');
        await holds("field.value === 'qff'");
        expect(chosen).toEqual(['settings']);
    });

    it('undo and redo what was typed into the field that has the focus, and nothing else', async () => {
        const { window, keyboard, holds } = await openWithField();
        keyboard.press('f');
        await holds("field.value === 'f'");
        // Without a declaration the new field becomes a global, so later scripts can reach it by
        // name.
        await window.evaluate("document.body.append(other = document.createElement('input')); other.focus()");
        // The first undo takes back the q and the second finds nothing left in this field. It must
        // not reach over to the other field, which keeps its f.
        for (const keys of [['q'], ['Control', 'z'], ['Control', 'z'], ['f'], ['q']] as const) keyboard.press(...keys);
        await holds("other.value === 'fq' && field.value === 'f'");

        await window.evaluate('field.focus()');
        keyboard.press('Control', 'z');
        await holds("field.value === ''");
        keyboard.press('Control', 'Shift', 'z');
        await holds("field.value === 'f' && other.value === 'fq'");

        // The browser would put the deleted text behind the new one.
        keyboard.press('Backspace');
        await holds("field.value === ''");
        // A value set by a script makes the earlier steps useless: undoing the deletion would
        // bring back text that no longer fits.
        await window.evaluate("field.value = '5'");
        for (const keys of [['Control', 'z'], ['q']] as const) keyboard.press(...keys);
        await holds("field.value === '5q'");
    });

    it("copy and paste through the text field's own menu", async () => {
        const { window, keyboard, click, holds } = await openWithField();
        await window.evaluate("field.value = 'AHU'; field.select()");
        keyboard.press('Control', 'Insert');
        // Moves the caret to the end and drops the selection, which is why Cut and Copy are off in
        // the menu below.
        keyboard.press('End');
        await holds('field.selectionStart === 3');
        keyboard.press('Shift', 'F10');
        await holds(textMenu);
        const entries = `[...${textMenu}.querySelectorAll('button')]`;
        expect(await window.evaluate(`${entries}.map(entry => entry.firstChild.data + (entry.disabled ? ' off' : ''))`)).toEqual([
            'Cut off',
            'Copy off',
            'Paste',
            'Select all',
        ]);
        // The keys skip entries that are off, so Paste is the first of two.
        keyboard.press('Down');
        await holds(`${said} === 'Text menu, Paste, Ctrl+V, 1 of 2'`);
        // The index counts every button, also those that are off, so Paste is number 2 here.
        await click(1, `${entries}[2]`);
        await holds(`field.value === 'AHUAHU' && !${textMenu}`);

        await click(3, 'field');
        await holds(textMenu);
        // Opening the menu bar has to close the text menu, so that the two are not open together.
        keyboard.press('Alt', 'f');
        await holds(`${bar}.querySelector('.open') && !${textMenu}`);
    });
});

describe('the browser', () => {
    it('may fall: all windows are closed, the program hears of it and can open new ones', async () => {
        const windows = [await open(), await open({ name: 'second', show: false })];
        // The listeners for both windows are ready before the kill, since the events come without
        // further request.
        const closed = windows.map(window => next(window, 'closed'));
        const gone = new Promise<void>(resolve => shell.once('browserGone', resolve));
        const failed = expect(windows[0]!.invoke('never')).rejects.toMatchObject({ code: 'gone' });
        // The browser's helper processes carry a --type switch, and its main process does not.
        const browser = processTree(process.pid).find(
            ({ command }) => command.includes('--remote-debugging-pipe') && !command.includes('--type='),
        );
        // An earlier browser's profile may still lie beside it.
        const [, profile = ''] = /--user-data-dir=(\S+)/.exec(browser!.command)!;
        // The link in the profile leads to a socket in another folder. It is read now, because the
        // profile may be gone after the fall.
        const socket = readlinkSync(join(profile, 'SingletonSocket'));
        process.kill(browser!.id, 'SIGKILL');
        await Promise.all([...closed, gone, failed]);
        // The fallen windows are no longer listed, and opening a new one must start a new browser.
        expect([...shell.windows]).toEqual([]);
        const again = await open();
        expect(await again.invoke('title')).toBe('First window');
        expect(existsSync(dirname(socket))).toBe(false); // nothing is left of the one that fell
    });
});
