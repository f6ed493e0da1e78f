import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { appPaths } from '../../Common/Host/Paths';
import { OpenExternalIfSafe, OpenWorkingDirectory } from './OpenElsewhere';

it('hands the system only safe addresses that exist, and says why not the others', async () => {
    const open = vi.fn(() => Promise.resolve());
    const refused = [
        ['file:///bin/sh', 'its scheme is "file:"'],
        ['nothing', 'it is no address'],
        [null, 'it is no address'],
        ['https://cloud.quorvane.invalid/sites', 'this build names no such service'],
        ['mailto:support@quorvane.invalid', 'this build names no such service'],
    ];
    for (const [address, reason] of refused)
        await expect(OpenExternalIfSafe(address, 'a test', open)).rejects.toThrow(`The address can't be opened: ${reason}`);
    await OpenExternalIfSafe('https://example.org/a b', 'a test', open);
    expect(open.mock.calls).toEqual([['https://example.org/a%20b']]);
});

it('opens the working directory, made if need be, or says why not', async () => {
    const { program, ask } = FakeProgram();
    const folder = join(appPaths.PATH_DOCUMENTS_DIR, 'new', 'working');
    const open = vi.fn(async () => undefined);
    await OpenWorkingDirectory(program.dialogs, folder, open);
    expect([existsSync(folder), open.mock.calls, ask.mock.calls]).toEqual([true, [[folder]], []]);

    rmSync(folder, { recursive: true });
    writeFileSync(folder, 'a file in the way');
    ask.mockRejectedValueOnce(new Error('no desktop'));
    await OpenWorkingDirectory(program.dialogs, folder, open);
    const text = expect.stringMatching(/^The working directory could not be opened:\n.*working\n\nEEXIST/) as unknown;
    expect(ask).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ title: 'Quorvane BACnet Brindor', text }));
    expect(open).toHaveBeenCalledOnce();
});
