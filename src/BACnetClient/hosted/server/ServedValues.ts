/** What a peer reads of a property: the table's value, or one that is worked out. */
import { FULL_VERSION, VENDOR_IDENTIFIER, VENDOR_NAME } from '../../../Common/BuildSettings';
import { isRecord } from '../../../Common/Unknown';
import type { Clock } from '../../contracts';
import { StatusFlags } from '../objects/ObjectState';
import type { DeviceStore } from '../store/DeviceStore';
import { GeneratedHostedCharacterString } from './GeneratedTexts';
import { GetDatabaseValue, type HostedProperty } from './HostedProperty';
import { LocalClock, LocalTimeZone } from './LocalTime';
import { log } from './ServerLog';

const LEFT_TO_THE_STACK = new Set([
    'firmware-revision',
    'segmentation-supported',
    'protocol-services-supported',
    'protocol-object-types-supported',
    'protocol-version',
    'protocol-revision',
    'database-revision',
]);

/** Whatever the table holds. */
const OF_THE_BUILD = new Map<string, unknown>([
    ['application-software-version', FULL_VERSION],
    ['vendor-name', VENDOR_NAME],
    ['vendor-identifier', VENDOR_IDENTIFIER],
]);

/** Of a Device object whose entry holds none. A peer may have set the device's clock. */
const OF_THE_CLOCK = new Map<string, (now: number, offset: number) => unknown>([
    ['local-date', (now, offset) => LocalClock(new Date(now + offset)).date],
    ['local-time', (now, offset) => LocalClock(new Date(now + offset)).time],
    ['utc-offset', now => LocalTimeZone(new Date(now)).utcOffset],
    ['daylight-savings-status', now => LocalTimeZone(new Date(now)).daylightSavings],
]);

/** What isn't in the tables. */
export interface ServedSources {
    clock: Pick<Clock, 'now'>;
    store: DeviceStore;
    /** How far a virtual device's clock is ahead. */
    ClockOffsetMs(device: number): number;
    FileSize(device: number, file: number): number | undefined;
}

const IsStackEventState = ({ property, entry }: HostedProperty) => property === 'event-state' && entry?.[property] === undefined;

export const IsLeftToStack = (at: HostedProperty) => LEFT_TO_THE_STACK.has(at.property) || IsStackEventState(at);

/** The stack asks the Boolean getter whether a slot is relinquished, and the getter of Present_Value for what it holds. */
function slotPart(slot: unknown, part: 'isNULL' | 'value'): unknown {
    if (isRecord(slot) && 'isNULL' in slot && 'value' in slot) return part === 'value' && slot.isNULL ? 0 : slot[part];
    if (slot !== undefined) log.error(`Property is not the correct format. dbValue: ${JSON.stringify(slot)}`);
    return undefined;
}

/** Undefined for what isn't served. What the stack asks for all the time is decided without a lookup that would log its miss. */
export function ServedValue(at: HostedProperty, ofSlot: 'isNULL' | 'value', sources: ServedSources): unknown {
    const { deviceInstance, objectType, property, entry, index } = at;
    if (OF_THE_BUILD.has(property)) return OF_THE_BUILD.get(property);
    if (entry?.[property] === undefined) {
        const fromClock = objectType === 'device' && OF_THE_CLOCK.get(property);
        if (fromClock) return fromClock(sources.clock.now(), sources.ClockOffsetMs(deviceInstance));
        if (property === 'file-size' && objectType === 'file') return sources.FileSize(deviceInstance, at.objectInstance);
        const generated = entry ? undefined : GeneratedHostedCharacterString(sources.store.Get(deviceInstance), at);
        if (generated !== undefined) return generated;
        const hasFlags = entry && index === undefined && objectType !== 'device' && objectType !== 'network-port';
        if (property === 'status-flags' && hasFlags) return StatusFlags(entry);
    }
    const value = GetDatabaseValue(at);
    return property === 'priority-array' && index ? slotPart(value, ofSlot) : value;
}
