/*
 * Checks how files are replaced, moved aside and named, on a real temporary folder that each test
 * gets afresh with `settings.json` holding `old`. `hold` makes renames fail a set number of times,
 * as if another program had the file open, and counts the attempts. The synchronous and the
 * asynchronous writer run through the same cases, then each has its own. The last tables cover the
 * folder paths and the messages for failed writes, without touching the disk.
 */
import {
    chmodSync,
    statSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    renameSync,
    rmSync,
    writeFileSync,
} from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { Needs } from '../../../test/Machine';
import { MoveAside } from './MoveAside';
import { BuildAppPaths } from './Paths';
import { DiscardParts, ReplaceFile, WriteFileAtomically } from './WriteFileAtomically';
import { DescribeWriteFailure } from './WriteFailure';

// With `spy` the real functions still run, but calls are counted and single ones can be replaced.
vi.mock('node:fs', { spy: true });
vi.mock('node:fs/promises', { spy: true });

let folder: string;
let path: string;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'files-'));
    path = join(folder, 'settings.json');
    writeFileSync(path, 'old');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The disk as `times` attempts to rename find it: another program has the target open. */
function hold(times: number): () => number {
    // Both forms of rename are prepared and counted together, so a test needn't know which one the
    // writer calls.
    const renames = [vi.mocked(renameSync), vi.mocked(rename)];
    const refuse = () => {
        throw Object.assign(new Error('held open'), { code: 'EBUSY' });
    };
    for (const each of renames) {
        // Forgets the calls of earlier tests, which would otherwise be added to the count.
        each.mockClear();
        for (let count = 0; count < times; count++) each.mockImplementationOnce(refuse);
    }
    // A writer uses one of the two renames, so refusals remain queued on the other; without the
    // reset they would strike a later test.
    onTestFinished(() => renames.forEach(each => each.mockReset()));
    return () => renames.reduce((sum, { mock }) => sum + mock.calls.length, 0);
}

// The async wrapper turns what `WriteFileAtomically` throws into a rejection, so both writers can
// be awaited and checked alike.
describe.each([
    ['WriteFileAtomically', async (...given: Parameters<typeof WriteFileAtomically>) => WriteFileAtomically(...given)],
    ['ReplaceFile', ReplaceFile],
])('%s', (_name, write) => {
    // The columns are refusals and expected attempts. After four refusals the fifth rename
    // succeeds; after five there is no sixth, and the content is written straight into the target.
    it.each([
        ['at once', 0, 1],
        ['while another process holds the file', 4, 5],
        ['directly when it never lets go', 5, 5],
    ])('writes %s and leaves nothing behind', async (_when, refusals, attempts) => {
        const attempted = hold(refusals);
        await write(path, 'new');
        expect(attempted()).toBe(attempts);
        expect(readFileSync(path, 'utf8')).toBe('new');
        expect(readdirSync(folder)).toEqual(['settings.json']);
    });

    // With `orInPlace: false` the fifth refusal is final: the error reaches the caller, the old
    // content stays and no temporary file is left.
    it('leaves a file alone that is never let go, if half of it would be worse', async () => {
        hold(5);
        await expect(write(path, 'new', { orInPlace: false })).rejects.toThrow('held open');
        expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['old', ['settings.json']]);
    });

    it.each([0o600, 0o666, 0o444])('keeps the rights of the file, or gives it those asked for: %i', async mode => {
        Needs('rights of files by mode');
        // The mask drops the bits for the file type and leaves the rights. The test names show the
        // modes in decimal, 0o600 as 384.
        const rights = () => statSync(path).mode & 0o777;
        chmodSync(path, mode);
        await write(path, 'new');
        expect(rights()).toBe(mode);
        // A mode that is asked for wins over the one the file has.
        await write(path, 'newer', { mode: 0o640 });
        expect(rights()).toBe(0o640);
    });
});

it('WriteFileAtomically fails with the reason, the target as it was', () => {
    // A folder under the name of the temporary file makes writing it fail before the target is
    // touched.
    mkdirSync(`${path}.${process.pid}.tmp`);
    expect(() => WriteFileAtomically(path, 'new')).toThrow(/EISDIR/);
    expect(readFileSync(path, 'utf8')).toBe('old');
});

describe('ReplaceFile', () => {
    it('leaves the target as it was when its content breaks off', async () => {
        // Hands over one part and then throws, so the failure comes when some content has already
        // been produced.
        function* brokenOff() {
            yield 'half';
            throw new Error('broken off');
        }
        await expect(ReplaceFile(path, brokenOff())).rejects.toThrow('broken off');
        expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['old', ['settings.json']]);
    });

    it('mixes no two contents that are written at once', async () => {
        const contents = ['a', 'b'].map(letter => letter.repeat(1e6));
        await Promise.all(contents.map(content => ReplaceFile(path, content)));
        // Either write may finish last, but a mixture of both letters would equal neither content.
        expect(contents).toContain(readFileSync(path, 'utf8'));
    });

    it('gathers parts beside the file, which they replace with the last one, until they are given up', async () => {
        await ReplaceFile(path, 'given up', { isLast: false });
        DiscardParts(path);
        expect(readdirSync(folder)).toEqual(['settings.json']);
        // Begins anew, as `isFirst` isn't turned off. The final `abc` also shows that nothing of
        // the discarded part came back.
        await ReplaceFile(path, 'a', { isLast: false });
        await ReplaceFile(path, 'b', { isFirst: false, isLast: false });
        expect(readFileSync(path, 'utf8')).toBe('old');
        await ReplaceFile(path, 'c', { isFirst: false });
        expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['abc', ['settings.json']]);
    });
});

it('MoveAside keeps the file under a name of its own, and has nothing to do without one', () => {
    const now = new Date('2025-03-04T05:06:07.089Z');
    // The time in the name has hyphens for its colons and its dot, since Windows allows no colon
    // in a file name.
    expect(MoveAside(path, 'unsupported', now)).toBe(`${path}.unsupported-2025-03-04T05-06-07-089Z.bak`);
    expect(readdirSync(folder)).toEqual(['settings.json.unsupported-2025-03-04T05-06-07-089Z.bak']);
    // The first call has moved the file away, so this one finds none and answers undefined instead
    // of failing.
    expect(MoveAside(path)).toBeUndefined();
});

// An empty variable counts as unset; any other value is taken as the documents folder itself, with
// nothing added.
it.each([
    [undefined, join('/home/ann', 'Documents', 'qrv-bacnet-brindor')],
    ['', join('/home/ann', 'Documents', 'qrv-bacnet-brindor')],
    ['/srv/data', '/srv/data'],
])('the documents folder %j lies at %s', (variable, documents) => {
    const paths = BuildAppPaths(variable, '/home/ann');
    expect(paths.PATH_DOCUMENTS_DIR).toBe(documents);
    expect(paths.PATH_SESSION_PCAP_FILE).toBe(join(documents, 'sessions', 'session.pcap'));
});

// The platform is passed in, so every row runs on any system. EPERM has two possible reasons on
// Windows, and the message must name both.
it.each([
    ['EPERM', 'win32', 'another program has it open, or you have no right to write there'],
    ['EPERM', 'linux', 'you have no right to write there'],
    ['EBUSY', 'win32', 'another program has it open'],
] as const)('tells the user why a file cannot be written: %s on %s', (code, platform, reason) => {
    const error = Object.assign(new Error(code), { code });
    expect(DescribeWriteFailure('a.csv', error, platform)).toBe(`The program can't write to a.csv: ${reason}.`);
});
