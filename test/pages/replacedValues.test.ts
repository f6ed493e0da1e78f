/** What a page was filled from may have changed on the device by the time of Send. Judged by what the device holds afterwards. */
import { expect, it, onTestFinished } from 'vitest';
import { effectScope, nextTick } from 'vue';
import type { PacketNode } from '../../src/Common/Packet';
import {
    AsRead,
    BuildDefaultParametersForCommand,
    BuildGenericCommandPayload,
    type CommandForm,
} from '../../src/Frontend/Common/Commands';
import { SpecialEventParameters, SpecialEvents } from '../../src/Frontend/Common/Values/ScheduleEditing';
import { useCommandForm } from '../../src/Frontend/Components/Commands/Form/useCommandForm';
import { useCommandResults } from '../../src/Frontend/Components/Commands/Results/useCommandResults';
import { Accepted } from '../../src/Frontend/Components/Commands/Sending/AcceptedLately';
import { CreateCommandSending } from '../../src/Frontend/Components/Commands/Sending/CommandSending';
import { BuildCommandCatalogContext, BuildWritePrefill } from '../../src/Frontend/Layout/Controller/CommandContext';
import { WritePageFor, type WritePage } from '../../src/Frontend/Layout/Controller/WritePages';
import { CleanupReadParametersFromContext, SendReadProperty } from '../../src/Frontend/BACnetActions/Senders';
import { NetworkSession } from '../../src/Frontend/stores/Brindor';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { useRequestsOnShow } from '../../src/Frontend/stores/RequestsOnShow';
import { Breakdown, objectId, propertyNumber, Refusal, Tagged } from '../site';
import type { Given } from '../site/Values';
import { StartMainData } from './MainData';

/**
 * One entry of a day's schedule on the full hour, as the device holds it: `at(8, 21)` is
 * 08:00:00.00 with the Real 21. Its counterpart in the form is `row`.
 */
const at = (hour: number, value: number) => ({
    time: { hour, minute: 0, second: 0, hundredths: 0 },
    value: Tagged.Real(value),
});
/**
 * Seven days are built whatever is given, and just the first, which the page calls Monday, gets
 * the values. `week()` without arguments is therefore a week of seven empty days, not an empty
 * list.
 */
const week = (...values: ReturnType<typeof at>[]) =>
    Array.from({ length: 7 }, (_, day) => ({ daySchedule: day === 0 ? values : [] }));
/**
 * BACnet counts years from 1900, so 126 is 2026, and 255 leaves the weekday open. `dayOf(12, 31)`
 * thus shows as 2026-12-31 on a card.
 */
const dayOf = (month: number, day: number) => ({ date: { year: 126, month, day, weekday: 255 } });
/**
 * With 255 in all four fields the date matches any day. As both ends of a period it limits
 * nothing.
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
const exception = (month: number, day: number) => ({
    period: { calendarEntry: dayOf(month, day) },
    listOfTimeValues: [at(0, 16)],
    eventPriority: 5,
});
/**
 * Only the high limit varies between calls, so two values made here differ in exactly one thing
 * that a card can report.
 */
const outOfRange = (highLimit: number) => ({ outOfRange: { timeDelay: 30, lowLimit: 10, highLimit, deadband: 1 } });
const faultRange = (highest: number) => ({
    faultOutOfRange: { minNormalValue: Tagged.Real(5), maxNormalValue: Tagged.Real(highest) },
});
const hostAt = (last: number) => ({ host: { ipAddress: Uint8Array.of(10, 0, 0, last) }, port: 47808 });
/**
 * The end stays at 31 December and only the first month varies. A test that edits the end date
 * therefore leaves the start as the difference that the user hasn't touched.
 */
const period = (month: number) => ({ startDate: dayOf(month, 1).date, endDate: dayOf(12, 31).date });
const reference = (instance: number) => ({ objectIdentifier: objectId(`analog-input ${instance}`), propertyIdentifier: 85 });

/**
 * Opens the page on what was read, as "Write" or "Edit" does. The object with the next number, and the same object of device 8, hold
 * the same at first.
 */
async function open(object: string, property: string, held: Given, edit?: (value: PacketNode) => WritePage) {
    // The page gets what was read through the same store that the window fills, not the `held`
    // value directly. `played` is the simulated object itself, so setting a property on it acts as
    // another client would, without the page being told.
    const { type, instance } = objectId(object);
    // Replaces the trailing digits: "schedule 1" becomes "schedule 2". Both names are then set up
    // on devices 7 and 8 with the same value, so a difference exists only where a test makes one.
    const next = object.replace(/\d+$/, String(instance + 1));
    const objects = [object, next].map(id => ({ id, properties: { [property]: held } }));
    const window = await StartMainData([7, 8].map(device => ({ instance: device, objects })));
    const { site } = window.client;
    const played = site.device(7).object(object);
    const path = `/IP/${site.device(7).address}/0//7/${type}/${instance}`;
    const key = propertyNumber(property);
    // The read only starts here. The simulated clock has to run before `window.properties` has an
    // entry for this path, and the non-null assertions below depend on that.
    SendReadProperty(CleanupReadParametersFromContext({ path, index: key }));
    await window.client.run(1000);
    const node = window.properties.get(path)![key]!;
    // A given `edit` decides the page itself; otherwise the page is derived from the property just
    // read. A result with `unread` is rejected as well, because the tests need a form filled from
    // a real value.
    const page =
        edit?.(node.PropertyValue!) ?? WritePageFor(BuildWritePrefill(path, { property: node, key }), node.PropertyValue);
    if (!page || 'unread' in page) throw new Error('No page writes it');

    // The composables run outside a component here, so a scope of their own holds their effects
    // until the test finishes. `Accepted` is shared by whole modules and is cleared first, or
    // writes accepted in an earlier test would count in this one.
    const scope = effectScope();
    Accepted.Clear();
    onTestFinished(() => scope.stop());
    const tracker = scope.run(useCommandResults)!;
    // The form takes its page from a getter and is changed only through `SetField`, as a user's
    // input would be. `parameterState` is read anew at the moment of sending, so edits made after
    // a click don't belong to that click.
    const { parameterState, SetField } = scope.run(() =>
        useCommandForm(() => ({ context: BuildCommandCatalogContext(path), ...page })),
    )!;
    // Sending and reading the cards share this one tracker. The tests rely on its order: index 0
    // is the card of the latest send.
    const sending = CreateCommandSending(tracker);
    const cards = () => tracker.GetEntriesForCommand(page.commandName);
    // Gives the octets of the property as hex, one string per element, straight from the simulated
    // object. Comparing two results compares what would go over the wire, not how a page words it.
    // Another object can be passed in place of the opened one.
    const holds = (one = played) => one.elements(property).map(octets => Buffer.from(octets).toString('hex'));
    return {
        site,
        played,
        home: window.client.keyOf(7),
        next: { number: instance + 1, played: site.device(7).object(next) },
        elsewhere: { key: window.client.keyOf(8), played: site.device(8).object(object) },
        cards,
        run: window.client.run,
        set: (fields: CommandForm) => Object.entries(fields).forEach(([field, value]) => SetField(field, value)),
        click: () => sending.SendForm(page.commandName, parameterState.value),
        /** Another page at the same object, and back. */
        async sendFrom(commandName: string, fields: CommandForm) {
            // Later spreads win: the other command's defaults replace what this page has under the
            // same names, and `fields` replace those. What the defaults don't name is carried over
            // from the current form. The form itself isn't changed, so the first page continues
            // where it was.
            sending.SendForm(commandName, {
                ...parameterState.value,
                ...BuildDefaultParametersForCommand(commandName),
                ...fields,
            });
            await window.client.run(2000);
        },
        /** From a window that was opened anew, on what the object's page still shows. */
        async sendAnew(fields: CommandForm, ms: number) {
            // A second tracker knows nothing of what the first has sent, while `Accepted` is
            // common to both. The form starts again from `page`, which is still what was read on
            // opening.
            const again = scope.run(useCommandResults)!;
            const form = scope.run(() => useCommandForm(() => ({ context: BuildCommandCatalogContext(path), ...page })))!;
            Object.entries(fields).forEach(([field, value]) => form.SetField(field, value));
            CreateCommandSending(again).SendForm(page.commandName, form.parameterState.value);
            await window.client.run(ms);
            return again.GetEntriesForCommand(page.commandName)[0]!;
        },
        leaveNetwork: tracker.LeaveNetwork,
        // Sends, lets the simulated time pass and returns the newest card in whatever state it has
        // reached by then. A test whose device is slow or silent must pass a longer time, or it
        // looks at a card that is still under way.
        async send(ms = 2000) {
            sending.SendForm(page.commandName, parameterState.value);
            await window.client.run(ms);
            return cards()[0]!;
        },
        // Sending a card again is the user's consent to what that card has told. A second `send`
        // is no such consent. The default card is looked up at the call, so it is the newest one
        // at that moment.
        async sendAgain(ms = 2000, card = cards()[0]!) {
            sending.SendAgainEntry(card);
            await window.client.run(ms);
        },
        // What the window's own store shows, which may lag behind `holds`.
        shown: () => window.properties.get(path)![key]!.PropertyValue,
        holds,
    };
}

