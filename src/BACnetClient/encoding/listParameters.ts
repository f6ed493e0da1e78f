import { BOUNDS, IsFiniteNumber, IsIntegerInRange, ParseHexBuffer, ToBooleanParameter } from '../../Common/taskParameters';
import { MAX_FLOAT32, MAX_UINT16, MAX_UINT32 } from '../../Common/taskParameters';
import type { Bounds } from '../../Common/taskParameters';
import { isRecord, messageOf } from '../../Common/Unknown';
import { encodeCovPropertyMultipleReferences, encodeCreateObjectInitialValues } from '../../Platform/BACnetStack';
import { encodeWriteGroupChangeList } from '../../Platform/BACnetStack';
import type { PackedList } from '../../Platform/BACnetStack';
import { ANY, TimeOctets } from '../../Common/DateTimeText';
import { EncodePrimitiveValueBinary, MAX_PRIMITIVE_DATATYPE } from './primitiveValueBinary';
import type { DestinationElement, Recipient } from './rawRequests';
import { EncodeCalendarEntry } from './scheduleValues';
import type { ValueRecord } from './valueChecks';
import { Fail, ValueError } from './valueChecks';

/** The tables that users fill in row by row, checked and put into the form in which they are sent. Nothing here throws. */

export const MAX_LIST_ROWS = 64;
const MAX_MAC_ADDRESS_BYTES = 7;
const DATATYPE = { min: 0, max: MAX_PRIMITIVE_DATATYPE };
const ELEMENTS = 'Elements';

export const LIST_ELEMENT_SHAPES = [
    'unsigned',
    'readAccessSpecification',
    'eventNotificationSubscription',
    'destination',
    'calendarEntry',
] as const;
export type ListElementShape = (typeof LIST_ELEMENT_SHAPES)[number];

export type ListResult<Fields> = ({ ok: true } & Fields) | { ok: false; reason: string };

class Row {
    constructor(
        readonly cells: ValueRecord,
        /** "Elements row 3" */
        readonly path: string,
    ) {}

    refuse(message: string): never {
        return Fail(this.path, message);
    }

    flag(cell: string): boolean {
        return ToBooleanParameter(this.cells[cell]);
    }

    whole(cell: string, { min, max }: Bounds): number {
        const value = this.cells[cell];
        if (IsIntegerInRange(value, min, max)) return Number(value);
        return this.refuse(`${cell} must be a whole number from ${min} to ${max}.`);
    }

    /** The cell is not looked at while its flag is clear. */
    wholeIf(flag: string, cell: string, bounds: Bounds): number | undefined {
        return this.flag(flag) ? this.whole(cell, bounds) : undefined;
    }

    text(cell: string): string {
        return String(this.cells[cell] ?? '').trim();
    }

    value(datatype: number): Uint8Array {
        const raw = EncodePrimitiveValueBinary(datatype, this.cells.value);
        return raw.ok ? raw.value : this.refuse(raw.reason);
    }
}

const refused = (reason: string) => ({ ok: false, reason }) as const;

function readRows<Element>(
    value: unknown,
    label: string,
    read: (row: Row) => Element,
    allowEmpty = false,
): ListResult<{ elements: Element[] }> {
    if (!Array.isArray(value)) return refused(`${label} must be a list.`);
    if (value.length === 0 && !allowEmpty) return refused(`${label} must have at least one row.`);
    if (value.length > MAX_LIST_ROWS) return refused(`${label} has ${value.length} rows; at most ${MAX_LIST_ROWS} are allowed.`);
    const odd = value.findIndex(row => !isRecord(row));
    if (odd >= 0) return refused(`${label} row ${odd + 1} is not a row object.`);
    try {
        return { ok: true, elements: value.map((cells, at) => read(new Row(cells, `${label} row ${at + 1}`))) };
    } catch (error) {
        return refused(error instanceof ValueError ? error.message : `${label}: ${messageOf(error)}`);
    }
}

function packed<Element>(
    rows: ListResult<{ elements: Element[] }>,
    pack: (elements: Element[]) => PackedList,
): ListResult<PackedList> {
    try {
        return rows.ok ? { ok: true, ...pack(rows.elements) } : rows;
    } catch (error) {
        return refused(`The stack refused the list: ${messageOf(error)}`);
    }
}

function initialValue(row: Row) {
    const propertyIdentifier = row.whole('propertyIdentifier', BOUNDS.property);
    const datatype = row.whole('dataType', DATATYPE);
    const propertyArrayIndex = row.wholeIf('usePropertyArrayIndex', 'propertyArrayIndex', { min: 0, max: MAX_UINT32 - 1 }) ?? -1;
    const priority = row.wholeIf('usePriority', 'priority', BOUNDS.priority) ?? 0;
    const value = row.value(datatype);
    if (value.length > MAX_UINT16) row.refuse('the value is too long.');
    return { propertyIdentifier, propertyArrayIndex, priority, datatype, value };
}

export function EncodeInitialValues(value: unknown, what = 'Initial values', allowEmpty = true): ListResult<PackedList> {
    const rows = readRows(value ?? (allowEmpty ? [] : value), what, initialValue, allowEmpty);
    const list = packed(rows, encodeCreateObjectInitialValues);
    if (!list.ok || list.buffer.length <= MAX_UINT16) return list;
    return refused(`${what} are ${list.buffer.length} bytes together; at most ${MAX_UINT16} can be sent.`);
}

export function EncodePropertyValues(value: unknown): ListResult<PackedList> {
    return EncodeInitialValues(value, 'Property values', false);
}

