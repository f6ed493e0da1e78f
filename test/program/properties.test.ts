/*
 * Works the property pane against simulated devices and compares what the page shows with what the
 * devices hold and which requests reached them. Each test starts a program with its own site,
 * opens a device through `OpenDevice` and goes on with the helpers that this returns: `open`
 * chooses an object, `press` a button, and `hero` waits for the prominent value. Values are
 * changed directly at the device, as if by somebody else, so a new text on the page must have been
 * read again. Delays, silence and refusals are set on the device in the same way.
 */
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { EveryType, Refusal, SmallBuilding, Tagged } from '../site';
import { sees } from './Hands';
import { OpenDevice } from './PropertyPane';

it.runIf(canIsolate)('shows every property of every object type in words', async () => {
    const program = await StartProgram({ devices: [EveryType()] });
    const { pane, open } = await OpenDevice(program, 9000);
    const links = pane.locator('tbody a');
    // `allInnerTexts` takes what is there without waiting, so the last link has to be present
    // first. Otherwise the loop could quietly test only part of the objects.
    await links.nth(program.site.device(9000).objects.length - 1).waitFor();
    for (const object of await links.allInnerTexts()) {
        await open(object.trim());
        // Property 79 is Object_Type, which every BACnet object has, so its row can be awaited
        // whatever the type.
        await pane.locator('[data-property="79"]').waitFor();
        const values = await pane.locator('[data-hero], [data-value]').allInnerTexts();
        // Collects the values that are blank, that hold nothing but the "View JSON" button, or
        // that show a raw JavaScript or unknown BACnet value. The object's name is passed as the
        // message, so a failure says which type it was.
        expect(
            values.filter(text => /^\s*(View JSON)?\s*$|\[object|undefined|Unknown BACnet/i.test(text)),
            object,
        ).toEqual([]);
    }
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('follows a value, and shows it as stale once its device is switched off', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const device = program.site.device(1001);
    const { pane, open, hero, press } = await OpenDevice(program, 1001);
    await open('AI: 2');
    await hero('22.50');
    // Auto refresh is not on yet, so this value needs the press of Refresh. The 24 further down
    // has to appear without one.
    device.object('analog-input 2').set('present-value', 23);
    await press('Refresh');
    await hero('23.00');
    await press('Auto refresh');
    device.object('analog-input 2').set('present-value', 24);
    await hero('24.00');

    device.traits.silent = true;
    await pane.getByText('seconds ago').waitFor();
    // Moves the page's clock on by 180,000 ms, which is the 3 min in the button's name, instead of
    // waiting that long. Timers keep their real pace, and the braces keep `now` out of the page's
    // global scope.
    await program.main.evaluate('{ const now = Date.now; Date.now = () => now() + 180_000; }');
    await pane.getByRole('button', { name: 'Stale (3 min): Refresh' }).waitFor();
});

it.runIf(canIsolate)('shows what another workstation has written, wherever the value stands', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const device = program.site.device(1001);
    const { pane, open, press } = await OpenDevice(program, 1001);
    const shows = (within: Locator, text: string) => within.filter({ hasText: text }).waitFor();
    const property = (number: number) => pane.locator(`[data-property="${number}"]`);

    /** Commands the fan at priority 8, moves Monday's start to that hour and renames the second state. */
    function write(hour: number): void {
        // The same number goes into all three objects, so the text on the page tells which call of
        // `write` it comes from.
        device.object('analog-output 2').write('present-value', Tagged.Real(hour), { priority: 8 });
        const start = { time: { hour, minute: 0, second: 0, hundredths: 0 }, value: Tagged.Enumerated(1) };
        // One day's schedule fills all seven days, so Monday's row changes along with the others.
        device.object('schedule 1').set('weekly-schedule', Array(7).fill({ daySchedule: [start] }));
        device.object('multi-state-value 1').set('state-text', ['Off', `From ${hour}`, 'Heat', 'Cool']);
    }
    const speed = pane.getByRole('row', { name: 'Supply Fan Speed' });
    await press('Refresh objects');
    await shows(speed, '80.00');
    write(11);
    await press('Refresh objects');
    await shows(speed, '11.00');

    await open('AO: 2');
    await press('Add Object to Monitoring List');
    // The card stands in another window. After the next write, a single Refresh in the pane must
    // bring 12 to the present value (85), to the operator's place in the priority list and to this
    // card.
    const card = (await program.page('MonitorList')).getByRole('article');
    await shows(card, '11');
    const manual = pane.locator('.place', { hasText: 'Manual Operator' });
    await shows(manual, '11.00');
    write(12);
    await press('Refresh');
    await shows(property(85), '12.00');
    await shows(manual, '12.00');
    await shows(card, '12');

    for (const [object, number, text] of [
        ['Schedule: 1', 123, '13:00:00'],
        ['MSV: 1', 110, 'From 13 (2)'],
    ] as const) {
        // Shows 12 first and then 13, so that the final text can't be left over from an earlier
        // state. For the schedule the expected text goes from "12:00:00" to "13:00:00", for the
        // multi-state value from "From 12 (2)" to "From 13 (2)".
        write(12);
        await open(object);
        await press('Refresh');
        await shows(property(number), text.replace('13', '12'));
        write(13);
        await press('Refresh');
        await shows(property(number), text);
    }
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('writes and releases the object that was asked about, and shows a refusal', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const device = program.site.device(1001);
    const { pane, open, hero, press } = await OpenDevice(program, 1001);
    await open('BV: 1');
    // Chosen for BV 1 but never written. The count of one write request below proves that this
    // choice was dropped when the other object was opened.
    await press('Unoccupied');
    await open('MSV: 1');
    await pane.getByRole('combobox').click();
    await program.main.getByRole('option', { name: '4 - Cool' }).click();
    await press('Write');
    // The first press asks for the write and this one confirms it. The press is handed to `sees`
    // together with the notice it should bring up, as a notice may not stay for long.
    await sees(program.main.getByText('Write sent'), () => press('Write'));
    // States count from 1, so the fourth text, Cool, is stored as 4.
    await until('the state is written', () => device.object('multi-state-value 1').get('present-value') === 4);
    await press('Refresh');
    await hero('Cool (4)');
    expect(program.site.asked('writeProperty', 1001)).toHaveLength(1);

    await open('AO: 2');
    await pane.getByRole('button', { name: 'Release', exact: true }).first().click();
    await pane.getByRole('alertdialog').getByRole('button', { name: 'Release' }).click();
    // The output is commanded with 80 at priority 8 and 62 at priority 16. Once the upper command
    // is released, the next one down decides the value.
    await until('priority 16 applies', () => device.object('analog-output 2').get('present-value') === 62);

    // The name and the value stay at the top, where they must not hide what the keys lead to.
    await pane.getByRole('button', { name: 'Write', exact: true }).last().focus();
    await pane.getByText('End of the list').scrollIntoViewIfNeeded();
    for (let presses = 0; presses < 16; presses++) {
        await program.main.keyboard.press('Shift+Tab');
        const isInSight = await program.main.evaluate(() => {
            const { x, y, width } = document.activeElement!.getBoundingClientRect();
            // Asks which element is on top at a point in the middle of the focused one, 2 pixels
            // below its upper edge. If something else covers that edge, or the point is outside
            // the viewport, the answer is no.
            return document.activeElement!.contains(document.elementFromPoint(x + width / 2, y + 2));
        });
        expect(isInSight).toBe(true);
    }

    await open('BV: 1');
    // Runs ahead of the device's handling of a request. Only writes are refused, so the pane can
    // go on reading.
    device.traits.before = ({ service }) => {
        if (service === 'writeProperty') throw new Refusal('property', 'write-access-denied');
    };
    await press('Unoccupied');
    const refusal = /^Refused: Binary Value 1, Present Value = 0 at priority 16, device 1001\. Write Access Denied \(40\)/;
    await sees(program.main.locator('.k-toast', { hasText: refusal }), () => press('Write'));
    await pane.getByText(refusal).waitFor();

    // Three at once cover nothing that is pressed or typed into, also in the smallest window.
    await program.main.setViewportSize({ width: 1024, height: 640 });
    const write = async () => {
        await press('Unoccupied');
        await press('Write');
    };
    // `nth` counts from 0, so this waits for a third notice. The refusal above is the first, and
    // the two writes add the others.
    await sees(program.main.locator('.k-toast').nth(2), async () => {
        await write();
        await write();
    });
    const covered = await program.main.evaluate(() => {
        // Leaves out the buttons of the notices themselves and whatever lies in a scrolling area,
        // which can be moved out from under a notice.
        const controls = [...document.querySelectorAll('button, input')].filter(each => !each.closest('.k-toast, .k-scroll'));
        const toasts = [...document.querySelectorAll('.k-toast')].map(toast => toast.getBoundingClientRect());
        // Two rectangles overlap if each begins before the other ends, on both axes. Edges that
        // merely touch don't count: a button that ends at x = 700 is free of a notice that begins
        // at 700.
        const isCovered = ({ x, y, right, bottom }: DOMRect) =>
            toasts.some(toast => x < toast.right && right > toast.x && y < toast.bottom && bottom > toast.y);
        return controls
            .filter(each => each.checkVisibility() && isCovered(each.getBoundingClientRect()))
            .map(each => each.outerHTML);
    });
    expect(covered).toEqual([]);
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('writes once by a double click, and moves no row when a slow controller shows the value', async () => {
    const program = await StartProgram({ devices: SmallBuilding().slice(0, 1) });
    const mode = program.site.device(1001).object('multi-state-value 1');
    const store = mode.write.bind(mode);
    // Returns at once and stores the value a second later. The device thus acknowledges the write
    // while a read still gives the old state.
    mode.write = (...write) => void program.site.after(1000, () => store(...write));
    const { pane, open, hero, press } = await OpenDevice(program, 1001);
    await open('MSV: 1');
    await hero('Auto');
    await pane.getByRole('combobox').click();
    await program.main.getByRole('option', { name: 'Heat' }).click();
    await press('Write');
    await pane.getByRole('alertdialog').getByRole('button', { name: 'Write' }).dblclick();
    await pane.getByText('Accepted, not shown yet').waitFor();
    const row = pane.locator('[data-property="87"]');
    // Measured while the "not shown yet" note is visible and compared after it has gone, so a note
    // that takes up room and shifts the rows would be noticed.
    const before = await row.boundingBox();
    await hero('Heat');
    await pane.getByText('Accepted, not shown yet').waitFor({ state: 'detached' });
    expect(await row.boundingBox()).toEqual(before);
    expect(await pane.getByRole('alertdialog').count()).toBe(0);
    expect(program.site.asked('writeProperty')).toHaveLength(1);

    // The acknowledgement comes when the page has been left for one that shows the value too.
    mode.write = store;
    // Slows the answers enough that the link below is clicked before the acknowledgement arrives.
    program.site.device(1001).traits.delayMs = 700;
    await pane.getByRole('combobox').click();
    await program.main.getByRole('option', { name: 'Cool' }).click();
    await press('Write');
    await pane.getByRole('alertdialog').getByRole('button', { name: 'Write' }).click();
    await pane.getByRole('link', { name: '1001', exact: true }).click();
    await pane.getByRole('row', { name: /Operating Mode.*Cool/ }).waitFor();
});
