/*
 * Tests how a start finds out that another run has the same documents folder open, and when a run
 * counts as open. All starts happen in this one process: the first on a folder takes its name and
 * keeps serving it, and later ones ask it and compare the answer with the mark in the folder.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Needs } from '../../../test/Machine';
import { CreateProgramState } from '../ProgramState';
import { MarkOf } from './DocumentsFolder';
import { IsAlreadyOpen, ShowOpenWindow } from './SecondStart';

/**
 * The mark carries this process's id because that is what the serving start answers with. An empty
 * mark leaves the folder without one.
 */
function documents(mark = MarkOf(process.pid)): string {
    const folder = mkdtempSync(join(tmpdir(), 'documents-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    if (mark) writeFileSync(join(folder, mark), '');
    return folder;
}

/**
 * The limit of 300 ms keeps the cases that wait for a closing run short. isOpen counts only for
 * the start that takes the name.
 */
const start = (folder: string, isOpen = true) => IsAlreadyOpen(folder, () => isOpen, 300);

it.skipIf(process.platform === 'darwin')('lets one of several starts on a folder go on', async () => {
    Needs('pipes that only one process can serve');
    const folder = documents();
    const outcomes = await Promise.all([folder, folder, folder].map(path => start(path)));
    // Which of the three wins is open, so the outcomes are sorted: false for the one that goes on,
    // true for those kept back.
    expect(outcomes.sort()).toEqual([false, true, true]);
    expect(await start(documents())).toBe(false);
});

it.skipIf(process.platform === 'darwin').each([
    ['before the computer had its present name', MarkOf(process.pid, 'laptop.at-the-site')],
    ['by a version that names no computer', `.in-use-by-${process.pid}`],
])('knows a run that was started %s', async (_, mark) => {
    Needs('pipes that only one process can serve');
    const folder = documents(mark);
    expect([await start(folder), await start(folder)]).toEqual([false, true]);
});

it.skipIf(process.platform === 'darwin')('knows a folder by whatever path it is named', async () => {
    Needs('links to folders');
    Needs('pipes that only one process can serve');
    const folder = documents();
    // The name is made from the real path, so the link leads to the name already taken.
    const link = `${folder}-link`;
    symlinkSync(folder, link, 'junction');
    onTestFinished(() => rmSync(link));
    expect([await start(folder), await start(link)]).toEqual([false, true]);
});

it("keeps no start back for a run that is closing, or for a process that has only taken the folder's name", async () => {
    const closing = documents();
    const foreign = documents('');
    // Both second starts ask again until the limit: one hears "closing", the other a process id
    // without a mark to match.
    const outcomes = [await start(closing, false), await start(closing), await start(foreign), await start(foreign)];
    expect(outcomes).toEqual([false, false, false, false]);
});

it('counts as open only while its user has a window, or will soon', () => {
    onTestFinished(() => void vi.restoreAllMocks());
    const isOpen = (change: object) => ShowOpenWindow({ ...CreateProgramState(), ...change });
    vi.spyOn(performance, 'now').mockReturnValue(5_000);
    expect([{}, { startupMainShown: true }].map(isOpen)).toEqual([true, true]);
    // 500 s is past the 60 s that a start may take, so a run without a main window no longer
    // counts as open.
    vi.spyOn(performance, 'now').mockReturnValue(500_000);
    const others = [{}, { isApplicationClosing: true }, { hasFailed: true }];
    expect([{ startupMainShown: true }, ...others].map(isOpen)).toEqual([true, false, false, false]);
});
