/** What the sections of the structure editor share: how a change is made, and the device's objects to choose from. */
import type { ObjectIdentity } from '../../../../Common/Records/ObjectStructures';
import { PROPERTY } from '../../../../Enumerations/Identifiers';

export interface StructureObject {
    /** The type's name. */
    objectType: string;
    objectTypeValue: number;
    objectInstance: number;
    label: string;
}

/** Numbers are kept as typed, so that the client can refuse them: the fields' names are checked, their values aren't. */
type Change<S> = { [Field in keyof S]?: unknown };
type ListField<S> = { [Field in keyof S]: S[Field] extends readonly unknown[] ? Field : never }[keyof S];

/** Each edit raises a whole new structure. */
export function useEdits<S extends object>(value: () => S, raise: (structure: S) => void) {
    const Update = (change: Change<S>) => raise({ ...value(), ...change });
    const listOf = (field: ListField<S>) => (value()[field] ?? []) as unknown[];
    const SetField = (field: keyof S, entry: unknown) => Update({ [field]: entry } as Change<S>);
    return {
        Update,
        SetField,
        SetAt: (field: ListField<S>, index: number, entry: unknown) => SetField(field, listOf(field).with(index, entry)),
        RemoveAt: (field: ListField<S>, index: number) => SetField(field, listOf(field).toSpliced(index, 1)),
        Push: (field: ListField<S>, entry: unknown) => SetField(field, [...listOf(field), entry]),
    };
}

export const identityOf = ({ objectTypeValue, objectInstance }: StructureObject): ObjectIdentity => ({
    objectType: objectTypeValue,
    objectInstance,
});

/** The first object's Present_Value or Status_Flags; none without an object. */
export const firstProperty = ([first]: readonly StructureObject[], isFlags = false) =>
    first && { ...identityOf(first), propertyIdentifier: isFlags ? PROPERTY.STATUS_FLAGS : PROPERTY.PRESENT_VALUE };

export const ofTypes = (objects: readonly StructureObject[], ...types: string[]) =>
    objects.filter(({ objectType }) => types.includes(objectType));

export const TRANSITIONS = ['To-offnormal', 'To-fault', 'To-normal'];
export const STATUS_FLAG_NAMES = ['In_Alarm', 'Fault', 'Overridden', 'Out_Of_Service'];
