/*
 * Compares the program's enumeration names with the names that tshark prints for the same numbers.
 * The first test reads tshark's own value listing; the second builds a frame for each remaining
 * enumerated value and reads the name out of the decoded text. Both hand what they find to
 * `differ`, which lets spelling and the known differences pass. tshark has to be runnable on the
 * machine.
 */
import { expect, it } from 'vitest';
import { RunTool } from '../../test/Machine';
import { propertyFrame } from '../Platform/BACnetStack/testing/Frames';
import { tsharkDecode } from '../Platform/BACnetStack/testing/Tshark';
import { enumerationName, objectProperties } from './Lookup';
import { defaultBACnetEnumerations } from './NameTables';

/** Where tshark says something else, and why it isn't followed. */
const differences: Record<string, Record<string, number[]>> = {
    BACnetObjectType: { 'taken out of the standard': [38] },
    BACnetPropertyIdentifier: {
        'renamed in 2024': [64, 169, 170, 171, 172],
        'never given out, or taken back before it was used': [18, 194, 198, 199, 200, 201, 216, 217, 466],
        'not the identifier of clause 21': [
            0, 5, 23, 24, 122, 130, 149, 150, 400, 401, 402, 403, 404, 405, 406, 411, 489, 4194311, 4194315,
        ],
    },
    BACnetErrorCode: { 'taken back': [33] },
    BACnetLifeSafetyMode: { misspelt: [13] },
    BACnetLockStatus: { 'one name short': [2, 3] },
    BACnetNetworkPortCommand: { 'renamed in 2024': [3] },
    BACnetNetworkType: { 'not the identifier of clause 21': [5, 9] },
};
/** tshark shows their numbers alone. */
const nameless = [
    'BACnetAccessCredentialDisable',
    'BACnetAccessEvent',
    'BACnetAuthenticationStatus',
    'BACnetBinaryLightingPV',
    'BACnetBinaryPV',
    'BACnetPolarity',
    'BACnetVTClass',
];
/** How tshark spells units. */
const spelling = [
    [/\bSq\b/, 'square'],
    [/\bKg/, 'kilogram'],
    [/\bFeed\b/, 'feet'],
    [/^KWatt/, 'kilowatt'],
    [/\bMin$/, 'minute'],
    [/^Lux$/, 'luxes'],
    [/^Watt$/, 'watts'],
    [/^Relative/, 'percent relative'],
    [/Obstruction/, 'obscuration'],
] as const;

/**
 * Leaves letters and digits, so "Active Text" equals "active-text". An undefined name becomes
 * empty text and shows up as a difference instead of throwing.
 */
const letters = (text = '') => text.toLowerCase().replaceAll(/[^a-z0-9]/g, '');

/**
 * Gives an empty list or one message, so callers can `flatMap` it and a failing test lists every
 * mismatch together.
 */
function differ(table: string, value: number, shown: string): string[] {
    const ours = enumerationName(table, value);
    // The replacements run one after another on the same text: "Sq Feed" becomes "square Feed",
    // then "square feet".
    const theirs = spelling.reduce((text, [word, standard]) => text.replace(word, standard), shown);
    const isKnown = Object.values(differences[table] ?? {}).some(numbers => numbers.includes(value));
    return isKnown || letters(ours) === letters(theirs) ? [] : [`${table} ${value}: ${ours}, tshark: ${shown}`];
}

/**
 * The second test skips these tables too, because the first has compared them already.
 */
const listed: Record<string, string> = {
    'bacapp.objectType': 'BACnetObjectType',
    'bacapp.property_identifier': 'BACnetPropertyIdentifier',
    'bacapp.error_class': 'BACnetErrorClass',
    'bacapp.error_code': 'BACnetErrorCode',
    'bacapp.abort_reason': 'BACnetAbortReason',
    'bacapp.reject_reason': 'BACnetRejectReason',
};

it('tshark lists the same names for the same numbers', () => {
    const lines = RunTool('tshark', ['-G', 'values']).toString('latin1').split('\n');
    const values = lines.map(line => line.split('\t')).filter(([, field = '']) => field in listed);
    expect(values.flatMap(([, field, value, name]) => differ(listed[field!]!, Number(value), name!))).toEqual([]);
    // Without this, a tshark that no longer lists one of the fields would pass, as there would be
    // nothing to compare.
    expect(new Set(values.map(([, field]) => field)).size).toBe(Object.keys(listed).length);
});

it('tshark shows the same names for the values of enumerated properties', () => {
    const tables = defaultBACnetEnumerations.en!;
    const values = new Map<string, { table: string; value: number; objectType: number; property: number }>();
    for (const objectType of Object.keys(tables.BACnetObjectType!).map(Number)) {
        // The map key leaves out the object type, so a property shared by several types is asked
        // once per value.
        for (const [property, { PrimitiveDatatype, ReducedDatatype: table }] of objectProperties(objectType)!) {
            if (PrimitiveDatatype !== 'Enumerated' || Object.values(listed).includes(table)) continue;
            for (const value of Object.keys(tables[table]!).map(Number))
                values.set(`${table} ${property} ${value}`, { table, value, objectType, property });
        }
    }
    const asked = [...values.values()];
    const frames = asked.map(({ value, objectType, property }) => {
        // Application tag 9 (enumerated) with a length of 2, then the value, high octet first: 300
        // gives 0x92 0x01 0x2c. Two octets reach up to 65535.
        const octets = Uint8Array.of(0x92, value >> 8, value & 0xff);
        return propertyFrame({ name: '', outline: '', objectType, property, octets });
    });
    // Starts with each table asked about and loses those for which a name was shown. The rest must
    // equal `nameless`, which therefore has to stay sorted.
    const unnamed = new Set(asked.map(({ table }) => table));
    const unexpected = tsharkDecode(frames).flatMap(({ lines }, index) => {
        const { table, value } = asked[index]!;
        // "event-state:  fault (1)", "Present Value (enum value): unlock", or a number without a name
        const line = lines[lines.findIndex(text => text.includes('Opening Tag')) + 1]!;
        // The text after the colon must begin with a letter, so a bare number yields undefined and
        // isn't compared.
        const shown = /: +([a-z].*?)(?: \(\d+\))?$/i.exec(line)?.[1];
        if (!shown) return [];
        unnamed.delete(table);
        return differ(table, value, shown);
    });
    expect(unexpected).toEqual([]);
    expect([...unnamed].toSorted()).toEqual(nameless);
});