/**
 * A line of the form's table, always for day 1, the Monday of `week`. Data type 4 is what cards
 * print as "Real (4)", so `row('9:00', '21')` corresponds to `at(9, 21)`.
 */
const row = (time: string, value: string) => ({ day: 1, time, dataType: 4, value });
/**
 * Opens one exception for editing instead of the whole list. `number` is the array index on the
 * device and counts from 1, hence the subtraction for the JavaScript array. The index is also
 * sent, so the write goes to whatever has that place by then.
 */
const editOf = (number: number) => (value: PacketNode) => ({
    commandName: 'SendWriteExceptionSchedule',
    parameterOverrides: AsRead({
        ...SpecialEventParameters(SpecialEvents(value)[number - 1]),
        ...{ usePropertyArrayIndex: true, propertyArrayIndex: number },
    }),
});

/**
 * Compared as whole strings with the `reason` on a card, so a change of the wording in the program
 * has to be repeated here.
 */
const CHANGES_MORE = 'This would change more there than you have just changed.';
const UNREAD = "The device didn't say what this would replace.";

/**
 * In order: object, property, what it holds when the page opens, what it holds later through
 * another client, the user's edit, a piece of text the card must show about the unseen value, and,
 * where needed, how to open the page.
 */
type PageCase = [string, string, Given, Given, CommandForm, string, ((value: PacketNode) => WritePage)?];
/**
 * In each case the user's edit and the other client's change concern different parts of the value.
 * With the first one, the page read 08:00, the user enters 09:00 and the device meanwhile has
 * 06:00, so 06:00 is what would be lost unseen.
 */
const PAGES: PageCase[] = [
    [
        'schedule 1',
        'weekly-schedule',
        week(at(8, 21)),
        week(at(6, 21)),
        { timeValues: [row('9:00', '21')] },
        'Monday, 06:00:00.00',
    ],
    // The first was removed elsewhere, and the second has its place.
    [
        'schedule 1',
        'exception-schedule',
        [exception(1, 5), exception(12, 31)],
        [exception(12, 31)],
        { eventPriority: 3 },
        '2026-12-31',
        editOf(1),
    ],
    ['schedule 1', 'effective-period', period(1), period(3), { endDate: '2026-11-30' }, '2026-03-01'],
    ['calendar 1', 'date-list', [dayOf(12, 25)], [dayOf(12, 25), dayOf(5, 1)], { entries: [] }, '2026-05-01'],
    ['event-enrollment 1', 'event-parameters', outOfRange(70), outOfRange(60), { timeDelay: 5 }, 'High limit: 60'],
    ['event-enrollment 1', 'fault-parameters', faultRange(30), faultRange(40), { minNormalValue: '6' }, 'value: 40'],
    ['network-port 1', 'fd-bbmd-address', hostAt(9), hostAt(8), { port: 47809 }, '10.0.0.8'],
    [
        'trend-log 1',
        'log-device-object-property',
        reference(1),
        { ...reference(1), propertyArrayIndex: 2 },
        { refObjectInstance: 3 },
        'index: 2',
        () => ({
            commandName: 'SendWriteObjectPropertyReference',
            parameterOverrides: AsRead({
                ...{ objectType: 20, objectInstance: 1, propertyIdentifier: 132 },
                ...{ refObjectType: 0, refObjectInstance: 1, refPropertyIdentifier: 85 },
            }),
        }),
    ],
];

// Two stages for the same object: the first send only looks and is held back with a list, and
// sending that card again writes. Both stages are judged by the requests that reached the site and
// by the octets held.
it.each(PAGES)(
    "another client's change to the %s's %s stays until the user has seen it",
    async (object, property, held, other, edit, tells, page) => {
        const { site, played, set, send, sendAgain, shown, holds } = await open(object, property, held, page);
        const before = shown();
        // Goes to the simulated device directly, so the page still shows the old value and must
        // find out on its own when it sends.
        played.set(property, other);
        const changed = holds();
        set(edit);
        const card = await send();
        expect(card).toMatchObject({ outcome: 'notSent', reason: CHANGES_MORE });
        // The lines are joined into one string, and the pattern can't run past a semicolon, so the
        // expected text has to stand in the same stretch that "There now:" begins.
        expect(card.changes?.join()).toMatch(new RegExp(`There now: [^;]*${tells}`));
        expect([site.asked('writeProperty'), holds()]).toEqual([[], changed]);
        // The look before the write also refreshes what the window shows, so the user can compare
        // with the current value.
        expect(shown()).not.toEqual(before);
        await sendAgain();
        expect(site.asked('writeProperty')).toHaveLength(1);
        expect(holds()).not.toEqual(changed);
    },
);

