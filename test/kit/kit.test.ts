/** The kit in a real browser: focus, keys and scrolling can't be judged without one. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { chromium, type Browser, type Locator, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowsers } from '../../src/Platform/Shell/FindBrowsers';

/**
 * A new folder for each run, so that runs side by side don't overwrite each other's build. It is
 * removed after the last test.
 */
const built = mkdtempSync(join(tmpdir(), 'brindor-kit-'));
let browser: Browser;
let page: Page;
/**
 * Uncaught errors and Vue warnings of the current page. They are checked after each test, so a
 * test can fail on them though its own expectations held.
 */
let complaints: string[];

/**
 * Reads again until the matcher holds, for up to 15 seconds. It is for what the page reaches a
 * little later; a plain `expect` reads once and so also proves that something has happened by
 * then.
 */
const eventually = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 15_000 });
/**
 * The helpers look up `page` when they are called, so they work on the new page that each test
 * gets. The exact name keeps a longer label that contains it from matching too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialogs = () => page.getByRole('dialog').locator('h2').allTextContents();
/**
 * The page under test writes its state as JSON into its `output` element. This is a single
 * reading; wrap it in `eventually` where the page may still be busy.
 */
const state = async () => JSON.parse(await page.locator('output').innerText()) as Record<string, unknown>;
/**
 * The intersection with the focused element holds one element if the control has the focus and
 * none otherwise, so the count can be polled.
 */
const hasFocus = (control: Locator) => eventually(() => control.and(page.locator(':focus')).count()).toBe(1);
/**
 * Takes pictures only if KIT_SHOTS names a folder; otherwise the call does nothing.
 */
const shot = async (name: string) =>
    process.env.KIT_SHOTS && page.screenshot({ path: join(process.env.KIT_SHOTS, `${name}.png`) });
async function press(...keys: string[]): Promise<void> {
    for (const key of keys) await page.keyboard.press(key);
}

beforeAll(async () => {
    // Builds the page that lies beside this test. Without a config file, the settings of the
    // program's own build have no influence on it.
    await build({ configFile: false, root: import.meta.dirname, logLevel: 'error', plugins: [vue()], build: { outDir: built } });
    browser = await chromium.launch({ executablePath: findBrowsers()[0] });
});
afterAll(async () => {
    await browser.close();
    rmSync(built, { recursive: true });
});
// Each test gets a page in a browser context of its own. The listeners and the route must be in
// place before `goto`, or early errors would be missed and the first request would go to the
// network.
beforeEach(async () => {
    page = await browser.newPage({ viewport: { width: 1366, height: 800 } });
    complaints = [];
    page.on('pageerror', error => complaints.push(error.message));
    page.on('console', message => message.text().includes('[Vue warn]') && complaints.push(message.text()));
    // Answers requests from the build folder, so no server is needed: the path /index.html becomes
    // index.html in that folder. The host name ends in .invalid, which is reserved and never
    // resolves.
    await page.route('**/*', route => route.fulfill({ path: join(built, new URL(route.request().url()).pathname) }));
    await page.goto('http://kit.invalid/index.html');
});
afterEach(async () => {
    // Closed before the check, so that a failing expectation doesn't leave the page open for the
    // tests that follow.
    await page.close();
    expect(complaints).toEqual([]);
});

test('Escape undoes the innermost thing, and each dialog hands the focus back', async () => {
    await button('Connect').click();
    const filter = page.getByLabel('Filter');
    await hasFocus(filter);
    // With text in the filter, the first Escape only empties it. The steps below rely on the
    // dialog still being open.
    await filter.fill('valve');
    await press('Escape');
    expect(await filter.inputValue()).toBe('');

    // Escape in an open list closes just the list and puts the focus back on the field it belongs
    // to.
    for (const name of ['Direction', 'Property']) {
        await page.getByLabel(name).click();
        await page.getByRole('option').first().waitFor();
        await shot(name);
        await press('Escape');
        await page.getByRole('listbox').waitFor({ state: 'detached' });
        await hasFocus(page.getByLabel(name));
    }
    await button('Remove').click();
    await hasFocus(button('Cancel'));
    await press('Escape');
    // The question is gone, but the form beneath it has not taken the same key.
    expect(await dialogs()).toEqual(['Form']);
    await hasFocus(button('Remove'));
    // From Remove, Tab leads to Close and Shift+Tab leads back, so the focus stays within the
    // dialog in both directions.
    await press('Tab');
    await hasFocus(button('Close'));
    await press('Shift+Tab');
    await hasFocus(button('Remove'));
    // Nothing is left inside the form that could take this Escape, so it closes the form itself.
    await press('Escape');
    await hasFocus(button('Connect'));

    await button('Bell').click();
    await hasFocus(page.getByRole('complementary'));
    await press('Escape');
    await hasFocus(button('Bell'));
});