export function EncodeChangeList(value: unknown): ListResult<PackedList> {
    const rows = readRows(value, 'Change list', row => {
        const channel = row.whole('channel', BOUNDS.uint16);
        const valueDatatype = row.whole('dataType', DATATYPE);
        const overridingPriority = row.wholeIf('useOverridingPriority', 'overridingPriority', BOUNDS.priority) ?? 0;
        return { channel, overridingPriority, valueDatatype, value: row.value(valueDatatype) };
    });
    return packed(rows, encodeWriteGroupChangeList);
}

function property(row: Row) {
    return {
        propertyIdentifier: row.whole('propertyIdentifier', BOUNDS.property),
        usePropertyArrayIndex: row.flag('usePropertyArrayIndex'),
        propertyArrayIndex: row.wholeIf('usePropertyArrayIndex', 'propertyArrayIndex', BOUNDS.uint32) ?? 0,
    };
}

function covIncrement(row: Row): number {
    const increment = IsFiniteNumber(row.cells.covIncrement) ? Number(row.cells.covIncrement) : NaN;
    return increment >= 0 && increment <= MAX_FLOAT32 ? increment : row.refuse('covIncrement must be a non-negative number.');
}

export function EncodeCovReferences(value: unknown): ListResult<PackedList> {
    const rows = readRows(value, 'Monitored properties', row => ({
        monitoredObjectType: row.whole('monitoredObjectType', BOUNDS.objectType),
        monitoredObjectInstance: row.whole('monitoredObjectInstance', BOUNDS.instance),
        ...property(row),
        useCovIncrement: row.flag('useCovIncrement'),
        covIncrement: row.flag('useCovIncrement') ? covIncrement(row) : 0,
        timestamped: row.flag('timestamped'),
    }));
    return packed(rows, encodeCovPropertyMultipleReferences);
}

export function ParseUnsignedElements(value: unknown) {
    return readRows(value, ELEMENTS, row => row.whole('value', BOUNDS.uint32));
}

export function ParseReadAccessSpecificationElements(value: unknown) {
    return readRows(value, ELEMENTS, row => ({
        objectType: row.whole('objectType', BOUNDS.objectType),
        objectInstance: row.whole('objectInstance', BOUNDS.instance),
        ...property(row),
    }));
}

function subscriber(row: Row) {
    const form = row.cells.recipientForm ?? 'device';
    if (form !== 'device' && form !== 'address') row.refuse('recipientForm must be device or address.');
    return {
        processIdentifier: row.whole('processIdentifier', BOUNDS.uint32),
        issueConfirmedNotifications: row.flag('issueConfirmedNotifications'),
    };
}

/** The fields of the other form are absent, not 0. */
function recipient(row: Row) {
    if (row.cells.recipientForm !== 'address') {
        return { recipientDeviceInstance: row.whole('recipientDeviceInstance', BOUNDS.instance) } satisfies Recipient;
    }
    return {
        recipientNetworkNumber: row.whole('recipientNetworkNumber', BOUNDS.uint16),
        recipientMacAddress:
            ParseHexBuffer(row.cells.recipientMacAddress ?? '', MAX_MAC_ADDRESS_BYTES) ??
            row.refuse(`recipientMacAddress must be up to ${MAX_MAC_ADDRESS_BYTES} bytes of hex.`),
    } satisfies Recipient;
}

export function ParseEventNotificationSubscriptionElements(value: unknown) {
    return readRows(value, ELEMENTS, row => ({
        ...subscriber(row),
        timeRemaining: row.whole('timeRemaining', { min: 1, max: MAX_UINT32 }),
        ...recipient(row),
    }));
}

function transitions(row: Row, asHeld: boolean) {
    const chosen = { toOffnormal: row.flag('toOffnormal'), toFault: row.flag('toFault'), toNormal: row.flag('toNormal') };
    return asHeld || Object.values(chosen).includes(true)
        ? chosen
        : row.refuse('choose at least one transition to be notified of.');
}

function validDays(row: Row): boolean[] | undefined {
    const text = row.text('validDays');
    if (text === '') return undefined;
    if (!/^b?[01]{7}$/i.test(text)) row.refuse('validDays must be seven 1s and 0s, Monday first, for example b1111100.');
    return [...text.slice(-7)].map(digit => digit === '1');
}

function timeOfDay(row: Row, cell: string, asHeld: boolean): DestinationElement['fromTime'] {
    const text = row.text(cell);
    if (text === '') return undefined;
    const octets = TimeOctets(text);
    if (typeof octets === 'string' || (!asHeld && text.includes('*')))
        return row.refuse(`${cell} must be a time of day, HH:MM:SS.hh.`);
    const [hour, minute, second, hundredths] = Array.from(octets, octet => (octet === ANY ? undefined : octet));
    return { hour, minute, second, hundredths };
}

/** `asHeld` is for a removal, which must name an entry as the device holds it, also one that makes no sense. */
export function ParseDestinationElements(value: unknown, asHeld = false): ListResult<{ elements: DestinationElement[] }> {
    return readRows(value, ELEMENTS, row => ({
        ...subscriber(row),
        ...recipient(row),
        ...transitions(row, asHeld),
        validDays: validDays(row),
        fromTime: timeOfDay(row, 'fromTime', asHeld),
        toTime: timeOfDay(row, 'toTime', asHeld),
    }));
}

/** Wildcards stay: a removal must match the entry as the device holds it. */
export function EncodeCalendarEntryElements(value: unknown, asHeld = false) {
    return readRows(value, ELEMENTS, row => EncodeCalendarEntry(row.cells, row.path, asHeld));
}
