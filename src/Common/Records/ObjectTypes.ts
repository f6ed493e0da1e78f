/** What the object editor is told of the object types. */
import type { SimulationFamily } from './Simulations';
import type { Structure } from './ObjectStructures';
import type { CreatableGroup } from './VirtualObjects';

export type EditorKind =
    | 'real'
    | 'double'
    | 'unsigned'
    | 'integer'
    | 'boolean'
    | 'enumerated'
    | 'bitstring'
    | 'string'
    | 'octets'
    | 'date'
    | 'time'
    | 'priority-array'
    | 'datetime'
    | 'object-property-reference'
    | 'setpoint-reference'
    | 'device-object-reference'
    | 'scale'
    | 'unsupported';

export interface PropertySpec {
    name: string;
    identifier: number | undefined;
    required: boolean;
    kind: EditorKind;
    array: boolean;
    /** "brindor": the stack or the program serves it, and the user never sets it. */
    owner: 'brindor' | 'user';
    datatype: string;
    /** The enumeration or bit string; for a Priority_Array that of its slots. */
    table?: string;
    /** The kind of a Priority_Array's slots. */
    elementKind?: EditorKind;
}

export interface PropertyDescription extends PropertySpec {
    label: string;
    default?: unknown;
}

export interface ObjectTypeDescription {
    objectType: string;
    objectTypeValue: number | undefined;
    commandable: boolean;
    /** One that the user lets peers write, or not. */
    hasPresentValue: boolean;
    /** Without Object_Name and Description: the editor has fields of its own for them. */
    required: PropertyDescription[];
    optional: PropertyDescription[];
    /** Required properties that are not the user's to set. */
    brindor: string[];
}

/** The enumerations and bit strings that the properties use, by name. */
export interface ValueTables {
    enumerations: Record<string, { value: number; label: string }[]>;
    bitStrings: Record<string, string[]>;
}

/** A type that the user may add. */
export interface ObjectTypeOffer extends ObjectTypeDescription {
    label: string;
    group: CreatableGroup;
    /** The properties that a new object starts with. */
    start: Record<string, unknown>;
    /** Null: its value can't be simulated. */
    simulationFamily: SimulationFamily | null;
    /** What a new object of a type with lists or logs starts with. */
    structure: Structure | null;
}
