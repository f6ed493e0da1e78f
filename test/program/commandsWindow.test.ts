/*
 * Drives the Commands window of a running program through its page and checks the outcome on both
 * sides: in the reply cards and in what the played devices hold or were asked. Every test starts a
 * program of its own, so nothing passes from one to the next, while inside a test the steps lean
 * on the form, the list and the cards that earlier steps left behind. Locators such as the first
 * article are looked up anew at each use, so the same constant stands for whichever card is first
 * at that moment.
 */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { Analog, PlayedFile, RecordValue } from '../site';
import { OpenCommands } from './CommandsWindow';

/** Types each text, then presses the keys that follow it in the list. */
async function typeIn({ keyboard }: Page, ...steps: (string | string[])[]): Promise<void> {
    // The steps run strictly in order and go to whatever has the focus, so the caller has to see
    // to the focus first.
    for (const step of steps) {
        // A string is typed letter by letter and an array holds key names: ['Tab'] moves to the
        // next field, where 'Tab' would type three letters.
        if (typeof step === 'string') await keyboard.type(step);
        else for (const key of step) await keyboard.press(key);
    }
}

/** The same request goes out again only after a second. */
const canSendAgain = (main: Page) => main.getByRole('button', { name: /^Send request/ }).waitFor();

// The output goes to 64 at priority 8, is refused 101 and is then released with Null at that same
// priority, after which it falls back to 35.
it.runIf(canIsolate)(
    'finds a device and commands its output by keys alone, reads a refusal and releases the output',
    async () => {
        const program = await StartProgram();
        const { main, site } = program;
        const valve = site.device(1001).object('analog-output 1');
        const card = main.getByRole('article').first();
        const filter = main.getByLabel('Filter commands');
        await program.logged('BACnet network connected');

        await main.getByRole('button', { name: 'Commands', exact: true }).press('Enter');
        // The :focus in the selector waits until the filter has taken the focus by itself. Without
        // it the next keys could go to the button that was just pressed.
        await main.locator('input[aria-label="Filter commands"]:focus').waitFor();
        // Enter takes the command that the filter offers, and Control+Enter sends it without a
        // field being filled in.
        await typeIn(main, ['Enter', 'Control+Enter']);
        await card.getByText(/device 2103/).waitFor();
        await main.getByPlaceholder('Choose a discovered device').waitFor();

        await filter.focus();
        await typeIn(main, 'write p', ['Enter']);
        // After this wait the instance is typed with no call to focus, so the check also needs the
        // form to put the focus in its device field.
        await main.getByLabel('Object type').waitFor();
        await typeIn(main, '1001', ['Enter']);
        await main.getByLabel('Object type').focus();
        // Two Tabs after the property step over the control that comes before the data type. The
        // value 0x40 is hexadecimal for 64, which is what the device must hold in the end, and the
        // last 8 is the priority.
        await typeIn(
            main,
            'analog out',
            ['Tab'],
            '1',
            ['Tab'],
            'present value',
            ['Tab', 'Tab'],
            'real',
            ['Tab'],
            '0x40',
            ['Tab'],
            '8',
        );
        await typeIn(main, ['Control+Enter']);
        await card.getByText(/Simple Ack/).waitFor();
        // Read from the played device without polling, because the acknowledgement on the card
        // means that the write has already been carried out.
        expect(valve.get('present-value')).toBe(64);
        await card.getByText(/The device says .*Present Value = 64/).waitFor();

        await typeIn(main, ['Escape']);
        await main.getByRole('treeitem').filter({ hasText: '1001' }).first().click();
        const pane = main.getByRole('region', { name: 'Properties', exact: true });
        await pane.getByRole('link', { name: 'AO: 1', exact: true }).click();
        await pane.locator('[data-hero]', { hasText: '64.00' }).waitFor();

        await pane.locator('[data-property="85"]').first().click({ button: 'right' });
        await main.getByRole('menuitem', { name: 'Write' }).click();
        await main.getByLabel('Value', { exact: true }).fill('101');
        await main.getByLabel('Priority', { exact: true }).fill('8');
        await typeIn(main, ['Control+Enter']);
        // A dot in the pattern matches no line break, so the cause and the advice have to stand on
        // one line of the alert.
        expect(await card.getByRole('alert').innerText()).toMatch(/outside the range.*Choose a value/);
        await card.getByText('Refused').waitFor();

        await canSendAgain(main);
        // Selecting the old text makes the typing replace it. Priority keeps the 8 of the refused
        // write, and so the Null releases just that slot.
        await main.getByLabel('Data type').selectText();
        await typeIn(main, 'null', ['Tab', 'Control+Enter']);
        // Polled, since nothing has waited for the reply to this request yet.
        await until('priority 8 is released', () => valve.get('present-value') === 35);
        expect(program.consoleProblems).toEqual([]);
        expect(program.log()).not.toContain('Missing translation');
    },
);

