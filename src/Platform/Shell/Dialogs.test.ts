/*
 * Checks the file and message dialogs and the sealing of secrets without a desktop, by a backend
 * that gives prepared answers and records what it was asked. The tests share one temporary folder,
 * so a file written by one is there for those after it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { askFile, askMessage, type DialogBackend } from './Dialogs';
import type { HostRequest } from './Native/HostRequest';
import { openSecrets } from './Secrets';

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** The last answer counts for all that is asked after it. */
function answering(...answers: (string | number)[]): DialogBackend & { asked: HostRequest[] } {
    const asked: HostRequest[] = [];
    // `push` returns the new length, so the first request gets answer 0. With two answers, a third
    // request gives min(3, 2) - 1 = 1, the second answer again.
    return { asked, ask: request => Promise.resolve(answers[Math.min(asked.push(request), answers.length) - 1]!) };
}

describe('askFile', () => {
    it('starts in a folder, or in one with a suggested name', async () => {
        const backend = answering('');
        // No such file exists here, so the path is split into folder and name; the existing folder
        // below is passed whole.
        expect(await askFile(backend, 'save', { defaultPath: join(folder, 'database.json') })).toBe('');
        await askFile(backend, 'open', { defaultPath: folder });
        expect(backend.asked).toMatchObject([{ folder, file: 'database.json' }, { folder }]);
        expect(backend.asked[1]).not.toHaveProperty('file');
    });

    it("gives a typed name the filter's extension, and asks before that replaces another file", async () => {
        writeFileSync(join(folder, 'taken.json'), '');
        const filters = [{ name: 'JSON', extensions: ['json'] }];
        // The ".1" of "Haus 3.1" is none of the filter's extensions, so ".json" is added; "JSON"
        // is compared in lower case and kept as typed. "taken.json" was typed in full, so no
        // second question follows.
        const cases = {
            new: 'new.json',
            'Haus 3.1': 'Haus 3.1.json',
            'new.JSON': 'new.JSON',
            'taken.json': 'taken.json',
        };
        for (const [typed, result] of Object.entries(cases)) {
            expect(await askFile(answering(join(folder, typed)), 'save', { filters })).toBe(join(folder, result));
        }
        const [taken, other] = ['taken', 'other'].map(name => join(folder, name));
        // The first name becomes the existing "taken.json"; 1 is "Cancel", so the file dialog
        // opens again at that file. The same name then meets 0, "Replace".
        const backend = answering(taken!, 1, taken!, 0);
        expect(await askFile(backend, 'save', { filters })).toBe(`${taken}.json`);
        expect(backend.asked).toMatchObject([
            { kind: 'save' },
            { kind: 'message', text: 'taken.json already exists. Do you want to replace it?' },
            { kind: 'save', folder, file: 'taken.json' },
            { kind: 'message' },
        ]);
        // A box closed without a button counts as "Cancel". The second name leads to no existing
        // file and is returned without a question.
        expect(await askFile(answering(taken!, -1, other!), 'save', { filters })).toBe(`${other}.json`);
    });
});

describe('askMessage', () => {
    it('answers -1 for a box that was closed without a button', async () => {
        // Any number below -1 is raised to -1.
        expect(await askMessage(answering(-4), { title: '', text: '' })).toBe(-1);
        expect(await askMessage(answering(1), { title: '', text: '', buttons: ['Yes', 'No'] })).toBe(1);
    });
});

describe('secrets', () => {
    it('open under the same key alone, and only whole', async () => {
        // Each backend answers with a different key, 32 equal bytes in base64.
        const [mine, other] = await Promise.all(
            ['a', 'b'].map(letter => openSecrets(answering(Buffer.alloc(32, letter).toString('base64')), 'program', folder)),
        );
        const sealed = mine!.encrypt('tökén');
        expect(sealed.includes('tökén')).toBe(false);
        expect(mine!.decrypt(sealed)).toBe('tökén');
        expect(() => other!.decrypt(sealed)).toThrow(expect.objectContaining({ code: 'refused' }));
        // One byte missing at the end is enough for a refusal, even under the right key.
        expect(() => mine!.decrypt(sealed.subarray(0, -1))).toThrow(expect.objectContaining({ code: 'refused' }));
    });

    it('are not available without a key store', async () => {
        // The backend's failure does not make `openSecrets` reject: it shows in `available`, and
        // as an error only once something is to be encrypted.
        const secrets = await openSecrets({ ask: () => Promise.reject(new Error('none')) }, 'program', folder);
        expect(secrets.available).toBe(false);
        expect(() => secrets.encrypt('text')).toThrow(expect.objectContaining({ code: 'secrets-unavailable' }));
    });
});
