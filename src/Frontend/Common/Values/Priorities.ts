import { ListOf, ValueMember, type NamedMember, type PacketNode } from '../../../Common/Packet';

/** Where a write goes that names none. */
export const LOWEST_PRIORITY = 16;
/** A device commands this one itself, for its minimum on and off times (clause 19.2.3), and carries out what is written all the same. */
const OF_MINIMUM_TIMES = 6;

/** What stands at each priority, from 1 on. */
export const SlotsOf = (priorityArray: PacketNode | undefined): (NamedMember | undefined)[] =>
    ListOf(priorityArray, 'PriorityArray', 'PriorityValue').map(slot => ValueMember(slot));

/** The higher priority that keeps from taking effect what was written at this one. */
export function OutrankedBy(priorityArray: PacketNode | undefined, written: number): number | undefined {
    const isCommanding = (slot: NamedMember | undefined, at: number) =>
        at + 1 !== OF_MINIMUM_TIMES && (slot?.name ?? 'Null') !== 'Null';
    const highest = SlotsOf(priorityArray).findIndex(isCommanding) + 1;
    return highest > 0 && highest < written ? highest : undefined;
}