test('a blocking dialog keeps the pointer and the keys from one that opens later', async () => {
    await button('Connect').click();
    await button('Fail').click();
    // One press opens two dialogs. The blocking one, Failure, stands before the question in the
    // document and yet has to lie over it.
    await eventually(dialogs).toEqual(['Form', 'Failure', 'Sure?']);
    const close = page.getByRole('dialog', { name: 'Failure' }).getByRole('button');
    await hasFocus(close);
    // A trial click makes all checks of a real one, also whether something else would receive it,
    // but doesn't press. It fails if the later dialog covers this button.
    await close.click({ trial: true });
    // Escape goes to the blocking dialog and not to the one that opened last. Only then does the
    // question get the focus.
    await press('Escape');
    expect(await dialogs()).toEqual(['Form', 'Sure?']);
    await hasFocus(button('Cancel'));
    await press('Escape');
    await hasFocus(button('Fail'));
});

test('lists of options are chosen from by keys and by typing', async () => {
    await button('Connect').click();
    // The first arrow opens the list on the option that is chosen; only the second one moves, from
    // there to Received.
    await page.getByLabel('Direction').press('ArrowDown');
    await hasFocus(page.getByRole('option', { name: 'Sent and received' }));
    await press('ArrowDown');
    await hasFocus(page.getByRole('option', { name: 'Received', exact: true }));
    await press('Enter');
    await eventually(state).toMatchObject({ direction: 'in' });
    await hasFocus(page.getByLabel('Direction'));

    const property = page.getByLabel('Property');
    const typedAfter: Record<string, string> = {};
    // However the field gets the focus, its old text has to be replaced by the first character
    // typed. Escape drops the typed text before the next way is tried.
    for (const way of ['focus', 'click', 'dblclick'] as const) {
        await property[way]();
        await press('7');
        typedAfter[way] = await property.inputValue();
        await press('Escape');
    }
    expect(typedAfter).toEqual({ focus: '7', click: '7', dblclick: '7' });

    await property.press('ArrowDown');
    await page.getByRole('option', { name: 'Present Value', selected: true }).waitFor();
    // The list is far longer than this. Only the options around the visible part are in the
    // document, so counting options doesn't count the entries.
    expect(await page.getByRole('option').count()).toBeLessThan(60);
    await page.getByRole('option', { name: 'Property 84' }).click();
    expect(await property.inputValue()).toBe('Property 84 (84)');
    // The first arrow opens the list at 84, the second moves to 85, and Enter takes that.
    await press('ArrowDown', 'ArrowDown', 'Enter');
    expect((await state()).property).toBe(85);
    // Words may be given in part and in any order: "val pres" finds Present Value, which is 85.
    // The number 28 in between changes the value, so that "ent v", from the middle of the same
    // name, has to bring 85 back.
    for (const [typed, key, value] of [
        ['val pres', 'Enter', 85],
        ['28', 'Tab', 28],
        ['ent v', 'Tab', 85],
    ] as const) {
        await property.fill(typed);
        await press(key);
        expect((await state()).property).toBe(value);
    }
    // Two fans fit equally well, and "None: enter an address" needs its full text: Enter leaves the list open, Tab the text behind.
    const device = page.getByLabel('Device', { exact: true });
    for (const [typed, found] of [
        ['fan', 2],
        ['add', 1],
    ] as const) {
        await device.fill(typed);
        await press('Enter');
        // Enter took nothing, so the list still shows what fits: two entries for "fan", one for
        // "add".
        expect(await page.getByRole('option').count()).toBe(found);
        await press('Tab');
        // After Tab the typed text is still in the field, while the device remains the one chosen
        // before.
        expect([await device.inputValue(), (await state()).device]).toEqual([typed, '/1201']);
    }
    await press('Escape');
    // Whoever only passes through changes nothing.
    await property.click();
    await press('Tab');
    expect(await state()).toMatchObject({ property: 85 });
});

test('a double click on an entry presses nothing of what its list or menu has covered', async () => {
    // The array lives in the page, where the listeners fill it; the test holds a handle to read
    // and empty it.
    const pressed = await page.evaluateHandle(() => {
        const found: string[] = [];
        const note = ({ type, target }: Event) =>
            target instanceof Element && !target.closest('.k-menu') && found.push(`${type} ${target.tagName}`);
        // Listening on the document in the capture phase notes an event even if a handler further
        // in stops it.
        for (const type of ['pointerdown', 'mousedown', 'click']) document.addEventListener(type, note, true);
        return found;
    });
    async function choose(opener: Locator, entry: Locator): Promise<void> {
        await opener.click();
        await entry.hover();
        // Opening the list has been noted as well, so that is dropped. The array is emptied in
        // place because the listeners hold this very one.
        await pressed.evaluate(found => (found.length = 0));
        // The first click takes the entry and closes the list, so the second one falls on whatever
        // lay beneath. None of its events may arrive there.
        await entry.dblclick();
        await entry.waitFor({ state: 'detached' });
        expect(await pressed.jsonValue()).toEqual([]);
    }
    await choose(button('More'), page.getByRole('menuitem', { name: 'Star device' }));
    await button('Connect').click();
    await choose(page.getByLabel('Direction'), page.getByRole('option', { name: 'Received', exact: true }));
    await choose(page.getByLabel('Property'), page.getByRole('option', { name: 'Property 86' }));
    // The menu item adds one to `presses`, so 1 shows that the double click ran it once.
    expect(await state()).toMatchObject({ presses: 1, direction: 'in', property: 86 });
});

