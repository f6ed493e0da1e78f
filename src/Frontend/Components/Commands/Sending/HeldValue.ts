/** What a device holds, in the fields of the pages that replace it. */
import { DateOctets, TimeOctets } from '../../../../Common/DateTimeText';
import { Datatype, ListOf, Member, ValueMember, type PacketNode } from '../../../../Common/Packet';
import { IsFiniteNumber, WILDCARD_INSTANCE } from '../../../../Common/taskParameters';
import { isRecord } from '../../../../Common/Unknown';
import {
    BuildDefaultParametersForCommand,
    GetFieldDefinitionsForCommand,
    GetParameterSectionsForCommand,
    IsChecked,
    MatchesVisibleWhen,
    type CommandForm,
    type FieldDefinition,
} from '../../../Common/Commands';
import { AlgorithmParameters, IsEditableAlgorithm } from '../../../Common/Values/EventEnrollmentEditing';
import { OctetsToIpAddress } from '../../../Common/Values/IpAddressOctets';
import { ReferenceParameters } from '../../../Common/Values/ReferenceParameters';
import {
    CalendarDateParameter,
    DaysOf,
    EffectivePeriodParameters,
    HasOnlyPrimitiveValues,
    IsEditableCalendarEntry,
    IsEditableSpecialEvent,
    SpecialEventParameters,
    SpecialEvents,
    TimeParameter,
    WeeklyScheduleParameters,
} from '../../../Common/Values/ScheduleEditing';
import { Text, UNDECODED_MEMBER, Value } from '../../../Common/Wording/BasicLabels';
import { textOf } from '../../../Common/Wording/Words';
import { CalendarEntryRow } from '../../Renderers/ListElementEditing';
import { GetFieldOptions } from '../Form/FieldPresentation';

type Held = PacketNode | undefined;

/** A value as text: a line for each field and for each row of a list. Their order doesn't count. */
export type Lines = readonly string[];

function hostNPortParameters(value: Held): CommandForm {
    const [address, host] = [Member(value, 'HostNPort'), Member(value, 'HostNPort', 'Host')];
    const hostKind = Member(host, 'None') ? 'none' : Member(host, 'Name') ? 'name' : 'ipAddress';
    const fields = { hostName: Text(host, 'Name'), ipAddress: OctetsToIpAddress(Text(host, 'IpAddress')) };
    return { hostKind, ...fields, port: Value(address, 'Port') };
}

/** By the page that replaces it. Of an Exception_Schedule that is one element. */
export const HELD_FIELDS = {
    SendWriteWeeklySchedule: WeeklyScheduleParameters,
    SendWriteExceptionSchedule: value => SpecialEventParameters(SpecialEvents(value)[0]),
    SendWriteEffectivePeriod: EffectivePeriodParameters,
    SendWriteDateList: value => ({ entries: ListOf(value, 'CalendarEntry').map(CalendarEntryRow) }),
    SendWriteEventParameters: AlgorithmParameters,
    SendWriteFaultParameters: AlgorithmParameters,
    SendWriteHostNPort: hostNPortParameters,
    SendWriteObjectPropertyReference: value => ReferenceParameters(ValueMember(value)?.node),
} satisfies Record<string, (value: Held) => CommandForm>;

const readers: Partial<Record<string, (value: Held) => CommandForm>> = HELD_FIELDS;

/** What couldn't be decoded would look as if the device held nothing. */
const isDecoded = (value: Held) => !JSON.stringify(value).includes(UNDECODED_MEMBER);

const hasAlgorithmOf = (commandName: string) => (value: Held) => {
    const field = GetFieldDefinitionsForCommand(commandName).find(({ key }) => key === 'algorithm');
    const algorithms = field?.options.map(option => (typeof option === 'object' ? option.value : option)) ?? [];
    return IsEditableAlgorithm(value, algorithms);
};

const wholeChecks: Partial<Record<string, (value: Held) => boolean>> = {
    SendWriteWeeklySchedule: value => DaysOf(value).every(HasOnlyPrimitiveValues),
    SendWriteExceptionSchedule: value => SpecialEvents(value).every(IsEditableSpecialEvent),
    SendWriteDateList: value => ListOf(value, 'CalendarEntry').every(IsEditableCalendarEntry),
    SendWriteEventParameters: hasAlgorithmOf('SendWriteEventParameters'),
    SendWriteFaultParameters: hasAlgorithmOf('SendWriteFaultParameters'),
};

/** What these pages can't show, sending them would change. */
export const IsShownWhole = (commandName: string, value: Held): boolean =>
    !(commandName in readers) || (isDecoded(value) && (wholeChecks[commandName]?.(value) ?? true));

/** As devices hold what nobody has set yet. */
const UNSET: Partial<Record<string, CommandForm>> = {
    SendWriteWeeklySchedule: { timeValues: [] },
    SendWriteExceptionSchedule: { timeValues: [], date: '*-*-*' },
    SendWriteEffectivePeriod: { startDate: '*-*-*', endDate: '*-*-*' },
    SendWriteDateList: { entries: [] },
    SendWriteEventParameters: { algorithm: 'none' },
    SendWriteFaultParameters: { algorithm: 'none' },
    SendWriteHostNPort: { hostKind: 'none' },
    SendWriteObjectPropertyReference: { refObjectInstance: WILDCARD_INSTANCE },
} satisfies Record<keyof typeof HELD_FIELDS, CommandForm>;

/** Whoever replaces it loses nothing. */
export function IsUnset(commandName: string, value: Held): boolean {
    const fields = readers[commandName]?.(value);
    return Object.entries(UNSET[commandName] ?? {}).every(([key, nothing]) => textOf(fields?.[key]) === textOf(nothing));
}

