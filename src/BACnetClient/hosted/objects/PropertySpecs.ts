/** Which properties an object type has, who sets them, and as what kind of value they are checked and stored. */
import { BACnetEnumerations } from '../../../Common/Host/BACnetEnumerations';
import type { EditorKind, PropertySpec } from '../../../Common/Records/ObjectTypes';
import { GetPropertyIdentifierByObjectType } from '../../../Common/ObjectsProperties';
import { defaultBACnetBitStrings } from '../../../Enumerations/NameTables';
import type { ObjectTypeRecord, PropertyRecord } from '../../../Enumerations/ObjectProperties';
import { PropertyNumber } from './Names';
import {
    CONSTRUCTED_EXCLUDED,
    CONSTRUCTED_OBJECT_TYPES,
    DERIVED_PROPERTIES,
    IsStackObjectType,
    STACK_PROPERTIES,
    STACK_TABLE_PROPERTIES,
} from './ObjectTypes';

export type { EditorKind, PropertySpec };

export const PRIORITY_ARRAY_SIZE = 16;
export const MAX_ARRAY_LENGTH = 256;

export interface ObjectTypeSpecs {
    objectType: string;
    /** Both ascending by name. */
    required: readonly PropertySpec[];
    optional: readonly PropertySpec[];
}

const PRIMITIVE_KINDS: Readonly<Record<string, EditorKind>> = {
    REAL: 'real',
    Double: 'double',
    Unsigned: 'unsigned',
    INTEGER: 'integer',
    BOOLEAN: 'boolean',
    Enumerated: 'enumerated',
    BitString: 'bitstring',
    CharacterString: 'string',
    OctetString: 'octets',
    Date: 'date',
    Time: 'time',
};

const CONSTRUCTED_KINDS: Readonly<Record<string, EditorKind>> = {
    BACnetDateTime: 'datetime',
    BACnetObjectPropertyReference: 'object-property-reference',
    BACnetSetpointReference: 'setpoint-reference',
    BACnetDeviceObjectReference: 'device-object-reference',
    BACnetScale: 'scale',
};

/** In bit order; none for a bit string that the standard doesn't name. */
export function BitNames(table: string | undefined): string[] | undefined {
    // No table name, or a name that isn't in the English tables, gives undefined rather than an
    // empty list, and KindOf relies on that to tell a named bit string from an unnamed one.
    const names = table === undefined ? undefined : defaultBACnetBitStrings.en?.[table];
    return names && Object.values(names);
}

/**
 * Translates a property record into an editor kind, plus the table of names where there is one.
 * Constructed types are tried first by their reduced datatype, then primitives by their primitive
 * datatype; what fits neither is unsupported.
 */
function KindOf(record: PropertyRecord | undefined, objectType = '', name = ''): Pick<PropertySpec, 'kind' | 'table'> {
    // Lists are unsupported whatever their elements are, so this test has to come before the
    // datatype lookups, which would otherwise accept a list of a known type.
    if (!record || record.IsList) return { kind: 'unsupported' };
    const table = record.ReducedDatatype;
    const constructed = CONSTRUCTED_KINDS[table];
    if (constructed) {
        // A constructed value can be edited only on the listed object types, and not for the
        // excluded names. The default arguments of '' are there for callers that ask about a
        // datatype alone.
        const isServed = CONSTRUCTED_OBJECT_TYPES.includes(objectType) && !CONSTRUCTED_EXCLUDED.includes(name);
        return { kind: isServed ? constructed : 'unsupported' };
    }
    const kind = PRIMITIVE_KINDS[record.PrimitiveDatatype] ?? 'unsupported';
    // The table is passed on only if it can supply names. An enumeration or bit string without one
    // keeps its kind but is handled without names.
    const hasTable =
        kind === 'enumerated' ? BACnetEnumerations.DoesEnumerationTypeExist(table) : kind === 'bitstring' && BitNames(table);
    return hasTable ? { kind, table } : { kind };
}

/**
 * Decides who sets a property. Names in the stack and derived lists are never the user's. For a
 * stack object type with a table, the user keeps object-name and the names in that table; for
 * other types the rest belongs to the user.
 */
