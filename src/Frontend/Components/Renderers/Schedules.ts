/** The values of Schedule and Calendar objects. */
import { ListOf, Member, ObjectIdOf, type PacketNode } from '../../../Common/Packet';
import { FormatBACnetDate, FormatBACnetDateRange, FormatWeekNDay, WEEKDAY_NAMES } from '../../../Common/BACnetDateFormat';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { NetworkKeyDecoder } from '../../bridge';
import { ANY_DATE, OutsidePeriodText } from '../../Common/Values/EffectivePeriod';
import { ResolveEnumeratedName } from '../../Common/Values/Enumerations';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import {
    DaysOf,
    EffectivePeriodParameters,
    HasOnlyPrimitiveValues,
    IsEditableCalendarEntry,
    IsEditableSpecialEvent,
    ScheduledValueOf,
    SpecialEventParameters,
    SpecialEvents,
    TimeValuesOf,
    WeeklyScheduleParameters,
} from '../../Common/Values/ScheduleEditing';
import { Text, type MaybeNode } from '../../Common/Wording/BasicLabels';
import { LeafText } from '../../Common/Wording/LeafText';
import type { Renderer } from './Contract';
import type { Line } from './LineRenderer';
import { BLANK_CALENDAR_ENTRY_ROW, CalendarEntryRow, ListButtons, OpenWritePage } from './ListElementEditing';
import { Muted, SheetRenderer, TableOr, type Cell, type SheetAction, type SheetSource } from './Sheet';

const OBJECT_TYPE_CALENDAR = OBJECT_TYPE.CALENDAR;
/**
 * The refusal for both schedule editors. Their pages are filled from parsed parameters, so
 * whatever those can't hold would be lost on sending.
 */
const WOULD_BE_CHANGED = "This holds something that the write page can't show, and sending the page would change it.";

/**
 * Names the value that a schedule sets at one time. An enumeration is resolved by the object type
 * of the present value, with no property number, and a member without text falls back to the name
 * of its datatype.
 */
function FormatValue(timeValue: PacketNode, { presentValueObjectType }: SheetSource): string {
    const member = ScheduledValueOf(timeValue);
    if (!member) return '';
    const { name, node } = member;
    // A Null hands back the priority that the Schedule was holding.
    if (name === 'Null') return 'Release';
    if (name === 'Enumerated') return ResolveEnumeratedName(undefined, node._text, node._value, presentValueObjectType);
    return LeafText(node) || name;
}

/**
 * Serves a day of the week and an exception alike, since TimeValuesOf reads the time and value
 * pairs of both.
 */
function GetTransitions(node: PacketNode, source: SheetSource): Cell {
    // Many controllers leave the hundredths of every time open.
    const timeOf = (entry: PacketNode) => Text(entry, 'Time').replace(/(\d\d)\.\*+$/, '$1') || 'Unknown';
    // Open hundredths are cut off only behind two digits: '08:30:00.**' becomes '08:30:00', while
    // '08:30:00.50' and '**:**:**.**' stay whole.
    const transitions = TimeValuesOf(node).map(entry => `${timeOf(entry)} → ${FormatValue(entry, source)}`);
    return transitions.length > 0 ? transitions : Muted('No transitions');
}

/**
 * The write page sends the whole week at once, so a single day with a value that isn't primitive
 * blocks the button for all of them. A schedule without days passes that check and can be edited.
 * Rows beyond the known weekdays are called by number, such as 'Day 8'.
 */
const WeeklySchedule = SheetRenderer({ layout: 'wide', reads: ['BACnetDailySchedule'] }, source => {
    const { value, objectPath } = source;
    const days = DaysOf(value);
    return [
        TableOr('No weekly schedule.', {
            rows: days.map((day, index) => [WEEKDAY_NAMES[index] ?? `Day ${index + 1}`, GetTransitions(day, source)]),
        }),
        !!objectPath && {
            kind: 'edit',
            label: 'Edit weekly schedule',
            refusal: days.every(HasOnlyPrimitiveValues) ? undefined : WOULD_BE_CHANGED,
            run: () =>
                OpenWritePage(
                    objectPath,
                    'SendWriteWeeklySchedule',
                    WeeklyScheduleParameters(value),
                    'WeeklySchedule: editing the weekly schedule',
                ),
        },
    ];
});

/**
 * Returns a kind and a label. DateList uses the pair as a table row, while FormatPeriod takes only
 * the label. What is neither a range nor a pattern is treated as a date, with 'Unknown' if that
 * gives no text.
 */
function describeEntry(entry: MaybeNode): [kind: string, label: string] {
    const range = Member(entry, 'DateRange');
    if (range) return ['Range', FormatBACnetDateRange(Member(range, 'StartDate'), Member(range, 'EndDate'))];
    if (Member(entry, 'WeekNDay')) return ['Pattern', FormatWeekNDay(Member(entry, 'WeekNDay'))];
    return ['Date', FormatBACnetDate(Member(entry, 'Date')) || 'Unknown'];
}

/**
 * An exception takes its dates either from a calendar object or from an entry of its own. With a
 * calendar, the object goes along to source.referring; an identifier of any other type is shown by
 * its text.
 */
function FormatPeriod(event: PacketNode, source: SheetSource): Line {
    const calendar = ObjectIdOf(event, 'CalendarReference');
    if (!calendar) return describeEntry(Member(event, 'CalendarEntry'))[1];
    const name = calendar.type === OBJECT_TYPE_CALENDAR ? `Calendar ${calendar.instance}` : Text(event, 'CalendarReference');
    return source.referring(`The dates of ${name}`, calendar);
}

