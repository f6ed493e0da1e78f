/*
 * Types whole, cut, wrong and empty text into drop-downs and compares what the program then sends
 * or makes with what the fields showed. A text that settles on one choice must reach that choice;
 * where it doesn't, the field has to keep the focus, marked invalid, and nothing may go out. The
 * write tests empty the site's record with forget before the step they judge, then wait for a
 * request or for the held field, and compare after that.
 */
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { Analog } from '../site';
import { OpenCommands } from './CommandsWindow';
import { ScanEnded, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

const VALVE = { 'Object type': 'Analog Output', 'Object instance': '1', Property: 'Present Value', 'Data type': 'Real' };
/**
 * Being falsy, it makes the loop below expect a held field and no write. It can stand for nobody
 * because no device here has instance 0.
 */
const NOBODY = 0;

it.runIf(canIsolate)('writes to whom a typed drop-down shows, or to nobody, however the field is left', async () => {
    const devices = [5, 1201, 1202].map(instance => ({ instance, objects: [Analog('analog-output 1', 'Valve', 0, 'percent')] }));
    const program = await StartProgram({ devices });
    const { main, site } = program;
    const { page, open, type, send } = await OpenCommands(program);
    const device = page.locator('[data-field=destinationDevice] input');
    const value = page.getByLabel('Value', { exact: true });
    const priority = page.getByLabel('Priority', { exact: true });
    const canSend = () => page.getByRole('button', { name: /^Send request/ }).waitFor();
    const isHeld = (field: Locator) => field.and(page.locator('[aria-invalid=true]:focus')).waitFor();
    const writes = () => site.asked('writeProperty');

    await open('Who-Is');
    await send();
    await page.getByText('device 1202').first().waitFor();
    await open('Write Property');
    await type(VALVE);
    await priority.fill('8');
    // The click that settles the last missing choice counts, though it finds Send disabled.
    await value.fill('1');
    await device.fill('1201');
    // With force, Playwright skips its wait for the button to be enabled; with that wait the click
    // could not fall on the disabled button.
    await page.getByRole('button', { name: /^Send request/ }).click({ force: true });
    await until('the first write', () => writes().length > 0);
    expect(writes()).toMatchObject([{ device: 1201 }]);
    const ways = {
        'Enter in another field': async () => {
            await value.click();
            await main.keyboard.press('Enter');
        },
        Send: send,
        'Tab, and Ctrl+Enter later': async () => {
            await main.keyboard.press('Tab');
            await main.keyboard.press('Control+Enter');
        },
        'Ctrl+Enter': () => main.keyboard.press('Control+Enter'),
    };
    const lastOctets = site.device(5).station.address.split(/[.:]/)[3]!;
    for (const [name, leave] of Object.entries(ways)) {
        for (const [typed, reached] of [
            ['1202', 1202],
            ['120', NOBODY],
            [lastOctets, NOBODY],
            ['', NOBODY],
            ['1299', NOBODY],
        ] as const) {
            // 1201 is settled anew in each round, so a text that is quietly dropped in favour of
            // the last choice would show up as a write to 1201.
            await device.fill('1201');
            await device.press('Enter');
            const written = String(writes().length + 1);
            await value.fill(written);
            await device.fill(typed);
            await canSend();
            site.forget();
            await leave();
            // A refused send leaves no request to wait for, so the held field is the signal there;
            // comparing at once could pass before a wrong write arrived.
            if (reached) await until(`${name} after "${typed}" writes`, () => writes().length > 0);
            else await isHeld(device);
            // The way and the text stand in both arrays so that a failure names its round.
            expect([name, typed, writes().map(asked => asked.device)]).toEqual([name, typed, reached ? [reached] : []]);
        }
    }

    // The target's section is folded, and the text waits for its user on another page too.
    await page.getByRole('button', { name: /^Network Target/ }).click();
    await value.press('Enter');
    await isHeld(device);
    await open('Who-Is');
    await open('Write Property');
    expect(await device.inputValue()).toBe('1299');
    await send();
    await isHeld(device);
    // Escape gives up 1299 and brings back the settled 1201, as the write below shows.
    await device.press('Escape');
    const property = page.getByLabel('Property', { exact: true });
    await property.fill('relinquish default');
    await value.click();
    await main.keyboard.press('Enter');
    await until('the write to another property', () => writes().length > 0);
    // toMatchObject wants an array of the same length, so the single entry also proves that the
    // held attempts since the last forget wrote nothing. Identifier 104 is Relinquish_Default in
    // BACnet.
    expect(writes()).toMatchObject([{ device: 1201, request: { propertyIdentifier: 104 } }]);

    await open('Time Synchronization');
    const clocks = () => site.asked('timeSynchronization').map(asked => asked.device);
    for (const typed of ['1299', '120', '1202']) {
        await device.fill(typed);
        // The click on the heading takes the focus out of the field first, so Send itself has to
        // notice a text that never settled.
        await page.getByRole('heading', { name: 'Time Synchronization' }).click();
        await send();
        if (typed !== '1202') await isHeld(device);
    }
    await until('one clock', () => clocks().length > 0);
    expect(clocks()).toEqual([1202]);

    // The password was typed for another device: it goes, and nothing is sent before that was seen.
    await open('Reinitialize Device');
    await type({ Action: 'Warm start' });
    const password = page.getByLabel('Password', { exact: true });
    // The target changes from 1201 to 1202 between the rounds, and each time the password field
    // must take the focus instead of a request leaving.
    for (const [typed, leave] of [['1201', send] as const, ['1202', () => main.keyboard.press('Control+Enter')] as const]) {
        await password.fill('secret');
        await device.fill(typed);
        await leave();
        await password.and(page.locator(':focus')).waitFor();
    }
    expect(site.asked('reinitializeDevice')).toEqual([]);
    expect(program.consoleProblems).toEqual([]);
});

it.runIf(canIsolate)('writes to the device, object and property that cut words fit best', async () => {
    const objects = ['analog-input 1', 'analog-output 1', 'analog-value 1'].map(id => Analog(id, id, 0, 'percent'));
    // The words have rivals: for "ahu 2", 1002 holds ahu and 1301 holds both ahu and a 2, yet 1003
    // must win. "2.og" must find 1301.
    const names = { 1002: 'Copy of AHU 1', 1003: 'AHU 2', 1301: '2.OG AHU' };
    const devices = Object.entries(names).map(([instance, name]) => ({ instance: Number(instance), name, objects }));
    const program = await StartProgram({ devices });
    await StartFullScan(program);
    await ScanEnded(program);
    const { page, open, type, send } = await OpenCommands(program);
    await open('Write Property');
    await type(VALVE);
    const field = (name: string) => page.getByLabel(name, { exact: true }).first();
    const reached = [];
    for (const [device, objectType, property] of [
        ['ahu 2', 'analog o', 'pres'],
        ['2.og', 'analog v', 'pres'],
    ] as const) {
        for (const [control, typed] of [
            [page.locator('[data-field=destinationDevice] input'), device],
            [field('Object type'), objectType],
            [field('Property'), property],
        ] as const) {
            await control.fill(typed);
            await control.press('Enter');
        }
        await field('Value').fill('21');
        program.site.forget();
        await send();
        await until(`the write to "${device}"`, () => program.site.asked('writeProperty').length > 0);
        reached.push(...program.site.asked('writeProperty'));
    }
    const present = { propertyIdentifier: 85 };
    expect(reached).toMatchObject([
        { device: 1003, request: { ...present, objectIdentifier: { type: 1 } } },
        { device: 1301, request: { ...present, objectIdentifier: { type: 2 } } },
    ]);
});

it.runIf(canIsolate)('makes no virtual object of a type that was only searched for', async () => {
    const program = await StartProgram({ devices: [] });
    await program.logged('BACnet network connected');
    const { states, ask } = await asking(program);
    await ask({ action: 'add', instance: 5001, template: 'empty' });
    const { main } = program;
    await main.getByRole('button', { name: 'Settings', exact: true }).first().click();
    await main.getByRole('button', { name: /^Virtual devices/ }).click();
    await main.getByRole('button', { name: /^Add an object to/ }).click();
    const form = main.getByRole('dialog').last();
    const type = form.getByRole('combobox', { name: 'Object type' });
    // "binary" fits several BACnet types and an empty text none in particular, so Fan and Pump are
    // refused; "binary value" names exactly one.
    for (const [typed, name] of [
        ['binary', 'Fan'],
        ['', 'Pump'],
        ['binary value', 'Valve'],
    ] as const) {
        await type.fill(typed);
        await form.getByLabel('Object_Name').fill(name);
        await main.keyboard.press('Enter');
        // Waiting for the held field makes sure that Enter was dealt with before the next text
        // replaces this one.
        if (name !== 'Valve') await type.and(main.locator('[aria-invalid=true]:focus')).waitFor();
    }
    // A state without a change to them has no objects.
    const made = () => states.flatMap(({ simulation }) => simulation.devices).findLast(({ objects }) => objects)?.objects ?? [];
    await until('the object', () => made().some(object => object.name === 'Valve'));
    expect(made().map(({ objectType, name }) => `${objectType} ${name}`)).toEqual(['binary-value Valve']);
});
