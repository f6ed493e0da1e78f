import { createReadStream } from 'node:fs';
import type { PropertyEntry } from '../../src/Common/Records/Properties';
import { until } from '../shell/Parts';
import type { Driver } from './Driver';
import { sees } from './Hands';

const LONG_MS = 600_000;

/** Starts a scan of devices, objects and properties, as a user does. */
export async function StartFullScan({ main, logged }: Driver): Promise<void> {
    await logged('BACnet network connected');
    await main.getByRole('button', { name: 'Scan', exact: true }).click();
    await main.getByRole('dialog').locator('label:has(input[type=radio])').nth(1).click();
    await sees(ScanBar({ main }), () => main.getByRole('button', { name: 'Start scan' }).click());
}

export const ScanBar = ({ main }: Pick<Driver, 'main'>) => main.locator('section[aria-label=Scan]');

export const ScanEnded = (program: Driver) => ScanBar(program).waitFor({ state: 'detached', timeout: LONG_MS });

/** File, Export Database. Answers the file's path when the window says that it is written. */
export async function ExportDatabase(program: Driver): Promise<string> {
    const path = program.file('database.json');
    program.dialogs.answer(path);
    for (const key of ['F10', 'ArrowDown', 'Enter']) await program.main.keyboard.press(key);
    await until('the export is written', () => program.log().includes('"Database exported"'), LONG_MS);
    return path;
}

/** The entries of an export that may be too long for one text. */
export async function* ExportedEntries(path: string): AsyncGenerator<[string, PropertyEntry]> {
    let text = '';
    for await (const piece of createReadStream(path, { encoding: 'utf8', highWaterMark: 1 << 22 })) {
        text += piece as string;
        const end = text.lastIndexOf(',\n  "/');
        if (end < 0) continue;
        yield* Object.entries(JSON.parse(`${text.slice(0, end)}}`) as Record<string, PropertyEntry>);
        text = `{${text.slice(end + 1)}`;
    }
    yield* Object.entries(JSON.parse(text) as Record<string, PropertyEntry>);
}
