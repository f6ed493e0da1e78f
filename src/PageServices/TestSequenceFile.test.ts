/*
 * Runs the test sequence file against real files in a temporary folder, with a real settings store
 * beside it. Each case writes its own settings, lets the store load them, and then checks the text
 * on disk as well as the returned values. The cases cover the move out of the settings, a move
 * that can't be written, and a file that can't be read.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Settings } from '../Common/Host/Settings';
import { CreateLogger } from '../Common/Logger';
import { TestSequenceFile } from './TestSequenceFile';

const [A, B, C] = ['a', 'b', 'c'].map(id => ({ id, name: id, steps: [{ action: 'x' }] }));

function setUp(settings: object) {
    const folder = mkdtempSync(join(tmpdir(), 'sequences-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const [settingsPath, path] = [join(folder, 'settings.json'), join(folder, 'test_sequences.json')];
    writeFileSync(settingsPath, JSON.stringify(settings));
    const store = new Settings(
        CreateLogger('debug', () => undefined),
        settingsPath,
    );
    store.load();
    return { folder, store, path, file: new TestSequenceFile(path), settings: () => readFileSync(settingsPath, 'utf8') };
}

it('takes the sequences out of the settings of an earlier version, and loses none', () => {
    const { store, path, file, settings } = setUp({ pollingRate: 7, testSequences: [A, B] });
    // B stands in both places. The file's copy, named "newer", has to win, and only A is appended
    // behind it.
    expect(file.Save([{ ...B, name: 'newer' }, C])).toBe(true);
    file.TakeFrom(store);
    expect(new TestSequenceFile(path).Load()).toEqual({ sequences: [{ ...B, name: 'newer' }, C, A] });
    expect([settings().includes('"a"'), JSON.parse(settings())]).toEqual([false, expect.objectContaining({ pollingRate: 7 })]);
    expect(store.settings).not.toHaveProperty('testSequences');
});

it('leaves them in the settings while they can not be written elsewhere', () => {
    const { store, folder, settings } = setUp({ testSequences: [A] });
    // settings.json is a file, so nothing can be written below it.
    new TestSequenceFile(join(folder, 'settings.json', 'below a file')).TakeFrom(store);
    expect(JSON.parse(settings())).toMatchObject({ testSequences: [A] });
});

it.each(['[{"id": 1', '{}'])('writes over no file that it could not read: %s', text => {
    const { folder, path, file } = setUp({});
    writeFileSync(path, text);
    for (const run of [file, new TestSequenceFile(path), new TestSequenceFile(path)])
        expect(run.Load()).toEqual({ sequences: [], problem: expect.stringContaining('could not be read') });
    // The refused value must leave the file alone. The first good Save puts the unreadable text
    // aside, and the second must not add another copy.
    expect([file.Save('no list'), file.Save([A]), file.Save([A, B])]).toEqual([false, true, true]);
    expect(file.Load()).toEqual({ sequences: [A, B] });
    const aside = readdirSync(folder).filter(name => name.endsWith('.bak'));
    expect(aside.map(name => readFileSync(join(folder, name), 'utf8'))).toEqual([text]);
});
