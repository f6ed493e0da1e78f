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
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Needs } from '../../../test/Machine';
import { MoveAside } from './MoveAside';
import { BuildAppPaths } from './Paths';
import { WriteFileAtomically } from './WriteFileAtomically';
import { DescribeWriteFailure } from './WriteFailure';

let folder: string;
let path: string;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'files-'));
    path = join(folder, 'settings.json');
    writeFileSync(path, 'old');
});
afterEach(() => rmSync(folder, { recursive: true }));

const refusing = (times: number) => {
    let left = times;
    return vi.fn<typeof renameSync>((from, to) => {
        if (left-- > 0) throw Object.assign(new Error('held open'), { code: 'EBUSY' });
        renameSync(from, to);
    });
};

describe('WriteFileAtomically', () => {
    it.each([
        ['at once', 0, 1],
        ['while another process holds the file', 4, 5],
        ['directly when it never lets go', 5, 5],
    ])('writes %s and leaves nothing behind', (_when, refusals, attempts) => {
        const rename = refusing(refusals);
        WriteFileAtomically(path, 'new', { rename });
        expect(rename).toHaveBeenCalledTimes(attempts);
        expect(readFileSync(path, 'utf8')).toBe('new');
        expect(readdirSync(folder)).toEqual(['settings.json']);
    });

    it.each([0o600, 0o666])('keeps the rights of the file: %i', mode => {
        Needs('rights of files by mode');
        chmodSync(path, mode);
        WriteFileAtomically(path, 'new');
        expect(statSync(path).mode & 0o777).toBe(mode);
    });

    it('fails with the reason, the target as it was', () => {
        mkdirSync(`${path}.${process.pid}.tmp`);
        expect(() => WriteFileAtomically(path, 'new')).toThrow(/EISDIR/);
        expect(readFileSync(path, 'utf8')).toBe('old');
    });
});

it('MoveAside keeps the file under a name of its own, and has nothing to do without one', () => {
    const now = new Date('2025-03-04T05:06:07.089Z');
    expect(MoveAside(path, 'unsupported', now)).toBe(`${path}.unsupported-2025-03-04T05-06-07-089Z.bak`);
    expect(readdirSync(folder)).toEqual(['settings.json.unsupported-2025-03-04T05-06-07-089Z.bak']);
    expect(MoveAside(path)).toBeUndefined();
});

it.each([
    [undefined, join('/home/ann', 'Documents', 'qrv-bacnet-brindor')],
    ['', join('/home/ann', 'Documents', 'qrv-bacnet-brindor')],
    ['/srv/data', '/srv/data'],
])('the documents folder %j lies at %s', (variable, documents) => {
    const paths = BuildAppPaths(variable, '/home/ann');
    expect(paths.PATH_DOCUMENTS_DIR).toBe(documents);
    expect(paths.PATH_SESSION_PCAP_FILE).toBe(join(documents, 'sessions', 'session.pcap'));
});

it.each([
    ['EPERM', 'win32', 'another program has it open, or you have no right to write there'],
    ['EPERM', 'linux', 'you have no right to write there'],
    ['EBUSY', 'win32', 'another program has it open'],
] as const)('tells the user why a file cannot be written: %s on %s', (code, platform, reason) => {
    const error = Object.assign(new Error(code), { code });
    expect(DescribeWriteFailure('a.csv', error, platform)).toBe(`The program can't write to a.csv: ${reason}.`);
});