test('a double click is for the text field that it begins in, whatever has moved meanwhile', async () => {
    await button('Connect').click();
    const field = (name: string) => page.getByLabel(name, { exact: true });
    /** All of them at one place of the screen. Answers what stands in the field once a letter was typed. */
    async function typeAfterClicks(name: string, meanwhile?: () => Promise<unknown>, clicks = 2): Promise<string> {
        // Measured once, before the first click: later clicks stay at that place of the screen
        // even if the field has moved away. Twelve pixels from the left edge is within the first
        // word.
        const { x, y, height } = (await field(name).boundingBox())!;
        await page.mouse.move(x + 12, y + height / 2);
        for (let clickCount = 1; clickCount <= clicks; clickCount++) {
            // The count makes the browser treat separate presses as a double or triple click,
            // which leaves room to change the page between them.
            await page.mouse.down({ clickCount });
            await page.mouse.up({ clickCount });
            if (clickCount === 1) await meanwhile?.();
        }
        // The typed character replaces what is selected, so the text tells what that was: "7 air"
        // means the first word, "7" the whole text, and "supply air" that the field didn't get the
        // key.
        await press('7');
        return field(name).inputValue();
    }
    // Sets the padding instead of adding to it. The order of the cases therefore matters: push(0)
    // moves the form far up only because push(90) came before it.
    const push = (pixels: number) => () =>
        page.locator('#form').evaluate((form, top) => (form.style.paddingTop = `${top}px`), pixels);
    // Clicks from within the page, so the mouse stays where it is and its sequence of clicks isn't
    // interrupted.
    const click = (name: string) => () => button(name).evaluate((control: HTMLElement) => control.click());
    for (const [what, left, meanwhile, clicks] of [
        ['nothing', '7 air'],
        ['nothing, at three clicks', '7', undefined, 3],
        ['less than its height', '7', push(5)],
        ['far down', '7', push(90)],
        ['far up, at three clicks', '7', push(0), 3],
        ['other things, and they say so', '7 air', click('Find 999')],
        ['its user, who scrolls', 'supply air', () => push(160)().then(() => page.mouse.wheel(0, 1))],
        ['a dialog, over it', 'supply air', click('Remove')],
    ] as const) {
        await field('Filter').fill('supply air');
        // Passing `what` makes a failure name its case.
        expect(await typeAfterClicks('Filter', meanwhile, clicks), what).toBe(left);
    }
    // The last case has left the question open. It must be closed before the form can be used
    // again.
    await hasFocus(button('Cancel'));
    await press('Escape');

    // Above it is a list that opens when it is pressed.
    expect(await typeAfterClicks('Property', push(34))).toBe('7');
    await press('Escape');
    // The first half leaves a text that is held, and a line says so from then on. The list of that text doesn't reach as far.
    await field('Password').evaluate(input => (input.closest<HTMLElement>('.k-form-row')!.style.marginTop = '130px'));
    await field('Password').fill('old one');
    await field('Device').fill('12');
    expect(await typeAfterClicks('Password')).toBe('7');
    // The press moved the page while it settled on Password, and yet the held text of the other
    // field is unchanged.
    expect(await field('Device').inputValue()).toBe('12');
});

test('a double click selects a value of digits whole, and of other texts a word', async () => {
    await button('Connect').click();
    const field = page.getByLabel('Filter', { exact: true });
    const left = [];
    for (const text of ['-40.5', '19:00:00.00', '2026-12-24', '10.0.0.11:47809', 'supply air']) {
        // The same place and the same key for each text, so what remains is what the double click
        // left unselected.
        await field.fill(text);
        await field.dblclick({ position: { x: 12, y: 8 } });
        await press('7');
        left.push(await field.inputValue());
    }
    expect(left).toEqual(['7', '7', '7', '7:47809', '7 air']);
});

