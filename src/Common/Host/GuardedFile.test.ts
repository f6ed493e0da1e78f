/*
 * Checks when a save keeps a copy of what it is about to overwrite, through three users of
 * GuardedFile: the settings, the monitor list and the test sequences. Each helper loads its file
 * first and returns just the save, so the tests can change the file between the two. Copies are
 * recognised by their .bak ending, and the paths reported through onKept are gathered in one list.
 * Every test has its own temporary folder.
 */
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { TestSequenceFile } from '../../PageServices/TestSequenceFile';
import { CreateLogger } from '../Logger';
import { BuildDefaultSettings } from '../Records/MonitorList';
import { GuardedFile } from './GuardedFile';
import { MonitorListSettings } from './MonitorListSettings';
import { Settings } from './Settings';

let folder: string;
let path: string;
let told: string[];
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'guarded-'));
    path = join(folder, 'file.json');
    told = [];
    // The callback is static and thus shared by all guarded files, which is why it is taken away
    // again after each test.
    GuardedFile.onKept = (_, aside) => told.push(aside);
    onTestFinished(() => {
        GuardedFile.onKept = undefined;
        rmSync(folder, { recursive: true });
    });
});

const newStore = () =>
    new Settings(
        CreateLogger('error', () => undefined),
        path,
    );
const kept = () => readdirSync(folder).filter(name => name.endsWith('.bak'));

/**
 * Loading comes before the save is handed out: what the load takes from the file or writes there
 * counts as known, and only later text is foreign.
 */
function settings() {
    const store = newStore();
    store.load();
    return () => store.save();
}
function monitorList() {
    const file = new MonitorListSettings(path);
    file.Load();
    return () => file.Save(BuildDefaultSettings());
}
function testSequences() {
    const file = new TestSequenceFile(path);
    file.Load();
    return () => file.Save([{ id: 'mine' }]);
}

it.each([
    ['settings', settings, '{"pollingRate":7}'],
    ['monitor list', monitorList, '{"monitoredNetworkKeys":["/a"]}'],
    ['test sequences', testSequences, '[{"id":"theirs"}]'],
])('keeps %s that came after the start, once, and says where', (_name, open, arrived) => {
    const save = open();
    save();
    const ours = readFileSync(path, 'utf8');
    // The first arrival is foreign and gets copied. The program's own text is known, and the
    // second arrival already has a copy, so three rounds report one path. The second save of each
    // round finds what the first one wrote.
    for (const text of [arrived, ours, arrived]) {
        writeFileSync(path, text);
        expect([save(), save(), readFileSync(path, 'utf8')]).toEqual([true, true, ours]);
    }
    expect(told).toEqual(kept().map(name => join(folder, name)));
    expect(told.map(aside => readFileSync(aside, 'utf8'))).toEqual([arrived]);
    // Moving the copy back leaves its remembered path empty, so the next save has to make a new
    // copy or the text would be lost.
    renameSync(told[0]!, path); // its user wants it back, and should have closed the program before
    save();
    expect(kept().map(name => readFileSync(join(folder, name), 'utf8'))).toEqual([arrived]);
});

it("keeps neither another process's defaults, nor what it writes back, nor a password", () => {
    const uuid = { deviceUuid: '7f7f7f7f-1111-4111-8111-111111111111' };
    // In the first round the other process finds no file and writes its defaults. In the second it
    // has loaded the earlier settings and writes those back. Neither is worth a copy.
    for (const before of [undefined, { pollingRate: 7, network: { BACnetSC: uuid } }]) {
        if (before) writeFileSync(path, JSON.stringify(before));
        const [save, other] = [settings(), newStore()];
        if (before) other.load();
        rmSync(path);
        other.load();
        expect([save(), kept()]).toEqual([true, []]);
    }
    // The copy holds the settings without the password, so it can't be a plain copy of the file.
    const save = settings();
    writeFileSync(path, '{"pollingRate":7,"network":{"BACnetSC":{"clientPrivateKeyPassword":"hunter2"}}}');
    save();
    expect(kept().map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')) as unknown)).toEqual([
        { pollingRate: 7, network: { BACnetSC: {} } },
    ]);
});