// The same cases with the target moved: the page was filled from object 1 and is sent to object 2,
// whose value the user hasn't seen. After the consent has been carried out, an unchanged send to
// that object has nothing left to ask.
it.each(PAGES)(
    "what was filled in from the %s's %s replaces that of the next one only when the user has seen it",
    async (object, property, held, other, edit, tells, page) => {
        const { site, next, set, send, sendAgain, holds } = await open(object, property, held, page);
        next.played.set(property, other);
        const before = holds(next.played);
        set({ ...edit, objectInstance: next.number });
        const card = await send();
        expect(card).toMatchObject({ outcome: 'notSent', reason: CHANGES_MORE });
        expect(card.changes?.join()).toMatch(new RegExp(`There now: [^;]*${tells}`));
        expect([site.asked('writeProperty'), holds(next.played)]).toEqual([[], before]);
        await sendAgain();
        expect(holds(next.played)).not.toEqual(before);
        expect(await send(), 'sent once more').toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    },
);

/** The hours of a Monday, such as "8:21 18:16". */
const rows = (hours: string) => hours.split(' ').map(text => row(text.replace(/:.*/, ':00'), text.replace(/.*:/, '')));
/**
 * Builds the device's side of the same notation that `rows` turns into form rows. "8:21 18:16"
 * gives `at(8, 21)` and `at(18, 16)`, so one string can describe both what is entered and what is
 * expected.
 */
const monday = (hours: string) => week(...hours.split(' ').map(text => at(...(text.split(':').map(Number) as [number, number]))));

/** The same page sent to one schedule after another, each step with its number and hours. */
async function walk(...held: string[]) {
    // The form is filled from the first week only. The other weeks are known to the page just
    // through what it is told on sending.
    const page = await open('schedule 1', 'weekly-schedule', monday(held[0]!));
    const device = page.site.device(7);
    // Numbers run from 1, so schedule n is `schedules[n - 1]`. Pass that object to `holds` to see
    // what a step has done to it.
    const schedules = held.map((hours, index) =>
        device.add({ id: `schedule ${index + 1}`, properties: { 'weekly-schedule': monday(hours) } }),
    );
    return {
        ...page,
        device,
        schedules,
        /** What else it would have changed there, where it was held back. */
        async to(instance: number, hours: string) {
            // Sets the target and the rows, then sends. The result is `undefined` when the write
            // went out and a list when it was held back; in the second case the schedule must be
            // as it was before.
            page.set({ objectInstance: instance, timeValues: rows(hours) });
            const before = page.holds(schedules[instance - 1]);
            const { changes } = await page.send();
            if (changes) expect(page.holds(schedules[instance - 1])).toEqual(before);
            // Shortens a line to the notation of the tests: "There now: Monday, 18:00:00.00, Real
            // (4), 16" becomes "There now: 18:16". The greedy part runs to the last comma, and a
            // leading zero of the hour is dropped.
            return changes?.map(line => line.replace(/Monday, 0?(\d+):.*, /, '$1:'));
        },
    };
}

// What was sent last is the basis for the next place. After 6:1 17:9 went to schedule 1, the 17:9
// sent to schedule 2 is no new entry, so its absence there is told along with the 19:9 that would
// go. In the third step 20:5 has just been typed and isn't told, only the 20:9 it replaces.
it('of weeks that differ, written one after another, none comes to the place of the one before', async () => {
    const { to, sendAgain } = await walk('6:1 18:9', '7:2 19:9', '8:3 20:9');
    expect(await to(1, '6:1 17:9')).toBeUndefined();
    expect(await to(2, '7:2 17:9')).toEqual(['There now: 19:9', 'Not there now: 17:9']);
    await sendAgain();
    expect(await to(3, '8:3 20:5')).toEqual(['There now: 20:9']);
    await sendAgain();
    // The page comes from schedule 3 with 8:3 20:9, and only 20:4 is new. Schedule 2 still holds
    // 7:2 17:9, so both of these would go and 8:3 would arrive without having been entered for it.
    expect(await to(2, '8:3 20:4'), 'back for one row').toEqual(['There now: 7:2', 'There now: 17:9', 'Not there now: 8:3']);
});

// Repeating a change at places with equal contents needs no question. A removal is different: 17:8
// was taken out for schedule 1 alone, so when the shorter week goes to schedule 2, the 17:8 still
// there must be told.
it('the same change goes on at once to all places that hold the same, and a row that was removed for one place to no other', async () => {
    const { to, schedules, holds } = await walk('6:1 18:9', '6:1 18:9', '6:1 18:9', '6:1 18:9', '6:2 18:9');
    for (const hours of ['6:1 17:9', '6:1 17:8'])
        for (const place of [1, 2, 3]) expect(await to(place, hours), `${hours} to ${place}`).toBeUndefined();
    expect(holds(schedules[2])).toEqual(holds(schedules[0]));
    expect(await to(1, '6:1')).toBeUndefined();
    expect(await to(2, '6:1 12:5')).toEqual(['There now: 17:8']);
    expect(await to(5, '6:1 12:5')).toEqual(['There now: 6:2', 'There now: 18:9', 'Not there now: 6:1']);
});

// The other page writes a different property of the same schedule. What the weekly page counts as
// its latest change must outlast that, or the move to schedule 2 would be held back.
it('what another page has sent in between changes nothing about that', async () => {
    const { to, sendFrom } = await walk('6:1 18:9', '6:1 18:9');
    expect(await to(1, '6:1 17:9')).toBeUndefined();
    await sendFrom('SendWriteEffectivePeriod', { startDate: '2026-01-01', endDate: '2026-12-31' });
    expect(await to(2, '6:1 17:9')).toBeUndefined();
});

// Consent lasts only while the device holds what was written. Pressing Send a second time with the
// same content asks again, sending the card again writes, and after that the page's own 8:21 can
// be changed to 8:22 without a question.
it('what a write would change again that somebody has put back is asked for again', async () => {
    const { to, run, sendAgain, schedules } = await walk('8:21', '6:20');
    expect(await to(2, '8:21')).toEqual(['There now: 6:20', 'Not there now: 8:21']);
    expect(await to(2, '8:21'), 'pressed once more').toHaveLength(2);
    await sendAgain();
    expect(await to(2, '8:22'), 'changed after that').toBeUndefined();
    // Sooner the device might only not have carried out the write.
    await run(10_000);
    schedules[1]!.set('weekly-schedule', monday('6:20'));
    // Two lines again: the 6:20 that has returned would go, and the 8:22 that the page had written
    // is missing.
    expect(await to(2, '8:22')).toHaveLength(2);
});

