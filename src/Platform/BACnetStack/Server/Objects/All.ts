import type { Building, HeldType } from '../HeldType';
import { auditLog, auditLogFunctions } from './AuditLog';
import { averaging, averagingFunctions } from './Averaging';
import { calendar, calendarFunctions } from './Calendar';
import { eventLog, eventLogFunctions } from './EventLog';
import { schedule } from './Schedule';
import { scheduleFunctions } from './ScheduleFunctions';
import { trendLog, trendLogFunctions } from './TrendLog';
import { trendLogMultiple, trendLogMultipleFunctions } from './TrendLogMultiple';

/** The types whose lists, constructed values and logs the layer keeps. */
const types: readonly HeldType[] = [auditLog, averaging, calendar, eventLog, schedule, trendLog, trendLogMultiple];

export const heldTypes: ReadonlyMap<number, HeldType> = new Map(types.map(type => [type.type, type]));

/** The system's calls that build their objects. */
export function heldFunctions(building: Building) {
    return {
        ...auditLogFunctions(building),
        ...averagingFunctions(building),
        ...calendarFunctions(building),
        ...eventLogFunctions(building),
        ...scheduleFunctions(building),
        ...trendLogFunctions(building),
        ...trendLogMultipleFunctions(building),
    };
}
