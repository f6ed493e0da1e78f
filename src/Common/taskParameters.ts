import type { NumberOrText } from './Tasks';

/**
 * Guards for the loosely typed fields of a task. What is absent, blank or a flag is never read as 0: a forgotten field would
 * otherwise name instance 0.
 */

export const MAX_UINT8 = 0xff;
export const MAX_UINT16 = 0xffff;
export const MAX_UINT32 = 0xffffffff;
export const MIN_INT16 = -0x8000;
export const MAX_INT16 = 0x7fff;
export const MIN_INT32 = -0x80000000;
export const MAX_INT32 = 0x7fffffff;
/** As its shortest text, which is how a device's own limit comes back. */
export const MAX_FLOAT32 = 3.4028235e38;

export const MAX_BACNET_OBJECT_TYPE = 1023;
export const MAX_BACNET_OBJECT_INSTANCE = 4194303;
/** In a request it means "the device that is asked", in a reference "no object". */
export const WILDCARD_INSTANCE = MAX_BACNET_OBJECT_INSTANCE;
/** An Enumerated, not a 22-bit field: the standard assigns identifiers above 4194303. */
export const MAX_BACNET_PROPERTY_IDENTIFIER = MAX_UINT32;
export const MAX_WRITE_PRIORITY = 16;

export const CWIDTH_BOUNDS = {
    uint8: { min: 0, max: MAX_UINT8 },
    uint16: { min: 0, max: MAX_UINT16 },
    uint32: { min: 0, max: MAX_UINT32 },
    int16: { min: MIN_INT16, max: MAX_INT16 },
} as const;
export type CWidth = keyof typeof CWIDTH_BOUNDS;

/** Both ends included. */
export interface Bounds {
    readonly min: number;
    readonly max: number;
}

/** The numbers that most requests carry. */
export const BOUNDS = {
    ...CWIDTH_BOUNDS,
    int32: { min: MIN_INT32, max: MAX_INT32 },
    objectType: { min: 0, max: MAX_BACNET_OBJECT_TYPE },
    instance: { min: 0, max: MAX_BACNET_OBJECT_INSTANCE },
    property: { min: 0, max: MAX_BACNET_PROPERTY_IDENTIFIER },
    priority: { min: 1, max: MAX_WRITE_PRIORITY },
} as const satisfies Record<string, Bounds>;

export interface NumericRule {
    /** 0 when neither this nor a width is given. */
    min?: number;
    max?: number;
    /** Together with `min` and `max` the narrower bound wins. */
    cWidth?: CWidth;
    /** Absent, null and the empty text pass. */
    optional?: boolean;
    /** Need not be a whole number. */
    real?: boolean;
}

export interface NumericParameterSpec extends NumericRule {
    field: string;
}

export function IsPresent(value: unknown): boolean {
    return value != null && value !== '';
}

/** Text counts in plain decimal digits only: "0x7f" and "1e2" are slips, not numbers. */
export function IsIntegerInRange(value: unknown, min: number, max: number): value is NumberOrText {
    if (typeof value === 'string' ? !/^\s*[+-]?\d+\s*$/.test(value) : typeof value !== 'number') return false;
    const number = Number(value);
    return Number.isInteger(number) && number >= min && number <= max;
}

export function IsUnsignedIntegerInRange(value: unknown, max: number): value is NumberOrText {
    return IsIntegerInRange(value, 0, max);
}

/** No whole number is typed with a point: that of "10.000" may part thousands. */
export const HasPoint = (typed: unknown): boolean => typeof typed === 'string' && typed.includes('.');

export function IsFiniteNumber(value: unknown): value is NumberOrText {
    return (typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')) && Number.isFinite(Number(value));
}

/** A finite number, or its text with a fraction or an exponent; no other base. */
export function IsDecimalNumber(value: unknown): value is NumberOrText {
    return IsFiniteNumber(value) && (typeof value === 'number' || !/[box]/i.test(value));
}

function boundsOf({ field, min, max, cWidth }: NumericParameterSpec): Bounds {
    if (cWidth) {
        const width = CWIDTH_BOUNDS[cWidth];
        return { min: Math.max(min ?? width.min, width.min), max: Math.min(max ?? width.max, width.max) };
    }
    if (max === undefined) throw new Error(`FindInvalidNumericParameter: ${field} has neither max nor cWidth`);
    return { min: min ?? 0, max };
}

/** Any value as a refusal quotes it. */
export function QuotedValue(value: unknown): string {
    return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** "name=value" of the first field that fails; null when all pass. */
export function FindInvalidNumericParameter(
    parameters: Readonly<Record<string, unknown>> | null | undefined,
    specs: readonly NumericParameterSpec[],
): string | null {
    for (const spec of specs) {
        const value = parameters?.[spec.field];
        if (spec.optional && !IsPresent(value)) continue;
        const { min, max } = boundsOf(spec);
        const passes = spec.real
            ? IsFiniteNumber(value) && Number(value) >= min && Number(value) <= max
            : IsIntegerInRange(value, min, max);
        if (!passes) return `${spec.field}=${QuotedValue(value)}`;
    }
    return null;
}

/** Set for true, 1 and their texts alone. */
export function ToBooleanParameter(value: unknown): boolean {
    return value === true || value === 1 || value === 'true' || value === '1';
}

/** The lenient reading of a flag: whatever isn't empty, false or 0, as a value or as text. */
export function IsFlagSet(value: unknown): boolean {
    return Boolean(value) && value !== 'false' && value !== '0';
}

const encoder = new TextEncoder();

/** For what the stack takes only as octets; null for a value that can't be any. */
export function ToBufferParameter(value: unknown): Uint8Array | null {
    if (value == null) return new Uint8Array();
    if (value instanceof Uint8Array) return value;
    if (typeof value === 'string') return encoder.encode(value);
    const isOctet = (member: unknown) => typeof member === 'number' && IsUnsignedIntegerInRange(member, MAX_UINT8);
    return Array.isArray(value) && value.every(isOctet) ? Uint8Array.from(value) : null;
}

/** Pairs of hexadecimal digits, with blanks, colons or dashes between them; null for anything else: "1 2" isn't 12. */
export function HexToOctets(text: string): Uint8Array | null {
    const pairs = text.match(/[\da-f]{2}|[^\s:-]/gi) ?? [];
    return pairs.every(pair => pair.length === 2) ? Uint8Array.from(pairs, pair => Number.parseInt(pair, 16)) : null;
}

/** The empty text gives no octets, not null. */
export function ParseHexBuffer(value: unknown, maxBytes: number): Uint8Array | null {
    const octets = typeof value === 'string' ? HexToOctets(value.trim().replace(/^0x/i, '')) : value;
    return octets instanceof Uint8Array && octets.length <= maxBytes ? octets : null;
}

/** The limit counts UTF-8 octets, not characters. */
export function ParseTextBuffer(value: unknown, maxBytes: number, allowAbsent = false): Uint8Array | null {
    if (value == null) return allowAbsent ? new Uint8Array() : null;
    const octets = typeof value === 'string' ? encoder.encode(value) : null;
    return octets && octets.length <= maxBytes ? octets : null;
}
