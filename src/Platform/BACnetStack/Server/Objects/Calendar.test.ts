/*
 * Checks the Calendar object from a peer's side: edits of its date list, creation with initial
 * dates, and the moment its present value turns. What the system is told goes into a shared array
 * by way of the ListChanged callback, and each test begins with a new site, an empty array and a
 * calendar that lists Christmas. Comparing that array shows both that accepted changes arrive
 * whole and that refused ones leave no trace.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { encode } from '../../Codec/Type';
import { calendarEntry } from '../../Types/Schedules';
import { dateOf, type CalendarEntry } from '../Properties/CalendarEntries';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const DATE_LIST = 23;
const calendar = { type: 6, instance: 1 };
/**
 * The elements are simply joined, with nothing around them; without arguments this is an empty
 * list.
 */
const entries = (...list: CalendarEntry[]) => Buffer.concat(list.map(entry => encode(calendarEntry, entry)));
const christmas: CalendarEntry = { date: dateOf(0, 12, 25) };
const sundays: CalendarEntry = { weekNDay: Uint8Array.of(255, 255, 7) };
/**
 * The form in which the callback receives an entry, with its kind spelled out and its octets as
 * named fields.
 */
const savedChristmas = { kind: 'date', date: { year: 0, month: 12, day: 25, weekday: 255 } };
const savedSundays = { kind: 'weekNDay', month: 255, weekOfMonth: 255, dayOfWeek: 7 };

let site: Site;
let saved: unknown[][];
beforeEach(() => {
    site = new Site();
    saved = [];
    const { functions } = site;
    for (const service of [8, 9, 15, 16]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    functions.RegisterCallbackListChanged((...values: unknown[]) => saved.push(values));
    // The callback is registered before this, and the tests still expect an empty array at first:
    // what the system adds itself is not reported back to it.
    expect(functions.AddObject(DEVICE_INSTANCE, 6, 1)).toBe(true);
    expect(functions.AddCalendarDateEntry(DEVICE_INSTANCE, 1, 0, 12, 25, 255)).toBe(true);
    functions.SetPropertyWritable(DEVICE_INSTANCE, 6, 1, DATE_LIST, true);
});

const edit = (service: 'addListElement' | 'removeListElement', ...list: CalendarEntry[]) =>
    site.ask(service, { objectIdentifier: calendar, propertyIdentifier: DATE_LIST, listOfElements: entries(...list) });
const read = (propertyIdentifier: number) => site.ask('readProperty', { objectIdentifier: calendar, propertyIdentifier });

describe('a Calendar', () => {
    it('hands each accepted change of its Date_List over as a whole, and nothing of a refused one', () => {
        // Christmas is already listed, so adding it again neither fails nor doubles it.
        expect(edit('addListElement', sundays, christmas)).toBe('SimpleAck');
        expect(saved.splice(0)).toEqual([[DEVICE_INSTANCE, 6, 1, DATE_LIST, [savedChristmas, savedSundays]]]);
        // The first removal would succeed, the second finds nothing left. The request fails as a
        // whole, and the single removal below shows that Christmas was kept.
        expect(edit('removeListElement', christmas, christmas)).toMatch(/listElementNotFound.*FirstFailedElementNumber:2/);
        expect(edit('addListElement', { date: dateOf(2025, 15, 1) })).toMatch(/valueOutOfRange/);
        expect(saved).toEqual([]);
        expect(edit('removeListElement', christmas)).toBe('SimpleAck');
        expect(saved.splice(0)).toEqual([[DEVICE_INSTANCE, 6, 1, DATE_LIST, [savedSundays]]]);

        // One request writes the list twice, first empty and then with Christmas. The system hears
        // once, of the final list, and not of the empty one in between.
        const write = { propertyIdentifier: DATE_LIST, value: entries(christmas) };
        const twice = [{ objectIdentifier: calendar, listOfProperties: [{ ...write, value: entries() }, write] }];
        expect(site.ask('writePropertyMultiple', twice)).toBe('SimpleAck');
        expect(saved).toEqual([[DEVICE_INSTANCE, 6, 1, DATE_LIST, [savedChristmas]]]);
    });

    it('begins with the dates that a peer creates it with, or not at all', () => {
        const { functions } = site;
        functions.SetServiceEnabled(DEVICE_INSTANCE, 10, true);
        functions.SetObjectTypeCreatable(DEVICE_INSTANCE, 6, true);
        functions.RegisterCallbackCreateObject(() => true);
        functions.RegisterCallbackDeleteObject(() => true);
        const create = (...values: Uint8Array[]) =>
            site.ask('createObject', {
                objectSpecifier: { objectType: 6 },
                listOfInitialValues: values.map(value => ({ propertyIdentifier: DATE_LIST, value })),
            });
        // The first value is good and the second has month 15. Neither is handed over, as no
        // object comes of it.
        expect(create(entries(christmas), entries({ date: dateOf(2025, 15, 1) }))).toMatch(/FirstFailedElementNumber:2/);
        expect(saved).toEqual([]);
        // The peer named only a type; the new calendar gets instance 0, as the answer and the
        // saved change both show.
        expect(create(entries(christmas))).toMatch(/calendar, 0/);
        expect(saved).toEqual([[DEVICE_INSTANCE, 6, 0, DATE_LIST, [savedChristmas]]]);
    });

    it('is active on the days of its list, from midnight on and at once when the list changes', () => {
        const isActive = () => /true/.test(read(85));
        const midnight = Math.ceil(site.wire.time / 86400) * 86400;
        // getUTCDay gives 0 for Sunday, where the list's entries use 7.
        const tomorrow = new Date(midnight * 1000).getUTCDay() || 7;
        expect(isActive()).toBe(false);
        site.functions.SetPropertySubscribable(DEVICE_INSTANCE, 6, 1, 85, true);
        site.ask('subscribeCov', {
            subscriberProcessIdentifier: 1,
            monitoredObjectIdentifier: calendar,
            lifetime: 0,
            issueConfirmedNotifications: false,
        });
        expect(edit('addListElement', { weekNDay: Uint8Array.of(255, 255, tomorrow) })).toBe('SimpleAck');
        // One second before midnight the new entry must not have caused a notification yet.
        expect(site.after(midnight - site.wire.time - 1)).toBe('');
        // One second past midnight the subscriber hears of it without anyone having read or
        // changed the object.
        expect(site.after(2)).toMatch(/true/);
        expect(isActive()).toBe(true);
        // Removing the entry takes effect at once: the notification comes along with the answer to
        // the request.
        expect(edit('removeListElement', { weekNDay: Uint8Array.of(255, 255, tomorrow) })).toMatch(/false/);
    });
});
