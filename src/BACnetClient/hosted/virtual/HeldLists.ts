/** The lists and settings that the stack keeps and peers edit, by property, each with its place in the object's saved structure. */
import { isDeepStrictEqual } from 'node:util';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { ScheduleStructure, StackObjectType, Structures } from '../../../Common/Records/ObjectStructures';
import { WithValueType } from '../../../Common/Records/ScheduleValues';
import { SetBrindorOption, type ObjectEntry } from '../objects/ObjectDatabase';
import { ValueTypeOfDatatype } from '../objects/structures/Build';

const asList = (elements: unknown[]): unknown => elements;
const asOne = ([value]: unknown[]): unknown => value;

type StructureMember = { [T in StackObjectType]: keyof Structures[T] }[StackObjectType];

export const HELD_LISTS = new Map<number | undefined, [member: StructureMember, saved: (elements: unknown[]) => unknown]>([
    [PROPERTY.DATE_LIST, ['dateList', asList]],
    [PROPERTY.RECIPIENT_LIST, ['recipients', asList]],
    [PROPERTY.LIST_OF_GROUP_MEMBERS, ['members', asList]],
    [PROPERTY.WEEKLY_SCHEDULE, ['weekly', asList]],
    [PROPERTY.EXCEPTION_SCHEDULE, ['exceptions', asList]],
    [PROPERTY.EFFECTIVE_PERIOD, ['effectivePeriod', asOne]],
    [PROPERTY.ENABLE, ['enable', asOne]],
    [PROPERTY.MODE, ['mode', asOne]],
    [PROPERTY.WINDOW_INTERVAL, ['windowIntervalSeconds', asOne]],
    [PROPERTY.WINDOW_SAMPLES, ['windowSamples', asOne]],
]);

/** A Device object has no structure: its one such setting stands among its properties. */
export const BACKUP_FAILURE_TIMEOUT = 'backup-failure-timeout';

/** Takes over the whole list as it now stands. Answers whether it is another one; undefined for an object without a place for it. */
export function SaveHeldList(entry: ObjectEntry | undefined, property: number, elements: unknown[]): boolean | undefined {
    if (entry && property === PROPERTY.BACKUP_FAILURE_TIMEOUT) return put(entry, { [BACKUP_FAILURE_TIMEOUT]: asOne(elements) });
    if (entry && property === PROPERTY.PRIORITY_ARRAY) {
        SetBrindorOption(entry, 'TriedPriorities', elements.length > 0 ? (elements as number[]) : undefined);
        return true;
    }
    const structure = entry?.BrindorOptions?.Structure as Record<string, unknown> | undefined;
    if (structure && property === PROPERTY.SCHEDULE_DEFAULT) {
        const valueType = ValueTypeOfDatatype(asOne(elements));
        return valueType && put(structure, WithValueType(structure as unknown as ScheduleStructure, valueType));
    }
    const list = HELD_LISTS.get(property);
    if (!structure || !list) return undefined;
    const [member, saved] = list;
    return put(structure, { [member]: saved(elements) });
}

function put(record: Record<string, unknown>, change: object): boolean {
    const before = { ...record };
    return !isDeepStrictEqual(before, Object.assign(record, change));
}
