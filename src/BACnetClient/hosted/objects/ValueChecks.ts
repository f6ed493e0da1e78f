/** Every value on its way into an object table comes out here in the table's shape, or is refused with one sentence. */
import { MAX_DEVICE_INSTANCE } from '../../../Common/Records/BrindorState';
import { MAX_BACNET_OBJECT_INSTANCE, ParseHexBuffer } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { NameIn, NumberIn } from './Names';
import { RelinquishedSlot } from './ObjectState';
import {
    BitNames,
    IsEditable,
    MAX_ARRAY_LENGTH,
    PRIORITY_ARRAY_SIZE,
    PropertySpecFor,
    type EditorKind,
    type PropertySpec,
} from './PropertySpecs';

/**
 * Bad input comes back as a value instead of being thrown, so a caller must test ok before it can
 * read value or error.
 */
export type Checked<T = unknown> = { ok: true; value: T } | { ok: false; error: string };

export const Accept = <T>(value: T): Checked<T> => ({ ok: true, value });
/**
 * Typed with never, so one refusal fits wherever a Checked of some other type is expected.
 */
export const Refuse = (error: string): Checked<never> => ({ ok: false, error });

export const MAX_UNSIGNED = 4294967295;
const MIN_INTEGER = -2147483648;
const MAX_INTEGER = 2147483647;
const MAX_OBJECT_TYPE = 1023;
/**
 * The largest finite single-precision number; RealValue compares magnitudes with it, so the limit
 * holds for negative values too.
 */
const MAX_REAL = 3.4028234663852886e38;
const MAX_BITS = 256;
const MAX_STRING_LENGTH = 1024;
const MAX_OCTETS = 1024;
/** In any field of a date or time (clauses 20.2.12 and 20.2.13). */
export const UNSPECIFIED = 255;

/**
 * Blank text counts as missing just as null does, while 0 and false count as present.
 */
const Absent = (raw: unknown) => raw === undefined || raw === null || (typeof raw === 'string' && raw.trim() === '');

/** NaN for what is no number; `Number` alone reads blanks and empty lists as 0. */
export function ReadNumber(raw: unknown): number {
    // `Number('  ')` would be 0, so blank text becomes NaN first; '12' gives 12 and '12a' gives
    // NaN.
    if (typeof raw === 'string') return Absent(raw) ? NaN : Number(raw);
    return typeof raw === 'object' && raw !== null ? NaN : Number(raw);
}

/**
 * Converts nothing: the text '5' fails here, which is why callers pass input through ReadNumber
 * first. Both bounds are included, and NaN and fractions fail.
 */
export const IsWhole = (value: unknown, min: number, max: number): value is number =>
    typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max;

/**
 * Anything but these three forms reads as a clear bit, so unexpected list elements turn into 0 in
 * BitStringValue rather than being refused.
 */
export const IsSetBit = (bit: unknown) => bit === true || bit === 1 || bit === '1';

/**
 * Puts the place of a failure before its sentence. Nested calls build up a path, as in
 * "Present_Value: The value must be a number."; a success passes through unchanged.
 */
const prefixed = (prefix: string, checked: Checked): Checked => (checked.ok ? checked : Refuse(prefix + checked.error));

/** The values of all checks, or the first refusal. */
function all(checks: readonly Checked[]): Checked<unknown[]> {
    const values: unknown[] = [];
    for (const checked of checks) {
        // The checks have already run when they arrive here, so their order only decides which
        // error is reported.
        if (!checked.ok) return checked;
        values.push(checked.value);
    }
    return Accept(values);
}

/** As `all`, by field. A field without a check is left out. */
function fields(checks: Record<string, Checked | undefined>): Checked {
    const record: Record<string, unknown> = {};
    for (const [name, checked] of Object.entries(checks)) {
        // An undefined check means that an optional field was absent. Skipping it keeps the key
        // out of the record altogether, instead of storing it with the value undefined.
        if (!checked) continue;
        if (!checked.ok) return checked;
        record[name] = checked.value;
    }
    return Accept(record);
}

/**
 * The label begins the error sentence. Numeric text is accepted but comes out as a number: '12'
 * yields 12.
 */