test('typed text in a list is settled, or nothing is sent until it is', async () => {
    const device = page.getByLabel('Device', { exact: true });
    // The ways to leave the field with unsettled text. Their order is the order of the results in
    // the expected lists below.
    const ways = {
        elsewhere: () => page.getByLabel('Filter').click(),
        Submit: () => button('Submit').click(),
        Tab: () => press('Tab'),
        Enter: () => press('Enter'),
        'Control+Enter': () => press('Control+Enter'),
        Escape: () => press('Escape'),
        'another window': () =>
            device.evaluate(input => {
                // Imitates a switch to another window: while the blur is handled, the document
                // says that it has no focus, and it has it again before the window reports its
                // return.
                document.hasFocus = () => false;
                input.dispatchEvent(new FocusEvent('blur'));
                document.hasFocus = () => true;
                window.dispatchEvent(new FocusEvent('focus'));
            }),
    };
    const reached: Record<string, string[]> = {};
    await button('Connect').click();
    for (const typed of ['1202 - chiller', '1202', '10.91.0.16', 'chill', '12', '7', '999', '']) {
        reached[typed] = [];
        for (const leave of Object.values(ways)) {
            // Undoes what the round before has chosen or held, so that each way starts from device
            // 1201.
            await button('Start over').click();
            await device.click();
            await device.fill(typed);
            await leave();
            await button('Submit').click();
            const { sentTo } = await state();
            reached[typed].push(String(sentTo || 'nobody'));
            if (sentTo) continue;
            // Where nothing was sent, the press on Submit has to lead the user to the field at
            // fault, with the typed text still in it.
            await hasFocus(device);
            expect(await device.inputValue()).toBe(typed);
        }
    }
    // Escape is the sixth way: it gives the text up for the device chosen before, so even here the
    // form goes to /1201.
    const nobody = ['nobody', 'nobody', 'nobody', 'nobody', 'nobody', '/1201', 'nobody'];
    const chiller = ['/1202', '/1202', '/1202', '/1202', '/1202', '/1201', '/1202'];
    // Full text, number and address name one entry and are settled by any way but Escape. A part
    // such as "chill" is taken only by Tab and Enter, which are meant as a choice; a click
    // elsewhere leaves it held.
    expect(reached).toEqual({
        '1202 - chiller': chiller,
        '1202': chiller,
        '10.91.0.16': chiller,
        chill: ['nobody', 'nobody', '/1202', '/1202', 'nobody', '/1201', 'nobody'],
        '12': nobody,
        '7': nobody,
        '999': nobody,
        '': nobody,
    });
});

test('Ctrl+Enter chooses what an arrow has marked, and only the next one is for the form', async () => {
    await button('Connect').click();
    await page.getByLabel('Device', { exact: true }).click();
    const reached = [];
    // In the first round Ctrl+Enter takes the marked 1202 and the form doesn't count it. In the
    // second nothing is marked, so it counts. In the third the arrows end on 1202 again, which is
    // chosen already, so the key is for the form.
    for (const keys of [
        ['ArrowDown', 'Control+Enter'],
        ['Control+Enter'],
        ['ArrowDown', 'ArrowUp', 'ArrowDown', 'Control+Enter'],
    ]) {
        await press(...keys);
        const { device, shortcuts } = await state();
        reached.push([device, shortcuts]);
    }
    expect(reached).toEqual([
        ['/1202', 0],
        ['/1202', 1],
        ['/1202', 2],
    ]);
    // The text names another device than the one that is marked, be that chosen already or not.
    for (const chosen of ['/1202', '/1201']) {
        // The first round starts from 1202 and the second from the 1201 that the first has chosen.
        // In both, the key must not reach the form, so the count stays at 2.
        await page.getByLabel('Device', { exact: true }).fill('5');
        await press('ArrowDown', 'Control+Enter');
        expect(await state(), chosen).toMatchObject({ device: '/1201', shortcuts: 2 });
    }
});

