/** What follows from an object's entry: its commanded value (clause 19.2), its flags, and what peers may write. */
import { WritablePropertiesOf, type ObjectEntry } from './ObjectDatabase';

export interface PrioritySlot {
    isNULL: boolean;
    value: unknown;
}

export const RelinquishedSlot = (): PrioritySlot => ({ isNULL: true, value: 0 });

/** Priority 1 first. A file edited by hand may have holes. */
export function SlotsOf(entry: ObjectEntry | undefined): readonly (PrioritySlot | null | undefined)[] | undefined {
    const slots = entry?.['priority-array'];
    return Array.isArray(slots) ? slots : undefined;
}

export const IsCommandable = (entry: ObjectEntry | undefined) => SlotsOf(entry) !== undefined;

export function ActivePriority(entry: ObjectEntry | undefined): number | undefined {
    const at = SlotsOf(entry)?.findIndex(slot => slot?.isNULL === false) ?? -1;
    return at < 0 ? undefined : at + 1;
}

export function EffectivePresentValue(entry: ObjectEntry): unknown {
    const slots = SlotsOf(entry);
    if (!slots) return entry['present-value'];
    const priority = ActivePriority(entry);
    return priority ? slots[priority - 1]?.value : entry['relinquish-default'];
}

export function IsWritableByPeer(entry: ObjectEntry | undefined, property: string): boolean {
    if (!entry) return false;
    if (property !== 'present-value') return WritablePropertiesOf(entry).includes(property);
    const writable = entry.BrindorOptions?.Writable;
    return writable !== undefined && writable !== false;
}

export const IsOutOfService = (entry: ObjectEntry) => ([true, 1, 'true'] as unknown[]).includes(entry['out-of-service']);

/** In-alarm, fault, overridden, out-of-service, as the table stores a bit string. */
export function StatusFlags(entry: ObjectEntry): string {
    const isSet = (property: string) => Number(entry[property] ?? 0) !== 0;
    return [isSet('event-state'), isSet('reliability'), false, IsOutOfService(entry)].map(Number).join('');
}
