/**
 * The values of a virtual device's object as the editor holds them, and back. A number stays the text that was typed, so that a
 * slip is told at its field. The client checks everything again.
 */
import { WEEKDAY_NAMES } from '../../../Common/BACnetDateFormat';
import type { EditorKind, PropertyDescription, ValueTables } from '../../../Common/Records/ObjectTypes';
import { ParseHexBuffer } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { wireDate } from '../../../Common/WireDateTime';
import { DateProblem } from './DateProblem';

/**
 * `ToEditable` makes this many slots whatever is stored: missing entries become empty slots, and
 * further ones are left out.
 */
export const PRIORITY_COUNT = 16;
export const WEEKDAYS = WEEKDAY_NAMES;
/** The reference key of the object being edited, whatever its instance will be. */
export const SELF = 'self';
/**
 * Accepted by `CheckFields` for a date or time field beside its range.
 */
const ANY = 255;
const MAX_TEXT = 1024;
/**
 * Keeps `ResizeStateText` from building a huge list out of a number with a digit too many.
 */
const MAX_STATES = 256;

type Fields = Record<string, unknown>;
export interface Slot {
    /**
     * An empty slot is sent as null and isn't checked, whatever `value` holds.
     */
    empty: boolean;
    value: unknown;
}
/** What the editor needs to know of a property. */
export type ValueSpec = Pick<PropertyDescription, 'name' | 'kind' | 'array' | 'table' | 'elementKind'>;
/** Which object `SELF` stands for. */
export interface ReferenceContext {
    /**
     * While this is undefined no stored reference is recognised as `SELF`.
     */
    objectTypeValue: number | undefined;
    /**
     * May be the text being typed; it is compared and sent as a number.
     */
    objectInstance: number | string;
}

/**
 * A Thursday, so the default passes its own check. `ElementDefault` hands out this very object, so
 * a caller has to copy it before changing a field.
 */
const DEFAULT_DATE = { year: 2026, month: 1, day: 1, weekday: 4 };
const DEFAULT_TIME = { hour: 0, minute: 0, second: 0, hundredthSecond: 0 };

/**
 * 0 and false aren't blank.
 */
const isBlank = (value: unknown) => value === undefined || value === null || String(value).trim() === '';
const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));
/**
 * Anything but a record becomes an empty one, so fields can be taken from any stored value without
 * a check before.
 */
const recordOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * An empty text becomes 0 here, and a text that is no number becomes NaN, so forms should have
 * passed `CheckEditable` before they are sent.
 */
const numbersOf = (value: unknown): Fields =>
    Object.fromEntries(Object.entries(recordOf(value)).map(([name, field]) => [name, Number(field)]));
/** The point of 10.000 may part thousands. */
const isWhole = (value: unknown, min: number, max = Number.MAX_SAFE_INTEGER) =>
    /^\s*[+-]?\d+\s*$/.test(textOf(value)) && Number(value) >= min && Number(value) <= max;

export const IsReferenceKind = (kind: EditorKind): boolean =>
    ['object-property-reference', 'setpoint-reference', 'device-object-reference'].includes(kind);

export const ObjectKeyOf = (objectType: unknown, objectInstance: unknown) => `${String(objectType)}:${String(objectInstance)}`;

/**
 * The key that the object's field holds, such as "12:5". It is empty for a reference without type
 * or instance, which `CheckReference` then reports as no object chosen.
 */
function ObjectKey(stored: unknown, context?: ReferenceContext): string {
    const { objectType, objectInstance } = recordOf(stored);
    if (objectType === undefined || objectInstance === undefined) return '';
    // Without a context the first comparison fails, since undefined equals no number, so
    // `context.objectInstance` is read only when there is one.
    const isSelf = context?.objectTypeValue === Number(objectType) && Number(context.objectInstance) === Number(objectInstance);
    return isSelf ? SELF : ObjectKeyOf(objectType, objectInstance);
}

/**
 * `SELF` is resolved here, at sending, and so follows an instance that was changed in the
 * meantime. An empty key would give type 0 and instance NaN; it has to be caught by the check
 * first.
 */
export function FromObjectKey(key: string, context?: ReferenceContext) {
    const [objectType, objectInstance] = key === SELF ? [context?.objectTypeValue, context?.objectInstance] : key.split(':');
    return { objectType: Number(objectType), objectInstance: Number(objectInstance) };
}

/**
 * Searches lists and nested records, but only a field called `object` counts: a plain text that
 * happens to read "self" is no reference.
 */
export function NamesSelf(value: unknown): boolean {
    if (Array.isArray(value)) return value.some(NamesSelf);
    return isRecord(value) && (value.object === SELF || Object.values(value).some(NamesSelf));
}

