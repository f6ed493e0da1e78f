/*
 * Walks through the program's dialogs as a user would, once to acknowledge an alarm and once to
 * subscribe to a device, back it up and restore it. Steps wait for a text or row that proves the
 * previous one has taken effect, and both walks end by leaving their dialogs.
 */
import type { Driver } from '.';
import { OpenCommands } from './CommandsWindow';
import { Mouse } from './Hands';

/** The first in the list, as soon as there is one. */
export async function AcknowledgeAlarm({ main }: Driver): Promise<void> {
    const alarms = main.getByRole('toolbar').getByRole('button', { name: /^Alarms/ });
    // A count of 0 has no digit from 1 to 9, so this waits until the button shows at least one
    // alarm.
    await alarms.filter({ hasText: /[1-9]/ }).waitFor({ timeout: 120_000 });
    await alarms.click();
    const dialog = main.getByRole('dialog');
    await dialog.getByRole('button', { name: 'Acknowledge…' }).first().click();
    await dialog.getByRole('button', { name: 'Send request' }).click();
    await dialog.getByText('Simple Ack').first().waitFor();
    // The commands lead back to the alarms.
    for (const name of ['BACnet Commands', 'Alarms and Events']) await Mouse.leave(main.getByRole('dialog', { name }));
}

/** What has come to the device since its backup is gone after the restore. */
export async function SubscribeAndRestore(program: Driver, instance: number, change: () => Promise<unknown>): Promise<void> {
    const { page, open, chooseDevice, type, press, send } = await OpenCommands(program);
    await open('Subscribe COV');
    await chooseDevice(instance);
    await type({ monitoredObjectType: 'Analog Input', monitoredObjectInstance: '1', lifetime: '600' });
    await send();
    await open('COV Subscriptions');
    // The digit right before the comma must be 2 to 9, so a row that still stands at 1 is not
    // enough.
    await page.getByRole('row', { name: new RegExp(`Device ${instance} .* Active .* [2-9], last`) }).waitFor();

    await open('Backup and Restore');
    const file = program.file('backup.json');
    program.dialogs.answer(file);
    await press('Choose…');
    await press('Start backup');
    await page.getByText(`Saved the backup to ${file}.`).waitFor();
    // Runs only once the backup is saved, so the file lacks this change and the restore can undo
    // it.
    await change();
    await page.getByText('Restore', { exact: true }).click();
    program.dialogs.answer(file);
    await press('Choose…');
    // Confirmation being what is still needed shows that the chosen file has been taken in.
    await page.getByText('Still needed: confirmation').waitFor();
    await page.getByText('I understand this replaces').click();
    await press('Start restore');
    await page.getByText("The device's configuration was restored.").waitFor();
    await Mouse.leave(program.main.getByRole('dialog'));
}