// The form has only a command and an object number, so nothing in it counts as seen. The existing
// 06:00 entry must be told before it is replaced, while a week of seven empty days has nothing to
// lose and is written at once.
it('a page that was filled in from nowhere asks wherever something stands, and for nothing where none does', async () => {
    const blank = () => ({ commandName: 'SendWriteWeeklySchedule', parameterOverrides: { objectInstance: 1 } });
    const { next, set, send, sendAgain, holds } = await open('schedule 1', 'weekly-schedule', monday('6:1'), blank);
    const before = holds();
    expect(await send()).toMatchObject({
        reason: CHANGES_MORE,
        changes: expect.arrayContaining([expect.stringMatching('06:00.*1$')]),
    });
    expect(holds()).toEqual(before);
    await sendAgain();
    expect(holds()).not.toEqual(before);
    next.played.set('weekly-schedule', week());
    set({ objectInstance: next.number });
    expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    expect(holds(next.played)).toEqual(holds());
});

// The first read gets no answer, so the write of 8:99 is still waiting when 8:22 is sent to the
// same schedule. The older one must not follow once its repeated look succeeds, or the correction
// would be undone.
it('a correction takes the place of the write that still waits for its look', async () => {
    const { to, device, schedules, cards, click, set, run, holds } = await walk('8:21', '8:22');
    let looks = 0;
    device.traits.before = ({ service }) => {
        if (service === 'readProperty' && looks++ === 0) throw Breakdown.silence();
    };
    // The retries give the unanswered look another attempt, so the waiting write would still have
    // a chance to go out after the correction.
    set({ timeValues: rows('8:99'), retryCount: 2 });
    click();
    await run(1500);
    expect(await to(1, '8:22')).toBeUndefined();
    await run(20_000);
    // 41b00000 is the Real 22 in IEEE 754 single precision, so the correction is what has stayed
    // and not 99.
    expect(holds(schedules[0])[0]).toContain('41b00000');
    expect(cards().filter(({ formParameters }) => formParameters)).toHaveLength(1);

    // The same value for another place is no second press.
    device.traits.delayMs = 800;
    // Two clicks without time between them, the answer of the device being 800 ms away. Both
    // schedules must receive 8:23, since the target is part of what makes a press the same as the
    // one before.
    set({ timeValues: rows('8:23') });
    click();
    set({ objectInstance: 2 });
    click();
    await run(10_000);
    expect(holds(schedules[1])).toEqual(holds(schedules[0]));
});

// Three clicks follow each other while no look has been answered. The first removes 18:16 for
// schedule 1, the second goes to schedule 2 without that row, and the third replaces the first.
// Schedule 2 must still be asked about 18:16, although the write in which it was removed has been
// superseded.
it('a row that was removed for one place goes to no other, though a correction has taken the place of that write since', async () => {
    const { device, schedules, cards, click, set, run, holds } = await walk('8:21 18:16', '8:21 18:16');
    const before = holds(schedules[1]);
    device.traits.delayMs = 800;
    for (const [objectInstance, hours] of [
        [1, '8:21'],
        [2, '8:21 9:22'],
        [1, '8:20'],
    ] as const) {
        set({ objectInstance, timeValues: rows(hours) });
        click();
    }
    await run(10_000);
    expect(holds(schedules[1])).toEqual(before);
    expect(cards().find(({ changes }) => changes)?.changes).toEqual([expect.stringMatching('There now: .*18:00.*16')]);
});

// Ten sends to the neighbour push the card of schedule 1 out of the list. What the page knows
// about schedule 1 must not hang on that card: 18:16 was removed there by the page itself, and
// changing 21 to 20 afterwards needs no question.
it("what was sent to an object counts as known for as long as the page is open, though its card has made room for others'", async () => {
    const { next, set, send, cards } = await open('schedule 1', 'weekly-schedule', week(at(8, 21), at(18, 16)));
    // Returns the card's `reason`, which is `undefined` when nothing held the write back.
    const copy = async (objectInstance: number, ...timeValues: ReturnType<typeof row>[]) => {
        set({ objectInstance, timeValues });
        return (await send()).reason;
    };
    await copy(1, row('08:00', '21'));
    for (let times = 0; times < 10; times++) await copy(next.number, row('08:00', '21'), row('18:00', '16'));
    expect(cards().map(({ payload }) => payload.objectInstance)).not.toContain(1);
    expect(await copy(1, row('08:00', '20'))).toBeUndefined();
});

// Leaving the network here doesn't change the session number, so it is still the same network
// afterwards. The removal of 18:00 before the pause must go on counting as the page's own, or the
// next edit would be held back for it.
it('what was changed before a sleep is no change of somebody else after it', async () => {
    const { set, send, leaveNetwork } = await open('schedule 1', 'weekly-schedule', week(at(8, 21), at(18, 16)));
    set({ timeValues: [row('08:00', '21')] });
    await send();
    leaveNetwork();
    set({ timeValues: [row('08:00', '20')] });
    expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
});

/**
 * Object, property, value on opening and edit, in the order of the table below. `as const` keeps
 * them as tuples, so that they can be spread into its typed rows.
 */
const FROM_WEEK = [
    'schedule 1',
    'weekly-schedule',
    week(at(8, 21)),
    { timeValues: [row('09:00', '21'), row('12:00', '5')] },
] as const;
const FROM_ALARM = ['event-enrollment 1', 'event-parameters', outOfRange(70), {}] as const;

// The next object differs from what was read, yet the write takes nothing from it: it is empty,
// already equal to the edit, a subset of it, or holds a value that stands for none or for no
// limit. A question in these cases would tell of no loss.
it.each<[string, string, string, Given, CommandForm, Given]>([
    ['an empty week', ...FROM_WEEK, week()],
    ['the same week', ...FROM_WEEK, week(at(9, 21), at(12, 5))],
    ['a part of the week', ...FROM_WEEK, week(at(12, 5))],
    ['no alarm', ...FROM_ALARM, { none: null }],
    ['no fault', 'event-enrollment 1', 'fault-parameters', faultRange(30), {}, { none: null }],
    ['no host', 'network-port 1', 'fd-bbmd-address', hostAt(9), {}, { host: { none: null }, port: 0 }],
    ['every day', 'schedule 1', 'effective-period', period(1), {}, { startDate: anyDate, endDate: anyDate }],
])(
    'where the next object holds %s, nothing would be lost, and it is written at once',
    async (_, object, property, held, edit, other) => {
        const { next, set, send, cards, holds } = await open(object, property, held);
        next.played.set(property, other);
        set({ ...edit, objectInstance: next.number });
        expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
        expect(cards()).toHaveLength(1);
        // Without an edit the next object ends up equal to the first one. With an edit they
        // differ, because the first still holds the week from before.
        if (Object.keys(edit).length === 0) expect(holds(next.played)).toEqual(holds());
    },
);

