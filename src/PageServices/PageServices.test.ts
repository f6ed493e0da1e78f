/*
 * Runs the page services as a page reaches them, through the channels of a fake program and on
 * real files in a temporary folder. Folders and services are set up once, when the module loads,
 * so the tests share them and what one writes stays for the next. The layout decides the results:
 * `downloads` and `picked` are open to pages, while `private` is closed but for one chosen file
 * and a key that the settings name.
 */
import {
    existsSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    realpathSync,
    rmdirSync,
    rmSync,
    symlinkSync,
    writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { Needs } from '../../test/Machine';
import { FakeProgram } from '../../test/fakes/Program';
import { buildBacnetScConfigurationText } from '../Common/BacnetScConfiguration';
import { loggerObj } from '../Common/Host/Logger';
import { Settings } from '../Common/Host/Settings';
import { MergeSettings } from '../Common/Settings';
import { PageServiceChannel, type PageServiceName } from './Contracts';
import { RegisterPageServices } from './PageServices';

const base = mkdtempSync(join(tmpdir(), 'page-services-'));
const at = (...parts: string[]) => join(base, ...parts);
for (const folder of ['downloads', 'picked', 'private']) mkdirSync(at(folder));
afterAll(() => rmSync(base, { recursive: true }));

const { program, frontend } = FakeProgram();
const key = at('private', 'named.key');
writeFileSync(key, 'secret');
writeFileSync(at('settings.json'), JSON.stringify({ network: { BACnetSC: { clientPrivateKeyFile: key } } }));
// One file of `private` is chosen, not its folder, so its neighbours there have to stay closed.
RegisterPageServices(program.shell, new Settings(loggerObj, at('settings.json')), {
    chosen: new Set([at('picked'), at('private', 'chosen.txt')]),
    findFolders: async () => ({ downloads: at('downloads') }),
});
const ask = (name: PageServiceName, sent?: unknown) => program.shell.ask(frontend, PageServiceChannel(name), sent);

test('a page reaches the files that the user chose or keeps in his folders, and no other', async () => {
    for (const path of [at('downloads', 'a'), at('picked', 'b'), at('private', 'chosen.txt')]) {
        // Whitespace is dropped and case ignored: the six digits `414B4c` are left, which are 3
        // octets and read `AKL`.
        expect(await ask('WriteFileFromHex', { path, hex: '41 4B\n4c' })).toBe(3);
        expect(await ask('ReadTextFile', { path })).toBe('AKL');
    }
    writeFileSync(at('private', 'key'), 'secret');
    // The writes send no content, which an accepted path would take as empty, so their rejection
    // can come only from the place. ReadFileAsHex answers `ok: false` where the others reject.
    const refuses = async (path: string) => {
        await expect(ask('ReadTextFile', { path })).rejects.toThrow("isn't a place");
        await expect(ask('WriteTextFile', { path })).rejects.toThrow("isn't a place");
        await expect(ask('WriteFileFromHex', { path })).rejects.toThrow("isn't a place");
        expect(await ask('ReadFileAsHex', { path })).toMatchObject({
            ok: false,
            reason: expect.stringMatching(/^Couldn't read/),
        });
        expect(readFileSync(at('private', 'key'), 'utf8')).toBe('secret');
    };
    await refuses(at('private', 'key'));
    // Put together by hand, because `join` would resolve the `..` before the service saw it.
    await refuses(`${at('downloads')}/../private/key`);

    // What the settings name it may look for, not into.
    for (const maxBytes of [0, undefined])
        expect(await ask('ReadFileAsHex', { path: key, maxBytes })).toMatchObject({ ok: false, size: 6 });
    // Above, the key's 6 octets exceed a limit of 0, and without a limit the size is found before
    // the read is refused. ReadTextFile asks for full access at once and gets nothing.
    await expect(ask('ReadTextFile', { path: key })).rejects.toThrow("isn't a place");

    Needs('links to folders');
    // The path text lies in `picked` but leads to `private`, so the place has to be judged by the
    // link's target. The type `junction` matters only on Windows.
    symlinkSync(at('private'), at('picked', 'link'), 'junction');
    await refuses(at('picked', 'link', 'key'));
});

test('hex files: too large, no file, no hex', async () => {
    const path = at('downloads', 'file');
    writeFileSync(path, Buffer.alloc(17, 0xab));
    expect(await ask('ReadFileAsHex', { path, maxBytes: 16 })).toMatchObject({ ok: false, size: 17 });
    expect(await ask('ReadFileAsHex', { path: at('picked') })).toEqual({ ok: false, reason: `${at('picked')} isn't a file.` });
    // `abc` has an odd number of digits; `zz` is even but no hex. The next read finds the 17
    // octets still in place, and its `null` limit, being no number, sets none.
    for (const hex of ['abc', 'zz']) await expect(ask('WriteFileFromHex', { path, hex })).rejects.toThrow('whole bytes');
    expect(await ask('ReadFileAsHex', { path, maxBytes: null })).toEqual({ ok: true, hex: 'ab'.repeat(17), size: 17 });
});

test('a full disk leaves an earlier file as it was, and a sentence in place of a code', async () => {
    const path = at('picked', 'log.csv');
    const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
    await ask('WriteTextFile', { path, content: 'first' });
    const refusal = `The program can't write to ${path}: the disk is full.`;
    // Node exports no FileHandle class, so an open file is needed to reach the prototype whose
    // `writeFile` is replaced.
    const file = await open(path);
    const prototype = Object.getPrototypeOf(file) as typeof file;
    await file.close();
    // Half of it still fits.
    const broken = vi.spyOn(prototype, 'writeFile').mockImplementation(async function (this: typeof file) {
        await this.write('half');
        throw full;
    });
    try {
        await expect(ask('WriteTextFile', { path, content: 'second' })).rejects.toThrow(refusal);
        await expect(ask('WriteFileFromHex', { path, hex: 'abcdef' })).rejects.toThrow(refusal);
    } finally {
        broken.mockRestore();
    }
    expect(readFileSync(path, 'utf8')).toBe('first');
    expect(readdirSync(at('picked')).filter(name => name.endsWith('.tmp'))).toEqual([]);
});

test('a text that comes in pieces takes the place of the earlier file once it is whole', async () => {
    const path = at('picked', 'long.csv');
    // The name under which the pieces gather beside the target; a folder made there further down
    // blocks the write.
    const part = `${path}.${process.pid}.tmp`;
    writeFileSync(path, 'earlier');
    const write = (content: string, more: object) => ask('WriteTextFile', { path, content, ...more });
    for (const [content, append] of [
        ['first', false],
        [' second', true],
    ] as const)
        await write(content, { append, unfinished: true });
    expect(readFileSync(path, 'utf8')).toBe('earlier');
    // An empty piece is enough to finish: without `unfinished` it counts as the last.
    await write('', { append: true });
    expect([readFileSync(path, 'utf8'), existsSync(part)]).toEqual(['first second', false]);

    mkdirSync(part);
    await expect(write('third', { unfinished: true })).rejects.toThrow(`The program can't write to ${path}`);
    rmdirSync(part);
    expect(readFileSync(path, 'utf8')).toBe('first second');
});

test('through a link, the file that it leads to is replaced', async () => {
    Needs('links to files');
    const [path, link] = [at('picked', 'linked.csv'), at('picked', 'link.csv')];
    writeFileSync(path, 'first');
    symlinkSync(path, link);
    await ask('WriteTextFile', { path: link, content: 'second' });
    // Comparing real paths shows that the link still leads to the file and wasn't itself replaced
    // by a plain one.
    expect([readFileSync(path, 'utf8'), realpathSync(link)]).toEqual(['second', realpathSync(path)]);
});

test('what is no settings record never replaces the file', async () => {
    expect(await ask('SaveSettings', MergeSettings({ apduTimeout: 9 }))).toBe(true);
    for (const sent of [null, [], 'text', { a: 1 }]) expect(await ask('SaveSettings', sent)).toBe(false);
    expect(await ask('LoadSettings')).toMatchObject({ ok: true, settings: { apduTimeout: 9 } });
});

test('a BACnet/SC configuration is read with the full paths of its files', async () => {
    const path = at('picked', 'site.config');
    // `ca.pem` exists beside the configuration, which is why `/old/ca.pem` ends up there;
    // `own.pem` doesn't exist and still gets its full path.
    writeFileSync(at('picked', 'ca.pem'), '');
    writeFileSync(
        path,
        buildBacnetScConfigurationText({ clientCertificateFile: 'own.pem', caCertificateFile: '/old/ca.pem' }, String),
    );
    expect(await ask('LoadBacnetScConfiguration', { path })).toMatchObject({
        configFilePath: path,
        parsedConfiguration: {
            clientCertificateFile: at('picked', 'own.pem'),
            clientPrivateKeyFile: '',
            caCertificateFile: at('picked', 'ca.pem'),
        },
    });
    // No such file was written, so this message shows that the place is judged before anything is
    // read.
    await expect(ask('LoadBacnetScConfiguration', { path: at('private', 'site.config') })).rejects.toThrow("isn't a place");
});
