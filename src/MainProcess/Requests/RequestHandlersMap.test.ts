/*
 * Sends property maps in parts to the export and report handlers, and checks the files on disk and
 * the calls of the report writer. partsOf cuts a map into parts, and send delivers each one only
 * after the answer to the one before. Each setUp works in a temporary folder of its own that goes
 * when the test ends. A path has to be chosen before each export, because the first part uses the
 * choice up.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import { SplitIntoParts } from '../../Common/PropertyMapParts';
import type { PropertyMapRecord } from '../../Common/Records/Properties';
import type { ProgramServices } from '../Services';
import { RegisterMapHandlers } from './RequestHandlersMap';

const common = { PropertyIdentifier: { _value: '85' }, _meta: { weight: 1, sticky: true } };
/**
 * Big enough to need several parts. Every seventh object, from 0 on, is empty, which makes 172 of
 * the 1200, so objects without properties have to survive the cutting as well.
 */
const site: PropertyMapRecord = Object.fromEntries(
    Array.from({ length: 1200 }, (_, n): [string, PropertyMapRecord[string]] => [
        `/IP/10.0.0.1:47808/0//1/0/${n}`,
        n % 7 === 0 ? {} : { 85: { ...common, PropertyValue: { Real: { _value: `${n}` } } }, 76: { PropertyIdentifier: 76 } },
    ]),
);
/**
 * The trip through JSON leaves plain data that shares no object with the map, so a handler can't
 * pass by handing back the original.
 */
const partsOf = (map: PropertyMapRecord) =>
    JSON.parse(JSON.stringify([...SplitIntoParts(Object.entries(map), entry => entry)])) as object[];

function setUp(services?: Partial<ProgramServices>) {
    const folder = mkdtempSync(join(tmpdir(), 'export-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const { program, frontend } = FakeProgram(services);
    RegisterMapHandlers(program);
    async function send(channel: string, parts: object[], path?: string): Promise<void> {
        for (const part of parts) await program.shell.ask(frontend, channel, { ...part, path });
    }
    return {
        folder,
        frontend,
        send,
        // add returns the set itself, and its last element is the new path. That holds only while
        // the path isn't in the set already, since a repeated one would keep its old place.
        choose: (name: string) => [...program.state.exportDialogPaths.add(join(folder, name))].at(-1)!,
        exportTo: (path: string, parts: object[]) => send(BrokerNames.EVENT_MAIN_EXPORT, parts, path),
    };
}

it('writes the parts as the one indented text that the whole map gives', async () => {
    const { folder, choose, exportTo } = setUp();
    expect(partsOf(site).length).toBeGreaterThan(1);
    // The empty map has no members to write, so its whole text, '{}', comes from the finishing
    // step. It also replaces the file of the first round.
    for (const map of [site, {}]) {
        await exportTo(choose('SITE.JSON'), partsOf(map));
        expect(readFileSync(join(folder, 'SITE.JSON'), 'utf8')).toBe(JSON.stringify(map, null, 2));
    }
    // Nothing may be left beside the export once it is complete.
    expect(readdirSync(folder)).toEqual(['SITE.JSON']);
});

it('writes only where the dialog said, once, and keeps the earlier file when an export breaks off', async () => {
    const { folder, choose, exportTo } = setUp();
    const [first, second] = partsOf(site) as [object, object];
    const path = join(folder, 'a.json');
    writeFileSync(path, 'earlier');
    mkdirSync(join(folder, 'folder.json'));

    // Never chosen in the dialog, so it is refused although the folder exists and the name ends in
    // .json.
    await expect(exportTo(path, partsOf({}))).rejects.toThrow("isn't a place the Brindor may write");
    await expect(exportTo(choose('start.bat'), partsOf({}))).rejects.toThrow("isn't a .json file");
    // The choice and the ending are fine here; the export fails because a folder already has that
    // name.
    await expect(exportTo(choose('folder.json'), partsOf({}))).rejects.toThrow();
    // A part with index 1 and no export under way can't match any expected index and is refused.
    await expect(exportTo(path, [second])).rejects.toThrow('could not be read');
    // Both follow a good first part: one has index 5 where 1 is due, the other has entries that
    // can't be unpacked.
    for (const broken of [
        { ...second, index: 5 },
        { ...second, entries: 'text' },
    ])
        await expect(exportTo(choose('a.json'), [first, broken])).rejects.toThrow('could not be read');
    // The broken exports above used up their choices, so a new try needs the dialog again.
    await expect(exportTo(path, partsOf({}))).rejects.toThrow("isn't a place");

    expect(readFileSync(path, 'utf8')).toBe('earlier');
    expect(readdirSync(folder).sort()).toEqual(['a.json', 'folder.json']);
});

it('hands the report writer the whole map, and tells the window when the writer fails', async () => {
    const GenerateReports = vi.fn(() => Promise.reject(new Error('The disk is full.')));
    const { send, frontend } = setUp({ reports: { GenerateReports } });
    const parts = partsOf(site);
    // A page that was loaded again in between starts anew.
    await send(BrokerNames.EVENT_MAIN_GENERATE_REPORTS, [parts[0]!, ...parts]);
    // A single call with the complete map: the first part sent alone was dropped when index 0 came
    // again. The requests themselves succeed, because the handler doesn't wait for the writer.
    expect(GenerateReports.mock.calls).toEqual([[site, frontend]]);
    await vi.waitFor(() => expect(frontend.sent[0]?.payload).toEqual({ state: 'error', message: 'The disk is full.' }));
});
