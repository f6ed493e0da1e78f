/** What the object editor is told of the object types. */
import { BACnetEnumerations } from '../../../Common/Host/BACnetEnumerations';
import type { ObjectTypeDescription, PropertySpec, ValueTables } from '../../../Common/Records/ObjectTypes';
import { DefaultFor } from './Defaults';
import { ObjectTypeNumber, PropertyLabel } from './Names';
import { IsStackObjectType } from './ObjectTypes';
import {
    BitNames,
    IsCommandableType,
    ObjectTypeProperties,
    OptionalEditableProperties,
    PropertySpecFor,
    RequiredEditableProperties,
} from './PropertySpecs';

/** No peer may write that of a Schedule, for example, and every peer that of a Channel. */
const isPresentValueUpToUser = (objectType: string) =>
    !IsStackObjectType(objectType) && PropertySpecFor(objectType, 'present-value') !== undefined;

/**
 * Undefined for a type without specs. The defaults are made for instance 0, so a reference that
 * begins by naming its own object names instance 0 here.
 */
function describeType(objectType: string): ObjectTypeDescription | undefined {
    const specs = ObjectTypeProperties(objectType);
    if (!specs) return undefined;
    const Describe = (spec: PropertySpec) => ({
        ...spec,
        label: PropertyLabel(spec.name),
        default: DefaultFor(objectType, spec),
    });
    // The same array is searched below with `includes`, which compares by identity: it has to hold
    // the very spec objects of `specs.required`. Copies would put every required property but
    // Object_Name under `brindor`, which is meant for those the user can't edit.
    const required = RequiredEditableProperties(objectType);
    return {
        objectType,
        objectTypeValue: ObjectTypeNumber(objectType),
        commandable: IsCommandableType(objectType),
        hasPresentValue: isPresentValueUpToUser(objectType),
        required: required.map(Describe),
        optional: OptionalEditableProperties(objectType)
            .filter(({ name }) => name !== 'description')
            .map(Describe),
        brindor: specs.required.filter(spec => !required.includes(spec) && spec.name !== 'object-name').map(({ name }) => name),
    };
}

/**
 * The keys of the enumeration object are texts, hence the conversion to numbers. An unknown table
 * gives an empty list.
 */
function choicesOf(table: string): ValueTables['enumerations'][string] {
    const names = Object.entries(BACnetEnumerations.GetEnumerationObjectByName(table) || {});
    return names.map(([value, label]) => ({ value: Number(value), label }));
}

/**
 * Sends each value table once, however many properties use it, and skips types that have no
 * description.
 */
export function DescribeObjectTypes(objectTypes: readonly string[]) {
    const types: Record<string, ObjectTypeDescription> = {};
    const tables: ValueTables = { enumerations: {}, bitStrings: {} };
    for (const objectType of objectTypes) {
        const description = describeType(objectType);
        if (!description) continue;
        types[objectType] = description;
        for (const { kind, elementKind, table } of [...description.required, ...description.optional]) {
            if (!table) continue;
            // The element kind goes first because a priority array of enumerated values has a
            // table for its elements. A table of any other kind is taken to name bits.
            if ((elementKind ?? kind) === 'enumerated') tables.enumerations[table] ??= choicesOf(table);
            else tables.bitStrings[table] ??= BitNames(table) ?? [];
        }
    }
    return { types, tables };
}
