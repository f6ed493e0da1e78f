/** A Schedule's values must have the datatype of its Schedule_Default (clause 12.24.7); the pages' default rows are Real. */
import { Datatype, DatatypeOf, type PacketNode } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { Leaves, type ObjectProperties } from '../Values/PropertyNodes';
import { DaysOf, ScheduledValueOf, SpecialEvents, TimeValuesOf } from '../Values/ScheduleEditing';
import { IsValueIn, type CommandForm } from './Conditions';

export const SCHEDULE_OBJECT_TYPE = OBJECT_TYPE.SCHEDULE;
export const SCHEDULE_DEFAULT_PROPERTY = PROPERTY.SCHEDULE_DEFAULT;

export interface ScheduleValue {
    dataType: number;
    value: string;
}

/** By datatype: on or the first state, and a room temperature. */
const SUITABLE: Record<number, string> = { 1: '1', 2: '1', 3: '1', 4: '21', 5: '21', 9: '1' };

function scheduleValueOf(leaf: PacketNode | undefined): ScheduleValue | null {
    const dataType = DatatypeOf(leaf);
    if (!leaf || !dataType || !Number.isInteger(dataType)) return null;
    return { dataType, value: SUITABLE[dataType] ?? String(leaf._value ?? leaf._text ?? '') };
}

export const ScheduleValueFromDefault = (scheduleDefault: PropertyNode | null | undefined): ScheduleValue | null =>
    scheduleValueOf(Leaves(scheduleDefault).find(node => DatatypeOf(node) !== undefined));

/** A Schedule_Default that is Null releases what the schedule commands, and says nothing of its datatype. */
function scheduleValueFromEntries(schedule: ObjectProperties): ScheduleValue | null {
    const valueOf = (property: number) => schedule?.[property]?.PropertyValue;
    const days = [...DaysOf(valueOf(PROPERTY.WEEKLY_SCHEDULE)), ...SpecialEvents(valueOf(PROPERTY.EXCEPTION_SCHEDULE))];
    const leaves = days.flatMap(TimeValuesOf).map(entry => ScheduledValueOf(entry)?.node);
    return leaves.map(scheduleValueOf).find(Boolean) ?? null;
}

/** For a page's own default rows only: rows read from a device already hold what it schedules. */
export function ApplyScheduleValue<Rows>(rows: Rows, scheduleValue: ScheduleValue | null | undefined): Rows | CommandForm[] {
    if (!Array.isArray(rows) || !scheduleValue) return rows;
    return (rows as CommandForm[]).map(row => (IsValueIn(row.dataType, [Datatype.Null]) ? row : { ...row, ...scheduleValue }));
}

/** The one datatype of all rows that hold a value. */
export function SharedDatatype(rows: readonly CommandForm[]): number | undefined {
    const [shared, ...others] = new Set(
        rows.map(({ dataType }) => Number(dataType)).filter(dataType => dataType !== Datatype.Null),
    );
    return others.length === 0 ? shared : undefined;
}

export function ScheduleValueForContext(
    context: { objectType?: unknown; contextPath?: string } | null | undefined,
    getObjectProperties?: (networkKey: string) => ObjectProperties,
): ScheduleValue | null {
    if (Number(context?.objectType) !== SCHEDULE_OBJECT_TYPE || !context?.contextPath) return null;
    const schedule = getObjectProperties?.(context.contextPath);
    return ScheduleValueFromDefault(schedule?.[SCHEDULE_DEFAULT_PROPERTY]) ?? scheduleValueFromEntries(schedule);
}
