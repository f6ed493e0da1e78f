import { IsPresent } from '../../../Common/taskParameters';
import type { TaskFields } from '../frame';
import { RefuseIf, validateDeviceInstanceRange } from '../frame';

export type DeviceRange = readonly [low: number, high: number];

/** The devices that are to answer; undefined for all. A limit that was left empty is none, not 0. */
export function DeviceRangeOf(fields: TaskFields, rangedSend: string, loneLimit: 'ignored' | 'refused'): DeviceRange | undefined {
    const limits = [fields.given.deviceInstanceRangeLowLimit, fields.given.deviceInstanceRangeHighLimit];
    if (!(loneLimit === 'ignored' ? limits.every(IsPresent) : limits.some(IsPresent))) return undefined;
    const [low = NaN, high = NaN] = limits.map(limit => (IsPresent(limit) ? Number(limit) : NaN));
    RefuseIf(validateDeviceInstanceRange(low, high), reason => `Invalid device instance range for ${rangedSend}: ${reason}.`);
    return [low, high];
}