const fieldsNamed = (octets: Uint8Array, ...names: string[]): PacketNode =>
    Object.fromEntries(names.map((name, at) => [name, String(octets[at])]));

/** Equal values get equal texts, whether they were typed or read. */
const WORDINGS = {
    date(text: string) {
        // Some clients leave the weekday of a date open, which is the same day.
        const octets = DateOctets(text.replace(/\s*\(\*\)$/, ''));
        return typeof octets === 'string'
            ? text
            : CalendarDateParameter(fieldsNamed(octets, '_year', '_month', '_day', '_weekday'));
    },
    time(text: string) {
        const octets = TimeOctets(text);
        return typeof octets === 'string'
            ? text
            : TimeParameter(fieldsNamed(octets, '_hour', '_minute', '_second', '_hundredthSeconds'));
    },
    number: (text: string) => (IsFiniteNumber(text) ? String(Number(text)) : text),
    /** The device holds it in single precision, which is good for seven digits. */
    real(text: string) {
        const single = IsFiniteNumber(text) ? Math.fround(Number(text)) : NaN;
        return Number.isNaN(single) ? text : String(Number.isInteger(single) ? single : Number(single.toPrecision(7)));
    },
    boolean: (text: string) => text.toLowerCase().replace(/^1$/, 'true').replace(/^0$/, 'false'),
    octets: (text: string) => `0x${text.replace(/^0?x|[\s:-]/gi, '').toUpperCase()}`,
    bits: (text: string) => text.replace(/[\s,]+/g, ' ').replace(/\bb?(?=[01])/gi, 'b'),
    object: (text: string) => text.replace(/\s*[:,]\s*/, ','),
};
type Wording = keyof typeof WORDINGS;

const OF_DATATYPE: Partial<Record<number, Wording>> = {
    [Datatype.Boolean]: 'boolean',
    [Datatype.UnsignedInteger]: 'number',
    [Datatype.SignedInteger]: 'number',
    [Datatype.Real]: 'real',
    [Datatype.Double]: 'number',
    [Datatype.OctetString]: 'octets',
    [Datatype.BitString]: 'bits',
    [Datatype.Enumerated]: 'number',
    [Datatype.Date]: 'date',
    [Datatype.Time]: 'time',
    [Datatype.ObjectIdentifier]: 'object',
};

function wordingOf({ key, pattern, inputType }: FieldDefinition, { dataType, algorithm }: CommandForm): Wording | undefined {
    if (pattern === 'date' || pattern === 'time') return pattern;
    if (key === 'value') return OF_DATATYPE[Number(dataType)];
    if (key === 'bitmask' || (key === 'alarmValues' && algorithm === 'change-of-bitstring')) return 'bits';
    return inputType === 'number' ? 'number' : undefined;
}

function wordsOf(field: FieldDefinition, form: CommandForm): string {
    const value = form[field.key];
    if (field.inputType === 'checkbox') return IsChecked(value) ? 'Yes' : 'No';
    const text = textOf(value).trim();
    const wording = wordingOf(field, form);
    if (wording) return WORDINGS[wording](text);
    return GetFieldOptions(field, form).find(option => String(option.value) === text)?.label ?? text;
}

const isVisible = (form: CommandForm) => (field: FieldDefinition) => MatchesVisibleWhen(field.visibleWhen, form);

function linesOf(field: FieldDefinition, form: CommandForm): string[] {
    const { key, label, itemFields } = field;
    if (!itemFields) return [`${label}: ${wordsOf(field, form)}`];
    const rows: unknown = form[key];
    return (Array.isArray(rows) ? rows.filter(isRecord) : []).map(row =>
        itemFields
            .filter(isVisible(row))
            .map(column => wordsOf(column, row))
            .join(', '),
    );
}

/** The value that the form stands for. */
export function ValueLines(commandName: string, form: CommandForm): string[] {
    const fields = GetParameterSectionsForCommand(commandName).at(-1)?.fields ?? [];
    return fields.filter(isVisible(form)).flatMap(field => linesOf(field, form));
}

/** Undefined for a value that the page has no fields for. */
export function HeldLines(commandName: string, value: Held): string[] | undefined {
    const fields = value && IsShownWhole(commandName, value) && readers[commandName]?.(value);
    return fields ? ValueLines(commandName, { ...BuildDefaultParametersForCommand(commandName), ...fields }) : undefined;
}

/** The lines that the others lack, each as often as it is missing. */
export function Without(lines: Lines, others: Lines): string[] {
    const left = [...others];
    return lines.filter(line => {
        const at = left.indexOf(line);
        if (at >= 0) left.splice(at, 1);
        return at < 0;
    });
}

/** Whether both are the same value. */
export const IsSameValue = (one: Lines, other: Lines): boolean => one.length === other.length && Without(one, other).length === 0;

/** What a device has made of a write counts as what was written: it may round, complete or drop a part of it. */
export function AsWritten(held: Lines, written: Lines, taken: Lines): Lines {
    const gone = Without(taken, held);
    const isRemade = Without(gone, written).length > 0;
    return isRemade ? held : [...Without(written, gone), ...Without(held, [...taken, ...written])];
}

/** What the form would change of the held value beyond what has been changed `before` it became the form. */
export const ChangesBeyond = (before: Lines, form: Lines, held: Lines): string[] => [
    ...Without(Without(held, form), Without(before, form)).map(line => `There now: ${line}`),
    ...Without(Without(form, held), Without(form, before)).map(line => `Not there now: ${line}`),
];
