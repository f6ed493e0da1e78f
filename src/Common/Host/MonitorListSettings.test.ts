/*
 * Loads and saves monitor lists in a temporary folder and checks three things each time: the
 * settings in use, the text left on disk and the copies kept. Missing and empty files are filled
 * with defaults, readable ones are used as far as they go, and broken or unreadable ones must not
 * cost the user anything.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { BuildDefaultSettings } from '../Records/MonitorList';
import { MonitorListSettings } from './MonitorListSettings';

function setUp(text?: string) {
    const folder = mkdtempSync(join(tmpdir(), 'monitor-list-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const path = join(folder, 'monitor_list.json');
    if (text !== undefined) writeFileSync(path, text);
    // The contents of the copies rather than their names, which the tests don't foresee.
    const kept = () =>
        readdirSync(folder).flatMap(name => (name.endsWith('.bak') ? readFileSync(join(folder, name), 'utf8') : []));
    return { path, kept, file: new MonitorListSettings(path) };
}

it.each([undefined, ''])('writes the defaults where the file holds %j', text => {
    const { file, path } = setUp(text);
    expect(file.Load()).toEqual({ settings: BuildDefaultSettings() });
    expect(readFileSync(path, 'utf8')).toBe(JSON.stringify(BuildDefaultSettings(), null, 2));
});

// Each value is judged by itself. A rate of 20 is raised to 1000 and 1e12 lowered to 86,400,000,
// while 0 and "fast" give way to the default. Of the heading keys "28" becomes a number, and null
// and the second 85 go. An empty list is a choice and stays empty.
it.each([
    ['{"pollingRate":5000,"other":1}', { pollingRate: 5000 }],
    ['{"pollingRate":0}', {}],
    ['{"pollingRate":"fast"}', {}],
    ['{"pollingRate":20}', { pollingRate: 1000 }],
    ['{"pollingRate":1e12}', { pollingRate: 86_400_000 }],
    [
        '{"userHeadingKeys":[85,"28",null,85],"monitoredNetworkKeys":["/a",7]}',
        { userHeadingKeys: [85, 28], monitoredNetworkKeys: ['/a'] },
    ],
    ['{"userHeadingKeys":[]}', { userHeadingKeys: [] }],
    ['null', {}],
])('takes what is of use in %s, and leaves the file alone', (text, taken) => {
    const { file, path } = setUp(text);
    expect(file.Load()).toEqual({ settings: { ...BuildDefaultSettings(), ...taken } });
    // The corrected values stay in memory; loading must not write them back.
    expect(readFileSync(path, 'utf8')).toBe(text);
});

it('keeps a file with one comma too many', () => {
    const text = '{"monitoredNetworkKeys":["/a",]}';
    const { file, kept } = setUp(text);
    // The problem text names the copy, so the user can find it.
    expect(file.Load().problem).toContain('.bak');
    expect(kept()).toEqual([text]);
});

it('writes nothing after a read error, and keeps the unseen list when the user makes a new one', () => {
    const { file, path, kept } = setUp();
    // A folder in the file's place causes a read error, which must not be taken for a missing
    // file.
    mkdirSync(path);
    expect(file.Load().problem).toContain('left as it is');
    rmSync(path, { recursive: true });
    writeFileSync(path, '{"pollingRate":2000}');
    // Nothing was loaded, so the first save treats the text as foreign and copies it. The second
    // finds the defaults just written and adds no copy.
    expect([file.Save(BuildDefaultSettings()), file.Save(BuildDefaultSettings())]).toEqual([true, true]);
    expect(kept()).toEqual(['{"pollingRate":2000}']);
});
