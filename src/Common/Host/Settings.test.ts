/*
 * Drives Settings against a real file in a temporary folder, and checks what is in memory, on disk
 * and in the log after loads and saves. A second store on the same path plays the next start of
 * the program. Most cases put some text in the file, load it, and then look at three things: the
 * answer, whether the file was touched, and whether a backup lies beside it. Each test gets its
 * own folder, an empty log and a store that has not loaded yet.
 */
import {
    existsSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    rmdirSync,
    rmSync,
    statSync,
    utimesSync,
    writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { CreateLogger } from '../Logger';
import type { SettingsRecord } from '../Settings';
import { Settings } from './Settings';

let folder: string;
let path: string;
let log: string[];
let store: Settings;

/**
 * Cuts the time from the front of each line, so that log entries can be compared as fixed text.
 * All stores of a test write to the same log.
 */
const newStore = () =>
    new Settings(
        CreateLogger('debug', ({ line }) => void log.push(line.replace(/^\S+Z /, ''))),
        path,
    );
const stored = () => JSON.parse(readFileSync(path, 'utf8')) as SettingsRecord;

beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'settings-'));
    // The documents folder doesn't exist yet, so the first write has to create it.
    path = join(folder, 'documents', 'settings.json');
    log = [];
    store = newStore();
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The documents folder exists once a store has written there. */
function write(text: string) {
    newStore().load();
    writeFileSync(path, text);
}

