/*
 * Turns the fields of the write form into text to send, says what is wrong with them, and builds
 * the tasks for a list of rows. An entry holds raw text: `PrefilledEntry` makes the first one, and
 * `ValidateValue` and `IsEntryReady` judge it. `ToRow` then fixes the text that goes out together
 * with its label, and `BuildWriteTasks` expects such rows. The validators call `ToRow` themselves
 * for most types, so what is checked is the text that would be sent.
 */
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { DATE_FORM, TIME_FORM } from '../../../../Common/WireDateTime';
import { EventNames } from '../../../bridge';
import { DecimalText } from '../../../Common/Commands/Payload/Values';
import { DescribeDateProblem, DescribeTimeProblem, DescribeTypedValueProblem } from '../../../Common/Validators/TypedValue';
import { ValidatePriorityText, ValidateValueObjectInstanceText } from '../../../Common/Validators/CommandFieldLimits';
import { NotationOf } from '../../../Common/Values/TypedOctets';
import { textOf } from '../../../Common/Wording/Words';
import { programInfo } from '../../../stores/ProgramInfo';
import { IsTargetReady, NO_TARGET, ObjectTypeName, ToElement, type PropertyTarget } from './PropertyTarget';

/** A write as it is typed, what is wrong with it, and the tasks that a list of them becomes. */

export const DataType = {
    Null: '0',
    Boolean: '1',
    Unsigned: '2',
    Signed: '3',
    Real: '4',
    Double: '5',
    OctetString: '6',
    CharacterString: '7',
    BitString: '8',
    Enumerated: '9',
    Date: '10',
    Time: '11',
    ObjectIdentifier: '12',
    DateTime: 'dateTime',
} as const;

/**
 * The position is the BACnet application tag number, which the labels and `DataTypeName` rely on:
 * Real must stay at 4.
 */
const APPLICATION_DATA_TYPES = [
    ...['Null', 'Boolean', 'Unsigned Integer', 'Signed Integer', 'Real', 'Double', 'Octet String', 'Character String'],
    ...['Bit String', 'Enumerated', 'Date', 'Time', 'BACnet Object Identifier'],
];
export const BACNET_DATA_TYPES = [
    ...APPLICATION_DATA_TYPES.map((name, number) => ({ value: String(number), label: `${name} (${number})` })),
    { value: DataType.DateTime, label: 'Date-Time' },
];
/**
 * 'dateTime' is no number, so the lookup finds nothing and the fallback names it.
 */
export const DataTypeName = (dataType: string): string => APPLICATION_DATA_TYPES[Number(dataType)] ?? 'Date-Time';

/**
 * Date and time begin filled in, so a Date-Time counts as having a value from the start.
 */
export const NO_VALUE = { value: '', valueObjectType: '', valueObjectInstance: '', date: '2026-01-01', time: '00:00:00.00' };

export type WriteEntry = PropertyTarget & typeof NO_VALUE & { dataType: string; priority: string };
/** Its `value` is the text that goes out. */
export type WriteRow = WriteEntry & { valueLabel: string };

const NOT_A_DATE = 'Date must be YYYY-MM-DD, with * for any part';

export const NotationFor = ({ dataType, propertyIdentifier }: WriteEntry) =>
    dataType === DataType.OctetString ? NotationOf(propertyIdentifier) : undefined;

/** Odd or even months, and last, odd or even days: the stack's typed write has no text for them. */
export const NeedsBrindorEncoding = ({ dataType, value }: WriteEntry): boolean =>
    dataType === DataType.Date && /^(\d{4}|\*)-(1[34]-(\d|\*)|(\d{1,2}|\*)-3[234](?!\d))/.test(value.trim());

/**
 * An empty message means no problem, so checks can be chained with `||` and the first message
 * wins.
 */
const unless = (holds: unknown, message: string) => (holds ? '' : message);

/**
 * These run before `typedProblem`. A type without an entry here goes straight on to that.
 */