// The values are spelled differently from how they would read back: "1e1" is 10, "21.30" is 21.3,
// "9:00" lacks its zero, and 22.2222222 has more digits than a Real keeps. Compared as text, the
// page would take its own last write for somebody else's.
it('what the page has sent itself counts as known, however it was typed', async () => {
    const { played, set, send, holds, cards } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    const typed = [
        [1, 'TRUE'],
        [4, '22.2222222'],
        [6, '0a ff'],
        [8, '101'],
        [12, '2:1'],
    ].map(([dataType, value]) => ({ day: 2, time: '8:00', dataType, value }));
    for (const [time, value] of [
        ['9:00', '21.30'],
        ['07:30:00', '1e1'],
        ['10:00', '19'],
    ] as const) {
        // From round to round only the second row changes, and 18:00 and the Tuesday stay. A
        // question in the second or third round would mean that one of those wasn't recognised.
        set({ timeValues: [row('18:00', '16.0'), row(time, value), ...typed] });
        expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    }
    expect(cards()).toHaveLength(3);
    played.set('weekly-schedule', week(at(5, 5)));
    const changed = holds();
    // The form is sent again unchanged after the week was replaced. The missing entry is told in
    // full notation though it was typed as "10:00" and "19". The 05:00 entry must survive.
    expect((await send()).changes).toContain('Not there now: Monday, 10:00:00.00, Real (4), 19');
    expect(holds()).toEqual(changed);
});

// Another client has moved 8:21 to 7:21 and added 12:19, while the user changes 18:16 to 15. Only
// a week with both foreign changes and without the old 08:00 passes unasked. Leaving out 12:19
// would delete it, and including 08:00 would bring back what has gone.
it("a week into which somebody else's change was merged by hand is sent, and one that lacks a part of it is not", async () => {
    const { played, set, send, holds } = await open('schedule 1', 'weekly-schedule', week(at(8, 21), at(18, 16)));
    // True when the write went out. A held-back send must leave the device untouched, and by the
    // second call below it must also not make the foreign values count as seen.
    const isSent = async (...rows: (readonly [time: string, value: string])[]) => {
        const before = holds();
        set({ timeValues: rows.map(([time, value]) => row(time, value)) });
        const { changes } = await send();
        if (changes) expect(holds()).toEqual(before);
        return !changes;
    };
    played.set('weekly-schedule', week(at(7, 21), at(12, 19), at(18, 16)));
    expect(await isSent(['08:00', '21'], ['18:00', '15'])).toBe(false);
    expect(await isSent(['08:00', '21'], ['18:00', '15']), 'what was held back has made nothing known').toBe(false);
    expect(await isSent(['07:00', '21'], ['18:00', '15'])).toBe(false);
    expect(await isSent(['07:00', '21'], ['08:00', '21'], ['12:00', '19'], ['18:00', '15']), 'what has gone').toBe(false);
    expect(await isSent(['07:00', '21'], ['12:00', '19'], ['18:00', '15'])).toBe(true);

    // From here on it is what the page has written that counts.
    played.set('weekly-schedule', week(at(7, 21), at(12, 19), at(18, 15), at(22, 14)));
    // The 22:00 entry is new and missing from the form, so it would be deleted. Once included, it
    // is written along. When it is later removed at the device, keeping it in the form counts as
    // putting it back.
    expect(await isSent(['07:00', '21'], ['18:00', '15'])).toBe(false);
    expect(await isSent(['07:00', '21'], ['18:00', '15'], ['22:00', '14'])).toBe(true);
    played.set('weekly-schedule', week(at(7, 21), at(18, 15)));
    expect(await isSent(['07:00', '20'], ['18:00', '15'], ['22:00', '14']), 'removed there').toBe(false);
    expect(await isSent(['07:00', '20'], ['18:00', '15'])).toBe(true);
});

// The device has 1 May with the weekday left open, and the form has a full date. They must count
// as the same day, or the merged entry would be told as a loss. The third date is the user's own
// addition and needs no consent.
it('a date that was merged by hand is known though the other client left its weekday open', async () => {
    const { played, set, send, holds } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    played.set('date-list', [dayOf(12, 25), dayOf(5, 1)]);
    set({ entries: ['2026-12-25', '2026-05-01', '2026-07-01'].map(date => ({ kind: 'date', date })) });
    expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    expect(holds()).toHaveLength(3);
});

it("what a device has made of the page's value is no change of somebody else's", async () => {
    const { site, played, set, send, sendAgain, holds } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    // It keeps no year.
    const write = played.write.bind(played);
    // A date ends in the four octets year, month, day and weekday, so the fourth from the end is
    // the year, and 255 leaves it open. This relies on the written list having a single date at
    // its end, as the lists that get through here do.
    played.write = (property, octets, place) => write(property, octets.with(-4, 255), place);
    const enter = (...dates: string[]) => set({ entries: dates.map(date => ({ kind: 'date', date })) });
    const add = (day: number) => enter(`2026-05-0${day}`);
    for (const day of [1, 2]) {
        add(day);
        expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    }

    played.set('date-list', [dayOf(12, 31)]);
    const changed = holds();
    add(3);
    // That 2 May has disappeared isn't told, because the form drops it too. Only when the form
    // contains it again, as in the next step, would the write restore something that has gone.
    expect((await send()).changes).toEqual(['There now: Date, 2026-12-31']);
    enter('2026-05-02', '2026-12-31');
    expect((await send()).changes, 'what has gone, as it was typed').toEqual(['Not there now: Date, 2026-05-02']);
    expect(holds()).toEqual(changed);
    add(3);
    await send();
    await sendAgain();
    add(4);
    expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    // Four writes: 1, 2, 3 and 4 May. The two sends that were held back, and the first attempt
    // with 3 May, have sent none.
    expect(site.asked('writeProperty')).toHaveLength(4);
});

/**
 * An entry for the lists at calendar 1, in the form of the commands that add or remove single
 * elements. Tests override `calendarElements` for other dates.
 */
const MAY_DAY = {
    ...{ objectType: 6, objectInstance: 1, propertyIdentifier: 23 },
    ...{ elementShape: 'calendarEntry', calendarElements: [{ kind: 'date', date: '2026-05-01' }] },
};

