/*
 * Builds the reference from its prose once and checks the result: completeness, search, the
 * descriptions of properties, and the layout of datatypes. BuildReference gives the generated
 * files by path, `holes` for missing pages and `faults` for errors in the prose, and most tests
 * read from that one build. The last two build again from a temporary copy, which one of them
 * damages on purpose.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { copyFolder } from '../../scripts/copy.mjs';
import { BuildReference } from '../../scripts/reference/Build';
import type { HelpSearchIndex, ReferenceManifest, ReferenceSearchIndex } from '../../src/PageCommon/BACnetReference/Records';
import { ResolvePropertyHelp } from '../../src/PageCommon/BACnetReference/ResolveHelp';
import { SearchReference } from '../../src/PageCommon/BACnetReference/Search';
import { ListAllAsLinks } from '../fakes/CloudFolder';

const prose = join(import.meta.dirname, '..', '..', 'reference');
/**
 * Runs while the module loads, so an exception here fails the whole file and not a single test.
 */
const { files, holes, faults } = BuildReference(prose);
/**
 * A wrong name gives undefined, on which JSON.parse throws, so a missing file can't pass
 * unnoticed.
 */
const read = <Content>(name: string) => JSON.parse(files.get(`ReferenceGuide/${name}`)!) as Content;

// Compared together, so that a failure prints the names of both holes and faults.
it('is whole', () => expect([holes, faults]).toEqual([[], []]));

it.each([
    ['override', 'Priority_Array'],
    ['release', 'Relinquish_Default'],
    ['setpoint', 'Setpoint'],
    ['reboot', 'ReinitializeDevice'],
    ['mstp', 'MS/TP'],
    ['bbmd', 'BACnet/IP'],
    ['unknown-property', 'BACnetErrorCode'],
    ['write-access-denied', 'BACnetErrorCode'],
    ['DS-RP-B', 'Data sharing (DS)'],
    ['why does my write not work', 'Command prioritization'],
    ['no devices found', 'Connecting to a network'],
    ['device offline', "When a device doesn't answer"],
    ['my schedule is not working', 'Scheduling'],
    ['value not updating', 'Change of value'],
    ['duplicate instance', 'Object_Identifier'],
    ['write not working', 'Overriding and releasing'],
    ['kWh', 'Accumulator'],
    ['m3/h', 'BACnetEngineeringUnits'],
    ['B-GW', 'B-GW: gateway'],
    ['controller keeps going offline', "When a device doesn't answer"],
    ['bbmd problem', 'BACnet/IP'],
    ['who writes', 'Who writes a value'],
    ['device does not answer', "When a device doesn't answer"],
])('who types "%s" finds "%s" among the first three', (query, title) => {
    const manifest = read<ReferenceManifest>('manifest.json');
    const help = read<HelpSearchIndex>('help/search-index.json');
    // Search covers the reference and the help at once, so both indexes are merged, as are the
    // page lists below. For a page in both, the help's entry wins.
    const index = { pages: { ...read<ReferenceSearchIndex>('search-index.json').pages, ...help.index.pages } };
    const found = SearchReference({ ...manifest, pages: [...manifest.pages, ...help.pages] }, query, index);
    // Titles must match in full: a page whose title merely contains the expected words does not
    // count.
    expect(found.slice(0, 3).map(({ page }) => page.title)).toContain(title);
});

/**
 * The manifest of the frontend, which is a different file from the guide's manifest read above.
 */
const main = JSON.parse(files.get('Frontend/reference/manifest.json')!) as ReferenceManifest;
const pageOf = (title: string) => main.pages.find(page => page.title === title)!;
/** What stands in the property's row, above "Write". */
const rowText = (type: number | string, property: number | string) => ResolvePropertyHelp(main, type, property)!.description;