function WholeNumber(raw: unknown, label: string, min: number, max: number): Checked {
    const value = ReadNumber(raw);
    return IsWhole(value, min, max) ? Accept(value) : Refuse(`${label} must be a whole number from ${min} to ${max}.`);
}

/**
 * Refuses the infinities as well as NaN, so RealValue only has finite magnitudes to compare.
 */
function DoubleValue(raw: unknown): Checked<number> {
    const value = ReadNumber(raw);
    return Number.isFinite(value) ? Accept(value) : Refuse('The value must be a number.');
}

/**
 * Only the range is checked; the number isn't rounded to single precision, so 0.1 comes out as the
 * same double.
 */
function RealValue(raw: unknown): Checked {
    const checked = DoubleValue(raw);
    return checked.ok && Math.abs(checked.value) > MAX_REAL ? Refuse('The value is too large for a REAL.') : checked;
}

const IntegerValue = (raw: unknown) => WholeNumber(raw, 'The value', MIN_INTEGER, MAX_INTEGER);

function BooleanValue(raw: unknown): Checked {
    if (IsSetBit(raw) || raw === 'true') return Accept(true);
    return raw === false || raw === 0 || raw === '0' || raw === 'false'
        ? Accept(false)
        : Refuse('The value must be true or false.');
}

function EnumerationValue(raw: unknown, table?: string): Checked {
    // Text that isn't all digits is taken for a name in the table, while '3' falls through and is
    // read as the number 3. Without a table, names can't be resolved and such text ends in the
    // refusal below.
    if (table && typeof raw === 'string' && !/^\d+$/.test(raw.trim())) {
        const named = NumberIn(table, raw.trim());
        return named === undefined ? Refuse(`"${raw}" is not a ${table} value.`) : Accept(named);
    }
    const value = ReadNumber(raw);
    if (!IsWhole(value, 0, MAX_UNSIGNED)) return Refuse('Choose a value from the list.');
    // With a table, a number also needs a name there. Without one, each whole number up to
    // MAX_UNSIGNED passes.
    return table && !NameIn(table, value) ? Refuse(`${value} is not a ${table} value.`) : Accept(value);
}

function BitStringValue(raw: unknown, table?: string): Checked {
    // A list is turned into text first, so both input forms share the checks below: [true, 0, '1']
    // becomes '101'.
    const bits = Array.isArray(raw) ? raw.map(bit => Number(IsSetBit(bit))).join('') : raw;
    if (typeof bits !== 'string' || !/^[01]*$/.test(bits)) return Refuse('A bit string is a list of 0 and 1.');
    const named = BitNames(table)?.length;
    if (named !== undefined && bits.length > named) return Refuse(`${table} has ${named} bits.`);
    // Missing trailing bits are filled with zeros when the table names its bits: with four names,
    // '1' becomes '1000' and an empty string '0000'. Without names the length stays as given.
    return bits.length > MAX_BITS
        ? Refuse(`A bit string can have at most ${MAX_BITS} bits.`)
        : Accept(bits.padEnd(named ?? 0, '0'));
}

/**
 * Numbers are accepted and turned into text, so 42 becomes '42'. The limit counts UTF-16 code
 * units, as the length of a JavaScript string does.
 */
function StringValue(raw: unknown): Checked {
    if (typeof raw !== 'string' && typeof raw !== 'number') return Refuse('The value must be text.');
    const text = String(raw);
    return text.length > MAX_STRING_LENGTH ? Refuse(`The text can be at most ${MAX_STRING_LENGTH} characters.`) : Accept(text);
}

export const IsOctetList = (value: unknown): value is number[] =>
    Array.isArray(value) && value.every(octet => IsWhole(octet, 0, 255));

function OctetsValue(raw: unknown): Checked {
    if (Array.isArray(raw)) {
        // The accepted list is a copy, so later changes to the caller's array don't reach the
        // stored value.
        return raw.length <= MAX_OCTETS && IsOctetList(raw)
            ? Accept([...raw])
            : Refuse('Octets are whole numbers from 0 to 255.');
    }
    const octets = ParseHexBuffer(String(raw ?? ''), Infinity);
    if (!octets) return Refuse('Enter the octets as hexadecimal, two digits each (for example 0A1B2C).');
    return octets.length > MAX_OCTETS ? Refuse(`At most ${MAX_OCTETS} octets.`) : Accept([...octets]);
}

