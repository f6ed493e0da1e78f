/*
 * Checks values and has the stack encode them as tagged octets. `forms` pairs a codec type with a
 * check and yields an application and a context encoder; `datatypes` holds such a pair for each
 * datatype, and `allIn` sorts the pairs into `Tag` and `Tag.Context`. A check runs before its
 * value is encoded, so a value out of range throws and yields no octets. Callers join the returned
 * arrays themselves or wrap them with `Tag.Constructed`.
 */
import { BOUNDS } from '../../Common/taskParameters';
import type { Bounds } from '../../Common/taskParameters';
import { codec } from '../../Platform/BACnetStack';
import { ANY, FIRST_YEAR, LAST_YEAR } from '../../Common/DateTimeText';
import { IsFloat32Representable } from './primitiveValueBinary';

/** Tagged values of clause 20.2. The stack writes the octets; here values are checked, with a RangeError that users can read. */

/** An absent field means "any". */
export interface BACnetDate {
    /** Four digits. */
    year?: number;
    month?: number;
    day?: number;
    /** Monday 1 to Sunday 7. */
    weekday?: number;
}

export type BACnetTime = Partial<codec.BACnetTime>;

const { primitives } = codec;

/**
 * `Number.isInteger` also turns away NaN, the infinities and numeric strings, so nothing is
 * rounded or converted silently. Both bounds are allowed values.
 */
function whole(name: string, value: number, { min, max }: Bounds): number {
    if (Number.isInteger(value) && value >= min && value <= max) return value;
    throw new RangeError(`${name} must be a whole number from ${min} to ${max}, got ${value}`);
}

/**
 * 255 is left out because the standard reserves it in the octet that extends a tag number.
 */
const checkedTagNumber = (tagNumber: number) => whole('Tag number', tagNumber, { min: 0, max: 254 });
const checkedUnsigned = (value: number) => whole('Unsigned', value, BOUNDS.uint32);

/**
 * The range is checked on the value as given, and the offset is taken off afterwards. The year
 * 2026 thus becomes 126, or 7E. An absent field becomes `ANY` without a check, while 0 counts as a
 * value and is checked.
 */
function fieldOctet(name: string, value: number | undefined, min: number, max: number, offset = 0): number {
    return value === undefined ? ANY : whole(name, value, { min, max }) - offset;
}

export function CheckedReal(value: number): number {
    if (IsFloat32Representable(value)) return value;
    throw new RangeError(`Real must be a finite number within the 32-bit float range, got ${value}`);
}

export function CheckedTime({ hour, minute, second, hundredths }: BACnetTime): codec.BACnetTime {
    return {
        hour: fieldOctet('Time hour', hour, 0, 23),
        minute: fieldOctet('Time minute', minute, 0, 59),
        second: fieldOctet('Time second', second, 0, 59),
        hundredths: fieldOctet('Time hundredths', hundredths, 0, 99),
    };
}

export function CheckedObject(objectType: number, objectInstance: number): { type: number; instance: number } {
    return {
        type: whole('Object type', objectType, BOUNDS.objectType),
        instance: whole('Object instance', objectInstance, BOUNDS.instance),
    };
}

/** The application and the context form of one datatype. */
function forms<Given extends unknown[], Value>(type: codec.Type<Value>, check: (...given: Given) => Value) {
    // Context arguments start with the tag number and go on with those of the datatype. The value
    // is checked before the tag number, so if both are wrong the error names the value.
    return {
        application: (...given: Given) => codec.encode(type, check(...given)),
        context(tagNumber: number, ...given: Given) {
            const value = check(...given);
            return codec.encode(codec.tagged(checkedTagNumber(tagNumber), type), value);
        },
    };
}

/**
 * Date limits go past the calendar because BACnet has special values: months 13 and 14 are the odd
 * and the even ones, day 32 is the last of the month, and 33 and 34 are the odd and the even days.
 * Whether a day exists in its month is not checked: 31 February passes.
 */
const datatypes = {
    Null: forms(primitives.nothing, () => null),
    Boolean: forms(primitives.boolean, (flag: boolean) => flag),
    Unsigned: forms(primitives.unsigned, checkedUnsigned),
    Signed: forms(primitives.signed, (value: number) => whole('Signed', value, BOUNDS.int32)),
    Real: forms(primitives.real, CheckedReal),
    Double: forms(primitives.double, (value: number) => {
        if (Number.isFinite(value)) return value;
        throw new RangeError(`Double must be a finite number, got ${value}`);
    }),
    OctetString: forms(primitives.octetString, (octets: Uint8Array) => octets),
    CharacterString: forms(primitives.characterString, codec.utf8),
    BitString: forms(primitives.bitString, (bits: readonly boolean[]) => [...bits]),
    Enumerated: forms(primitives.enumerated, checkedUnsigned),
    Date: forms(primitives.date, ({ year, month, day, weekday }: BACnetDate) => ({
        year: fieldOctet('Date year', year, FIRST_YEAR, LAST_YEAR, FIRST_YEAR),
        month: fieldOctet('Date month', month, 1, 14),
        day: fieldOctet('Date day', day, 1, 34),
        weekday: fieldOctet('Date weekday', weekday, 1, 7),
    })),
    Time: forms(primitives.time, CheckedTime),
    ObjectIdentifier: forms(primitives.objectIdentifier, CheckedObject),
};
type Datatypes = typeof datatypes;

/**
 * `Object.fromEntries` forgets which name has which signature, so the cast restores it. It holds
 * as long as the entries come from `datatypes` unchanged.
 */
function allIn<Form extends 'application' | 'context'>(form: Form) {
    const entries = Object.entries(datatypes).map(([name, both]) => [name, both[form]]);
    return Object.fromEntries(entries) as { [Name in keyof Datatypes]: Datatypes[Name][Form] };
}

/**
 * Tag 1 opens as 1E and closes as 1F. From 15 on the number takes an octet of its own, so tag 15
 * opens as FE 0F.
 */
function bracket(kind: number, tagNumber: number): Uint8Array {
    const writer = new codec.Writer();
    codec.writeTag(writer, kind + checkedTagNumber(tagNumber));
    return writer.finish();
}

const Open = (tagNumber: number) => bracket(codec.OPENING, tagNumber);
const Close = (tagNumber: number) => bracket(codec.CLOSING, tagNumber);

export const Tag = {
    ...allIn('application'),
    Context: allIn('context'),
    Open,
    Close,
    // The content must be encoded already. Without any, the brackets still stand: tag 2 gives 2E
    // 2F, which is how an empty list stays visible.
    Constructed: (tagNumber: number, ...content: Uint8Array[]): Uint8Array =>
        Buffer.concat([Open(tagNumber), ...content, Close(tagNumber)]),
};