const ExceptionSchedule = SheetRenderer({ layout: 'wide', reads: ['SpecialEvent'] }, source => {
    const { value, objectPath = '' } = source;
    const events = SpecialEvents(value);
    // Writes one element of the array and not the whole property, so the other exceptions aren't
    // sent. The number counts from 1. Adding uses the number after the last with enlargeArray set:
    // with 4 exceptions it writes number 5.
    const write = (number: number, parameters: object) =>
        OpenWritePage(
            objectPath,
            'SendWriteExceptionSchedule',
            { ...parameters, usePropertyArrayIndex: true, propertyArrayIndex: number },
            `ExceptionSchedule: writing exception ${number}`,
        );
    // An exception can be edited if its own content fits the page, whatever the others hold. That
    // is why the refusal is worked out for each row, unlike in the weekly schedule.
    const edit = (index: number): SheetAction => ({
        kind: 'edit',
        label: 'Edit',
        name: `Edit exception ${index + 1}`,
        refusal: IsEditableSpecialEvent(events[index]) ? undefined : WOULD_BE_CHANGED,
        // Row index 2 is array element 3. The same shift is in the label above, so the name and
        // the element written agree.
        run: () => write(index + 1, SpecialEventParameters(events[index])),
    });
    return [
        TableOr('No exceptions.', {
            columns: ['#', 'When', 'Times and values', 'Priority'],
            rows: events.map((event, index) => [
                Muted(String(index + 1)),
                FormatPeriod(event, source),
                GetTransitions(event, source),
                Text(event, 'EventPriority'),
            ]),
            action: objectPath ? edit : undefined,
        }),
        !!objectPath && { kind: 'add', label: 'Add exception', run: () => write(events.length + 1, { enlargeArray: true }) },
    ];
});

/**
 * Serves both a Date_List and single calendar entries. Each entry is a row of kind and label, and
 * the row index leads the remove action back to its entry.
 */
const DateList = SheetRenderer({ layout: 'block', reads: ['CalendarEntry'] }, source => {
    const entries = ListOf(source.value, 'CalendarEntry');
    const buttons = ListButtons(source, {
        objectType: OBJECT_TYPE_CALENDAR,
        propertyIdentifier: PROPERTY.DATE_LIST,
        elementShape: 'calendarEntry',
    });
    // Removal sends the entry as a row made by CalendarEntryRow. An entry that doesn't fit that
    // form gets a reason instead of an undefined refusal.
    return [
        TableOr('No dates. Nothing matches this calendar.', {
            rows: entries.map(describeEntry),
            action:
                buttons &&
                (index =>
                    buttons.remove(
                        `Remove ${describeEntry(entries[index])[1]} from the Date List`,
                        CalendarEntryRow(entries[index]),
                        IsEditableCalendarEntry(entries[index])
                            ? undefined
                            : "This pattern isn't three octets, so it can't be removed from here.",
                    )),
        }),
        buttons?.add('Add date', BLANK_CALENDAR_ENTRY_ROW),
    ];
});

/**
 * Any date range is shown as text, but only the Effective_Period of a known object gets the remark
 * about lying outside it, the dependence on the device's clock and the edit button.
 */
const DateRange = SheetRenderer({ layout: 'block', inline: true }, source => {
    const { value, objectPath = '', propertyNumber, allProperties } = source;
    const ends = ['StartDate', 'EndDate'].map(end => FormatBACnetDate(Member(value, 'DateRange', end)));
    // One end without text is enough to stop here, before the range is judged or the button is
    // offered.
    if (ends.includes('')) return [Muted('No value decoded.')];
    const isEffectivePeriod = !!objectPath && propertyNumber === PROPERTY.EFFECTIVE_PERIOD;
    // Both ends must be open. A range with one open end is still written out as 'start to end'.
    const isAlways = ends.every(end => end === ANY_DATE);
    const deviceKey = DeviceNetworkKey(objectPath);
    // Judged from the properties of the device and not of the schedule, hence the lookup by device
    // key. It stays false for other ranges, which leaves the remark out.
    const outside = isEffectivePeriod && OutsidePeriodText(value, allProperties?.get(deviceKey));
    // A period that is always in effect doesn't depend on the clock, so only a limited one
    // declares that it rests on the device's local date and time.
    if (isEffectivePeriod && !isAlways) {
        const device = { type: OBJECT_TYPE.DEVICE, instance: Number(NetworkKeyDecoder.GetDeviceInstance(deviceKey)) };
        source.restsOn(device, PROPERTY.LOCAL_DATE, PROPERTY.LOCAL_TIME);
    }
    return [
        isAlways ? 'Any date (always in effect)' : ends.join(' to '),
        !!outside && { text: outside, mark: 'doubtful' },
        isEffectivePeriod && {
            kind: 'edit',
            label: 'Edit',
            run: () =>
                OpenWritePage(
                    objectPath,
                    'SendWriteEffectivePeriod',
                    EffectivePeriodParameters(value),
                    'DateRange: editing the Effective_Period',
                ),
        },
    ];
});

/**
 * WeeklySchedule, DateList and their element datatypes lead to the same renderers, whichever name
 * the value comes under. Exceptions are found by the name of their element alone.
 */
export const scheduleRenderers: Record<string, Renderer> = {
    WeeklySchedule,
    BACnetDailySchedule: WeeklySchedule,
    SpecialEvent: ExceptionSchedule,
    DateList,
    CalendarEntry: DateList,
    DateRange,
};