/**
 * Describes one entry of a list or one slot. Clearing `array` is what ends the recursion of the
 * functions below. Slots without an `elementKind` become "unsupported", which is held as text and
 * not checked.
 */
export const ElementSpec = (spec: ValueSpec): ValueSpec => ({
    ...spec,
    array: false,
    kind: spec.kind === 'priority-array' ? (spec.elementKind ?? 'unsupported') : spec.kind,
});

/**
 * The form value of a new entry, so numbers are text. An enumerated one starts with the first
 * value of its table, or with 0 if there is none.
 */
export function ElementDefault({ kind, table }: ValueSpec, { enumerations }: ValueTables): unknown {
    if (['real', 'double', 'unsigned', 'integer'].includes(kind)) return '0';
    if (kind === 'boolean') return false;
    if (kind === 'enumerated') return enumerations[table ?? '']?.[0]?.value ?? 0;
    if (kind === 'date') return DEFAULT_DATE;
    if (kind === 'time') return DEFAULT_TIME;
    return kind === 'device-object-reference' ? { object: '' } : '';
}

/** The weekday of a whole date follows it; of a pattern it is the user's own. */
export function WithWeekday(date: Fields): Fields {
    const [year = NaN, month = NaN, day = NaN] = [date.year, date.month, date.day].map(Number);
    // These bounds leave out 255 and the special months and days, which name no single day and so
    // have no weekday of their own.
    const isWholeDate = isWhole(date.year, 1900, 2154) && isWhole(date.month, 1, 12) && isWhole(date.day, 1, 31);
    return isWholeDate && Number(date.weekday) !== ANY ? { ...date, weekday: wireDate(year, month, day).weekday } : date;
}

/**
 * A list of octets becomes two digits per octet: [10, 27] gives "0A1B". Without the padding 10
 * would be a single "A" and the pairs would shift. Stored text only loses a leading 0x.
 */
function octetsText(stored: unknown): string {
    if (!Array.isArray(stored)) return textOf(stored).replace(/^0x/i, '');
    return stored
        .map(octet => Number(octet).toString(16).padStart(2, '0'))
        .join('')
        .toUpperCase();
}

/**
 * With nothing stored the form points at the object itself and its property 85, Present_Value.
 */
function referenceForm(stored: unknown, context?: ReferenceContext) {
    const { propertyIdentifier = 85, arrayIndex } = recordOf(stored);
    return {
        use: true,
        object: isRecord(stored) ? ObjectKey(stored, context) : SELF,
        propertyIdentifier: textOf(propertyIdentifier),
        arrayIndex: textOf(arrayIndex),
    };
}

/** Both ways, for the kinds whose form isn't the stored value's text. */
const FORMS: Partial<
    Record<
        EditorKind,
        {
            /**
             * Gets whatever is stored, undefined included, and has to return a complete form.
             */
            edit: (stored: unknown, context?: ReferenceContext) => unknown;
            /**
             * Left out where the form goes out as it is, such as the text of a bit string.
             */
            send?: (form: Fields, context?: ReferenceContext) => unknown;
        }
    >
> = {
    boolean: { edit: stored => [true, 1, 'true'].includes(stored as never) },
    enumerated: { edit: stored => stored ?? '' },
    bitstring: {
        // [true, 0] becomes "10".
        edit: stored => (Array.isArray(stored) ? stored.map(bit => (bit ? '1' : '0')).join('') : textOf(stored)),
    },
    octets: { edit: octetsText },
    date: { edit: stored => ({ ...DEFAULT_DATE, ...recordOf(stored) }), send: numbersOf },
    time: { edit: stored => ({ ...DEFAULT_TIME, ...recordOf(stored) }), send: numbersOf },
    datetime: {
        // Date and time are filled separately, so a stored value with only one of them still gives
        // both sets of fields.
        edit: stored => ({
            date: { ...DEFAULT_DATE, ...recordOf(recordOf(stored).date) },
            time: { ...DEFAULT_TIME, ...recordOf(recordOf(stored).time) },
        }),
        send: ({ date, time }) => ({ date: numbersOf(date), time: numbersOf(time) }),
    },
    'object-property-reference': { edit: referenceForm, send: sentReference },
    'setpoint-reference': {
        // Nothing stored means not in use, but the other fields are filled all the same, so there
        // is something to show when it is switched on.
        edit: (stored, context) => ({ ...referenceForm(stored, context), use: isRecord(stored) }),
        send: (form, context) => (form.use ? sentReference(form, context) : null),
    },
    'device-object-reference': {
        edit: (stored, context) => ({ object: ObjectKey(stored, context) }),
        send: ({ object }, context) => FromObjectKey(textOf(object), context),
    },
    scale: {
        // An integer goes before a float; with neither stored the form starts with a float of 1.
        edit(stored) {
            const { integer, float = 1 } = recordOf(stored);
            return integer === undefined
                ? { choice: 'float', value: textOf(float) }
                : { choice: 'integer', value: textOf(integer) };
        },
        // Only the chosen kind is sent: the choice "integer" with "3" gives { integer: 3 }.
        send: ({ choice, value }) => ({ [choice === 'integer' ? 'integer' : 'float']: Number(value) }),
    },
};