it('names the unit of each time in the row of its property', () => {
    // The lookahead leaves out names with 'window_samples', which are a count and not a time,
    // while other names with 'window' still match.
    const isTime = /time|interval|delay|period|duration|window(?!_samples)/i;
    const times = Object.entries(main.objectProperties!).flatMap(([type, properties]) =>
        Object.entries(properties)
            .filter(([, { name, datatype }]) => /^(Unsigned|INTEGER)/.test(datatype) && isTime.test(name))
            .map(([property, { name }]) => `${name} of ${type}: ${rowText(type, property)}`),
    );
    // Guards the next check, which an empty list would pass.
    expect(times.length).toBeGreaterThan(100);
    // There is no word boundary before 'seconds', so 'milliseconds' passes as well.
    expect(times.filter(text => !/seconds?\b|minutes|names the unit/.test(text))).toEqual([]);
});

// The same property can differ by object type: Interval_Offset counts minutes on a Device and
// hundredths of a second on a Trend Log. A description shared by name alone would fail here.
it.each([
    ['Loop', 'Update_Interval', 'in milliseconds'],
    ['Analog Input', 'Update_Interval', 'in hundredths of a second'],
    ['Device', 'Interval_Offset', 'How many minutes'],
    ['Trend Log', 'Interval_Offset', 'How many hundredths of a second'],
    ['Trend Log', 'Record_Count', 'writing 0 deletes them all for good'],
    ['Network Port', 'Out_Of_Service', 'can cut the device off'],
    ['Life Safety Point', 'Mode', 'can disable the detection of fire'],
])('on the object type %s, the row of %s says "%s"', (type, property, words) =>
    expect(rowText(pageOf(type).objectType!, pageOf(property).propertyIdentifier!)).toContain(words),
);

it('defines a datatype by its members, each below the one that holds it', () => {
    // No-break spaces, because Markdown strips ordinary leading spaces or takes four of them for a
    // code block.
    const indent = '\u00a0'.repeat(4);
    // Each level adds one indent: 'result' stands at four spaces and its member 'error-class' at
    // eight.
    expect(files.get('ReferenceGuide/wiki/datatypes/BACnetHealth.md')).toContain(
        [
            '## Definition\n\nThese members',
            `${indent}**timestamp** [0]: [BACnetDateTime](BACnetDateTime.md)`,
            `${indent}**result** [1]: these members`,
            `${indent}${indent}**error-class**: [BACnetErrorClass](../enumerations/BACnetErrorClass.md)`,
        ].join('\n'),
    );
});

it('is whole in a folder that a cloud service keeps, and can be copied from there', () => {
    const copy = mkdtempSync(join(tmpdir(), 'brindor-prose-'));
    // Registered before anything can fail, so the folder is removed in that case too.
    onTestFinished(() => rmSync(copy, { recursive: true }));
    // Has to come before the copy, so that copying already meets the altered listing.
    ListAllAsLinks();
    copyFolder(prose, copy);
    expect(BuildReference(copy).holes).toEqual([]);
});

it('finds what is missing or wrong in the prose', () => {
    const copy = mkdtempSync(join(tmpdir(), 'brindor-prose-'));
    onTestFinished(() => rmSync(copy, { recursive: true }));
    copyFolder(prose, copy);
    rmSync(join(copy, 'profiles', 'b-aws.md'));
    // Holds four faults: a link to no page, a link to no heading, a heading that stands twice and
    // a heading with a link in it. The file written next adds the fifth.
    writeFileSync(
        join(copy, 'concepts', 'trending.md'),
        '# Trending\n\nText.\n\nA [[objects/nothing]], the [[concepts/trending#none]].\n\n## A\n\n## A\n\n## [b](c.md)\n',
    );
    writeFileSync(join(copy, 'properties', 'zz.md'), '# no-property\n\nText.\n');
    const built = BuildReference(copy);
    expect(built.holes).toEqual(['profiles/b-aws']);
    // The list is compared whole and in order, so an additional fault fails the test as much as a
    // missing one.
    expect(built.faults).toEqual([
        expect.stringContaining('no-property: nothing has this name'),
        expect.stringContaining('[[objects/nothing]] leads nowhere'),
        expect.stringContaining('[[concepts/trending#none]] names no heading of that page'),
        expect.stringContaining('"b" holds a link'),
        expect.stringContaining('"A" stands twice'),
    ]);
});
