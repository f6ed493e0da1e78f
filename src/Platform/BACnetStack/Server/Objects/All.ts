import type { Building, HeldType } from '../HeldType';
import { calendar, calendarFunctions } from './Calendar';
import { schedule } from './Schedule';
import { scheduleFunctions } from './ScheduleFunctions';

/** The types whose lists, constructed values and logs the layer keeps. */
const types: readonly HeldType[] = [calendar, schedule];

export const heldTypes: ReadonlyMap<number, HeldType> = new Map(types.map(type => [type.type, type]));

/** The system's calls that build their objects. */
export function heldFunctions(building: Building) {
    return { ...calendarFunctions(building), ...scheduleFunctions(building) };
}