/**
 * An empty array index leaves the field out, because Number('') would make it index 0. As a
 * function declaration it can be named in `FORMS` above.
 */
function sentReference({ object, propertyIdentifier, arrayIndex }: Fields, context?: ReferenceContext) {
    return {
        ...FromObjectKey(textOf(object), context),
        propertyIdentifier: Number(propertyIdentifier),
        ...(isBlank(arrayIndex) ? {} : { arrayIndex: Number(arrayIndex) }),
    };
}

/** From the stored value to the form's. */
export function ToEditable(spec: ValueSpec, stored: unknown, context?: ReferenceContext): unknown {
    const element = ElementSpec(spec);
    if (spec.kind === 'priority-array') {
        return Array.from({ length: PRIORITY_COUNT }, (_, index): Slot => {
            const { isNULL, value } = recordOf(listOf(stored)[index]);
            // The comparison is strict, so a slot that doesn't say whether it is null counts as
            // empty.
            return isNULL === false ? { empty: false, value: ToEditable(element, value) } : { empty: true, value: '' };
        });
    }
    if (spec.array) return listOf(stored).map(entry => ToEditable(element, entry, context));
    // Kinds without an entry in `FORMS`, such as numbers and strings, are held as text.
    return (FORMS[spec.kind]?.edit ?? textOf)(stored, context);
}

/** From the form's value to the one that a request carries. */
export function FromEditable(spec: ValueSpec, form: unknown, context?: ReferenceContext): unknown {
    const element = ElementSpec(spec);
    // The place in the list is the priority, so empty slots are sent as null and not left out.
    if (spec.kind === 'priority-array')
        return (form as Slot[]).map(({ empty, value }) => (empty ? null : FromEditable(element, value)));
    if (spec.array) return listOf(form).map(entry => FromEditable(element, entry, context));
    const send = FORMS[spec.kind]?.send;
    // Without a `send` the form value goes out unchanged, so a typed number is sent as text.
    return send ? send(recordOf(form), context) : form;
}

/**
 * Kinds that aren't listed here, real and double, take any finite number.
 */
const RANGES: Partial<Record<EditorKind, [min: number, max: number]>> = {
    unsigned: [0, 4294967295],
    integer: [-2147483648, 2147483647],
};

function CheckNumber(kind: EditorKind, value: unknown): string {
    // Has to come first, as Number('') is 0 and would pass as a number.
    if (isBlank(value)) return 'Enter a value.';
    if (!Number.isFinite(Number(value))) return 'Enter a number.';
    const range = RANGES[kind];
    // 10.000 is a finite number and fine as a real, but `isWhole` refuses its point for an
    // unsigned.
    return !range || isWhole(value, ...range) ? '' : `Enter a whole number from ${range[0]} to ${range[1]}.`;
}

/** Name, field, bounds, and the special values beside 255. */
type FieldRule = [name: string, field: string, min: number, max: number, extra?: number[]];
const DATE_RULES: FieldRule[] = [
    ['year', 'year', 1900, 2154],
    ['month', 'month', 1, 12, [13, 14]],
    ['day', 'day', 1, 31, [32, 33, 34]],
    ['weekday', 'weekday', 1, 7],
];
const TIME_RULES: FieldRule[] = [
    ['hour', 'hour', 0, 23],
    ['minute', 'minute', 0, 59],
    ['second', 'second', 0, 59],
    ['hundredths', 'hundredthSecond', 0, 99],
];

/**
 * Tells the first field that is wrong, in the order of the rules. An empty text counts as 0, which
 * is in range for an hour but not for a year; a missing field is refused.
 */
function CheckFields(rules: readonly FieldRule[], value: unknown): string {
    for (const [name, field, min, max, extra = []] of rules) {
        const typed = recordOf(value)[field];
        const number = typed === undefined ? NaN : Number(typed);
        const isFine = Number.isInteger(number) && ((number >= min && number <= max) || [ANY, ...extra].includes(number));
        if (!isFine) return `The ${name} must be from ${min} to ${max}, or 255 for any.`;
    }
    return '';
}

/**
 * The order lets the kinds drop out early: an unused setpoint needs nothing, and a reference to a
 * whole object has no property or index to check.
 */
