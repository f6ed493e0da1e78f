/*
 * Fills in the leaves of the decoded tree. Each leaf function changes the node it is given: it
 * sets `_datatype` to the datatype's number as text, then adds a wording and the parts of the
 * value, nearly all as strings. The callers pass values that are already read, so ranges aren't
 * checked here, and a number without a name is shown as itself. The text helpers for numbers and
 * octets serve these leaves, and names of enumerations come from a lookup whose hits are kept for
 * the life of the module.
 */
import { enumerationName } from '../../../Enumerations/Lookup';
import type { TreeNode } from './Type';

// The attributes of a leaf of the decoded tree. `_text` is the wording, `_value` the number.

const months = 'January February March April May June July August September October November December'.split(' ');
/**
 * The index is the month's number, so place 0 is empty and the two patterns land on 13 and 14. Any
 * other number finds undefined, and `dateLeaf` then shows the number.
 */
const monthTexts: readonly (string | undefined)[] = [undefined, ...months, 'Odd months', 'Even months'];
const dayPatterns: Record<number, string> = { 32: 'Last day', 33: 'Odd days', 34: 'Even days' };
const weekdays = [undefined, 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];
const ANY = 255;

export function nullLeaf(node: TreeNode): void {
    node._datatype = '0';
}

/**
 * The mask has a fixed width, and `_length` and `_encoding` are left out, so the leaf doesn't tell
 * how long the password is.
 */
export function passwordLeaf(node: TreeNode): void {
    node._datatype = '7';
    node._text = '********';
}

export function booleanLeaf(node: TreeNode, value: boolean): TreeNode {
    node._datatype = '1';
    node._text = value ? 'true' : 'false';
    node._value = value;
    return node;
}

/** Unsigned (2), Signed (3), Real (4) or Double (5). */
export function numberLeaf(node: TreeNode, datatype: string, text: string): TreeNode {
    node._datatype = datatype;
    node._text = text;
    node._value = text;
    return node;
}

/** The shortest decimal that gives the single value back. */
export function shortestReal(value: number): number {
    // A decimal of up to 6 digits survives single precision, so rounding to 6 finds it; with 7 not every one does.
    let digits = 6;
    // For the single nearest 0.1, 6 digits give 0.1, which rounds back to the same single, so the
    // loop doesn't run. The largest single needs 8 digits: 3.4028235e38. Nine are enough for every
    // single, which bounds the loop; NaN never equals itself and simply runs to that bound.
    let shortest = Number(value.toPrecision(digits));
    while (digits < 9 && Math.fround(shortest) !== value) shortest = Number(value.toPrecision(++digits));
    return shortest;
}

/** With at least one decimal place. */
export const realText = (value: number): string => doubleText(shortestReal(value), value);

/**
 * `String` drops the sign of -0, and so does the rounding in `shortestReal`; `realText` therefore
 * passes the unrounded value as `signOf`, and -0 becomes "-0.0".
 */
export function doubleText(value: number, signOf = value): string {
    const text = Object.is(signOf, -0) ? '-0' : String(value);
    // Infinity and NaN are no integers and stay as they are; 1e21 is one, but its text "1e+21"
    // must not get ".0" behind the exponent.
    return Number.isInteger(value) && !text.includes('e') ? `${text}.0` : text;
}

const octetTexts = Array.from({ length: 256 }, (_, octet) => octet.toString(16).padStart(2, '0').toUpperCase());

/** In upper case, without "0x": addresses go into keys as they are. */
export function hexText(octets: Uint8Array): string {
    let text = '';
    for (const octet of octets) text += octetTexts[octet]!;
    return text;
}

export function octetsLeaf(node: TreeNode, hex: string): TreeNode {
    node._datatype = '6';
    // Empty octets get no `_text` at all, only a `_length` of 0.
    if (hex !== '') node._text = `0x${hex}`;
    node._length = String(hex.length / 2);
    return node;
}

export function textLeaf(node: TreeNode, text: string, characterSet: number): TreeNode {
    node._datatype = '7';
    if (text !== '') node._text = text;
    node._length = String(characters(text));
    node._encoding = String(characterSet);
    return node;
}

function characters(text: string): number {
    let count = text.length;
    // Counts a surrogate pair as one character by taking off its first half: "😀" has a `length` of
    // 2 and counts 1.
    for (let at = 0; at < text.length; at++) if ((text.charCodeAt(at) & 0xfc00) === 0xd800) count--;
    return count;
}

export function bitsLeaf(node: TreeNode, bits: string): void {
    node._datatype = '8';
    node._text = `b${bits}`;
    node._length = String(bits.length);
    // The outer remainder turns 8 into 0 when the last octet is full: 5 bits leave 3 unused, 16
    // bits leave none.
    node._unusedBits = String((8 - (bits.length % 8)) % 8);
}

export function dateLeaf(node: TreeNode, year: number, month: number, day: number, weekday: number): void {
    const monthText = month === ANY ? 'Any' : (monthTexts[month] ?? month);
    const dayText = day === ANY ? 'Any' : (dayPatterns[day] ?? day);
    const weekdayText = weekday === ANY ? 'Any' : (weekdays[weekday] ?? weekday);
    const yearText = year === ANY ? 'Any' : year + 1900;
    node._datatype = '10';
    node._text = `${monthText}, ${dayText}, ${yearText}, ${weekdayText}`;
    node._year = String(year);
    // Year 126 gives 2026. For any year there is no full year to give, so the attribute is left
    // out.
    if (year !== ANY) node._yearFull = String(yearText);
    node._month = String(month);
    node._day = String(day);
    node._weekday = String(weekday);
}

function twoDigits(part: number): string {
    return part === ANY ? '**' : part < 10 ? `0${part}` : String(part);
}

export function timeLeaf(node: TreeNode, hour: number, minute: number, second: number, hundredths: number): void {
    node._datatype = '11';
    node._text = `${twoDigits(hour)}:${twoDigits(minute)}:${twoDigits(second)}.${twoDigits(hundredths)}`;
    node._hour = String(hour);
    node._minute = String(minute);
    node._second = String(second);
    node._hundredthSeconds = String(hundredths);
}

export function objectLeaf(node: TreeNode, type: number, instance: number): void {
    node._datatype = '12';
    node._text = `${treeName('BACnetObjectType', type) ?? type}, ${instance}`;
    node._objectType = String(type);
    node._objectInstance = String(instance);
}

export function enumerationLeaf(node: TreeNode, table: string | undefined, value: number): TreeNode {
    node._datatype = '9';
    node._text = (table && treeName(table, value)) ?? `Unknown Enumeration Value (${value})`;
    node._value = String(value);
    return node;
}

/** Names as the tree has them. Only names of the tables are kept: a device can send any number. */
const names = new Map<string, Map<number, string>>();

export function treeName(table: string, value: number): string | undefined {
    let known = names.get(table);
    if (!known) names.set(table, (known = new Map()));
    let name = known.get(value);
    if (name === undefined) {
        const found = enumerationName(table, value);
        // Returns before anything is stored, so an unknown number is looked up again each time and
        // takes no room in the map.
        if (!found) return undefined;
        // Turns `binary-input` into `binaryInput`.
        name = found.replace(/-(.)/g, (_dash, letter: string) => letter.toUpperCase());
        known.set(value, name);
    }
    return name;
}