function Field(raw: unknown, label: string, min: number, max: number): Checked {
    // ReadNumber gives 0 for null, which would pass as an hour or a minute. Turning an absent
    // field into NaN makes it a refusal instead.
    const value = Absent(raw) ? NaN : ReadNumber(raw);
    return value === UNSPECIFIED || IsWhole(value, min, max)
        ? Accept(value)
        : Refuse(`${label} must be a whole number from ${min} to ${max}, or ${UNSPECIFIED} for any.`);
}

/**
 * Each field is judged alone, so the day isn't compared with the month or the weekday. 255 lies
 * outside all four ranges and so can't be mistaken for a real year, month, day or weekday.
 */
function DateValue(raw: unknown): Checked {
    if (!isRecord(raw)) return Refuse('A date needs a year, month, day and weekday.');
    return fields({
        year: Field(raw.year, 'The year', 1900, 2154),
        // 13 and 14: odd and even months. 32 to 34: the last day, odd and even days.
        month: Field(raw.month, 'The month', 1, 14),
        day: Field(raw.day, 'The day', 1, 34),
        weekday: Field(raw.weekday, 'The weekday', 1, 7),
    });
}

/**
 * Hundredths may be left out and then count as 0; hour, minute and second must be given, if only
 * as 255.
 */
function TimeValue(raw: unknown): Checked {
    if (!isRecord(raw)) return Refuse('A time needs an hour, minute, second and hundredths.');
    return fields({
        hour: Field(raw.hour, 'The hour', 0, 23),
        minute: Field(raw.minute, 'The minute', 0, 59),
        second: Field(raw.second, 'The second', 0, 59),
        hundredthSecond: Field(raw.hundredthSecond ?? 0, 'The hundredths', 0, 99),
    });
}

function DateTimeValue(raw: unknown): Checked {
    if (!isRecord(raw)) return Refuse('A date and time needs a date and a time.');
    return fields({ date: DateValue(raw.date), time: TimeValue(raw.time) });
}

/**
 * Returns the checks, not their values, so that callers can spread them among their own checks
 * inside `fields`.
 */
const objectFields = ({ objectType, objectInstance }: Record<string, unknown>) => ({
    objectType: WholeNumber(objectType, 'The object type', 0, MAX_OBJECT_TYPE),
    objectInstance: WholeNumber(objectInstance, 'The object instance', 0, MAX_BACNET_OBJECT_INSTANCE),
});

/**
 * Undefined tells `fields` to drop the key. An index of 0 isn't absent and is kept.
 */
const optionalField = (raw: unknown, label: string, max: number) => (Absent(raw) ? undefined : WholeNumber(raw, label, 0, max));

/**
 * The result is built from the named fields only, so extra keys on the input are dropped.
 */
function ObjectPropertyReferenceValue(raw: unknown): Checked {
    if (!isRecord(raw)) return Refuse('A reference needs an object and a property.');
    return fields({
        ...objectFields(raw),
        propertyIdentifier: WholeNumber(raw.propertyIdentifier, 'The property', 0, MAX_BACNET_OBJECT_INSTANCE),
        arrayIndex: optionalField(raw.arrayIndex, 'The array index', MAX_UNSIGNED),
    });
}

/** Null: the Loop uses its own Setpoint. */
function SetpointReferenceValue(raw: unknown): Checked {
    // An empty object or an empty list counts as empty too, besides null and undefined.
    const isEmpty = raw === undefined || raw === null || (typeof raw === 'object' && Object.keys(raw).length === 0);
    return isEmpty ? Accept(null) : ObjectPropertyReferenceValue(raw);
}

function DeviceObjectReferenceValue(raw: unknown): Checked {
    if (!isRecord(raw)) return Refuse('A reference needs an object.');
    return fields({
        ...objectFields(raw),
        deviceInstance: optionalField(raw.deviceInstance, 'The device instance', MAX_DEVICE_INSTANCE),
    });
}