describe('the settings file', () => {
    it('is made from the defaults, with one device UUID for good and no password', () => {
        expect(store.load()).toBe(true);
        const { deviceUuid } = store.settings.network.BACnetSC;
        expect(deviceUuid).toHaveLength(36);
        const text = readFileSync(path, 'utf8');
        // Pins the indent of two spaces and the order of the first keys.
        expect(text).toMatch(/^\{\n {2}"acknowledgementsDismissed": \[\],\n {2}"pollingRate": 3,/);
        expect(text).not.toContain('clientPrivateKeyPassword');

        const later = newStore();
        later.load();
        // Equal settings include the device UUID, so the second store must have read it and not
        // made another.
        expect(later.settings).toEqual(store.settings);
    });

    it('is neither written nor reported again while it stays the same', () => {
        newStore().load();
        store.load();
        // Sets the file's time to 1000 seconds, which is 1000000 in milliseconds. Any write by the
        // two loads that follow would move it.
        utimesSync(path, 1000, 1000);
        log = [];
        expect([store.load(), store.load()]).toEqual([true, true]);
        expect(log).toEqual(['DEBUG Loaded Settings (unchanged)', 'DEBUG Loaded Settings (unchanged)']);
        expect(statSync(path).mtimeMs).toBe(1_000_000);
    });

    it('loses a password that it holds, and the process does not take it', () => {
        write('{"pollingRate": 7, "network": {"BACnetSC": {"deviceUuid": "mine", "clientPrivateKeyPassword": "hunter2"}}}');
        expect(store.load()).toBe(true);
        expect(store.settings.network.BACnetSC.clientPrivateKeyPassword).toBe('');
        expect(stored()).toMatchObject({ pollingRate: 7, network: { BACnetSC: { deviceUuid: 'mine' } } });
        // A backup would still hold the password, so no second file may appear here.
        expect(readdirSync(join(folder, 'documents'))).toEqual(['settings.json']);
        expect(readFileSync(path, 'utf8') + log.join()).not.toContain('hunter2');
    });

    it("gets the key's password neither from a save, nor does the log", () => {
        store.load();
        // The password is set in memory only, as a user would enter it. The save must succeed and
        // still leave it out.
        store.settings.network.BACnetSC.clientPrivateKeyPassword = 'hunter2';
        expect(store.save()).toBe(true);
        expect(readFileSync(path, 'utf8') + log.join()).not.toContain('hunter2');
    });

    it('that has no device UUID is given one for good', () => {
        write('{"pollingRate": 7}');
        store.load();
        // The UUID made during the load has to be in the file at once, without a call to save.
        expect(stored().network.BACnetSC.deviceUuid).toBe(store.settings.network.BACnetSC.deviceUuid);
    });

    // Blanks alone count as unreadable here, unlike a file of no characters, which has its own
    // test below.
    it.each(['{"pollingRate": 7,}', '   '])('that cannot be read (%j) is never lost', text => {
        write(text);
        expect(store.load()).toBe(false);
        // Loading leaves the broken text where it is; only the first save moves it aside.
        expect(readFileSync(path, 'utf8')).toBe(text);
        expect(store.ExplainLoss()).toMatch(/could not be read, .*default settings\. The file is kept as .*\.bak\.$/);
        const { deviceUuid } = store.settings.network.BACnetSC;
        store.load();
        // The file still holds no UUID, so the second load must keep the one already in memory.
        expect(store.settings.network.BACnetSC.deviceUuid).toBe(deviceUuid);

        store.settings.pollingRate = 9;
        // Two saves in a row: the first puts the old file aside, the second finds nothing more to
        // keep. With the user's text kept and a good file written, there is no loss left to
        // explain.
        expect([store.save(), store.save(), store.ExplainLoss()]).toEqual([true, true, '']);
        expect(stored().pollingRate).toBe(9);
        const kept = readdirSync(join(folder, 'documents')).filter(name => name !== 'settings.json');
        // Exactly one backup. The time in its name has hyphens where colons and dots would stand.
        expect(kept).toEqual([expect.stringMatching(/^settings\.json\.replaced-\d{4}-\d\d-\d\dT[\d-]+Z\.bak$/)]);
        expect(readFileSync(join(folder, 'documents', kept[0]!), 'utf8')).toBe(text);
    });

    it('in which a list stands for a block, or the reverse, is kept once and without its password', () => {
        // The first two values have the wrong shape: a block where a list belongs, and a list
        // where a block belongs. The network block is sound and must survive the repair.
        const mine = { silencedNotificationKinds: { id: 'mine' }, devices: [], network: { BACnetSC: { deviceUuid: 'mine' } } };
        write(JSON.stringify({ ...mine, clientPrivateKeyPassword: 'hunter2' }));
        // Three loads by two stores leave one backup, so the repaired file is not taken for a
        // damaged one again.
        expect([store.load(), store.load(), newStore().load()]).toEqual([true, true, true]);
        expect(stored()).toMatchObject({ silencedNotificationKinds: [], devices: {}, network: mine.network });
        const [kept, ...others] = readdirSync(join(folder, 'documents')).filter(name => name !== 'settings.json');
        expect([JSON.parse(readFileSync(join(folder, 'documents', kept!), 'utf8')), others]).toEqual([mine, []]);
    });

    it('that could not be read for a moment is not lost either', () => {
        // A folder in the file's place makes reading fail. Once it is gone, a good file appears
        // that this store has never read, so the first save has to keep it.
        mkdirSync(path, { recursive: true });
        expect(store.load()).toBe(false);
        rmdirSync(path);
        writeFileSync(path, '{"pollingRate": 7}');
        expect([store.save(), store.save()]).toEqual([true, true]);
        const kept = readdirSync(join(folder, 'documents')).filter(name => name !== 'settings.json');
        expect(kept.map(name => readFileSync(join(folder, 'documents', name), 'utf8'))).toEqual(['{"pollingRate": 7}']);
    });

    // The columns are the name, the text found (undefined removes the file), the answer of load,
    // and whether the file is written again from memory.
    it.each<[string, string | undefined, boolean, boolean]>([
        ['broken', '{', false, false],
        ['empty', '', false, false],
        ['gone', undefined, true, true],
    ])('found %s at a later load leaves the settings as they are', (_what, text, answer, writtenBack) => {
        store.load();
        // This change is never saved, so a load that went back to the defaults or to the old file
        // would show.
        store.settings.pollingRate = 9;
        // A copy, because a load might change the same object in place and the comparison would
        // then prove nothing.
        const before = structuredClone(store.settings);
        if (text === undefined) rmSync(path);
        else writeFileSync(path, text);
        expect(store.load()).toBe(answer);
        expect(store.settings).toEqual(before);
        if (writtenBack)
            expect(stored()).toMatchObject({
                pollingRate: 9,
                network: { BACnetSC: { deviceUuid: before.network.BACnetSC.deviceUuid } },
            });
        else expect(readFileSync(path, 'utf8')).toBe(text);
    });

    // At the first load there are no earlier settings to protect, so the empty file is filled at
    // once. The answer is still false, and the explanation outlasts a second, good load.
    it('found empty at the first load is written with the defaults', () => {
        write('');
        expect(store.load()).toBe(false);
        expect(stored().apduTimeout).toBe(3);
        store.load();
        expect(store.ExplainLoss()).toContain('was empty');
    });

    // The same "ü" in three encodings. In the last it is the single octet 0xFC, which is not valid
    // UTF-8, so a plain UTF-8 reading would lose it.
    it.each([
        ['UTF-8 with a byte-order mark', Buffer.from('\uFEFF{"acknowledgementsDismissed": ["Süd"]}')],
        ['UTF-16', Buffer.from('\uFEFF{"acknowledgementsDismissed": ["Süd"]}', 'utf16le')],
        ['the characters of Windows', Buffer.from('{"acknowledgementsDismissed": ["Süd"]}', 'latin1')],
    ])('is read as an editor saves it in %s', (_name, octets) => {
        store.load();
        writeFileSync(path, octets);
        expect(store.load()).toBe(true);
        expect(store.settings.acknowledgementsDismissed).toEqual(['Süd']);
    });

    it('is not written when there is nothing to write or no way to', () => {
        // Before any load a save answers false and makes no file.
        expect(store.save()).toBe(false);
        expect(existsSync(path)).toBe(false);
        // A file with the folder's name keeps the folder from being created, so every write below
        // it fails.
        writeFileSync(join(folder, 'documents'), 'a file in the way');
        store.load();
        const told: unknown[] = [];
        store.onFailure = error => told.push(error);
        // The elements are evaluated in order, so save has already filled the list when it is
        // compared. One failure must be told once.
        expect([store.save(), told]).toEqual([false, [expect.any(Error)]]);
        expect(log.at(-1)).toMatch(/^ERROR Could not write Settings file \[.*settings\.json\]: ./);
    });
});
