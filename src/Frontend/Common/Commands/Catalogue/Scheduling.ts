import { BOUNDS, MAX_UINT32 } from '../../../../Common/taskParameters';
import { WEEKDAY_NAMES } from '../../../../Common/BACnetDateFormat';
import { COMMAND_CATEGORIES, type FieldOverrides } from '../Definitions';
import { Join } from '../../Wording/Words';
import { IsChecked } from '../Conditions';
import * as B from './Blocks';
import * as F from './Fields';
import { Category, constructedWrite, target, type More } from './Pages';
import { OfFirstRow, WarnOfCalendarEntry, WarnOfDates } from './Periods';

const timeValue = [F.timePattern('time', 'Time', F.preset('08:00')), ...B.ValueFields()];
const workingDay = [
    { time: '08:00', dataType: B.REAL, value: '21' },
    { time: '18:00', dataType: 0, value: '' },
];
const upTo256: F.Trait = { required: false, maxItems: 256 };
const UNTIL_MIDNIGHT = 'Each value holds until the next one, or until midnight.';
const openEnded = [F.preset('*-*-*'), '*-*-* leaves this end open.'];

export const sections = F.DefineSections({
    WEEKLY_SCHEDULE: [
        'Week',
        `${UNTIL_MIDNIGHT} Null goes back to the Schedule's default.`,
        [
            F.list(
                'timeValues',
                'Times and values',
                [F.choice('day', 'Day', F.numbered(WEEKDAY_NAMES, 1), F.preset(1)), ...timeValue],
                upTo256,
                F.preset([1, 2, 3, 4, 5].flatMap(day => workingDay.map(row => ({ day, ...row })))),
            ),
        ],
    ],
    SPECIAL_EVENT: [
        'Exception',
        `${UNTIL_MIDNIGHT} Null hands over to the week.`,
        [
            F.choice(
                'periodKind',
                'Applies on',
                [...B.CALENDAR_KINDS, { value: 'calendarReference', label: 'The days of a Calendar' }],
                F.preset('date'),
            ),
            ...B.CalendarFields('periodKind'),
            F.instance('calendarInstance', 'Calendar instance', F.when(F.is('periodKind', 'calendarReference'))),
            F.number(
                'eventPriority',
                'Exception priority',
                BOUNDS.priority,
                F.preset(16),
                'Of two exceptions on one day the lower number wins.',
            ),
            F.list('timeValues', 'Times and values', timeValue, upTo256, F.preset(workingDay)),
            F.flag(
                'enlargeArray',
                'Add as a new exception',
                'Puts it behind all that the device holds when you press Send, whatever number stands above.',
            ),
        ],
    ],
    EFFECTIVE_PERIOD: [
        'Period',
        '',
        [F.datePattern('startDate', 'First day', ...openEnded), F.datePattern('endDate', 'Last day', ...openEnded)],
    ],
    DATE_LIST: ['Dates', '', [F.list('entries', 'Entries', B.CALENDAR_ENTRY_ITEM_FIELDS, upTo256)]],
});

const ofSchedule = (propertyIdentifier: number, name: string, overrides: FieldOverrides = B.NO_INDEX_OR_PRIORITY): More => ({
    ...target(17, propertyIdentifier),
    fieldOverrides: { ...B.LockedWriteTarget('Schedule', name), ...overrides },
});
const REPLACES_EXCEPTION = 'This replaces the exception that has this number.';
const REPLACES_DATES = 'This replaces all dates of the Calendar. To add one, use Add List Element.';
const isEmpty = (rows: unknown) => !Array.isArray(rows) || rows.length === 0;

export const pages = Category(COMMAND_CATEGORIES.SCHEDULING, [
    constructedWrite(
        ['SendWriteWeeklySchedule', 'Write Weekly Schedule', 'weeklySchedule'],
        "Sets a Schedule's times and values for the days of the week.",
        sections.WEEKLY_SCHEDULE,
        {
            ...ofSchedule(123, 'Weekly_Schedule'),
            sendWarning: 'This replaces all seven days. A day without rows is cleared.',
            isDestructive: form => isEmpty(form.timeValues),
        },
    ),
    constructedWrite(
        ['SendWriteExceptionSchedule', 'Write Exception Schedule', 'specialEvent'],
        'Sets one exception of a Schedule, such as a holiday.',
        sections.SPECIAL_EVENT,
        {
            ...ofSchedule(38, 'Exception_Schedule', {
                ...B.NO_PRIORITY,
                usePropertyArrayIndex: { defaultValue: true, readOnlyReason: 'This page writes one exception at a time.' },
                propertyArrayIndex: {
                    label: 'Exception number',
                    defaultValue: 1,
                    min: 1,
                    max: MAX_UINT32,
                    helpText: 'Its place in the list, from 1.',
                },
            }),
            sendWarning: form =>
                Join([IsChecked(form.enlargeArray) ? '' : REPLACES_EXCEPTION, WarnOfCalendarEntry(form, form.periodKind)], ' '),
        },
    ),
    constructedWrite(
        ['SendWriteEffectivePeriod', 'Write Effective Period', 'dateRange'],
        'Sets the dates between which a Schedule is in force.',
        sections.EFFECTIVE_PERIOD,
        { ...ofSchedule(32, 'Effective_Period'), sendWarning: WarnOfDates },
    ),
    constructedWrite(
        ['SendWriteDateList', 'Write Calendar Dates', 'dateList'],
        "Sets a Calendar's dates, such as the year's holidays.",
        sections.DATE_LIST,
        {
            ...target(6, 23),
            fieldOverrides: { ...B.LockedWriteTarget('Calendar', 'Date_List'), ...B.NO_INDEX_OR_PRIORITY },
            sendWarning: ({ entries }) => Join([REPLACES_DATES, OfFirstRow(entries, WarnOfCalendarEntry)], ' '),
            isDestructive: form => isEmpty(form.entries),
        },
    ),
]);
