import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';

/** Types each text, then presses the keys that follow it in the list. */
async function typeIn({ keyboard }: Page, ...steps: (string | string[])[]): Promise<void> {
    for (const step of steps) {
        if (typeof step === 'string') await keyboard.type(step);
        else for (const key of step) await keyboard.press(key);
    }
}

it.runIf(canIsolate)(
    'finds a device and commands its output by keys alone, reads a refusal and releases the output',
    async () => {
        const program = await StartProgram({ settings: { showNotificationWindowOnError: false } });
        const { main, site } = program;
        const valve = site.device(1001).object('analog-output 1');
        const card = main.getByRole('article').first();
        const filter = main.getByLabel('Filter commands');
        const canSendAgain = () => main.getByRole('button', { name: 'Send request' }).waitFor();
        await program.logged('BACnet network connected');

        await main.getByRole('button', { name: 'Commands', exact: true }).press('Enter');
        await main.locator('input[aria-label="Filter commands"]:focus').waitFor();
        await typeIn(main, ['Enter', 'Control+Enter']);
        await card.getByText(/device 2103/).waitFor();
        await main.getByPlaceholder('Choose a discovered device').waitFor();

        await filter.focus();
        await typeIn(main, 'write p', ['Enter']);
        await main.getByLabel('Object type').waitFor();
        await typeIn(main, '1001', ['Enter']);
        await main.getByLabel('Object type').focus();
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
        expect(valve.get('present-value')).toBe(64);
        await card.getByText(/Read back .*Present Value = 64/).waitFor();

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
        expect(await card.getByRole('alert').innerText()).toMatch(/outside the range.*Choose a value/);
        await card.getByText('Refused').waitFor();

        await canSendAgain();
        await main.getByLabel('Data type').selectText();
        await typeIn(main, 'null', ['Tab', 'Control+Enter']);
        await until('priority 8 is released', () => valve.get('present-value') === 35);
        expect(program.consoleProblems).toEqual([]);
        expect(program.log()).not.toContain('Missing translation');
    },
);
