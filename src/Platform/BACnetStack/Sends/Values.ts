import { datatypes, encodeApplicationValue, type ApplicationValue } from '../Codec/ApplicationValue';
import { EncodeError } from '../Codec/DecodeError';

// Values of the primitive datatypes as the system hands them over. Both functions give the tagged octets for the wire.

/** Octets of the numbers, whose raw form is little-endian: Unsigned, Signed, Real, Double, Enumerated. */
const numberWidths: Partial<Record<number, number>> = { 2: 4, 3: 4, 4: 4, 5: 8, 9: 4 };
const OCTET_STRING = 6;
const CHARACTER_STRING = 7;
const OBJECT_IDENTIFIER = 12;

/** A value in its raw form. */
export function rawValue(datatype: number, octets: Uint8Array): Uint8Array {
    const value = rawContent(datatype, octets);
    return encodeApplicationValue({ datatype, value } as ApplicationValue);
}

function rawContent(datatype: number, octets: Uint8Array): unknown {
    const width = datatype === OBJECT_IDENTIFIER ? 6 : (numberWidths[datatype] ?? octets.length);
    if (octets.length !== width) throw new EncodeError(`${octets.length} octets are no value of datatype ${datatype}.`);
    if (datatype === CHARACTER_STRING) return { characterSet: 0, octets };
    if (datatype === OBJECT_IDENTIFIER) {
        const raw = Buffer.from(octets);
        return { type: raw.readUInt16LE(0), instance: raw.readUInt32LE(2) };
    }
    // Everything else has the same octets as on the wire.
    const content = datatype in numberWidths ? octets.toReversed() : octets;
    return datatypes[datatype]?.content.get(content, 0, width);
}

const ANY = 255;
const FIRST_YEAR = 1900;
const LAST_YEAR = 2154;
const digits = /^\d+$/;
const decimal = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** Undefined where the text is no value of the datatype. */
const readers: Record<number, (text: string) => unknown> = {
    0: text => (/^(null)?$/i.test(text) ? null : undefined),
    1: text => (/^[01]$/.test(text) ? text === '1' : undefined),
    2: text => (digits.test(text) ? Number(text) : undefined),
    3: text => (/^-?\d+$/.test(text) ? Number(text) : undefined),
    4: readDecimal,
    5: readDecimal,
    [OCTET_STRING]: text => (/^x([\da-f]{2})*$/i.test(text) ? Buffer.from(text.slice(1), 'hex') : undefined),
    8: text => (/^b[01]*$/i.test(text) ? [...text.slice(1)].map(bit => bit === '1') : undefined),
    9: text => (digits.test(text) ? Number(text) : undefined),
    10: readDate,
    11: readTime,
    [OBJECT_IDENTIFIER](text) {
        const [, type, instance] = /^(\d+),(\d+)$/.exec(text) ?? [];
        return type && { type: Number(type), instance: Number(instance) };
    },
};

/** A value as the text of a write element. */
export function writtenValue(datatype: number, text: Uint8Array): Uint8Array {
    if (datatype === CHARACTER_STRING) return rawValue(datatype, text);
    const written = Buffer.from(text).toString();
    const value = readers[datatype]?.(written);
    if (value === undefined) throw new EncodeError(`"${written}" is no value of datatype ${datatype}.`);
    return encodeApplicationValue({ datatype, value } as ApplicationValue);
}

function readDecimal(text: string): number | undefined {
    const value = Number(text);
    return decimal.test(text) && Number.isFinite(value) ? value : undefined;
}

/** "2022-04-05 (2)": the weekday goes out as it is given. */
function readDate(text: string): ApplicationValue['value'] | undefined {
    const [, ...fields] = /^(\d{3,4})-(\d{1,3})-(\d{1,3}) \((\d{1,3})\)$/.exec(text) ?? [];
    const [year, month, day, weekday] = fields.map(Number);
    if (year === undefined || month === undefined || day === undefined || weekday === undefined) return undefined;
    if (year !== ANY && (year < FIRST_YEAR || year > LAST_YEAR)) return undefined;
    if (month !== ANY && (month < 1 || month > 12)) return undefined;
    if (day !== ANY && (day < 1 || day > daysIn(year, month))) return undefined;
    if (weekday !== ANY && (weekday < 1 || weekday > 7)) return undefined;
    return { year: year === ANY ? ANY : year - FIRST_YEAR, month, day, weekday };
}

/** Of a month in any year, or of any month: the most that there are. */
function daysIn(year: number, month: number): number {
    return new Date(Date.UTC(year === ANY ? 2000 : year, month === ANY ? 1 : month, 0)).getUTCDate();
}

const highestOfTime = [23, 59, 59, 99];

/** "16:25:50.90" */
function readTime(text: string): ApplicationValue['value'] | undefined {
    const [, ...fields] = /^(\d{1,3}):(\d{1,3}):(\d{1,3})\.(\d{2,3})$/.exec(text) ?? [];
    const [hour, minute, second, hundredths] = fields.map(Number);
    if (hour === undefined || minute === undefined || second === undefined || hundredths === undefined) return undefined;
    const fits = [hour, minute, second, hundredths].every((value, at) => value === ANY || value <= highestOfTime[at]!);
    return fits ? { hour, minute, second, hundredths } : undefined;
}
