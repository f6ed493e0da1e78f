/** What the object editor is told of the object types. */
import { BACnetEnumerations } from '../../../Common/Host/BACnetEnumerations';
import { DefaultFor } from './Defaults';
import { ObjectTypeNumber, PropertyLabel } from './Names';
import {
    BitNames,
    IsCommandableType,
    ObjectTypeProperties,
    OptionalEditableProperties,
    PropertySpecFor,
    RequiredEditableProperties,
    type PropertySpec,
} from './PropertySpecs';

export interface PropertyDescription extends PropertySpec {
    label: string;
    default?: unknown;
}

export interface ObjectTypeDescription {
    objectType: string;
    objectTypeValue: number | undefined;
    commandable: boolean;
    hasPresentValue: boolean;
    /** Without Object_Name and Description: the editor has fields of its own for them. */
    required: PropertyDescription[];
    optional: PropertyDescription[];
    /** Required properties that are not the user's to set. */
    brindor: string[];
}

export interface ValueTables {
    enumerations: Record<string, { value: number; label: string }[]>;
    bitStrings: Record<string, string[]>;
}

function describeType(objectType: string): ObjectTypeDescription | undefined {
    const specs = ObjectTypeProperties(objectType);
    if (!specs) return undefined;
    const Describe = (spec: PropertySpec) => ({
        ...spec,
        label: PropertyLabel(spec.name),
        default: DefaultFor(objectType, spec),
    });
    const required = RequiredEditableProperties(objectType);
    return {
        objectType,
        objectTypeValue: ObjectTypeNumber(objectType),
        commandable: IsCommandableType(objectType),
        hasPresentValue: PropertySpecFor(objectType, 'present-value') !== undefined,
        required: required.map(Describe),
        optional: OptionalEditableProperties(objectType)
            .filter(({ name }) => name !== 'description')
            .map(Describe),
        brindor: specs.required.filter(spec => !required.includes(spec) && spec.name !== 'object-name').map(({ name }) => name),
    };
}

function choicesOf(table: string): ValueTables['enumerations'][string] {
    const names = Object.entries(BACnetEnumerations.GetEnumerationObjectByName(table) || {});
    return names.map(([value, label]) => ({ value: Number(value), label }));
}

export function DescribeObjectTypes(objectTypes: readonly string[]) {
    const types: Record<string, ObjectTypeDescription> = {};
    const tables: ValueTables = { enumerations: {}, bitStrings: {} };
    for (const objectType of objectTypes) {
        const description = describeType(objectType);
        if (!description) continue;
        types[objectType] = description;
        for (const { kind, elementKind, table } of [...description.required, ...description.optional]) {
            if (!table) continue;
            if ((elementKind ?? kind) === 'enumerated') tables.enumerations[table] ??= choicesOf(table);
            else tables.bitStrings[table] ??= BitNames(table) ?? [];
        }
    }
    return { types, tables };
}