function ownerOf(objectType: string, name: string): PropertySpec['owner'] {
    if (STACK_PROPERTIES.includes(name) || DERIVED_PROPERTIES.includes(name)) return 'brindor';
    const inTable = IsStackObjectType(objectType) ? STACK_TABLE_PROPERTIES[objectType] : undefined;
    return !inTable || name === 'object-name' || inTable.includes(name) ? 'user' : 'brindor';
}

function BuildSpec(objectType: string, name: string, record: PropertyRecord, records: ObjectTypeRecord): PropertySpec {
    const spec = {
        name,
        identifier: PropertyNumber(name),
        required: record.Conformance !== 'O',
        array: record.IsArray,
        owner: ownerOf(objectType, name),
        datatype: record.Datatype,
    };
    // A priority array takes its element kind and table from Present_Value. Where that is a REAL,
    // the result is kind priority-array with elementKind real; where it is unsupported, the whole
    // array is unsupported.
    if (record.ReducedDatatype === 'BACnetPriorityArray') {
        // Asked without a type, a constructed Present_Value comes out unsupported.
        const slot = KindOf(records['present-value']);
        return { ...spec, ...slot, kind: slot.kind === 'unsupported' ? slot.kind : 'priority-array', elementKind: slot.kind };
    }
    const kind = KindOf(record, objectType, name);
    // The table goes only with properties that the user sets; for the others the kind alone is
    // kept.
    return spec.owner === 'user' ? { ...spec, ...kind } : { ...spec, kind: kind.kind };
}

/** Every write of a peer asks. */
const cache = new Map<string, ObjectTypeSpecs | undefined>();

function buildSpecs(objectType: string): ObjectTypeSpecs | undefined {
    const records = GetPropertyIdentifierByObjectType(objectType);
    if (!records) return undefined;
    // Names are keys of one record and so can't be equal, which is why the comparison has no case
    // for 0. Filtering afterwards keeps both lists in this order.
    const specs = Object.entries(records)
        .map(([name, record]) => BuildSpec(objectType, name, record, records))
        .sort((a, b) => (a.name < b.name ? -1 : 1));
    return { objectType, required: specs.filter(spec => spec.required), optional: specs.filter(spec => !spec.required) };
}

/** None for a type that the standard doesn't have. */
export function ObjectTypeProperties(objectType: string): ObjectTypeSpecs | undefined {
    // Asks has() rather than testing the value, because an unknown type is cached as undefined and
    // shouldn't be looked up again on each call.
    if (!cache.has(objectType)) cache.set(objectType, buildSpecs(objectType));
    return cache.get(objectType);
}

/**
 * Gives undefined both for an unknown object type and for a name that the type lacks; callers
 * can't tell the two apart.
 */
export function PropertySpecFor(objectType: string, name: string): PropertySpec | undefined {
    const specs = ObjectTypeProperties(objectType);
    const isIt = (spec: PropertySpec) => spec.name === name;
    return specs?.required.find(isIt) ?? specs?.optional.find(isIt);
}

/**
 * Accepts undefined, so the result of PropertySpecFor can be passed straight in and an unknown
 * property comes out as not editable.
 */
export const IsEditable = (spec: PropertySpec | undefined): boolean => spec?.owner === 'user' && spec.kind !== 'unsupported';

export const OptionalEditableProperties = (objectType: string) =>
    ObjectTypeProperties(objectType)?.optional.filter(IsEditable) ?? [];

/**
 * True only where the priority array is required. A type on which it is optional answers false
 * here, although a single object of it may have one.
 */
export const IsCommandableType = (objectType: string) => PropertySpecFor(objectType, 'priority-array')?.required === true;

/** The required properties that an object's entry holds beside its name. Slots take the place of a stored Present_Value. */
export function RequiredEditableProperties(objectType: string, isCommandable = IsCommandableType(objectType)): PropertySpec[] {
    return (ObjectTypeProperties(objectType)?.required ?? []).filter(
        spec => IsEditable(spec) && spec.name !== 'object-name' && !(isCommandable && spec.name === 'present-value'),
    );
}
