import type { ScheduleValueType } from './ObjectStructures';

/** What a new schedule writes outside working hours, and within them. */
export const NEW_SCHEDULE_VALUES = {
    real: [16, 21],
    unsigned: [1, 2],
    enumerated: [0, 1],
    boolean: [false, true],
} as const satisfies Record<ScheduleValueType, unknown>;