// Device 7 is played without writePropertyMultiple, so a list of two rows has to be written one by
// one, and the refusal of one row must not hide the success of the other.
it.runIf(canIsolate)('keeps the refusal among single writes, saves what was read, and leads to the Activity Log', async () => {
    // The last byte is above 0x7f and would not survive a detour through UTF-8 text, so the saved
    // file equals this one only if it was handled as bytes throughout.
    const content = Buffer.from([0x00, 0x12, 0xe2]);
    const objects = [
        Analog('analog-input 1', 'Flow', 20, 'percent'),
        Analog('analog-output 1', 'Valve', 35, 'percent'),
        PlayedFile(5, content),
        { id: 'trend-log 3', properties: { 'buffer-size': 10 } },
    ];
    const program = await StartProgram({
        devices: [{ instance: 7, name: 'Boiler', without: ['writePropertyMultiple'], objects }],
    });
    const { main, site } = program;
    const card = main.getByRole('article').first();
    async function open(page: string): Promise<void> {
        await main.getByLabel('Filter commands').fill(page);
        await typeIn(main, ['Enter']);
    }
    // The answer to the file dialog is set before the click that opens it. The file is read only
    // once the card says that it was saved, because before that it may be absent or incomplete.
    async function saved(button: string, name: string): Promise<Buffer> {
        program.dialogs.answer(program.file(name));
        await card.getByRole('button', { name: button }).click();
        await card.getByText(/^Saved \d+/).waitFor();
        return readFileSync(program.file(name));
    }
    await program.logged('BACnet network connected');
    await main.getByRole('button', { name: 'Commands', exact: true }).click();

    await open('writeproperty');
    await main.getByLabel('Connection String').fill(site.device(7).address);
    // Starts at the object type and reaches the other fields by Tab, so it depends on their order
    // in the form. The old type is selected first, because the form still holds the former request
    // at the later calls.
    async function fill(type: string, value: string): Promise<void> {
        await main.getByLabel('Object type').selectText();
        await typeIn(main, type, ['Tab'], '1', ['Tab'], 'present value', ['Tab', 'Tab'], 'real', ['Tab'], value);
    }
    await fill('analog out', '45');
    await typeIn(main, ['Enter']);
    await until('the single write', () => site.device(7).object('analog-output 1').get('present-value') === 45);
    await card.getByText(/Simple Ack/).waitFor();

    // This row is meant to fail: the device answers that the present value of its analog input is
    // read-only.
    await fill('analog in', '50');
    await main.getByRole('button', { name: 'Add to list' }).click();
    // Escape would leave the form while a row is still unsent, so the program asks first. Cancel
    // keeps the form and the row.
    await main.keyboard.press('Escape');
    await main.getByText('The list to send holds 1 row that was never sent.').waitFor();
    await main.getByRole('button', { name: 'Cancel', exact: true }).click();
    await fill('analog out', '50');
    await typeIn(main, ['Enter']);
    await canSendAgain(main);
    // By now the list holds the analog input as row 1 and the analog output as row 2.
    await typeIn(main, ['Control+Enter']);
    // Row 2 is acknowledged although row 1 before it is refused, so a refusal doesn't end the
    // sending of the list.
    await card
        .locator('.reply', { hasText: 'Row 2' })
        .getByText(/Simple Ack/)
        .waitFor();
    await card
        .locator('.reply', { hasText: 'Row 1' })
        .getByText(/read-only/)
        .waitFor();
    await card.getByText('Refused').waitFor();

    await open('atomicreadfile');
    await main.getByLabel('File, other value').fill('5');
    await typeIn(main, ['Control+Enter']);
    expect(await saved('Save data…', 'file.bin')).toEqual(content);

    // One record in the log makes the expected table exact: a heading and a single line at
    // position 1.
    RecordValue(site.device(7).object('trend-log 3'), -1.5);
    await open('readrange');
    await main.getByLabel('Object instance').fill('3');
    await typeIn(main, ['Control+Enter']);
    // Without the m flag the pattern spans the whole file. It leaves the timestamp open but allows
    // no second record and no line break at the end.
    expect(String(await saved('Save as CSV…', 'log.csv'))).toMatch(/^Position,Timestamp,Value,Status\n1,.*,-1\.5,Normal$/);

    await card.getByRole('button', { name: 'View in Activity Log' }).click();
    await main.getByRole('row').filter({ hasText: 'Complex Ack' }).waitFor();
    await main.getByRole('dialog', { name: 'Activity Log' }).getByRole('button', { name: 'Close' }).click();
    await card.getByText(/^Saved 1 records/).waitFor();
    await open('writeproperty');
    // Three rows are the heading and the two writes, which have outlasted two other commands and a
    // visit to the Activity Log.
    expect(await main.getByRole('table', { name: 'List to send' }).getByRole('row').count()).toBe(3);
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)(
    'writes once for each press that is meant, however fast they come, and not for a key that wakes the screen',
    async () => {
        const objects = [1, 2, 3, 4, 5].map(instance => Analog(`analog-output ${instance}`, `Valve ${instance}`, 0, 'percent'));
        const program = await StartProgram({ devices: [{ instance: 7, objects }] });
        const { main, site } = program;
        const { page, open, type } = await OpenCommands(program);
        // The button is named differently while a request is under way, and the pattern finds it
        // under both names but not "Send again".
        const send = page.getByRole('button', { name: /^Send(ing| request)/ });
        const instance = page.getByLabel('Object instance', { exact: true });
        // Instances in the order in which the writes arrived, so a write too many shows up as a
        // repeated number.
        const written = () => site.asked('writeProperty').map(({ request }) => request.objectIdentifier.instance);
        // Moves the page's Date.now forward without waiting. Each call wraps the function that the
        // former one left, so the shifts add up: 60 000 and then 1000 make 61 000 ms. Timers of
        // the page keep their own pace.
        const pass = (ms: number) =>
            main.evaluate(by => {
                const before = Date.now;
                Date.now = () => before() + by;
            }, ms);

        await open('Write Property');
        await type({ 'Connection String': site.device(7).address, 'Object type': 'Analog Output', Property: 'Present Value' });
        await type({ 'Data type': 'Null', Priority: '8' });
        await main.setViewportSize({ width: 1024, height: 640 });
        const place = async () => (await instance.boundingBox())!.y;
        // Two Enters in a row must give one write and one card. The next round may send at once,
        // because another instance makes it a different request.
        for (const number of ['1', '2', '3']) {
            await instance.fill(number);
            const before = await place();
            await main.keyboard.press('Enter');
            await main.keyboard.press('Enter');
            await until('its card', async () => (await page.getByRole('article').count()) === Number(number));
            // The box is measured against the viewport, so both a shift in the layout and a scroll
            // would change this number.
            expect(await place()).toBe(before);
        }
        await instance.fill('4');
        await send.dblclick();
        // At least four rather than exactly four: a write too many doesn't hold up the wait but
        // fails the comparison of the whole list at the end.
        await until('the releases', () => written().length >= 4);

        await canSendAgain(main);
        // Both buttons go through the same round: a minute without input, a Space that presses
        // nothing, and two more of which just one may write.
        for (const button of [send, page.getByRole('button', { name: 'Send again' }).first()]) {
            const before = written().length;
            await button.focus();
            await pass(60_000);
            await main.keyboard.press('Space');
            await main.getByText('The first key after a minute presses nothing').waitFor();
            await main.keyboard.press('Space');
            await pass(1000);
            await main.keyboard.press('Space');
            await until('the press that is meant', () => written().length > before);
        }
        // The Enter pairs give 1, 2 and 3, the double click gives the first 4, and the rounds for
        // the two buttons give one more 4 each.
        expect(written()).toEqual([1, 2, 3, 4, 4, 4]);
        expect(program.consoleProblems).toEqual([]);
    },
);

it.runIf(canIsolate)(
    'tells beside Send how it went, moves nothing under the hand, and lets no press through that was meant for Send',
    async () => {
        const program = await StartProgram();
        const { main, site } = program;
        const commands = await OpenCommands(program);
        const device = site.device(1001);
        const [card, value] = [main.getByRole('article').first(), main.getByLabel('Value', { exact: true })];
        const send = main.getByRole('button', { name: /^Send(ing| request)/ });
        const sendAs = main.getByRole('combobox', { name: 'Send as' });
        const news = commands.page.locator('.news');
        const places = () => Promise.all([value, send, sendAs].map(control => control.boundingBox()));

        /** As a double click does, and then once more some pixels away. */
        async function pressThrice(button: Locator): Promise<void> {
            // Measured once, before the first press. All three presses then hit the same place on
            // the screen, even if the layout puts something else there in the meantime.
            const { x, y } = (await button.boundingBox())!;
            for (const [shift, clickCount] of [
                [8, 1],
                [8, 2],
                [14, 1],
            ] as const) {
                await main.mouse.move(x + shift, y + shift);
                await main.mouse.down({ clickCount });
                await main.mouse.up({ clickCount });
            }
        }
        // Counts the writes only after the value was read back, when a write too many would have
        // had time to arrive.
        async function answered(count: number): Promise<void> {
            await until('the write is read back', async () => (await card.getByText('The device says').count()) > 0);
            expect(site.asked('writeProperty', 1001)).toHaveLength(count);
        }

        await main.setViewportSize({ width: 1024, height: 640 });
        await commands.open('Write Property');
        await main.getByLabel('Connection String').fill(device.address);
        await main.getByLabel('Object type').selectText();
        await typeIn(main, 'analog out', ['Tab'], '1', ['Tab'], 'present value', ['Tab', 'Tab'], 'real', ['Tab'], '40');
        // Half a second of delay keeps the request under way during all three presses.
        device.traits.delayMs = 500;
        const before = await places();
        await pressThrice(send);
        await news.getByRole('button').waitFor();
        expect(await places()).toEqual(before);
        await answered(1);
        await news.getByText(/^Sent .*Present Value = 40/).waitFor();
        expect(await places()).toEqual(before);

        await canSendAgain(main);
        await news.getByRole('button').click();
        await pressThrice(card.getByRole('button', { name: 'Send again' }));
        // The wait for the second card comes first. Otherwise the former card, which already tells
        // what the device says, would satisfy the next check.
        await until('the next card', async () => (await main.getByRole('article').count()) === 2);
        await answered(2);
        await value.scrollIntoViewIfNeeded();

        // A refusal that comes while its user is at the next write, which then succeeds.
        device.traits.delayMs = 1500;
        await value.fill('101');
        await canSendAgain(main);
        await typeIn(main, ['Control+Enter']);
        const objectType = main.getByLabel('Object type');
        // The click falls into the 1.5 seconds before the refusal arrives, and the field under the
        // pointer has to stay where it is when it does.
        await objectType.click();
        const chosenAt = (await objectType.boundingBox())!.y;
        await news.getByText(/outside the range/).waitFor();
        expect((await objectType.boundingBox())!.y).toBe(chosenAt);
        await typeIn(main, ['Escape']);

        await commands.open('Read Property');
        await commands.type({ 'Connection String': device.address, 'Object type': 'Analog Output', 'Object instance': '1' });
        // The capital letter is needed, because the shorthand below uses the variable's name as
        // the label of the field.
        for (const Property of ['Present Value', 'Object Name', 'Units']) {
            await commands.type({ Property });
            await commands.press('Add to list');
        }
        await send.click();
        await news.getByText(/^3 properties$/).click();
        const lastValue = card.getByRole('table').getByRole('row').last();
        const [row, pageNow] = [(await lastValue.boundingBox())!, (await commands.page.boundingBox())!];
        // Top plus height is the lower edge. The table's last row has to end above that of the
        // page, so the whole result is in view.
        expect(row.y + row.height).toBeLessThan(pageNow.y + pageNow.height);

        await commands.open('Who-Is');
        // Playwright scrolls a control into view before it acts on it. Hovering gets that over
        // with, so a later change of scrollTop would come from the program.
        await send.hover();
        const scrolled = () => commands.page.evaluate(({ scrollTop }) => scrollTop);
        const scrolledBefore = await scrolled();
        await send.click();
        await news.getByText(/\d replies$/).waitFor();
        expect(await scrolled()).toBe(scrolledBefore);

        // Beside the help there is room for it too, and what is sent as it is pushes nothing out of sight.
        await main.setViewportSize({ width: 1280, height: 720 });
        await commands.open('Write Property');
        await commands.press('Help');
        expect((await news.boundingBox())!.width).toBeGreaterThan(400);
        await commands.press('Help');
        await commands.open('Write Weekly Schedule');
        await commands.press('View raw');
        // Back to the top, so that the lower edge of Send is measured from where the form begins.
        await commands.page.evaluate(page => page.scrollTo({ top: 0 }));
        const [button, area] = [(await send.boundingBox())!, (await commands.page.boundingBox())!];
        expect(button.y + button.height).toBeLessThan(area.y + area.height);
        expect(program.consoleProblems).toEqual([]);
    },
);