test('held text stays until Escape or another choice, and says so', async () => {
    await button('Connect').click();
    const device = page.getByLabel('Device', { exact: true });
    const problem = page.getByText("This isn't the name or number of one entry.");
    const isHeld = async () => [await device.inputValue(), await device.getAttribute('aria-invalid')];
    // No entry fits 999, so leaving the field can't settle it: the text stays and is marked as
    // invalid.
    async function hold(): Promise<void> {
        await device.fill('999');
        await page.getByLabel('Filter').click();
        expect(await isHeld()).toEqual(['999', 'true']);
    }
    await hold();
    expect(await problem.innerText()).toContain('Escape goes back to “1201 - Boiler”.');
    await shot('held');

    // Another field's Enter sends nothing either. It unfolds the section.
    await button('Target').click();
    await page.getByLabel('Filter').press('Enter');
    // Enter in a field would send the form. With text held elsewhere it leads to that field
    // instead, which first has to be made visible.
    await hasFocus(device);
    expect(await state()).toMatchObject({ sent: 0, target: true });
    // Passing through with Tab neither settles the text nor drops it, and the icon and Submit
    // below don't either.
    await press('Shift+Tab', 'Tab', 'Tab');
    expect(await isHeld()).toEqual(['999', 'true']);
    await device.click();
    await page.locator('.k-field', { has: device }).locator('.k-icon').click();
    await button('Submit').click();
    expect(await isHeld()).toEqual(['999', 'true']);

    // The dialog's own Escape is the next one.
    await press('Escape');
    expect([await isHeld(), await problem.count(), await dialogs()]).toEqual([['1201 - Boiler', null], 0, ['Form']]);

    await hold();
    // Now there is an entry that fits, but held text isn't settled behind the user's back: Submit
    // still sends nothing and puts the focus on the field. Leaving it with Tab then takes /999.
    await button('Find 999').click();
    await button('Submit').click();
    expect([await isHeld(), await state()]).toMatchObject([['999', 'true'], { device: '/1201', sent: 0 }]);
    await press('Tab');
    expect(await state()).toMatchObject({ device: '/999' });

    await device.fill('99');
    await page.getByLabel('Filter').click();
    // A reset from outside the field counts as another choice and clears the held text with its
    // mark.
    await button('Start over').click();
    expect(await isHeld()).toEqual(['1201 - Boiler', null]);
});

test('Escape takes held text back wherever the focus is, a field at a time, before it closes anything', async () => {
    // Gives the held texts in the order of the document: the field of the page first, then those
    // of the form.
    const held = () => page.locator('[data-held]').evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value));
    await page.getByLabel('Shown').fill('zz');
    await button('Connect').click();
    for (const name of ['Property', 'Device']) await page.getByLabel(name, { exact: true }).fill('999');
    await page.getByLabel('Password').focus();
    await button('Remove').click();
    const steps = [];
    // Press by press: the question closes, the two fields of the form give up their text one after
    // the other, the form closes, and only then is it the turn of the field on the page.
    for (let presses = 0; presses < 5; presses++) {
        await press('Escape');
        steps.push([await dialogs(), await held()]);
    }
    expect(steps).toEqual([
        [['Form'], ['zz', '999', '999']],
        [['Form'], ['zz', '999']],
        [['Form'], ['zz']],
        [[], ['zz']],
        [[], []],
    ]);

    // A drawer lies beside the page: it closes first only while it has the focus.
    const drawer = page.getByRole('complementary');
    await page.getByLabel('Shown').fill('zz');
    // In the first round the focus is in the drawer, so Escape closes it and "zz" stays. In the
    // second the focus is on the page, so the text goes and the drawer stays.
    for (const left of [['zz'], []]) {
        await button('Bell').click();
        await hasFocus(drawer);
        if (left.length === 0) await button('Send').focus();
        await press('Escape');
        expect([await held(), await drawer.count()]).toEqual([left, left.length === 0 ? 1 : 0]);
    }
});

test('a drawer that opens by itself takes no press that was meant for the page', async () => {
    // While the drawer is inert, a search by role would skip it; includeHidden finds it in that
    // state too.
    const drawer = page.getByRole('complementary', { includeHidden: true });
    const isOpen = () => page.getByText(/^Details of/).count();
    // Measured before the drawer comes, which then lies over the right edge where the clicks go.
    const row = (await page.getByRole('treegrid', { name: 'Log' }).getByRole('row').nth(2).boundingBox())!;
    const clickRow = () => page.mouse.click(page.viewportSize()!.width - 60, row.y + row.height / 2);
    await button('Notify').click();
    // Comes right after the drawer has opened, so it is still meant for the row: the details open,
    // and the Escape after it doesn't close the drawer.
    await clickRow();
    await press('Escape');
    expect([await isOpen(), await drawer.count()]).toEqual([1, 1]);
    // Once this attribute is gone the drawer takes presses. The same click then ends in the
    // drawer, and the row's details stay as they are.
    await eventually(() => drawer.getAttribute('inert')).toBe(null);
    await clickRow();
    expect(await isOpen()).toBe(1);
    await press('Escape');
    expect(await drawer.count()).toBe(0);
});

test('moving the mouse never changes what Enter takes', async () => {
    await button('Connect').click();
    const device = page.getByLabel('Device', { exact: true });
    for (const [typed, taken] of [
        ['12', '/1201'], // several fit: none is taken
        ['5', '/5'],
    ] as const) {
        await device.fill(typed);
        // The pointer rests on the last option, which must not become the one that Enter takes:
        // "12" still takes nothing, and "5" still takes /5.
        await page.getByRole('option').last().hover();
        await press('Enter');
        expect([typed, (await state()).device]).toEqual([typed, taken]);
    }
});