// The addition is accepted at once but shows only 4 seconds later, and the whole list is sent 2
// seconds after it. A look at that moment wouldn't find 1 May, so the write has to wait for the
// date and then tell of it.
it.each([
    ['a calendar', [dayOf(12, 25)], []],
    ['an empty calendar', [], []],
    ['a calendar that another client has changed', [dayOf(12, 25)], [dayOf(12, 31)]],
])('a date that %s has accepted, and adds later, is not lost to its whole list', async (_, dates, others) => {
    const { site, played, set, send, sendFrom, holds } = await open('calendar 1', 'date-list', dates);
    played.set('date-list', [...dates, ...others]);
    const hold = played.set.bind(played);
    // Replaced only after the contents have been set, so those apply immediately and just the
    // later addition is delayed. The bound original does the work in the end.
    played.set = (...given) => void site.after(4000, () => hold(...given));
    await sendFrom('SendAddListElement', MAY_DAY);
    // The other client's date, where there is one, is merged into the form, so that the only loss
    // left to tell is 1 May.
    set({ entries: ['2026-12-24', ...others.map(() => '2026-12-31')].map(date => ({ kind: 'date', date })) });
    const card = await send(10_000);
    expect(holds()).toHaveLength(dates.length + others.length + 1);
    expect(card).toMatchObject({ changes: ['There now: Date, 2026-05-01'] });
});

// Once the removal is accepted, no addition is outstanding, and the list must go out within one
// second. If it waited for the added rows to appear, it would wait for something that won't come.
// A week pattern and a date range are used, so that more kinds than a plain date have to be
// matched.
it('the whole list waits for no date that was added and removed again', async () => {
    const { set, send, sendFrom } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    const rows = [
        { kind: 'weekNDay', month: 'any', weekOfMonth: 'any', dayOfWeek: 1 },
        { kind: 'dateRange', startDate: '2026-05-01', endDate: '2026-05-31' },
    ];
    for (const command of ['SendAddListElement', 'SendRemoveListElement'])
        await sendFrom(command, { ...MAY_DAY, calendarElements: rows });
    set({ entries: [{ kind: 'date', date: '2026-12-24' }] });
    expect(await send(1000)).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
});

// Additions that show one after the other: the first one's arrival must not end the wait for the
// second. The list contains 1 May and lacks 2 May, so just the latter may be told.
it.each([4000, 8000])('of two dates that a calendar adds %i ms later none is lost to its whole list', async ms => {
    const { site, played, set, send, sendFrom, run, holds } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    const { application } = site.handlers;
    const { addListElement, writeProperty } = application;
    // The request is answered without waiting and the real handler runs `ms` later: the device
    // accepts first and carries out afterwards.
    application.addListElement = (...given) => void site.after(ms, () => addListElement!(...given));
    application.writeProperty = (...given) => void site.after(ms, () => writeProperty!(...given));
    const [first, second] = ['2026-05-01', '2026-05-02'].map(date => ({ kind: 'date', date }));
    for (const row of [first, second]) await sendFrom('SendAddListElement', { ...MAY_DAY, calendarElements: [row] });
    // Each of the two sends took 2000 ms, so this reaches `ms` + 1000 after the first. That one is
    // due at about `ms` and the second at about `ms` + 2000, which leaves exactly one of them
    // visible now.
    await run(ms - 3000);
    expect(played.elements('date-list'), 'the first one shows').toHaveLength(2);
    set({ entries: [{ kind: 'date', date: '2026-12-25' }, first, { kind: 'date', date: '2026-12-31' }] });
    const card = await send(20_000);
    expect(card).toMatchObject({ changes: ['There now: Date, 2026-05-02'] });
    expect(holds()).toHaveLength(3);
});

// The second whole list waits behind the first, which the device hasn't carried out yet. If the
// addition overtook it, the list would then delete the added date.
it('a date that is added while the whole list still waits comes after it', async () => {
    const { site, played, set, send, sendFrom, run } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    const write = played.write.bind(played);
    played.write = (...given) => void site.after(4000, () => write(...given));
    for (const date of ['2026-12-24', '2026-12-31']) {
        set({ entries: [{ kind: 'date', date }] });
        await send(1000);
    }
    await sendFrom('SendAddListElement', MAY_DAY);
    await run(10_000);
    // Keeps the order of the requests that change something and drops the reads between them.
    const changes = site.asked().flatMap(({ service }) => (/^(write|add)/.test(service) ? service : []));
    expect(changes).toEqual(['writeProperty', 'writeProperty', 'addListElement']);
});

// The first write is sent again while the second, which adds 20:15, is still waiting. The older
// content lacks that row, so it may only go after the second one has arrived, and is then held
// back for it.
it('a change that waits for the one before is not lost when that is sent again', async () => {
    const { site, played, set, send, sendAgain, cards, run, holds } = await open('schedule 1', 'weekly-schedule', monday('8:21'));
    const write = played.write.bind(played);
    played.write = (...given) => void site.after(4000, () => write(...given));
    set({ timeValues: rows('8:21 18:16') });
    const first = await send();
    set({ timeValues: rows('8:21 18:16 20:15') });
    await send(500);
    await sendAgain(20_000, first);
    expect(cards()[0]).toMatchObject({ changes: ['There now: Monday, 20:00:00.00, Real (4), 15'] });
    await run(10_000);
    const arrived = holds();
    // The expected week is set on the same object and read out the same way, so both sides are
    // encoded alike. `arrived` has to be taken before this line overwrites it.
    played.set('weekly-schedule', monday('8:21 18:16 20:15'));
    expect(arrived).toEqual(holds());
});

// The new window has neither the first one's cards nor its knowledge, and the device still shows
// the old week when it sends. What was accepted lately is shared between the windows, and through
// that the 18:00 entry is waited for and told.
it("an edit from what the object's page still shows undoes none that its device has accepted, and carries out later", async () => {
    const { site, played, set, send, sendAnew, holds } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    const write = played.write.bind(played);
    played.write = (...given) => void site.after(4000, () => write(...given));
    set({ timeValues: [row('8:00', '21'), row('18:00', '16')] });
    await send(1000);
    const card = await sendAnew({ timeValues: [row('9:00', '21')] }, 12_000);
    expect(card).toMatchObject({ outcome: 'notSent', changes: ['There now: Monday, 18:00:00.00, Real (4), 16'] });
    // A time is hour, minute, second and hundredths in one octet each, so 12000000 in hex is
    // 18:00:00.00.
    expect(holds()[0]).toContain('12000000');
});

