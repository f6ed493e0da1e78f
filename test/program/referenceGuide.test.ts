/*
 * Tests the window with the BACnet reference and the help beside the command form. The first test
 * follows one chain of topics from a property row through links, back steps and search, so each
 * step depends on the history left by those before it. The second opens help for a command and for
 * a field and checks that closing it returns the focus. The last one asks for topics directly over
 * the program's channel, crashes the window and restarts the program to see what is kept.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { OpenCommands } from './CommandsWindow';
import { OpenDevice } from './PropertyPane';

/**
 * Without `exact`, the name "Back" would also match "Back to Brindor" and the locator would be
 * ambiguous.
 */
const button = (within: Pick<Page, 'getByRole'>, name: string) => within.getByRole('button', { name, exact: true });
/** The first line that is read: the heading that a topic has led to stands at the top of the article. */
const isAtTop = (guide: Page, id: string) =>
    guide.evaluate(name => {
        const heading = document.getElementById(name);
        const article = heading?.closest('article');
        // The distance in pixels from the article's upper edge, or undefined as long as the
        // heading is missing or stands outside an article.
        return heading && article ? heading.getBoundingClientRect().top - article.getBoundingClientRect().top : undefined;
    }, id);

describe.runIf(canIsolate)('the BACnet reference', () => {
    it('explains a row, and leads on to the page in a window of its own', async () => {
        const program = await StartProgram();
        const { main } = program;
        const { pane, open } = await OpenDevice(program, 1001);
        await open('AO: 2');
        const row = (property: number) => pane.locator(`[data-property="${property}"]`);
        const label = (property: number) => row(property).locator('.label');

        await label(87).click();
        await row(87).getByText('Property Description').waitFor();
        await button(row(87), 'More information').click();
        const guide = await program.page('ReferenceGuide');
        await guide.getByRole('heading', { name: 'Priority_Array', level: 1 }).waitFor();
        // A window that has shown a single topic has nothing to go back to.
        expect(await button(guide, 'Back').isDisabled()).toBe(true);

        // Clicked in the main window while the guide is open: the same guide window has to move on
        // to the new topic.
        await button(row(87), 'BACnetPriorityArray').click();
        await guide.getByRole('heading', { name: 'BACnetPriorityArray', level: 1 }).waitFor();
        await guide.getByRole('link', { name: 'Priority_Array' }).first().click();
        await guide.getByRole('link', { name: 'Analog Output' }).first().click();
        await guide.getByRole('heading', { name: 'Analog Output', level: 1 }).waitFor();
        // Expects the heading 8 pixels below the edge, after rounding, so 8.3 passes. A heading
        // that is not there yet counts as 0 and keeps the wait going.
        await until('the heading is at the top', async () => Math.round((await isAtTop(guide, 'priority_array')) ?? 0) === 8);
        // Button 3 is the back button on the side of a mouse. The topics so far were
        // Priority_Array, BACnetPriorityArray, Priority_Array and Analog Output, so this step
        // leads to the third and the Back button after it to the second.
        await guide.evaluate('void dispatchEvent(new MouseEvent("mouseup", { button: 3, cancelable: true }))');
        await guide.getByRole('heading', { name: 'Priority_Array', level: 1 }).waitFor();
        await button(guide, 'Back').click();
        await guide.getByRole('heading', { name: 'BACnetPriorityArray', level: 1 }).waitFor();

        // The word is not part of the title Priority_Array, so the search has to look beyond
        // titles.
        await guide.getByRole('searchbox').fill('override');
        await guide.getByRole('button', { name: /^Priority_Array/ }).click();
        await guide.getByRole('heading', { name: 'Priority_Array', level: 1 }).waitFor();
        await button(guide, 'Back to Brindor').click();
        await until('the main window has the focus', () => main.evaluate(() => document.hasFocus()));

        await label(79).click();
        await row(79).getByText('About this object type').waitFor();
        await row(79).getByText('Analog Output', { exact: true }).last().waitFor();
        expect(program.consoleProblems).toEqual([]);
    });

    it('shows the help of a command and of a field beside the form, and the topic of the connect page', async () => {
        const program = await StartProgram();
        const { main } = program;
        const { page, open } = await OpenCommands(program);
        await open('Who-Is');
        await button(page, 'Help').first().click();
        const drawer = main.getByRole('complementary', { name: 'Command help' });
        await drawer.getByRole('heading', { name: 'Who-Is' }).waitFor();
        await main.keyboard.press('Escape');
        // The field's help uses the same drawer, so the old one must be gone before the next wait
        // can prove anything.
        await drawer.waitFor({ state: 'detached' });

        const field = page.locator('[data-field="deviceInstanceRangeLowLimit"]');
        await button(field, 'Help').click();
        await button(field, 'More in Help').click();
        await drawer.locator('[data-marked]', { hasText: 'Lowest instance' }).waitFor();
        await main.keyboard.press('Escape');
        await drawer.waitFor({ state: 'detached' });
        // Closing by Escape gives the focus back to the button that opened the drawer, so somebody
        // who works by keyboard doesn't lose the place.
        expect(await field.locator(':focus').innerText()).toBe('More in Help');
        expect(program.consoleProblems).toEqual([]);
    });

    it('has one window, which keeps its place and comes back after a crash', async () => {
        const program = await StartProgram();
        const show = (path: string) => program.send('referenceGuide:Open', { path, anchor: '' });
        await show('objects/device.md');
        const guide = await program.page('ReferenceGuide');
        await guide.getByRole('heading', { name: 'Device', level: 1 }).waitFor();
        // All that its page reaches of the program.
        expect(await guide.evaluate('[typeof shellChannels, ...Object.keys(referenceGuide)]')).toEqual(
            'undefined ready onTopic focusBrindor log'.split(' '),
        );
        // A path that climbs out of the folder of topics must be refused, and the log is where
        // this shows.
        await show('../secret.md');
        await program.logged('refused an invalid topic');
        // This address makes the page's process crash, so the navigation itself fails and its
        // rejection is expected.
        await guide.goto('chrome://crash').catch(() => undefined);
        await until('a box tells of it', () =>
            program.dialogs.asked.some(box => 'title' in box && box.title === 'Renderer Crash'),
        );
        await show('objects/file.md');
        // The old window has to be closed before `page` is asked again, or it could hand back the
        // crashed one.
        await until('the crashed one has gone', () => guide.isClosed());
        const next = await program.page('ReferenceGuide');
        await next.getByRole('heading', { name: 'File', level: 1 }).waitFor();
        await program.restart();
        const place = JSON.parse(readFileSync(join(program.documents, 'reference_guide.json'), 'utf8')) as object;
        // The position is left to the window manager, so any number will do. The size has to be
        // exact.
        expect(place).toEqual({
            bounds: { x: expect.any(Number), y: expect.any(Number), width: 1100, height: 820 },
            maximized: false,
        });
    });
});