test('the press that settles the last missing choice counts, unless the choice has emptied another field', async () => {
    await button('Connect').click();
    const device = page.getByLabel('Device', { exact: true });
    const password = page.getByLabel('Password');
    const sentTo = async () => (await state()).sentTo;
    // Presses and releases by hand, because the page has to change between the two: the press
    // takes the focus from the device field, which settles its text.
    async function pressSubmit(): Promise<void> {
        const { x, y, height } = (await button('Submit').boundingBox())!;
        await page.mouse.move(x + 9, y + height - 2); // a line that goes moves it by more
        await page.mouse.down();
        // Waits for a frame, so that the new layout is in place when the button is released.
        await page.evaluate(() => new Promise(requestAnimationFrame));
        await page.mouse.up();
    }
    const chooseNone = async () => {
        await device.fill('none: enter an address');
        await press('Enter');
        await page.getByText('Required.', { exact: true }).waitFor();
    };
    await chooseNone();
    // Typed but not yet settled. The press on Submit has to do both, settle the choice and send
    // it, although the "Required." line goes and the button moves.
    await device.fill('1202');
    await pressSubmit();
    expect(await sentTo()).toBe('/1202');

    // Choosing 1203 empties the password, so sending now would leave out what was typed there. The
    // press is dropped and the focus goes to the emptied field. Both starts are tried, with the
    // "Required." line and without it.
    for (const prepare of [chooseNone, () => undefined]) {
        await prepare();
        await password.fill('secret');
        await device.fill('1203');
        await pressSubmit();
        await hasFocus(password);
        expect([await device.inputValue(), await password.inputValue(), await sentTo()]).toEqual(['1203 - Boiler', '', '/1202']);
        await device.fill('1201');
        await press('Tab');
    }
    // Here the device was settled by Tab beforehand, so the press changes no other field and
    // sends.
    await pressSubmit();
    expect(await sentTo()).toBe('/1201');
});

test('what comes into an open list never gets the mark by itself', async () => {
    await button('Connect').click();
    const marked = () => page.locator('[role=option][data-highlighted]').allTextContents();
    await page.getByLabel('Device', { exact: true }).fill('chill');
    await eventually(marked).toEqual([expect.stringContaining('1202 - Chiller')]);
    // A click made by script leaves the focus in the field and the list open, as when entries
    // arrive by themselves.
    await button('Find 999').evaluate((find: HTMLElement) => find.click());
    await eventually(marked).toEqual([]);
    // The mark is gone, so this Enter takes nothing and the device is still 1201. It does bring a
    // mark to the first fitting entry, now 998, which the next Enter takes.
    await press('Enter');
    expect(await state()).toMatchObject({ device: '/1201' });
    await eventually(marked).toEqual([expect.stringContaining('998 - Chill')]);
    await press('Enter');
    expect(await state()).toMatchObject({ device: '/998' });
});

test('what comes into an open list moves nothing under the pointer', async () => {
    await button('Connect').click();
    await page.getByLabel('Property').click();
    const list = page.getByRole('listbox');
    // At 28 pixels a row this scrolls 5040 pixels down, so that 180 entries lie above and option
    // 182 is in view.
    await list.evaluate(element => element.scrollTo(0, 180 * 28));
    const height = () => list.evaluate(element => element.scrollHeight);
    const heightBefore = await height();
    const option = page.getByRole('option', { name: 'Property 182' });
    const before = await option.boundingBox();
    await button('Find 999').evaluate((find: HTMLElement) => find.click());
    // The new height shows that the entries have arrived. Without this wait, the position could be
    // compared before anything had changed.
    await eventually(height).not.toBe(heightBefore);
    expect(await option.boundingBox()).toEqual(before);
});

test('Enter on a list never sends the form around it, and acts once however long it is held', async () => {
    const lists = page.getByRole('listbox');
    async function hold(control: Locator, reached: Locator): Promise<void> {
        await control.focus();
        await page.keyboard.down('Enter');
        await reached.waitFor();
        // Pressing a key that is already down sends repeats, as a held key does. They start only
        // once the first press has had its effect, so they fall on what it opened.
        for (let repeats = 0; repeats < 3; repeats++) await page.keyboard.down('Enter');
        await page.keyboard.up('Enter');
    }
    const more = page.getByRole('menu');
    await hold(button('More'), more.locator(':focus'));
    await more.press('Escape');
    await hold(button('Connect'), page.locator('input:focus'));
    for (const name of ['Direction', 'Property']) {
        const list = page.getByLabel(name);
        // On a closed list Ctrl+Enter is for the form: it opens nothing and is counted, once for
        // each of the two lists.
        await list.press('Control+Enter');
        expect(await lists.count()).toBe(0);
        // The lists differ in where the focus goes: to an option in one, while the other keeps it
        // in its text field. Either shows that the list is open.
        await hold(list, page.locator('[role=option]:focus, input[aria-expanded=true]'));
        await eventually(() => lists.count()).toBe(1);
        await press('Enter');
        await lists.waitFor({ state: 'detached' });
    }
    expect(await state()).toMatchObject({ presses: 0, sent: 0, shortcuts: 2 });
    await hold(page.getByLabel('Filter'), page.locator('input:focus'));
    // In a plain text field Enter does send the form, but the three repeats add nothing.
    expect(await state()).toMatchObject({ sent: 1 });
});