// Three delays with two pauses make six cases. With 8000 ms and 2500 ms the later edits are sent
// before the first one is visible, so the page must not mistake the old week for somebody else's
// change, nor let an older week arrive last.
it.each([1000, 4000, 8000].flatMap(ms => [2500, 5000].map(pause => [ms, pause] as const)))(
    "a week's changes all arrive, though its device shows each %i ms after it has accepted it, and the next comes after %i ms",
    async (ms, pause) => {
        const { site, played, set, send, cards, run, holds } = await open('schedule 1', 'weekly-schedule', monday('8:21'));
        const write = played.write.bind(played);
        played.write = (...given) => void site.after(ms, () => write(...given));
        for (const hours of ['8:21 18:16', '8:21 18:16 20:15', '9:21 18:16', '9:22']) {
            set({ timeValues: rows(hours) });
            await send(pause);
        }
        await run(20_000);
        expect(cards().filter(({ outcome }) => outcome !== 'sent')).toEqual([]);
        const arrived = holds();
        played.set('weekly-schedule', monday('9:22'));
        expect(arrived).toEqual(holds());
    },
);

// The form goes on holding 21.5 while the device holds 21. This difference must count as the
// device's doing, both shortly after the write and when the next edit comes much later.
it.each([1500, 15_000])('a change that a device has rounded away keeps none from it that comes %i ms later', async pause => {
    const { played, set, send, cards, run, holds } = await open('schedule 1', 'weekly-schedule', monday('8:21'));
    const write = played.write.bind(played);
    const [exact, rounded] = [21.5, 21].map(value => Buffer.from(Tagged.Real(value)).toString('hex'));
    // Swaps the encoded 21.5 for the encoded 21 within the octets and passes the rest on as it is.
    // Both have the same length, so the structure around them stays valid.
    played.write = (property, octets, place) => {
        const kept = Buffer.from(octets).toString('hex').replace(exact!, rounded!);
        write(property, Buffer.from(kept, 'hex'), place);
    };
    for (const hours of ['8:21.5', '8:21.5 18:16', '8:21.5 18:17']) {
        set({ timeValues: rows(hours) });
        await send(pause);
    }
    await run(20_000);
    expect(cards().filter(({ outcome }) => outcome !== 'sent')).toEqual([]);
    const arrived = holds();
    played.set('weekly-schedule', monday('8:21 18:17'));
    expect(arrived).toEqual(holds());
});

// The value appears, vanishes after 500 ms and returns after 4000 ms. A look in between finds the
// week from before, which must neither be told as a foreign change nor serve as the basis for the
// next write.
it('a gateway that shows a write at once, and the old week again until it has carried it out, loses no change', async () => {
    const { site, played, set, send, run, cards, holds } = await open('schedule 1', 'weekly-schedule', monday('8:21'));
    const write = played.write.bind(played);
    played.write = (property, ...given) => {
        // The old elements have to be taken before the write, as they are what is put back for the
        // time in between.
        const before = played.elements(property);
        write(property, ...given);
        site.after(500, () => played.set(property, before));
        site.after(4000, () => write(property, ...given));
    };
    for (const hours of ['8:21 18:16', '8:21 18:16 20:15', '9:21 18:16', '9:22']) {
        set({ timeValues: rows(hours) });
        await send(2500);
    }
    await run(20_000);
    expect(cards().filter(({ outcome }) => outcome !== 'sent')).toEqual([]);
    const arrived = holds();
    played.set('weekly-schedule', monday('9:22'));
    expect(arrived).toEqual(holds());
});

// The counterpart of the delayed cases: the change has arrived well within the 20 seconds, so when
// the old week is there again, it isn't the late device any more. The returned 18:00 must be told,
// not taken for an outdated view.
it("somebody else's return to the week before is seen, though the device had shown the change late", async () => {
    const { site, played, set, send, holds } = await open('schedule 1', 'weekly-schedule', monday('8:21 18:16'));
    const before = holds();
    const write = played.write.bind(played);
    played.write = (...given) => void site.after(4000, () => write(...given));
    set({ timeValues: rows('8:21') });
    await send(20_000);
    played.set('weekly-schedule', monday('8:21 18:16'));
    set({ timeValues: rows('8:22') });
    expect((await send()).changes).toEqual(['There now: Monday, 18:00:00.00, Real (4), 16']);
    expect(holds()).toEqual(before);
});

// The first send replaces the whole algorithm, which is the user's own change. The second differs
// only in the delay, so it passes only if the bit strings read back are recognised as those typed
// as "11" and "10, 01".
it('bits that the page has sent count as known without their "b"', async () => {
    const { set, send } = await open('event-enrollment 1', 'event-parameters', outOfRange(70));
    set({ algorithm: 'change-of-bitstring', bitmask: '11', alarmValues: '10, 01' });
    for (const timeDelay of [5, 6]) {
        set({ timeDelay });
        expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    }
});

// Without an answer nobody can say what would be lost, so the reason differs and `changes` has the
// device's answer in place of the differences. A silent device needs the long wait, a refusal is
// there at once.
it('holds the write back when the device does not say what it holds', async () => {
    const { site, set, send, holds } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    const before = holds();
    set({ timeValues: [] });
    const { traits } = site.device(7);
    traits.before = () => {
        throw Breakdown.silence();
    };
    expect(await send(30_000)).toMatchObject({ changes: [expect.stringContaining('Timed out')], reason: UNREAD });
    traits.before = () => {
        throw new Refusal('property', 'read-access-denied');
    };
    expect(await send()).toMatchObject({ changes: [expect.stringContaining('read')], reason: UNREAD });
    expect([site.asked('writeProperty'), holds()]).toEqual([[], before]);
});

// Each failure is given as a function, so that a fresh error is thrown for each request. Neither
// kind may be read as "nothing there"; not even an unknown object lets the write through without
// consent.
it.each<[string, () => unknown, RegExp]>([
    ['is silent', Breakdown.silence, /^Timed out/],
    ['has no such object', () => new Refusal('object', 'unknown-object'), /no such object/],
])('what the next object holds stays while its device %s, until the user sends all the same', async (_, trouble, answer) => {
    const { site, next, set, send, sendAgain, holds } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    const { traits } = site.device(7);
    traits.before = () => {
        throw trouble();
    };
    set({ objectInstance: next.number, timeValues: [] });
    expect(await send(30_000)).toMatchObject({ changes: [expect.stringMatching(answer)], reason: UNREAD });
    expect([site.asked('writeProperty'), holds(next.played)]).toEqual([[], holds()]);
    // The device answers again, and the consent given by sending again is enough to empty the next
    // schedule.
    traits.before = undefined;
    await sendAgain();
    expect(holds(next.played)).not.toEqual(holds());
});

// The next object uses an algorithm that this page can't display, so there are no lines to list.
// The empty `changes` must not pass for "nothing would be lost"; the reason says why they are
// missing.
it('what the page has no fields for is replaced at the next object only when the user says so', async () => {
    const { site, next, set, send } = await open('event-enrollment 1', 'event-parameters', outOfRange(70));
    next.played.set('event-parameters', { changeOfState: { timeDelay: 5, listOfValues: [] } });
    set({ objectInstance: next.number });
    expect(await send()).toMatchObject({ changes: [], reason: expect.stringContaining("can't show") });
    expect(site.asked('writeProperty')).toEqual([]);
});

