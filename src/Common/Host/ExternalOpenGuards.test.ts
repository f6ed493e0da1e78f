/*
 * Checks the guards for what a window may ask the system to open: web addresses by their scheme,
 * paths by the folder they lie in. The path tests share one temporary folder tree, built once
 * before them and removed after, and some of them add links to it. The final table covers the
 * starting path of file dialogs, which needs no real files.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { Needs } from '../../../test/Machine';
import { CheckExternalUrl, IsWithinRoot, ResolveOpenDocumentsTarget, ResolvePathWithinAllowedRoots } from './ExternalOpenGuards';
import { ResolveDialogDefaultPath } from './ResolveDialogDefaultPath';

const refusedFor = (protocol: string) => ({ ok: false, reason: 'protocol', protocol });
const unparsable = { ok: false, reason: 'unparsable' };

// The URL parser strips leading blanks and lowers the case, so the tab before `javascript:` hides
// nothing. An object is refused for not being a string, whatever its `toString` holds.
it.each([
    ['HTTPS://Example.ORG/a file', { ok: true, url: 'https://example.org/a%20file' }],
    ['mailto:help@example.org', { ok: true, url: 'mailto:help@example.org' }],
    ['http://example.org/', refusedFor('http:')],
    ['file://other/share/tool.exe', refusedFor('file:')],
    [' \tjavascript:alert(1)', refusedFor('javascript:')],
    ['ms-msdt:/id PCWDiagnostic', refusedFor('ms-msdt:')],
    ['--help', unparsable],
    [{ toString: 'https://example.org' }, unparsable],
])('hands %j to the system only in a safe form', (address, answer) => {
    expect(CheckExternalUrl(address)).toEqual(answer);
});

describe('a path from a window', () => {
    let base: string;
    const at = (...parts: string[]) => join(base, ...parts);
    // No `desktop` here, which lets the tests below ask for a folder that the system lacks.
    const folders = () => ({ documents: at('documents'), downloads: at('downloads') });

    beforeAll(() => {
        // The temporary folder may itself be reached through a link; resolving it first leaves
        // `base` free of links.
        base = realpathSync(mkdtempSync(join(tmpdir(), 'guards-')));
        // `documents-other` begins with the same letters as `documents`, so a plain prefix test
        // would wrongly let it in. `downloads` is never created, which shows that a path need not
        // exist to be judged.
        for (const name of ['documents/reports', 'documents-other', 'elsewhere']) mkdirSync(at(name), { recursive: true });
    });
    afterAll(() => rmSync(base, { recursive: true }));

    it.each([
        ['documents', 'documents', true],
        ['documents/reports/new/file.json', 'documents', true],
        ['documents-other/file.json', 'documents', false],
        ['documents/../elsewhere', 'documents', false],
        ['downloads/not/there/yet', 'downloads', true],
        ['Documents/Reports', 'documents', process.platform === 'win32'],
    ])('%s lies in %s: %s', (path, root, inside) => {
        expect(IsWithinRoot(at(path), at(root))).toBe(inside);
    });

    it('is judged by where its links lead', () => {
        Needs('links to folders');
        // The type `junction` matters on Windows alone, where it needs no special right; other
        // systems ignore it.
        symlinkSync(at('elsewhere'), at('documents', 'link'), 'junction');
        // Leads to a file that doesn't exist. The link itself is found, following it throws, and
        // the answer must be false.
        symlinkSync(at('elsewhere', 'missing.json'), at('documents', 'dangling.json'), 'junction');
        symlinkSync(at('documents'), at('linked-documents'), 'junction');
        for (const name of ['link/file.json', 'dangling.json'])
            expect(IsWithinRoot(at('documents', name), at('documents')), name).toBe(false);
        // Here the root is the link. Path and root are both followed, so they still match.
        expect(IsWithinRoot(at('linked-documents', 'reports'), at('linked-documents'))).toBe(true);
    });

    it('is accepted in the allowed folders alone', () => {
        const resolved = (path: unknown) => ResolvePathWithinAllowedRoots(path, folders());
        expect(resolved(at('downloads', 'sub', '..', 'a.json'))).toBe(at('downloads', 'a.json'));
        // `desktop` is an allowed name, but without a folder in `folders()` it lets nothing in.
        for (const refused of [at('elsewhere', 'a.json'), at('desktop', 'a.json'), '  ', 7, null])
            expect(resolved(refused)).toBe('');
    });

    // `documents` has a program folder of its own, `own`, while `downloads` gets the shared name
    // below it. The folder is joined to the root, so `/reports` stays inside as `own/reports`,
    // whereas `../../etc` climbs out and is refused.
    it.each([
        [
            { window: 'documents', folder: 'reports/today' },
            { ok: true, target: 'own/reports/today' },
        ],
        [
            { window: 'documents', folder: '/reports' },
            { ok: true, target: 'own/reports' },
        ],
        [{ window: 'downloads' }, { ok: true, target: 'downloads/qrv-bacnet-brindor' }],
        [
            { window: 'documents', folder: '../../etc' },
            { ok: false, reason: 'outside', target: '../etc' },
        ],
        [
            { window: 'home', folder: 'reports' },
            { ok: false, reason: 'root', rootName: 'home' },
        ],
        [null, { ok: false, reason: 'root', rootName: '' }],
    ])('%j is shown only inside the folders of the program', (request, answer) => {
        // The table is built before `beforeAll` has set `base`, so its targets are completed only
        // here.
        const expected = 'target' in answer ? { ...answer, target: at(answer.target) } : answer;
        expect(ResolveOpenDocumentsTarget(request, folders(), { documents: at('own') })).toEqual(expected);
    });

    it('fails where the system has no such folder', () => {
        // An allowed name without a folder throws, unlike an unknown name, which is answered with
        // a refusal.
        expect(() => ResolveOpenDocumentsTarget({ window: 'desktop' }, folders())).toThrow('no folder "desktop"');
    });
});

// Relative names are trimmed and put below the given folder, an absolute path stays as it is, and
// blank or missing ones give the folder itself.
it.each([
    [' database.json ', join('/docs/database.json')],
    ['backups/device.json', join('/docs/backups/device.json')],
    ['/elsewhere/database.json', '/elsewhere/database.json'],
    ['  ', '/docs'],
    [undefined, '/docs'],
])('a file dialog asked to start at %j starts at %s', (requested, start) => {
    expect(ResolveDialogDefaultPath(requested, '/docs')).toBe(start);
});