const MINUTE = 60_000;
const hint = () => page.getByText('The first key after a minute presses nothing. Press again.');
const pass = (ms: number) =>
    page.evaluate(by => {
        // Wraps the clock as it is now, so several calls add up. No real time passes, and timers
        // of the page aren't moved along.
        const before = Date.now;
        Date.now = () => before() + by;
    }, ms);

test('the first Enter or Space after a minute presses, chooses and sends nothing, nor do those tapped right after it', async () => {
    // These return functions instead of acting at once, so a case can list its steps before any of
    // them runs.
    const focus = (control: Locator) => () => control.focus();
    const type = (control: Locator, key: string) => () => control.press(key);
    const click = (name: string) => () => button(name).click();
    // The cases run in this order on one page and build on each other: `presses` rises from 1 to
    // 3, and `on` is switched to and fro by three different controls.
    const cases: [key: 'Enter' | 'Space', changed: object, ...ways: (() => Promise<unknown>)[]][] = [
        ['Enter', { presses: 1 }, focus(button('Send'))],
        ['Space', { on: false }, focus(button('Auto refresh'))],
        ['Space', { on: true }, focus(page.getByRole('switch'))],
        ['Space', { on: false }, focus(page.getByLabel('To fault'))],
        ['Space', { mode: 'full' }, focus(page.getByRole('radio').nth(1))],
        ['Enter', { span: 1 }, focus(button('1 min'))],
        ['Enter', { presses: 2 }, type(button('More'), 'Enter')],
        ['Space', { presses: 3 }, type(button('More'), 'Enter')],
        ['Enter', { property: 86 }, type(page.getByLabel('Shown'), 'ArrowDown'), () => press('ArrowDown')],
        ['Enter', { sent: 1 }, click('Connect'), focus(page.getByLabel('Filter'))],
        [
            'Space',
            { direction: 'in' },
            type(page.getByLabel('Direction'), 'Enter'),
            focus(page.getByRole('option', { name: 'Received', exact: true })),
        ],
        ['Enter', { question: false }, click('Remove'), focus(page.getByRole('dialog', { name: 'Sure?' }).getByLabel('Close'))],
    ];
    for (const [key, changed, ...ways] of cases) {
        for (const way of ways) await way();
        const before = await state();
        // Comes after the steps that prepare the case, since these use keys and clicks themselves
        // and would end the pause.
        await pass(MINUTE);
        await press(key);
        await hint().waitFor();
        await shot(`refused ${Object.keys(changed).join()}`);
        // A second tap without a pause, as of someone who hits the key twice: it is refused like
        // the first.
        await press(key);
        expect(await state()).toEqual(before);
        // A second later the same key counts as meant and does what it was refused before.
        await pass(1000);
        await press(key);
        await eventually(state).toMatchObject(changed);
        expect(await hint().count()).toBe(0);
    }
});

test('the first key after a minute types, opens and unfolds, and a sign before it makes it press', async () => {
    await pass(MINUTE);
    await page.getByRole('treegrid').press('Enter');
    await page.getByText('Details of 0').waitFor();
    await button('Connect').click();
    const filter = page.getByLabel('Filter');
    await pass(MINUTE);
    await filter.press('Space');
    expect(await filter.inputValue()).toBe(' ');
    await pass(MINUTE);
    await button('Target').press('Space');
    await pass(MINUTE);
    await filter.press('Control+Enter');
    // Opening details, typing a space, folding a section and Ctrl+Enter all worked at the first
    // press, each after a minute's pause.
    expect(await state()).toMatchObject({ target: false, shortcuts: 1 });

    for (const name of ['Direction', 'Property']) {
        await pass(MINUTE);
        await page.getByLabel(name).press('Enter');
        await page.getByRole('option').first().waitFor();
        expect(await hint().count()).toBe(0);
        // The key that opened the list isn't a sign for the next one: an Enter right after it
        // would choose, so it is refused and the list stays open.
        await press('Enter');
        await hint().waitFor();
        expect(await page.getByRole('option').count()).toBeGreaterThan(0);
        await press('Escape');
    }

    await filter.focus();
    // Moving the mouse, turning its wheel or pressing an arrow shows that someone is there, so the
    // Enter after each sends at once and three are counted.
    for (const sign of [() => page.mouse.move(9, 9), () => page.mouse.wheel(0, 1), () => press('ArrowLeft')]) {
        await pass(MINUTE);
        await sign();
        await press('Enter');
    }
    expect(await state()).toMatchObject({ sent: 3 });

    // As when the screen is unlocked: the pointer is back, and nobody has moved it.
    await pass(MINUTE);
    // The pointer has been at this place since the first of the signs above, so the event brings
    // no movement.
    await page.mouse.move(9, 9);
    await press('Enter');
    await hint().waitFor();
    expect(await state()).toMatchObject({ sent: 3 });
});

