/*
 * Writes through real log files in a temporary folder and reads them back after closing, since the
 * writing goes on in the background. Small size limits force rotations, and a replaced rename
 * plays a viewer that holds the live file. Together the tests fix which lines must survive a
 * burst, a restart, a blocked rotation and a deleted file, and what happens when the files can't
 * be opened at all.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import type * as promises from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createLoggerTransports } from './LogFiles';

/**
 * The mock below is moved above the imports, so the variable it reads has to be hoisted with it.
 */
const held = vi.hoisted(() => ({ path: '' }));
vi.mock('node:fs/promises', async load => {
    const files = await load<typeof promises>();
    // Only a move away from the held path fails; the older files can still be renamed. The path
    // stays set after its test, but later tests use other folders.
    const rename: typeof files.rename = (from, to) =>
        from === held.path ? Promise.reject(new Error('held open')) : files.rename(from, to);
    return { ...files, rename };
});

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'logs-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const open = (size: number) =>
    createLoggerTransports({ application: join(folder, 'application.log'), memory: join(folder, 'memory.log'), size });
/**
 * Each file ends with a line break, so the last piece of the split is empty and is cut off.
 */
const linesOf = (...names: string[]) =>
    names.flatMap(name => readFileSync(join(folder, name), 'utf8').split(/\r?\n/).slice(0, -1));

describe('the log files', () => {
    it('lose no line of a burst over several rotations, nor at close', async () => {
        const output = open(2_000_000);
        const text = 'x'.repeat(80);
        // About 8.7 MB in all: with a limit of 2 MB that makes four rotations and five files, just
        // as many as are kept. A fifth rotation would drop the first lines.
        const expected = Array.from({ length: 100_000 }, (_, index) => `${index} ${text}`);
        for (const line of expected) output.write({ level: 'info', line, memory: false });
        await output.close();

        // Oldest first, so that the joined lines stand in the order of writing.
        const names = ['application4.log', 'application3.log', 'application2.log', 'application1.log', 'application.log'];
        expect(readdirSync(folder).sort()).toEqual([...names, 'memory.log'].sort());
        expect(linesOf(...names)).toEqual(expected);
    });

    it('keep the earlier lines, count them towards rotation and drop the oldest file', async () => {
        // These 1200 characters are already over the limit of 1000, so the first new line joins
        // them and then sets off the rotation.
        const old = 'old'.repeat(400);
        writeFileSync(join(folder, 'application.log'), `${old}\n`);
        // All four numbers are taken, so each file moves up by one and "rotated 4" is overwritten.
        for (let index = 1; index <= 4; index++) writeFileSync(join(folder, `application${index}.log`), `rotated ${index}\n`);
        const output = open(1000);
        output.write({ level: 'info', line: 'new', memory: false });
        output.write({ level: 'debug', line: 'memory: 1', memory: true });
        await output.close();
        expect(linesOf('memory.log', 'application.log')).toEqual(['memory: 1']);
        expect(linesOf('application1.log', 'application2.log', 'application3.log', 'application4.log')).toEqual([
            old,
            'new',
            'rotated 1',
            'rotated 2',
            'rotated 3',
        ]);
        expect(existsSync(join(folder, 'application5.log'))).toBe(false);
    });

    it('grow on while a viewer holds them, however often their rotation is tried', async () => {
        held.path = join(folder, 'application.log');
        // The first try moves 3 to 4, 2 to 3 and 1 to 2 before the live file refuses, which leaves
        // number 1 free. Later tries stop at that gap and push nothing further out.
        for (let index = 1; index <= 4; index++) writeFileSync(join(folder, `application${index}.log`), `rotated ${index}\n`);
        const expected = Array.from({ length: 5 }, (_, index) => `${index} ${'x'.repeat(1000)}`);
        for (const line of expected) {
            // A new output for each line, because one that failed to rotate waits a minute before
            // it tries again.
            const output = open(1000);
            output.write({ level: 'info', line, memory: false });
            await output.close();
        }
        expect(linesOf('application.log')).toEqual(expected);
        expect(linesOf('application2.log', 'application3.log', 'application4.log')).toEqual([
            'rotated 1',
            'rotated 2',
            'rotated 3',
        ]);
    });

    it('start afresh when the user has deleted them', async () => {
        const output = open(1000);
        const path = join(folder, 'application.log');
        output.write({ level: 'info', line: 'before', memory: false });
        // The first line must be on disk before the deletion, or both lines could end up in the
        // new file.
        await vi.waitFor(() => expect(linesOf('application.log')).toEqual(['before']));
        rmSync(path);
        output.write({ level: 'info', line: 'after', memory: false });
        await output.close();
        expect(linesOf('application.log')).toEqual(['after']);
    });

    it('give way to the console when they cannot be set up', () => {
        const console_ = vi.spyOn(console, 'error').mockImplementation(() => {});
        // A folder in the file's place makes opening it fail.
        mkdirSync(join(folder, 'application.log'));
        open(1000).write({ level: 'info', line: 'heard', memory: false });
        // The last call is checked, as the message about the failure goes to the console before
        // it.
        expect(console_).toHaveBeenLastCalledWith('heard');
        console_.mockRestore();
        expect(statSync(join(folder, 'application.log')).isDirectory()).toBe(true);
    });
});
