import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { appPaths } from '../../Common/Host/Paths';
import { OpenExternalIfSafe, OpenWorkingDirectory } from './OpenElsewhere';

it('hands the system only safe addresses, and survives its refusal', async () => {
    const open = vi.fn(() => Promise.reject(new Error('no browser')));
    for (const address of ['file:///bin/sh', 'nothing', null, 'https://example.org/a b'])
        await OpenExternalIfSafe(address, 'a test', open);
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
