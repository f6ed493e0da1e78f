/*
 * Checks the text that normalizePropertyValue makes of decoded property values. A table compares
 * chosen values with their exact wording, some built by hand as nodes and others decoded from
 * octets. The last test takes all shared property cases and looks for every leaf's text in the
 * result, so a datatype whose members get lost is noticed without a row of its own.
 */
import { expect, it } from 'vitest';
import { any, propertyCases, PropertyValue } from '../../test/Packets';
import { Datatype, DatatypeOf, MembersOf, type PacketNode } from '../Common/Packet';
import { normalizePropertyValue } from './ValueText';

/**
 * One slot of a priority array, with its priority beside the member that holds the value.
 */
const slot = (_priority: string, member: object) => ({ _priority, ...member });
const free = { Null: { _datatype: '0' } };
const slots = (...PriorityValue: PacketNode[]) => ({ PriorityArray: { PriorityValue } });
const octets = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');
/**
 * Takes a shared case by its name. An unknown name fails while the table is being built, before
 * any of its rows run.
 */
const decoded = (name: string) => {
    const { objectType, property, octets } = propertyCases.find(candidate => candidate.name === name)!;
    return PropertyValue(objectType, property, octets);
};

// Each row holds a name, the value and the expected text. Free slots are left out: with 1 free and
// 8 at 72.5, only "8: 72.5" remains, and nothing at all if every slot is free. An empty state text
// stays as "", since its place gives the state's number.
it.each<[string, PacketNode, string]>([
    ['an empty string', { _context: '3', CharacterString: { _datatype: '7', _length: '0' }, lastUpdated: 'now' }, ''],
    ['a text with its NUL', PropertyValue('device', 'object-name', 'AHU-1\0'), 'AHU-1'],
    ['a list with gaps', { ObjectIdentifier: [{ _text: 'a, 1' }, null!, { _text: 'b, 2' }], _size: 3 }, 'a, 1 | b, 2'],
    ['a bare number', { Enumerated: { _datatype: '9', _value: '37' } }, '37'],
    ['commanded slots', slots(slot('1', free), slot('8', { Real: { _text: '72.5' } })), '8: 72.5'],
    ['a priority array that nobody commands', slots(slot('1', free), slot('2', free)), ''],
    ['state texts at their places', PropertyValue('multi-state-value', 'state-text', ['Off', '', 'High', '']), 'Off | "" | High'],
    [
        'a weekly schedule',
        PropertyValue('schedule', 'weekly-schedule', octets('0e0f 0e b4071e0000 9101 b412000000 00 0f')),
        'Monday: none | Tuesday: 07:30:00.00 → 1, 18:00:00.00 → Null',
    ],
    [
        'a calendar',
        decoded('calendar date-list'),
        '2026-Sep-17 (Thu) | 2026-Sep-17 (Thu) to *-Odd months-Last day | Monday, last 7 days, any month',
    ],
    ['a date with its time', decoded('file modification-date'), '2026-Sep-17 (Thu) 14:30:05.00'],
    [
        'a reference',
        decoded('schedule list-of-object-property-references'),
        'Object Identifier: analogValue, 1; Property Identifier: presentValue; Device Identifier: device, 1001',
    ],
    ['a choice without a value', decoded('timer state-change-values'), '1.0 | 1 | No Value'],
    ['proprietary values of several types', PropertyValue(130, 513, Buffer.concat([any(2, 1), any(4, 2.5)])), '1 | 2.5'],
    ["what the decoder couldn't read", PropertyValue(130, 514, octets('0e 09 01 1a 0203 0f')), '(value not decoded)'],
])('words %s', (_, value, text) => expect(normalizePropertyValue(value)).toBe(text));

it('leaves out no member of any datatype', () => {
    // Lists a node's descendants depth first, each before its own members, which is the order the
    // text must follow. WeekNDay is left out with all below it, as its parts are worded anew.
    const leaves = (node: PacketNode): PacketNode[] =>
        MembersOf(node).flatMap(({ name, nodes }) => (name === 'WeekNDay' ? [] : nodes.flatMap(one => [one, ...leaves(one)])));
    for (const { name, objectType, property, octets, arrayIndex } of propertyCases) {
        const value = PropertyValue(objectType, property, octets, arrayIndex);
        let rest = normalizePropertyValue(value);
        for (const leaf of leaves(value)) {
            // Dates and unknown enumerations are worded differently from their `_text`, so a
            // search for it would prove nothing.
            const isReworded = DatatypeOf(leaf) === Datatype.Date || leaf._text?.startsWith('Unknown Enumeration');
            if (!leaf._text || isReworded) continue;
            expect(rest, name).toContain(leaf._text);
            // Goes on behind the text just found, so the order counts and repeats are told apart:
            // two leaves "1" need two places in the result.
            rest = rest.slice(rest.indexOf(leaf._text) + leaf._text.length);
        }
    }
});