test('groups are one stop of Tab with arrows inside, and a busy button keeps the focus but takes no press', async () => {
    // Where the first Tab of a page leads differs from one version of the browser to the next.
    await button('Connect').focus();
    await press('ArrowRight');
    await hasFocus(button('Bell'));
    // Tab leaves the whole group for Send. The first Enter makes that button busy, so the second
    // one isn't counted, and yet the focus has to stay.
    await press('Tab', 'Enter', 'Enter');
    await hasFocus(button('Send'));
    await button('5 min').press('End');
    await page.getByRole('tab', { name: 'Properties' }).press('ArrowLeft');
    await page.getByRole('separator').press('ArrowRight');
    await press('Tab', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter');
    expect(await state()).toMatchObject({ presses: 1, span: 10, tab: 1, width: 436, page: 'light' });
});

test('a table of 100,000 rows draws what is in view, also past opened details', async () => {
    const table = page.getByRole('treegrid');
    // The attribute counts from 1 and the header is row 1, so entry 0 has the index 2 and entry 3
    // the index 5.
    const row = (number: number) => table.locator(`tr[aria-rowindex="${number + 2}"]`);
    // Zero means that the lower edge of the row lies exactly on that of the pane: it is fully in
    // view and was scrolled no further than needed.
    const distanceFromBottom = async (number: number) => {
        const [pane, box] = [(await page.getByTestId('log').boundingBox())!, (await row(number).boundingBox())!];
        return Math.round(pane.y + pane.height - box.y - box.height);
    };
    await row(3).click();
    await page.getByText('Details of 3').waitFor();
    await press('ArrowDown');
    // The details of row 3 push row 4 down by their height. A position reckoned from the number of
    // rows alone would be off by that much.
    await eventually(() => distanceFromBottom(4)).toBe(0);
    await press('End');
    await eventually(() => distanceFromBottom(99_999)).toBe(0);
    // Only the rows near the visible part are in the document, even at the end of the table.
    expect(await table.locator('tr').count()).toBeLessThan(60);
    await press('Home');
    // The trial click fails if something, such as the header, lies over the first row.
    await row(0).click({ trial: true });
});

test('a menu opens at its row or its button, and gives the focus back before its item runs', async () => {
    const table = page.getByRole('treegrid');
    await table.press('ArrowDown');
    await press('Shift+F10');
    await page.getByRole('menu').waitFor();
    await shot('menu');
    await page.getByRole('menu').press('End');
    await press('Enter');
    // The last item opens a question. That its Escape leads back to the table shows that the menu
    // had returned the focus before the question opened and remembered it.
    await hasFocus(button('Cancel'));
    await press('Escape');
    await hasFocus(table);

    // The second right click comes while the first menu is still open, and the menu has to appear
    // at the new place.
    for (const y of [120, 400]) {
        await page.mouse.click(900, y, { button: 'right' });
        await eventually(async () => Math.abs((await page.getByRole('menu').boundingBox())!.y - y)).toBeLessThan(4);
    }
    await press('Escape');
    await hasFocus(table);
    await button('More').click();
    await page.getByRole('menuitem', { name: 'Star device' }).click();
    await hasFocus(button('More'));
    expect(await state()).toMatchObject({ presses: 1 });
});

test('an icon button, a disabled button and cut text have a tooltip', async () => {
    await page.emulateMedia({ colorScheme: 'dark' });
    const tip = () => page.getByRole('tooltip').allTextContents();
    // A disabled button still has to react to the pointer, as its tooltip gives the reason why it
    // can't be pressed.
    await button('Scan').hover();
    await eventually(tip).toEqual(['Not connected']);
    await page
        .getByRole('gridcell')
        .nth(1)
        .evaluate(cell => (cell.textContent += ' on the roof'.repeat(9)));
    // The text was lengthened nine times over so that it no longer fits its cell.
    await page.getByRole('gridcell').nth(1).hover();
    await eventually(tip).toEqual([expect.stringContaining('Unit 0 on the roof')]);
    // Here the focus alone brings up the tooltip: Tab moves to the next button while the pointer
    // stays on the cell.
    await button('Auto refresh').press('Tab');
    await eventually(tip).toEqual(['Copy all']);
    await shot('dark');
});
