/*
 * Runs the user's enumerations and property ordering against real files in a temporary folder.
 * `start` and `load` build new tables over the same `path`, so a second `start` within a case
 * shows what has reached the file and what lived only in memory. What the code reports is gathered
 * in `log` and compared line by line. The folder, the path and the log are made anew before each
 * case.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { defaultBACnetEnumerations } from '../../Enumerations/NameTables';
import { defaultPropertyOrdering } from '../../Enumerations/PropertyOrdering';
import { CreateEnumerations } from '../BACnetEnumerations';
import { CreateLogger } from '../Logger';
import { CreatePropertyOrdering } from '../PropertyOrdering';
import { LoadBACnetEnumerations, SaveBACnetEnumerations } from './BACnetEnumerations';
import { LoadPropertyOrdering } from './PropertyOrdering';

let folder: string;
let path: string;
let log: string[];
/**
 * The leading time is cut off, so that whole lines can be compared.
 */
const logger = CreateLogger('info', ({ line }) => void log.push(line.replace(/^\S+Z /, '')));

/** A process that starts now. */
const start = () =>
    CreateEnumerations(
        () => LoadBACnetEnumerations(path, logger),
        tables => SaveBACnetEnumerations(tables, path, logger),
    );
/**
 * Text goes into the file as it stands, which lets a case write damaged JSON; anything else is
 * serialized first.
 */
const write = (table: unknown) => writeFileSync(path, typeof table === 'string' ? table : JSON.stringify(table));
const stored = () => JSON.parse(readFileSync(path, 'utf8')) as unknown;

beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'tables-'));
    path = join(folder, 'table.json');
    log = [];
});
afterEach(() => rmSync(folder, { recursive: true }));

