/** What a schedule or a Channel writes, and what the properties that it names take. */
import { NEW_SCHEDULE_VALUES } from '../../../../Common/Records/NewScheduleValues';
import type {
    ObjectPropertyReference,
    ScheduleStructure,
    ScheduleValueType,
    TimeValue,
} from '../../../../Common/Records/ObjectStructures';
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

/** Whether the user hasn't chosen any of the values yet. */
function IsNew({ valueType, default: usual, weekly, exceptions }: ScheduleStructure): boolean {
    const values = [...weekly.flat(), ...exceptions.flatMap(exception => exception.values)].map(({ value }) => value);
    return [usual, ...values].every(value => value === null || NEW_SCHEDULE_VALUES[valueType].includes(value as never));
}

/** Values that the user has chosen stay as they are. */
export function WithValueType(schedule: ScheduleStructure, valueType: ScheduleValueType): ScheduleStructure {
    if (!IsNew(schedule)) return { ...schedule, valueType };
    const [before, now] = [NEW_SCHEDULE_VALUES[schedule.valueType], NEW_SCHEDULE_VALUES[valueType]];
    const turned = <T>(value: T) => (value === null ? value : now[before.indexOf(value as never)]!) as T;
    const turnedAll = (list: TimeValue[]) => list.map(({ time, value }) => ({ time, value: turned(value) }));
    return {
        ...schedule,
        valueType,
        default: turned(schedule.default),
        weekly: schedule.weekly.map(turnedAll),
        exceptions: schedule.exceptions.map(exception => ({ ...exception, values: turnedAll(exception.values) })),
    };
}

/** A schedule without values of the user's takes the type of what it is to write first. */
export function WithReferences(schedule: ScheduleStructure, references: ObjectPropertyReference[]): ScheduleStructure {
    const type = references[0] && ValueTypeOf(references[0]);
    return { ...(type && IsNew(schedule) ? WithValueType(schedule, type) : schedule), references };
}
