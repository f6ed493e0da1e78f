import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { BOUNDS, IsDecimalNumber, IsIntegerInRange, IsPresent } from '../../Common/taskParameters';
import type { Bounds } from '../../Common/taskParameters';
import { isRecord } from '../../Common/Unknown';
import { codec } from '../../Platform/BACnetStack';
import { CheckedReal } from './BACnetTagEncoder';
import { BACNET_DATATYPE, EncodePrimitiveValueBinary, MAX_PRIMITIVE_DATATYPE } from './primitiveValueBinary';

/** The fields of a value that a form has filled in. Every check takes the path: the words that name the field to the user. */

export const MAX_LIST_ITEMS = 256;

export type ValueRecord = Readonly<Record<string, unknown>>;

/** A field that can't be encoded. */
export class ValueError extends Error {
    override readonly name = 'ValueError';

    constructor(path: string, message: string) {
        super(`${path}: ${message}`);
    }
}

export function Fail(path: string, message: string): never {
    throw new ValueError(path, message);
}

/** What is no record has no fields, and is refused for the first one that is needed. */
export function FieldsOf(value: unknown): ValueRecord {
    return isRecord(value) ? value : {};
}

export function Integer(value: unknown, path: string, { min, max }: Bounds): number {
    return IsIntegerInRange(value, min, max) ? Number(value) : Fail(path, `must be a whole number from ${min} to ${max}`);
}

export function Decimal(value: unknown, path: string, { min, max }: Bounds): number {
    const number = IsDecimalNumber(value) ? Number(value) : NaN;
    return number >= min && number <= max ? number : Fail(path, `must be a number from ${min} to ${max}`);
}

export function Real(value: unknown, path: string, bounds: Bounds): number {
    return CheckedReal(Decimal(value, path, bounds));
}

/** An optional field: left out when the form left it empty. */
export function IfPresent(check: typeof Integer, value: unknown, path: string, bounds: Bounds): number | undefined {
    return IsPresent(value) ? check(value, path, bounds) : undefined;
}

export function Text(value: unknown, path: string): string {
    return typeof value === 'string' ? value : Fail(path, 'must be text');
}

export function List(value: unknown, path: string): ValueRecord[] {
    if (!Array.isArray(value)) Fail(path, 'must be a list');
    if (value.length > MAX_LIST_ITEMS) Fail(path, `has more than ${MAX_LIST_ITEMS} entries`);
    return value.map(FieldsOf);
}

/** The row of a table that a field names. */
export function OneOf<Row>(table: Readonly<Record<string, Row>>, name: unknown): Row | undefined {
    return typeof name === 'string' && Object.hasOwn(table, name) ? table[name] : undefined;
}

/** One application-tagged primitive. */
export function ApplicationPrimitive(dataType: unknown, value: unknown, path: string): Uint8Array {
    const datatype = Integer(dataType, `${path} data type`, { min: 0, max: MAX_PRIMITIVE_DATATYPE });
    const raw = EncodePrimitiveValueBinary(datatype, value);
    return raw.ok ? codec.rawValue(datatype, raw.value) : Fail(path, raw.reason);
}

function parser<Value>(datatype: number, type: codec.Type<Value>) {
    return (text: unknown, path: string): Value => codec.decode(type, ApplicationPrimitive(datatype, text, path));
}

/** These two give the fields as they travel: the year less 1900, and 255 for any. */
export const ParseDate = parser(BACNET_DATATYPE.DATE, codec.primitives.date);
export const ParseTime = parser(BACNET_DATATYPE.TIME, codec.primitives.time);
export const ParseBits = parser(BACNET_DATATYPE.BIT_STRING, codec.primitives.bitString);

export function ParseReference(value: unknown, path: string): codec.ValueOf<typeof codec.deviceObjectPropertyReference> {
    const { objectType, objectInstance, propertyIdentifier, arrayIndex, deviceInstance } = FieldsOf(value);
    const reference = {
        objectIdentifier: {
            type: Integer(objectType, `${path} object type`, BOUNDS.objectType),
            instance: Integer(objectInstance, `${path} object instance`, BOUNDS.instance),
        },
        propertyIdentifier: Integer(propertyIdentifier, `${path} property`, BOUNDS.property),
        propertyArrayIndex: IfPresent(Integer, arrayIndex, `${path} array index`, BOUNDS.uint32),
    };
    const instance = IfPresent(Integer, deviceInstance, `${path} device instance`, BOUNDS.instance);
    return { ...reference, deviceIdentifier: instance === undefined ? undefined : { type: BACNET_OBJECT_TYPE_DEVICE, instance } };
}