function ScaleValue(raw: unknown): Checked {
    // The comparison is true when both are missing or both are given, so exactly one of the two
    // must be there. {float: 1} passes; {} and {float: 1, integer: 2} are refused.
    if (!isRecord(raw) || (raw.float === undefined) === (raw.integer === undefined)) {
        return Refuse('A scale is a REAL (float) or an INTEGER.');
    }
    return prefixed(
        'The scale: ',
        fields(raw.integer === undefined ? { float: RealValue(raw.float) } : { integer: IntegerValue(raw.integer) }),
    );
}

/**
 * A kind without an entry can't be set through CheckScalar. Only the enumerated and bitstring
 * checks make use of the table.
 */
const SCALAR_CHECKS: Partial<Record<EditorKind, (raw: unknown, table?: string) => Checked>> = {
    real: RealValue,
    double: DoubleValue,
    unsigned: raw => WholeNumber(raw, 'The value', 0, MAX_UNSIGNED),
    integer: IntegerValue,
    boolean: BooleanValue,
    enumerated: EnumerationValue,
    bitstring: BitStringValue,
    string: StringValue,
    octets: OctetsValue,
    date: DateValue,
    time: TimeValue,
    datetime: DateTimeValue,
    'object-property-reference': ObjectPropertyReferenceValue,
    'setpoint-reference': SetpointReferenceValue,
    'device-object-reference': DeviceObjectReferenceValue,
    scale: ScaleValue,
};

export function CheckScalar(kind: EditorKind, table: string | undefined, raw: unknown): Checked {
    // A check returns an object whenever it runs, so the fallback applies only to kinds that have
    // no entry.
    return SCALAR_CHECKS[kind]?.(raw, table) ?? Refuse("This property can't be set here.");
}

/**
 * An element kind missing from the spec becomes 'unsupported', which has no scalar check: filled
 * slots are then refused, while relinquished ones still pass.
 */
function CheckPriorityArray({ elementKind = 'unsupported', table }: PropertySpec, raw: unknown): Checked {
    if (!Array.isArray(raw) || raw.length !== PRIORITY_ARRAY_SIZE)
        return Refuse(`The Priority_Array has ${PRIORITY_ARRAY_SIZE} slots.`);
    const checkSlot = (slot: unknown, at: number): Checked => {
        // A slot may be a bare value or a record with isNULL and value; both come out as records.
        // For a real, '21.5' at index 7 becomes {isNULL: false, value: 21.5}, and an error there
        // begins with "Priority 8: ".
        if (slot === undefined || slot === null || (isRecord(slot) && slot.isNULL === true)) return Accept(RelinquishedSlot());
        const value = CheckScalar(elementKind, table, isRecord(slot) ? slot.value : slot);
        return prefixed(`Priority ${at + 1}: `, fields({ isNULL: Accept(false), value }));
    };
    // Array.from also visits the holes of a sparse array, which map would skip, so a hole becomes
    // a relinquished slot.
    return all(Array.from(raw, checkSlot));
}

/** A whole value: for an array, all its elements. */
export function CheckPropertyValue(objectType: string, property: string, raw: unknown): Checked {
    const spec = PropertySpecFor(objectType, property);
    if (!spec) return Refuse(`${property} is not a property of ${objectType}.`);
    if (!IsEditable(spec)) return Refuse(`${property} can't be set here.`);
    // Comes before the array test because this kind has a fixed length and its own slot shape.
    if (spec.kind === 'priority-array') return CheckPriorityArray(spec, raw);
    if (!spec.array) return prefixed(`${property}: `, CheckScalar(spec.kind, spec.table, raw));
    if (!Array.isArray(raw)) return Refuse(`${property} is a list of values.`);
    if (raw.length > MAX_ARRAY_LENGTH) return Refuse(`${property} can have at most ${MAX_ARRAY_LENGTH} entries.`);
    // Entries are counted from 1 in messages. An empty list is accepted as it is, and one bad
    // element refuses the whole list.
    return all(
        Array.from(raw, (element, at) => prefixed(`${property} [${at + 1}]: `, CheckScalar(spec.kind, spec.table, element))),
    );
}
