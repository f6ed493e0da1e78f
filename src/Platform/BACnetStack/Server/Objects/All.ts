/*
 * Gathers the object types of this folder in two forms: a map from an object type's number to what
 * the layer holds for it, and one flat record of the functions that set such objects up. The map
 * is made once, when the module loads, and is the same for all callers. The functions are made
 * anew for each building that is passed in, and all of them act on that one building. A type
 * belongs in both places: without its map entry a lookup by number finds nothing, and without its
 * functions the system can't configure it.
 */
import { intrinsicFunctions } from '../Alarms/IntrinsicReporting';
import { notificationClass, notificationClassFunctions } from '../Alarms/NotificationClass';
import type { Building, HeldType } from '../Properties/HeldType';
import { auditLog, auditLogFunctions } from './AuditLog';
import { averaging, averagingFunctions } from './Averaging';
import { calendar, calendarFunctions } from './Calendar';
import { channel, channelFunctions } from './Channel';
import { eventEnrollment, eventEnrollmentFunctions } from './EventEnrollment';
import { eventLog, eventLogFunctions } from './EventLog';
import { file, fileFunctions } from './File';
import { group, groupFunctions } from './Group';
import { lifeSafetyFunctions, lifeSafetyTypes } from './LifeSafety';
import { schedule } from './Schedule';
import { scheduleFunctions } from './ScheduleFunctions';
import { trendLog, trendLogFunctions } from './TrendLog';
import { trendLogMultiple, trendLogMultipleFunctions } from './TrendLogMultiple';

/** The types whose lists, constructed values and logs the layer keeps. */
const types: readonly HeldType[] = [
    auditLog,
    averaging,
    calendar,
    channel,
    eventEnrollment,
    eventLog,
    file,
    group,
    ...lifeSafetyTypes,
    notificationClass,
    schedule,
    trendLog,
    trendLogMultiple,
];

/**
 * Two types with the same number would not raise an error: the later one in the list would replace
 * the earlier one.
 */
export const heldTypes: ReadonlyMap<number, HeldType> = new Map(types.map(type => [type.type, type]));

/** The system's calls that build their objects. */
export function heldFunctions(building: Building) {
    // The names of all families share one record, so a function whose name occurs twice would be
    // taken from the family that is spread last.
    return {
        ...auditLogFunctions(building),
        ...averagingFunctions(building),
        ...calendarFunctions(building),
        ...channelFunctions(building),
        ...eventEnrollmentFunctions(building),
        ...eventLogFunctions(building),
        ...fileFunctions(building),
        ...groupFunctions(building),
        ...intrinsicFunctions(building),
        ...lifeSafetyFunctions(building),
        ...notificationClassFunctions(building),
        ...scheduleFunctions(building),
        ...trendLogFunctions(building),
        ...trendLogMultipleFunctions(building),
    };
}
