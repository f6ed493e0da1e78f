import { existsSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { Needs } from '../../../test/Machine';
import { LoadBACnetEnumerations } from '../../Common/Host/BACnetEnumerations';
import { createLoggerTransports } from '../../Common/Host/LogFiles';
import { MoveAside } from '../../Common/Host/MoveAside';
import { CreateLogger } from '../../Common/Logger';
import { DocumentsFolder, MarkOf, RENEWAL_MS } from './DocumentsFolder';

const NO_PROCESS = 2 ** 22 + 1;
let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'documents-'))));
afterEach(() => rmSync(folder, { recursive: true }));

function run(processId?: number, path = folder) {
    const documents = new DocumentsFolder(path, processId);
    const told: string[] = [];
    documents.Claim();
    documents.ShowWith((_, { message }) => told.push(message));
    return { documents, told };
}

it('warns the second run on a folder, but not of one that has ended, was killed or ran before the computer started', () => {
    const first = run(process.ppid);
    expect([first.told, run().told]).toEqual([[], [expect.stringContaining(`Another run uses ${folder}`)]]);
    first.documents.Release();
    run(NO_PROCESS);
    run(1);
    utimesSync(join(folder, MarkOf(1)), 1000, 1000);
    const last = run();
    last.documents.Release();
    expect([last.told, readdirSync(folder)]).toEqual([[], []]);
});

it("warns of another computer's run for as long as that renews its mark, and leaves alone what it is saving", () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const [theirs, saving] = [MarkOf(NO_PROCESS, 'laptop'), `brindor.json.${NO_PROCESS}.tmp`].map(name => join(folder, name));
    for (const path of [theirs!, saving!]) writeFileSync(path, '');
    const first = run();
    expect([first.told.length, existsSync(theirs!), existsSync(saving!)]).toEqual([1, true, true]);
    first.documents.Release();

    const longAgo = Date.now() / 1000 - 301;
    utimesSync(theirs!, longAgo, longAgo);
    const { told, documents } = run();
    expect([told, readdirSync(folder)]).toEqual([[], [MarkOf(process.pid)]]);
    writeFileSync(theirs!, ''); // that computer has slept, and goes on
    vi.advanceTimersByTime(RENEWAL_MS);
    expect(told).toHaveLength(1);
    documents.Release();
});

it('removes what a killed run was saving, but not what a running one is', () => {
    const [left, underway] = [`settings.json.${NO_PROCESS}.tmp`, `settings.json.${process.ppid}.tmp`];
    for (const name of [left, underway, 'settings.json']) writeFileSync(join(folder, name), '{');
    const { documents, told } = run();
    documents.Release();
    expect([told, readdirSync(folder).sort()]).toEqual([[], ['settings.json', underway]]);
});

it('names the files that this start has replaced, not those of earlier ones', () => {
    const files = { 'BACnetEnumerations.json': '{"en": {,}}', 'brindor.json': '{"version": 2}' };
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
    const { documents, told } = run();
    LoadBACnetEnumerations(
        join(folder, 'BACnetEnumerations.json'),
        CreateLogger('error', () => undefined),
    );
    MoveAside(join(folder, 'brindor.json'), 'unsupported');
    for (const each of [documents, documents, run().documents]) each.TellReplaced();
    expect(told.sort()).toEqual([
        expect.stringMatching(/kept as .*BACnetEnumerations\.json\.unreadable.*\.bak\.$/),
        expect.stringMatching(/kept as .*brindor\.json\.unsupported.*\.bak\.$/),
    ]);
});

it("says at the start that the folder can't be written", () => {
    const path = join(folder, 'file', 'documents');
    writeFileSync(join(folder, 'file'), '');
    expect(run(undefined, path).told).toEqual([expect.stringContaining(`can't write to ${path}: `)]);
});

it('says once that the disk has filled up under the logs', async () => {
    Needs('disk that is full (/dev/full)');
    const { documents, told } = run();
    const logs = ['application.log', 'memory.log'].map(name => join(folder, name));
    for (const log of logs) symlinkSync('/dev/full', log);
    const output = createLoggerTransports({
        application: logs[0],
        memory: logs[1],
        onFailure: error => documents.ReportWriteFailure(error),
    });
    for (const memory of [false, true]) output.write({ level: 'info', line: 'a line', memory });
    await output.close();
    expect(told).toEqual([`The program can't write to ${folder}: the disk is full.`]);
});

it('says it again when the disk fills up anew, not while it stays full', () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { documents, told } = run();
    const counts = [0, 60_000, 14 * 60_000, 60 * 60_000, 60_000].map(ms => {
        vi.advanceTimersByTime(ms);
        documents.ReportWriteFailure(new Error('full'));
        return told.length;
    });
    expect(counts).toEqual([1, 1, 1, 2, 2]);
});
