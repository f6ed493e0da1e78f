/** What a schedule or a Channel writes, and what the properties that it names take. */
import type { ObjectPropertyReference, ScheduleStructure, ScheduleValueType } from '../../../../Common/Records/ObjectStructures';
import { IsNewSchedule, WithValueType } from '../../../../Common/Records/ScheduleValues';
import { propertyRecord } from '../../../../Enumerations/Lookup';

export const VALUE_TYPES = [
    { value: 'real' as const, label: 'REAL' },
    { value: 'unsigned' as const, label: 'Unsigned' },
    { value: 'boolean' as const, label: 'BOOLEAN' },
    { value: 'enumerated' as const, label: 'Enumerated' },
];

/** By the standard's name, which the labels above are too. */
const datatypeOf = ({ objectType, propertyIdentifier }: ObjectPropertyReference) =>
    propertyRecord(objectType, Number(propertyIdentifier))?.PrimitiveDatatype;

/** None for a property that no schedule and no Channel can write. */
export const ValueTypeOf = (reference: ObjectPropertyReference): ScheduleValueType | undefined =>
    VALUE_TYPES.find(({ label }) => label === datatypeOf(reference))?.value;

/** Empty for a property that takes the values, and for one that the standard doesn't know. */
export function Misfit(reference: ObjectPropertyReference, type: ScheduleValueType): string {
    const taken = datatypeOf(reference);
    const given = VALUE_TYPES.find(({ value }) => value === type)?.label;
    return !taken || taken === given ? '' : `This property takes ${taken} values, not ${given}. Nothing is written to it.`;
}

/** A schedule without values of the user's takes the type of what it is to write first. */
export function WithReferences(schedule: ScheduleStructure, references: ObjectPropertyReference[]): ScheduleStructure {
    const type = references[0] && ValueTypeOf(references[0]);
    return { ...(type && IsNewSchedule(schedule) ? WithValueType(schedule, type) : schedule), references };
}