describe("the user's enumerations", () => {
    it('start as the installed table, in a folder that may not exist yet', () => {
        // The "documents" folder is not created here: loading has to do that before it can write
        // the table.
        path = join(folder, 'documents', 'table.json');
        expect(start().GetValueByName('analog-input', 'BACnetObjectType')).toBe(0);
        expect(stored()).toEqual(defaultBACnetEnumerations);
        expect(readFileSync(path, 'utf8')).toMatch(/^\{\n {2}"en": \{\n/);
        expect(log).toEqual([`INFO File ${path} does not exist. Creating it.`]);
    });

    it('add to the installed ones and never replace a name', () => {
        // Each entry tries one rule: 0 has a standard name already, 38 is a withdrawn one, 200 is
        // new, 201 claims a name that belongs to 0, "x" is no number, and 202 and "Broken" hold
        // values of the wrong kind.
        write({
            en: {
                BACnetObjectType: {
                    0: 'mine',
                    38: 'network-security',
                    200: 'chiller',
                    201: 'analog-input',
                    x: 'no number',
                    202: 7,
                },
                BACnetPropertyIdentifier: { 513: 'filter-age' },
                VendorModes: { 1: 'eco' },
                Broken: null,
            },
            fr: { BACnetObjectType: { 0: 'entree' } },
        });
        const before = readFileSync(path, 'utf8');
        const tables = start();
        const name = (value: number | string, type = 'BACnetObjectType', language?: string) =>
            tables.GetNameByValue(value, type, language);
        // The value may be given as text, as with "200". The withdrawn 38 and the unusable 202
        // both answer false.
        expect([0, '200', 38, 202].map(value => name(value))).toEqual(['analog-input', 'chiller', false, false]);
        expect([name(513, 'BACnetPropertyIdentifier'), name(1, 'VendorModes'), name(0, 'BACnetObjectType', 'fr')]).toEqual([
            'filter-age',
            'eco',
            'entree',
        ]);
        // 201 carries this name in the file too, but the standard value keeps it.
        expect(tables.GetValueByName('analog-input', 'BACnetObjectType')).toBe(0);
        // Only the withdrawn value is worth a line; the unusable entries are passed over silently.
        expect(log).toEqual([
            `INFO BACnetObjectType 38 (network-security) is no longer in the standard. Ignoring it in ${path}.`,
        ]);
        // Loading a usable file must not rewrite it, not even to drop the ignored entries.
        expect(readFileSync(path, 'utf8')).toBe(before);
    });

    it('keep a removed value that the user named himself', () => {
        // The same number as in the case above, but under another name: only the pair of 38 and
        // its former standard name is ignored.
        write({ en: { BACnetObjectType: { 38: 'gateway' } } });
        expect(start().GetNameByValue(38, 'BACnetObjectType')).toBe('gateway');
    });

    // The first text fails on its trailing comma. The last two are valid JSON and still no table,
    // so parsing without an error is not enough.
    it.each(['{"en": {"BACnetObjectType": {"200": "chiller"},}}', '', '[]', 'null'])(
        'keep a damaged file beside the new one: %j',
        text => {
            write(text);
            expect(start().GetNameByValue(8, 'BACnetObjectType')).toBe('device');
            // Exactly one copy may be left, with the damaged text unchanged, while the table's own
            // name holds the defaults.
            const kept = readdirSync(folder).filter(file => file.endsWith('.bak'));
            expect(kept.map(file => readFileSync(join(folder, file), 'utf8'))).toEqual([text]);
            expect(stored()).toEqual(defaultBACnetEnumerations);
            expect(log).toEqual([
                expect.stringContaining(`ERROR Error reading ${path}: `),
                'WARN Re-creating BACnet Enumerations file from the defaults.',
            ]);
        },
    );

    it('stay where they are when they cannot be read at the moment', () => {
        // A folder under the file's name makes reading fail although something is there, which
        // must not be taken for a missing or a damaged file.
        mkdirSync(path);
        expect(start().GetNameByValue(8, 'BACnetObjectType')).toBe('device');
        expect(readdirSync(folder)).toEqual(['table.json']);
        // Saving would have to read the file first to merge with it. That fails, so the new name
        // is refused and nothing is moved aside or overwritten.
        expect(start().AddCustomEnumeration('chiller', 200, 'BACnetObjectType')).toBe(false);
        expect(readdirSync(folder)).toEqual(['table.json']);
    });

    it('take a new name at once and for good, but not in place of a standard one', () => {
        const tables = start();
        // After this lookup the tables are certainly loaded, so the write that follows is a change
        // they haven't seen.
        expect(tables.GetValueByName('present-value', 'BACnetPropertyIdentifier')).toBe(85);
        write({ en: { BACnetObjectType: { 201: 'added by hand meanwhile' } } });
        // Renaming a standard value succeeds, but it holds for this process alone, as the later
        // start shows.
        expect(tables.AddCustomEnumeration('reading', 85, 'BACnetPropertyIdentifier')).toBe(true);
        expect(tables.AddCustomEnumeration('chiller', 200, 'BACnetObjectType')).toBe(true);
        expect(tables.AddCustomEnumeration('x', 1, 'NoSuchTable')).toBe(false);
        expect(tables.GetNameByValue(85, 'BACnetPropertyIdentifier')).toBe('reading');
        expect(tables.GetValueByName('reading', 'BACnetPropertyIdentifier')).toBe(85);
        // The earlier name has to go from the reverse lookup as well, or two names would lead to
        // 85.
        expect(tables.GetValueByName('present-value', 'BACnetPropertyIdentifier')).toBe(false);

        const later = start();
        expect(later.GetNameByValue(85, 'BACnetPropertyIdentifier')).toBe('present-value');
        expect(later.GetNameByValue(200, 'BACnetObjectType')).toBe('chiller');
        // The save merged with the file as it was by then, so the entry written by hand outlived
        // it.
        expect(later.GetNameByValue(201, 'BACnetObjectType')).toBe('added by hand meanwhile');
    });
});

describe("the user's property ordering", () => {
    const load = () => {
        const error = (text: string) => void log.push(`error: ${text}`);
        return CreatePropertyOrdering(() => LoadPropertyOrdering(path, { error, log: text => void log.push(String(text)) }));
    };

    it('adds properties and fields, and gives the rest the defaults', () => {
        // 77 sets both fields of an installed property, 600 gives only a weight, 601 has an
        // unusable weight, and 602 is no entry at all.
        write({ 77: { weight: 1, sticky: false }, 600: { weight: 0 }, 601: { sticky: true, weight: null }, 602: 'first' });
        const { GetPropertyWeight: weight, GetPropertySticky: sticky } = load();
        expect(weight(77)).toBeLessThan(weight('85'));
        expect(Math.min(...Object.values(defaultPropertyOrdering).map(entry => entry.weight))).toBe(weight(77));
        // 77 stays sticky against the file's false, since installed fields win. Where no usable
        // weight is given it becomes 10000, as for 601, 602 and the unlisted 603; 600 keeps its
        // weight of 0, which must not pass for a missing one.
        expect([sticky(77), weight(600), sticky(600), weight(601), sticky(601), weight(602), weight(603)]).toEqual([
            true,
            0,
            false,
            10000,
            true,
            10000,
            10000,
        ]);
    });

    it('is made anew from a damaged file, which stays', () => {
        write('{');
        expect(load().GetPropertyWeight(77)).toBe(defaultPropertyOrdering[77]?.weight);
        expect(stored()).toEqual(defaultPropertyOrdering);
        // The new table and the damaged file kept beside it.
        expect(readdirSync(folder)).toHaveLength(2);
        expect(log).toEqual([expect.stringContaining(`error: Error reading ${path}: `), 'Re-creating Property Ordering file.']);
    });
});