const VALUE_CHECKS: Partial<Record<string, (entry: WriteEntry) => string>> = {
    // The form comes first, so 16.9.2026 gets the hint about YYYY-MM-DD. 2026-02-30 has the right
    // form and is refused later, by `typedProblem`. Special dates are refused where the build flag
    // is exactly false; an undefined flag lets them pass.
    [DataType.Date]: entry =>
        unless(DATE_FORM.test(entry.value.trim()), NOT_A_DATE) ||
        unless(
            !NeedsBrindorEncoding(entry) || programInfo.IsTestToolBuild !== false,
            "Odd or even months and last, odd or even days need the test-tool edition: this edition's BACnet stack can't send them",
        ),
    [DataType.ObjectIdentifier]: entry => ValidateValueObjectInstanceText(entry.valueObjectInstance),
    // Form before content for each half: 24:00 passes the pattern and is then refused for its
    // range.
    [DataType.DateTime]: ({ date, time }) =>
        unless(DATE_FORM.test(date.trim()), NOT_A_DATE) ||
        DescribeDateProblem(date) ||
        unless(TIME_FORM.test(time.trim()), 'Time must be HH:MM:SS.hh, with * for any part') ||
        DescribeTimeProblem(time),
};

function typedProblem(entry: WriteEntry): string {
    const notation = NotationFor(entry);
    if (notation) return unless(notation.read(entry.value) !== null, notation.problem);
    // Both have been checked in full by `VALUE_CHECKS`, and their parts aren't in `value`.
    if (entry.dataType === DataType.ObjectIdentifier || entry.dataType === DataType.DateTime) return '';
    return DescribeTypedValueProblem(entry.dataType, ToRow(entry).value, Number.MAX_SAFE_INTEGER);
}

/**
 * A blank counts as a value: it may be meant in a character string, and for a Real it has to reach
 * the check that refuses it.
 */
export function HasValue({ dataType, value, valueObjectType, valueObjectInstance, date, time }: WriteEntry): boolean {
    if (dataType === DataType.DateTime) return date !== '' && time !== '';
    if (dataType === DataType.ObjectIdentifier) return valueObjectType !== '' && valueObjectInstance.trim() !== '';
    return dataType === DataType.Null || (dataType !== '' && value !== '');
}

/**
 * A field that is still empty gives no message, so an empty result alone doesn't mean that the
 * entry can be sent.
 */
export const ValidateValue = (entry: WriteEntry): string =>
    (HasValue(entry) && (VALUE_CHECKS[entry.dataType]?.(entry) || typedProblem(entry))) || '';

/**
 * Asks `HasValue` itself, since `ValidateValue` is silent on a missing value. The `false` bars the
 * wildcard instance, which a write may not name.
 */
export const IsEntryReady = (entry: WriteEntry): boolean =>
    IsTargetReady(entry, false) && HasValue(entry) && !ValidateValue(entry) && !ValidatePriorityText(entry.priority);

/**
 * The label is left out where it would equal the text sent; `ToRow` fills it in.
 */
function valueOf(entry: WriteEntry): [sent: string, label?: string] {
    const { dataType, value, valueObjectType: type, date, time } = entry;
    const instance = entry.valueObjectInstance.trim();
    if (dataType === DataType.Null) return ['null'];
    // Nothing is sent as text here: `BuildWriteTasks` takes the row's `date` and `time`.
    if (dataType === DataType.DateTime) return ['', `${date.trim()} ${time.trim()}`];
    if (dataType === DataType.ObjectIdentifier) return [`${type},${instance}`, `${ObjectTypeName(type)} (${instance})`];
    if (dataType === DataType.Real || dataType === DataType.Double) return [DecimalText(value)];
    const notation = NotationFor(entry);
    // Octets that can't be read give null and fall through to the trimmed text.
    const octets = notation?.read(value);
    // Blanks count in a text alone.
    if (!notation || octets == null) return [dataType === DataType.CharacterString ? value : value.trim()];
    const [sent, written] = [`0x${octets}`, notation.write(octets)];
    // Octets 10 of a MAC address give "16 (0x10)"; where the notation has no other form, the hex
    // stands alone.
    return [sent, written === octets ? sent : `${written} (${sent})`];
}

export function ToRow(entry: WriteEntry): WriteRow {
    const [value, valueLabel = value] = valueOf(entry);
    return { ...entry, value, valueLabel, date: entry.date.trim(), time: entry.time.trim(), priority: entry.priority.trim() };
}