function CheckReference(kind: EditorKind, value: unknown): string {
    const { use, object, propertyIdentifier, arrayIndex } = recordOf(value);
    if (kind === 'setpoint-reference' && !use) return '';
    if (!object) return 'Choose an object.';
    if (kind === 'device-object-reference') return '';
    if (!isWhole(propertyIdentifier, 0)) return "Enter the property's number (85 is Present_Value).";
    return isBlank(arrayIndex) || isWhole(arrayIndex, 0) ? '' : 'The array index is a whole number, or empty.';
}

const when = (isFine: boolean, problem: string) => (isFine ? '' : problem);

/** The empty text, or what is wrong with a form value. */
export function CheckEditable(spec: ValueSpec, value: unknown): string {
    const { kind, array } = spec;
    if (kind === 'priority-array' || array) {
        const element = ElementSpec(spec);
        // Stops at the first bad entry and counts from 1, so index 8 is told as "Priority 9".
        for (const [index, entry] of listOf(value).entries()) {
            const [word, inner] = kind === 'priority-array' ? ['Priority', (entry as Slot).value] : ['Entry', entry];
            // The text of an empty slot is blank and would otherwise be reported as a missing
            // value.
            const isEmpty = kind === 'priority-array' && (entry as Slot).empty;
            const problem = isEmpty ? '' : CheckEditable(element, inner);
            if (problem) return `${word} ${index + 1}: ${problem}`;
        }
        return '';
    }
    switch (kind) {
        case 'real':
        case 'double':
        case 'unsigned':
        case 'integer':
            return CheckNumber(kind, value);
        case 'enumerated':
            return when(isWhole(value, 0), 'Choose a value.');
        case 'bitstring':
            // An empty bit string is accepted.
            return when(/^[01]*$/.test(textOf(value)), 'Only 0 and 1.');
        case 'octets':
            return when(
                ParseHexBuffer(textOf(value), Infinity) !== null,
                'Hexadecimal, two digits per octet (for example 0A1B2C).',
            );
        case 'string':
            return when(textOf(value).length <= MAX_TEXT, `At most ${MAX_TEXT} characters.`);
        case 'date':
            // `DateProblem` compares the fields with one another, so it runs only once each of
            // them is in its own range.
            return CheckFields(DATE_RULES, value) || DateProblem(recordOf(value));
        case 'time':
            return CheckFields(TIME_RULES, value);
        case 'datetime':
            // One sentence at a time: the time is looked at only when the date is right.
            return (
                CheckEditable({ ...spec, kind: 'date' }, recordOf(value).date) ||
                CheckEditable({ ...spec, kind: 'time' }, recordOf(value).time)
            );
        case 'scale':
            return CheckNumber(recordOf(value).choice === 'integer' ? 'integer' : 'real', recordOf(value).value);
        default:
            return IsReferenceKind(kind) ? CheckReference(kind, value) : '';
    }
}

/** The rules between the properties of one object. */
export function CheckObjectValues(objectType: string, values: Readonly<Record<string, unknown>>): string {
    // Limits are compared for the other types and states for these, so neither half sees the
    // other's properties.
    if (!objectType.startsWith('multi-state-')) {
        const [min, max] = [values['min-pres-value'], values['max-pres-value']];
        // A blank bound sets no limit.
        const isUpsideDown = !isBlank(min) && !isBlank(max) && Number(min) > Number(max);
        return when(!isUpsideDown, "Min_Pres_Value can't be above Max_Pres_Value.");
    }
    const states = Number(values['number-of-states']);
    const texts = values['state-text'];
    // With two states, three texts are one too many and are refused.
    if (Array.isArray(texts) && texts.length !== states) return `State_Text needs one entry per state (${states}).`;
    for (const [name, label] of [
        ['present-value', 'Present_Value'],
        ['relinquish-default', 'Relinquish_Default'],
    ] as const) {
        const state = values[name];
        // Written as a negation so that text that is no number fails too. Blank values are left
        // alone.
        if (!isBlank(state) && !(Number(state) >= 1 && Number(state) <= states))
            return `${label} must be a state from 1 to ${states}.`;
    }
    return '';
}

/** `earlier` holds the longest list so far: a number that is being typed passes through shorter ones. */
export function ResizeStateText(texts: readonly unknown[] = [], states: unknown, earlier: readonly unknown[] = []): unknown[] {
    // An empty field or a number beyond 256 leaves the texts as they are, so nothing is lost while
    // typing; the result is a new list all the same.
    if (!isWhole(states, 1, MAX_STATES)) return [...texts];
    // The current text goes first, then the earlier one, then a name such as "State 13". A text
    // that the user has emptied stays empty, since only a missing one is replaced.
    return Array.from({ length: Number(states) }, (_, index) => texts[index] ?? earlier[index] ?? `State ${index + 1}`);
}
