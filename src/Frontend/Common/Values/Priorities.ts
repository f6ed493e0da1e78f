import { ListOf, NumberOf, ValueMember, type NamedMember, type PacketNode } from '../../../Common/Packet';

/** Where a write goes that names none. */
export const LOWEST_PRIORITY = 16;
/** A device commands this one itself, for its minimum on and off times (clause 19.2.3), with the value that it has carried out last. */
const OF_MINIMUM_TIMES = 6;

/** What stands at each priority, from 1 on. */
export const SlotsOf = (priorityArray: PacketNode | undefined): (NamedMember | undefined)[] =>
    ListOf(priorityArray, 'PriorityArray', 'PriorityValue').map(slot => ValueMember(slot));

const isSet = (slot: NamedMember | undefined) => (slot?.name ?? 'Null') !== 'Null';

/**
 * The priority that keeps from taking effect what was written at this one, or its release: a higher one, or that of the minimum
 * times, which counts while it holds another value than the one that would command the object without it.
 */
export function OutrankedBy(priorityArray: PacketNode | undefined, written: number): number | undefined {
    const slots = SlotsOf(priorityArray);
    const ofMinimumTimes = slots[OF_MINIMUM_TIMES - 1];
    const others = slots.map(slot => (slot === ofMinimumTimes ? undefined : slot));
    const next = others.find(isSet);
    const isObeyed = next && NumberOf(next.node) === NumberOf(ofMinimumTimes?.node);
    const highest = (isObeyed ? others : slots).findIndex(isSet) + 1;
    const isHeld = highest === OF_MINIMUM_TIMES && written !== OF_MINIMUM_TIMES;
    return isHeld || (highest > 0 && highest < written) ? highest : undefined;
}