// The consent belongs to the loss and not to a single attempt. When the write fails after it was
// given, the next attempt must go out without a second question.
it.each([
    ['refuses', () => new Refusal('property', 'value-out-of-range')],
    ['does not answer', Breakdown.silence],
])('a loss is agreed to once, though the device %s the write', async (_, trouble) => {
    const { site, next, set, send, sendAgain, cards, holds } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    next.played.set('weekly-schedule', week(at(6, 20)));
    set({ objectInstance: next.number });
    await send();
    const { traits } = site.device(7);
    // Reads still work, so the look before the write succeeds and only the write itself meets the
    // trouble.
    traits.before = ({ service }) => {
        if (service === 'writeProperty') throw trouble();
    };
    await sendAgain(30_000);
    traits.before = undefined;
    await sendAgain();
    expect(cards()[0]).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    expect(holds(next.played)).toEqual(holds());
});

// The user agreed to lose 6:20. The 18:16 that came afterwards wasn't on that card, so it is asked
// for separately, and the new card names it alone.
it('whoever agrees to a loss agrees to no other that has come since', async () => {
    const { next, set, send, sendAgain, holds, cards } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    next.played.set('weekly-schedule', week(at(6, 20)));
    set({ objectInstance: next.number });
    await send();
    next.played.set('weekly-schedule', week(at(6, 20), at(18, 16)));
    const changed = holds(next.played);
    await sendAgain();
    expect(holds(next.played)).toEqual(changed);
    expect(cards()[0]).toMatchObject({ outcome: 'notSent', changes: ['There now: Monday, 18:00:00.00, Real (4), 16'] });
    await sendAgain();
    expect(holds(next.played)).toEqual(holds());
    next.played.set('weekly-schedule', week(at(6, 20), at(18, 16)));
    await sendAgain();
    // After the write was accepted the consent is used up, and the same old values stand there as
    // somebody's new change.
    expect(holds(next.played), 'put back after it was accepted').toEqual(changed);
});

// Two things can happen between click and write: the form is edited, or the network is left. The
// first must not alter what goes out, and the second must stop it.
it('sends what the page held at the click, and nothing on the next network', async () => {
    const { site, set, click, leaveNetwork, holds, cards, run } = await open('calendar 1', 'date-list', [dayOf(12, 25)]);
    set({ entries: [{ kind: 'date', date: '2026-12-24' }] });
    click();
    set({ entries: [] });
    // Until the device has said what it holds, a second send would go out without asking.
    expect(cards().at(-1)?.fates).toEqual([{ state: 'preparing' }]);
    await run(2000);
    expect(cards()[0]?.fates).not.toEqual([{ state: 'preparing' }]);
    const sent = holds();
    // 7e0c18 is 126, 12 and 24 in hex, that is 2026-12-24 as it was at the click, and not the list
    // emptied after it.
    expect(sent).toEqual([expect.stringContaining('7e0c18')]);

    // The session is shared beyond this test, so its value is put back at the end. Forgetting the
    // requests so far makes the later count apply to the second click alone.
    const session = NetworkSession.value;
    onTestFinished(() => void (NetworkSession.value = session));
    site.forget();
    click();
    // Changed right after the click, while its look is still open. The answer may arrive, but it
    // belongs to the former network, and no write may follow from it.
    NetworkSession.value = (session ?? 0) + 1;
    leaveNetwork();
    await run(2000);
    expect([site.asked('writeProperty'), holds()]).toEqual([[], sent]);
    const reason = expect.stringContaining('network was left') as string;
    expect(cards()[0]).toMatchObject({ outcome: 'notSent', reason, isOfFormerNetwork: true });
});

// A user who is no longer looking at the card would not learn that nothing was written, so a
// notification must say it. The getter states whether requests are on show, yet a held-back write
// is announced either way.
it.each([
    ['the window has been left since', false],
    ['its page is at the next request', true],
])('tells its user of a write that was held back, though %s', async (_, isOnShow) => {
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    scope.run(() => useRequestsOnShow(() => isOnShow));
    const { played, set, send } = await open('schedule 1', 'weekly-schedule', week(at(8, 21)));
    played.set('weekly-schedule', week(at(5, 5)));
    set({ timeValues: [] });
    const { requestId } = await send();
    // Lets Vue's pending watchers run before the notification is looked up.
    await nextTick();
    expect(NotificationsInstance.list.get(requestId)).toMatchObject({ heading: 'Not written: Schedule 1' });
});

// This page adds an element rather than writing the list whole, so the 6 from another client isn't
// at risk and no question is due.
it('a value is added to a list of numbers, and leaves what others have put there', async () => {
    const { played, set, send, holds } = await open('multi-state-value 1', 'alarm-values', [3, 5]);
    played.set('alarm-values', [3, 5, 6]);
    const before = holds();
    set({ unsignedElements: [{ value: '4' }] });
    expect(await send()).toMatchObject({ outcome: 'sent', reply: { explanation: '' } });
    // 21 in hex is the application tag of an unsigned number of one octet, and 04 is its value.
    // The earlier elements stay in front, unchanged.
    expect(holds()).toEqual([...before, '2104']);
});

// Checked on the payload alone, without a device: an empty `reason` means that it can be sent. A
// single reference would take the place of a whole list, and an index doesn't help there. For an
// array an index is exactly what is required.
it('one reference is not sent as a whole list of them, nor as an array without an index', () => {
    // `target` is spread last, so each call varies only the object type, the property and the
    // index over otherwise complete fields.
    const reasonFor = (target: CommandForm) =>
        BuildGenericCommandPayload('SendWriteObjectPropertyReference', {
            ...BuildDefaultParametersForCommand('SendWriteObjectPropertyReference', { connectionString: '10.0.0.7' }),
            ...{ objectInstance: 1, refObjectType: 0, refObjectInstance: 1, ...target },
        }).reason;
    const [schedule, trendLogs] = [
        { objectType: 17, propertyIdentifier: 54 },
        { objectType: 27, propertyIdentifier: 132 },
    ];
    expect(reasonFor(schedule)).toContain('is a list');
    expect(reasonFor({ ...schedule, usePropertyArrayIndex: true, propertyArrayIndex: 1 })).toContain('is a list');
    expect(reasonFor(trendLogs)).toContain('Turn on "One array element"');
    expect(reasonFor({ ...trendLogs, usePropertyArrayIndex: true, propertyArrayIndex: 1 })).toBe('');
});
