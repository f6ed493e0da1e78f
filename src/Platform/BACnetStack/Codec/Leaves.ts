import { enumerationName } from '../../../Enumerations/Lookup';

// What stands between the braces of a leaf of the decoded tree. `_text` is the wording, `_value` the number.

const months = 'January February March April May June July August September October November December'.split(' ');
const monthTexts: readonly (string | undefined)[] = [undefined, ...months, 'Odd months', 'Even months'];
const dayPatterns: Record<number, string> = { 32: 'Last day', 33: 'Odd days', 34: 'Even days' };
const weekdays = [undefined, 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];
const ANY = 255;

export const nullLeaf = '"_datatype":"0"';
export const passwordLeaf = '"_datatype":"7","_text":"********"';

export function booleanLeaf(value: boolean): string {
    return value ? '"_datatype":"1","_text":"true","_value":true' : '"_datatype":"1","_text":"false","_value":false';
}

/** Unsigned (2), Signed (3), Real (4) or Double (5). */
export function numberLeaf(datatype: number, text: string): string {
    return `"_datatype":"${datatype}","_text":"${text}","_value":"${text}"`;
}

/** The shortest decimal that gives the single value back. */
export function shortestReal(value: number): number {
    // A decimal of up to 6 digits survives single precision, so rounding to 6 finds it; with 7 not every one does.
    let digits = 6;
    let shortest = Number(value.toPrecision(digits));
    while (digits < 9 && Math.fround(shortest) !== value) shortest = Number(value.toPrecision(++digits));
    return shortest;
}

/** With at least one decimal place. */
export const realText = (value: number): string => doubleText(shortestReal(value), value);

export function doubleText(value: number, signOf = value): string {
    const text = Object.is(signOf, -0) ? '-0' : String(value);
    return Number.isInteger(value) && !text.includes('e') ? `${text}.0` : text;
}

export function octetsLeaf(hex: string): string {
    return hex === '' ? '"_datatype":"6","_length":"0"' : `"_datatype":"6","_text":"0x${hex}","_length":"${hex.length / 2}"`;
}

export function textLeaf(text: string, characterSet: number): string {
    if (text === '') return `"_datatype":"7","_length":"0","_encoding":"${characterSet}"`;
    return `"_datatype":"7","_text":${JSON.stringify(text)},"_length":"${characters(text)}","_encoding":"${characterSet}"`;
}

function characters(text: string): number {
    let count = text.length;
    for (let at = 0; at < text.length; at++) if ((text.charCodeAt(at) & 0xfc00) === 0xd800) count--;
    return count;
}

export function bitsLeaf(bits: string): string {
    return `"_datatype":"8","_text":"b${bits}","_length":"${bits.length}","_unusedBits":"${(8 - (bits.length % 8)) % 8}"`;
}

export function dateLeaf(year: number, month: number, day: number, weekday: number): string {
    const monthText = month === ANY ? 'Any' : (monthTexts[month] ?? month);
    const dayText = day === ANY ? 'Any' : (dayPatterns[day] ?? day);
    const weekdayText = weekday === ANY ? 'Any' : (weekdays[weekday] ?? weekday);
    const yearText = year === ANY ? 'Any' : year + 1900;
    const yearFull = year === ANY ? '' : `"_yearFull":"${yearText}",`;
    return `"_datatype":"10","_text":"${monthText}, ${dayText}, ${yearText}, ${weekdayText}","_year":"${year}",${yearFull}"_month":"${month}","_day":"${day}","_weekday":"${weekday}"`;
}

function twoDigits(part: number): string {
    return part === ANY ? '**' : part < 10 ? `0${part}` : String(part);
}

export function timeLeaf(hour: number, minute: number, second: number, hundredths: number): string {
    return `"_datatype":"11","_text":"${twoDigits(hour)}:${twoDigits(minute)}:${twoDigits(second)}.${twoDigits(hundredths)}","_hour":"${hour}","_minute":"${minute}","_second":"${second}","_hundredthSeconds":"${hundredths}"`;
}

export function objectLeaf(type: number, instance: number): string {
    return `"_datatype":"12","_text":"${treeName('BACnetObjectType', type) ?? type}, ${instance}","_objectType":"${type}","_objectInstance":"${instance}"`;
}

export function enumerationLeaf(table: string | undefined, value: number): string {
    const text = (table && treeName(table, value)) ?? `Unknown Enumeration Value (${value})`;
    return `"_datatype":"9","_text":"${text}","_value":"${value}"`;
}

/** Names as the tree has them. Only names of the tables are kept: a device can send any number. */
const names = new Map<string, Map<number, string>>();

export function treeName(table: string, value: number): string | undefined {
    let known = names.get(table);
    if (!known) names.set(table, (known = new Map()));
    let name = known.get(value);
    if (name === undefined) {
        const found = enumerationName(table, value);
        if (!found) return undefined;
        name = found.replace(/-(.)/g, (_dash, letter: string) => letter.toUpperCase());
        known.set(value, name);
    }
    return name;
}
