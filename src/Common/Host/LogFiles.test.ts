import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createLoggerTransports } from './LogFiles';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'logs-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const open = (size: string) => createLoggerTransports(join(folder, 'application.log'), join(folder, 'memory.log'), size);
const linesOf = (...names: string[]) =>
    names.flatMap(name => readFileSync(join(folder, name), 'utf8').split(/\r?\n/).slice(0, -1));

describe('the log files', () => {
    it('lose no line of a burst over several rotations, nor at close', async () => {
        const output = open('2M');
        const text = 'x'.repeat(80);
        const expected = Array.from({ length: 100_000 }, (_, index) => `${index} ${text}`);
        for (const line of expected) output.write({ level: 'info', line, memory: false });
        await output.close();

        const names = ['application4.log', 'application3.log', 'application2.log', 'application1.log', 'application.log'];
        expect(readdirSync(folder).sort()).toEqual([...names, 'memory.log'].sort());
        expect(linesOf(...names)).toEqual(expected);
    });

    it('keep the earlier lines, count them towards rotation and drop the oldest file', async () => {
        writeFileSync(join(folder, 'application.log'), `${'old'.repeat(400)}\n`);
        for (let index = 1; index <= 4; index++) writeFileSync(join(folder, `application${index}.log`), `rotated ${index}\n`);
        const output = open('1K');
        output.write({ level: 'info', line: 'new', memory: false });
        output.write({ level: 'debug', line: 'memory: 1', memory: true });
        await output.close();
        expect(linesOf('application.log', 'memory.log')).toEqual(['new', 'memory: 1']);
        expect(linesOf('application2.log', 'application3.log', 'application4.log')).toEqual([
            'rotated 1',
            'rotated 2',
            'rotated 3',
        ]);
        expect(existsSync(join(folder, 'application5.log'))).toBe(false);
    });

    it('grow on when a file cannot be rotated', async () => {
        // A folder with content in the last place can't be replaced by a file.
        mkdirSync(join(folder, 'application4.log', 'held'), { recursive: true });
        writeFileSync(join(folder, 'application3.log'), '');
        const output = open('1K');
        const expected = Array.from({ length: 3000 }, (_, index) => `${index} ${'x'.repeat(100)}`);
        for (const line of expected) output.write({ level: 'info', line, memory: false });
        await output.close();
        expect(linesOf('application.log')).toEqual(expected);
    });

    it('give way to the console when they cannot be set up', () => {
        const console_ = vi.spyOn(console, 'error').mockImplementation(() => {});
        mkdirSync(join(folder, 'application.log'));
        open('1K').write({ level: 'info', line: 'heard', memory: false });
        expect(console_).toHaveBeenLastCalledWith('heard');
        console_.mockRestore();
        expect(statSync(join(folder, 'application.log')).isDirectory()).toBe(true);
    });
});
