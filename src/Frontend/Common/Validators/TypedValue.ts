/** What is wrong with a value as it was typed, by its datatype. The client takes the texts by the same rules, but only after Send. */
import { DateOctets, FIRST_YEAR, LAST_YEAR, TimeOctets, WeekdayOf } from '../../../Common/DateTimeText';
import { SubnetMaskOctets } from '../../../Common/Ipv4';
import { Datatype } from '../../../Common/Packet';
import { BOUNDS, HexToOctets, IsFiniteNumber, IsIntegerInRange, MAX_UINT32, type Bounds } from '../../../Common/taskParameters';

/**
 * Answers the empty text when the value is fine, or else the problem. As the empty text is falsy,
 * checks are chained with || and the first problem is the one shown.
 */
type Check = (text: string) => string;

const unless = (holds: unknown, message: string) => (holds ? '' : message);

/**
 * The form is tested before the range, so that "1e3" is refused as no whole number and not
 * converted to 1000.
 */
const wholeNumber = (text: string, form: RegExp, message: string, { min, max }: Bounds) =>
    unless(form.test(text), message) || unless(IsIntegerInRange(text, min, max), `Must be from ${min} to ${max}`);
const fromZero = (text: string, max: number) => wholeNumber(text, /^\d+$/, 'Must be a non-negative integer', { min: 0, max });

const number: Check = text =>
    unless(IsFiniteNumber(text), text.includes(',') ? 'Must be a number, with a point as in 21.5' : 'Must be a number');

/**
 * Rounds to single precision to see what a Real would keep: 3.5e38 becomes Infinity and 1e-50
 * becomes 0, and both are refused. A typed 0 passes. The plain number check goes first, or a word
 * would be reported as too large, since NaN is not finite either.
 */
function real(text: string): string {
    const single = Math.fround(Number(text));
    return (
        number(text) ||
        unless(Number.isFinite(single), 'Too large for a Real, which ends at 3.4e38') ||
        unless(single !== 0 || Number(text) === 0, 'Too small for a Real, which would hold 0')
    );
}

/**
 * The parsers answer either the octets or a text that says what is wrong, so a string here is the
 * problem itself.
 */
const octetsOr = (octets: Uint8Array | string) => (typeof octets === 'string' ? octets : '');

export const DescribeDateProblem: Check = text => octetsOr(DateOctets(text.trim()));

export function DescribeTimeProblem(typed: string): string {
    const text = typed.trim();
    // "7:5" could be five past seven or half past.
    const isWhole = text.includes('*') || /^\d{1,2}:\d\d(:\d\d(\.\d{1,3})?)?$/.test(text);
    // A text with a * skips the form check and is left to TimeOctets, as is one that has the full
    // form.
    return unless(isWhole, 'Time must be HH:MM or HH:MM:SS.hh, with * for any part') || octetsOr(TimeOctets(text));
}

/** Of what a clock shows, which is one day and no pattern. */
export function DescribeClockDateProblem(typed: string): string {
    // The split may use the untrimmed text, because Number ignores blanks around the digits.
    const [year, month, day] = /^\d{4}-\d\d?-\d\d?$/.test(typed.trim()) ? typed.split('-').map(Number) : [];
    // A month or day of 0 is falsy and gets this message too, as in 2026-00-10.
    if (!year || !month || !day) return 'Date must be YYYY-MM-DD, as in 2026-09-16';
    return (
        unless(year >= FIRST_YEAR && year <= LAST_YEAR, `The year must be from ${FIRST_YEAR} to ${LAST_YEAR}`) ||
        unless(WeekdayOf(year, month, day), `Date doesn't exist: ${typed.trim()}`)
    );
}

/**
 * The hour may have one digit, so 9:30 passes, while 24:00 and 9:5 do not.
 */
export const DescribeClockTimeProblem: Check = typed =>
    unless(/^([01]?\d|2[0-3])(:[0-5]\d){1,2}$/.test(typed.trim()), 'Time must be HH:MM or HH:MM:SS, from 00:00 to 23:59:59');

function describeClockDateTimeProblem(typed: string): string {
    // Splits at the first T or run of blanks, so 2026-09-16T14:30 and 2026-09-16 14:30 give the
    // same two parts. Without a match both parts are undefined.
    const [, date, time] = /^(\S+?)(?:T|\s+)(\S+)$/.exec(typed.trim()) ?? [];
    if (!date || !time) return 'Must be a date and a time, as in 2026-09-16 14:30:00';
    return DescribeClockDateProblem(date) || DescribeClockTimeProblem(time);
}

export const NOT_A_MASK = 'Must be a subnet mask like 255.255.255.0: ones, then zeros';

/**
 * With satisfies, the keys stay literal, and TextPattern can be derived from them as a union of
 * names.
 */
export const PATTERN_PROBLEMS = {
    /** A * stands for any part. */
    date: DescribeDateProblem,
    time: DescribeTimeProblem,
    clockDate: DescribeClockDateProblem,
    clockTime: DescribeClockTimeProblem,
    clockDateTime: describeClockDateTimeProblem,
    subnetMask: text => unless(SubnetMaskOctets(text.trim()), NOT_A_MASK),
} satisfies Record<string, Check>;
export type TextPattern = keyof typeof PATTERN_PROBLEMS;

/**
 * A colon or a comma may part the two numbers: "8:1001" and "8, 1001" both give type 8 and
 * instance 1001.
 */
function objectIdentifier(text: string): string {
    const [, type, instance] = /^(\d+)\s*[:,]\s*(\d+)$/.exec(text.trim()) ?? [];
    const fits = IsIntegerInRange(type, 0, BOUNDS.objectType.max) && IsIntegerInRange(instance, 0, BOUNDS.instance.max);
    return unless(fits, 'Must be an object type and an instance, as in 8:1001');
}

/**
 * Keyed by datatype number. A datatype without an entry is not checked, and
 * DescribeTypedValueProblem answers the empty text for it. The second argument matters to the two
 * fromZero entries only.
 */
const CHECKS: Partial<Record<number, (text: string, maxUnsigned: number) => string>> = {
    [Datatype.Boolean]: text => unless(/^\s*(true|false|[01])\s*$/i.test(text), 'Must be true or false'),
    [Datatype.UnsignedInteger]: fromZero,
    [Datatype.SignedInteger]: text => wholeNumber(text, /^-?\d+$/, 'Must be an integer', BOUNDS.int32),
    [Datatype.Real]: real,
    [Datatype.Double]: number,
    // A leading 0x or x is cut off before the parse, so 0x0A1B is read as 0A1B.
    [Datatype.OctetString]: text =>
        unless(HexToOctets(text.replace(/^[\s:-]*0?x/i, '')), 'Must be whole bytes of hex, as in 0A1B2C'),
    // The b is optional, and so are the bits: an empty text passes.
    [Datatype.BitString]: text => unless(/^\s*b?[01]*\s*$/i.test(text), 'Must be 0s and 1s, as in b0101'),
    [Datatype.Enumerated]: fromZero,
    [Datatype.Date]: DescribeDateProblem,
    [Datatype.Time]: DescribeTimeProblem,
    [Datatype.ObjectIdentifier]: objectIdentifier,
};

/** Only Write Property carries whole numbers of more than 32 bits. */
export const DescribeTypedValueProblem = (dataType: unknown, text: string, maxUnsigned: number = MAX_UINT32): string =>
    CHECKS[Number(dataType)]?.(text, maxUnsigned) ?? '';
