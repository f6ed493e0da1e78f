/** What a peer reads of a property: the table's value, or one that is worked out. */
import { FULL_VERSION, VENDOR_IDENTIFIER, VENDOR_NAME } from '../../../Common/BuildSettings';
import { isRecord } from '../../../Common/Unknown';
import type { Clock } from '../../contracts';
import { StatusFlags } from '../objects/ObjectState';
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

/** Of a Device object whose entry holds none. */
const OF_THE_CLOCK = new Map<string, (now: Date) => unknown>([
    ['local-date', now => LocalClock(now).date],
    ['local-time', now => LocalClock(now).time],
    ['utc-offset', now => LocalTimeZone(now).utcOffset],
    ['daylight-savings-status', now => LocalTimeZone(now).daylightSavings],
]);

const IsStackEventState = ({ property, entry }: HostedProperty) => property === 'event-state' && entry?.[property] === undefined;

export const IsLeftToStack = (at: HostedProperty) => LEFT_TO_THE_STACK.has(at.property) || IsStackEventState(at);

/** The stack asks the Boolean getter whether a slot is relinquished, and the getter of Present_Value for what it holds. */
function slotPart(slot: unknown, part: 'isNULL' | 'value'): unknown {
    if (isRecord(slot) && 'isNULL' in slot && 'value' in slot) return part === 'value' && slot.isNULL ? 0 : slot[part];
    if (slot !== undefined) log.error(`Property is not the correct format. dbValue: ${JSON.stringify(slot)}`);
    return undefined;
}

/** Undefined for what isn't served. What the stack asks for all the time is decided without a lookup that would log its miss. */
export function ServedValue(at: HostedProperty, ofSlot: 'isNULL' | 'value', clock: Pick<Clock, 'now'>): unknown {
    const { objectType, property, entry, index } = at;
    if (OF_THE_BUILD.has(property)) return OF_THE_BUILD.get(property);
    if (entry?.[property] === undefined) {
        const fromClock = objectType === 'device' && OF_THE_CLOCK.get(property);
        if (fromClock) return fromClock(new Date(clock.now()));
        const hasFlags = entry && index === undefined && objectType !== 'device' && objectType !== 'network-port';
        if (property === 'status-flags' && hasFlags) return StatusFlags(entry);
    }
    const value = GetDatabaseValue(at);
    return property === 'priority-array' && index ? slotPart(value, ofSlot) : value;
}