/** The entry that a property's Write action opens the page with. */
export function PrefilledEntry(prefill: Record<string, unknown> = {}): WriteEntry {
    const entry = { ...NO_TARGET, ...NO_VALUE, dataType: '', priority: '' };
    // `false` stands for a field that isn't given, except in `value`, where it can be the value
    // itself.
    for (const key of ['objectType', 'objectInstance', 'propertyIdentifier', 'dataType', 'priority', 'value'] as const)
        entry[key] = prefill[key] === false && key !== 'value' ? '' : textOf(prefill[key]);
    entry.propertyArrayIndex = textOf(prefill.propertyArrayIndex);
    entry.usePropertyArrayIndex = entry.propertyArrayIndex !== '';
    // Takes both separators: 8:4194303 and 8,4194303 each give type 8 and instance 4194303.
    if (entry.dataType === DataType.ObjectIdentifier)
        [entry.valueObjectType = '', entry.valueObjectInstance = ''] = entry.value.split(/[,:]/).map(part => part.trim());
    // Splits at the first blank. Without one nothing matches, and the date and time of `NO_VALUE`
    // stay.
    const [, date, time] = /^(\S+)\s+(.+)$/.exec(entry.value.trim()) ?? [];
    if (entry.dataType === DataType.DateTime && date && time) Object.assign(entry, { date, time });
    entry.value = NotationFor(entry)?.write(entry.value) ?? entry.value;
    return entry;
}

/**
 * The leading b may be missing, and any character but 1 counts as an unset bit.
 */
export const TypedBits = (value: string): boolean[] => [...value.replace(/^b/i, '')].map(bit => bit === '1');

/**
 * The result has room for the typed bits, the named bits and the position, whichever needs most;
 * bits that weren't typed become 0. With b1, 4 named bits and position 2 switched on it gives
 * b1010.
 */
export function ToggleBit(value: string, namedBits: number, position: number, isOn: boolean): string {
    const typed = TypedBits(value);
    const length = Math.max(typed.length, namedBits, position + 1);
    return `b${Array.from({ length }, (_bit, at) => ((at === position ? isOn : typed[at]) ? 1 : 0)).join('')}`;
}

/**
 * The 0 comes first so that `ToElement` can replace it; that gives an index only where one is
 * used. An empty priority becomes 0 with `usePriority` off.
 */
const targetOf = (row: WriteRow) => ({
    propertyArrayIndex: 0,
    ...ToElement(row),
    usePriority: row.priority !== '',
    priority: Number(row.priority),
});

/** The primitive values together in one task; then one task for each value that we encode ourselves. */
export function BuildWriteTasks(
    rows: readonly WriteRow[],
    keyOf: (row: WriteRow) => string,
    more: Partial<TaskParameters>,
): Task[] {
    const constructed = (row: WriteRow, fields: object): Task => ({
        action: EventNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_CONSTRUCTED,
        parameters: { networkKey: keyOf(row), ...targetOf(row), writeAsChannelValue: false, ...fields },
    });
    // The three groups don't overlap, as a special date has the type Date. Sorting them apart
    // gives up the order of the rows: plain values go first, then date-times, then special dates.
    const dateTimes = rows.filter(({ dataType }) => dataType === DataType.DateTime);
    const specialDates = rows.filter(NeedsBrindorEncoding);
    const plain = rows.filter(row => !dateTimes.includes(row) && !specialDates.includes(row));
    const properties = plain.map(row => ({
        ...targetOf(row),
        dataType: +row.dataType,
        datatype: +row.dataType,
        value: row.value,
    }));
    // The slice yields one task for all plain rows, or none if there are none. That task goes
    // under the first plain row's key, so rows given together must belong to one device. `more`
    // reaches this task alone.
    return [
        ...plain.slice(0, 1).map(first => ({
            action: EventNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY,
            parameters: { networkKey: keyOf(first), properties, ...more },
        })),
        ...dateTimes.map(row =>
            constructed(row, {
                valueType: 'dateTime',
                value: { date: row.date, time: row.time },
                _meta: { reference: 'SendWriteDateTimeValue' },
            }),
        ),
        ...specialDates.map(row =>
            constructed(row, { valueType: 'applicationPrimitive', value: { dataType: +DataType.Date, value: row.value.trim() } }),
        ),
    ];
}
