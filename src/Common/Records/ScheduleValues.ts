import type { ScheduleStructure, ScheduleValueType, TimeValue } from './ObjectStructures';

/** What a new schedule writes outside working hours, and within them. */
export const NEW_SCHEDULE_VALUES = {
    real: [16, 21],
    unsigned: [1, 2],
    enumerated: [0, 1],
    boolean: [false, true],
} as const satisfies Record<ScheduleValueType, unknown>;

/** Whether nobody has chosen any of the values yet. */
export function IsNewSchedule({ valueType, default: usual, weekly, exceptions }: ScheduleStructure): boolean {
    const values = [...weekly.flat(), ...exceptions.flatMap(exception => exception.values)].map(({ value }) => value);
    return [usual, ...values].every(value => value === null || NEW_SCHEDULE_VALUES[valueType].includes(value as never));
}

/** Values that somebody has chosen stay as they are. */
export function WithValueType(schedule: ScheduleStructure, valueType: ScheduleValueType): ScheduleStructure {
    if (!IsNewSchedule(schedule)) return { ...schedule, valueType };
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
