/*
 * Sends new exceptions for a Schedule from a form to a simulated device, and judges them by what
 * its list holds afterwards and by what the cards and toasts say. `start` sets up the device, the
 * form and the sending; a test then bends the device through its delay, its `before` hook or its
 * `write`, and lets time pass with the milliseconds it gives to `add`. An addition goes through up
 * to three requests: the size of the list is read, the list is made longer, and the exception is
 * written. The tests interrupt that path at each of these points. Faults have to be set before the
 * `add` that should meet them.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { TaskParameters } from '../../src/Common/Tasks';
import { BuildDefaultParametersForCommand, type CommandForm } from '../../src/Frontend/Common/Commands';
import { useCommandResults } from '../../src/Frontend/Components/Commands/Results/useCommandResults';
import type { CommandResultEntry } from '../../src/Frontend/Components/Commands/Results/CommandResultEntry';
import { Accepted } from '../../src/Frontend/Components/Commands/Sending/AcceptedLately';
import { CreateCommandSending } from '../../src/Frontend/Components/Commands/Sending/CommandSending';
import { OutcomeText } from '../../src/Frontend/Common/Wording/RequestSentences';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { Toasts } from '../../src/Frontend/stores/Toasts';
import { Breakdown, objectId, Refusal, Tagged } from '../site';
import { StartMainData } from './MainData';

const PAGE = 'SendWriteExceptionSchedule';
const event = (calendar: number) => ({
    period: { calendarReference: objectId(`calendar ${calendar}`) },
    listOfTimeValues: [],
    eventPriority: 5,
});

/** A Schedule with one exception, and the page as "Add exception" opens it. */
async function start() {
    // The list has one exception, so the form's index 2 is the place just after it. Tests that
    // change the list later leave the form with an index that is out of date.
    const schedule = { id: 'schedule 1', properties: { 'exception-schedule': [event(1)] } };
    const window = await StartMainData([{ instance: 7, objects: [schedule] }]);
    const { site } = window.client;
    const scope = effectScope();
    // What was lately accepted is kept outside the test, and would otherwise make the same
    // exception look like a repeat of one from the test before.
    Accepted.Clear();
    onTestFinished(() => scope.stop());
    const tracker = scope.run(useCommandResults)!;
    const form = {
        ...BuildDefaultParametersForCommand(PAGE, { connectionString: site.device(7).address }),
        ...{ objectInstance: 1, propertyArrayIndex: 2, enlargeArray: true, periodKind: 'date', date: '2026-12-25' },
    };
    const played = site.device(7).object('schedule 1');
    const sending = CreateCommandSending(tracker);
    // A second `spyOn` gives back the spy that is already there, with its calls, so those of
    // earlier tests are cleared.
    const toasts = vi.spyOn(Toasts, 'Show').mockClear();
    async function cardsAfter(ms: number) {
        await window.client.run(ms);
        return tracker.GetEntriesForCommand(PAGE);
    }
    return {
        site,
        played,
        toasts: () => toasts.mock.calls.map(([{ request }]) => OutcomeText(request)),
        // The form is sent at once, before any waiting, and `ms` is how long the device is then
        // given. With 0 the next `add` comes while this one is still under way.
        add(fields: CommandForm = {}, ms = 2000) {
            sending.SendForm(PAGE, { ...form, ...fields });
            return cardsAfter(ms);
        },
        addAgain(card: CommandResultEntry) {
            sending.SendAgainEntry(card);
            return cardsAfter(2000);
        },
        /** As a step of a test sequence, which is stopped after so long. */
        async addAndStop(ms: number) {
            const action = 'bacnetClient:SendWritePropertyConstructed';
            const id = sending.SendTestStep({ commandName: PAGE, action, payload: {} as TaskParameters, formParameters: form });
            await cardsAfter(ms);
            // The step is dropped at `ms`, and the time after it shows whether anything is still
            // written.
            sending.Drop(id);
            await cardsAfter(20_000);
            return tracker.FindEntry(id);
        },
        // Each exception as hex, in the order of the list. A date begins with the year since 1900,
        // the month and the day: 2026-12-25 is 126, 12, 25, and so `7e0c19`.
        exceptions: () => played.elements('exception-schedule').map(octets => Buffer.from(octets).toString('hex')),
    };
}

test('a new exception takes the place of none, whoever has added one meanwhile', async () => {
    const { played, add, exceptions } = await start();
    // The device has two exceptions now, while the form still says index 2. Written there, the new
    // one would overwrite the second; it has to become the third.
    played.set('exception-schedule', [event(1), event(2)]);
    const before = exceptions();
    await add();
    expect(exceptions()).toEqual([...before, expect.stringContaining('7e0c19')]);
});

test('two exceptions that are added in quick succession are both there', async () => {
    const { add, exceptions } = await start();
    const before = exceptions();
    // Both forms carry index 2, so the second has to find its place after the first, which isn't
    // finished yet.
    void add({ date: '2026-12-24' }, 0);
    await add();
    expect(exceptions()).toEqual([...before, expect.stringContaining('7e0c18'), expect.stringContaining('7e0c19')]);
});

test.each(
    [1000, 4000, 8000].flatMap(ms => [
        ['makes room for it', ms] as const,
        ['keeps the size to itself and grows by the write', ms] as const,
    ]),
)('exceptions are all there at the end, though a device that %s does so %i ms after it has accepted it', async (how, ms) => {
    const { site, played, add, exceptions } = await start();
    const write = played.write.bind(played);
    played.write = (property, octets, place = {}) => {
        // The write is accepted at once but done only after `ms`. Until then a question for the
        // size gets the old answer.
        if (how === 'makes room for it') return void site.after(ms, () => write(property, octets, place));
        if (place.index === 0) throw new Refusal('property', 'write-access-denied');
        // The list is read when the time has come, not when the write is accepted. With one
        // exception and index 2, `toSpliced(1, 1, octets)` finds nothing to remove and appends; at
        // an index that is taken it would replace.
        site.after(ms, () => played.set(property, played.elements(property).toSpliced(place.index! - 1, 1, octets)));
    };
    // Two seconds pass before the next exception, so with a delay of 4 or 8 seconds the first
    // isn't in the list yet when the second is sent.
    await add({ date: '2027-01-01' });
    await add({ date: '2027-05-01' });
    await add({ date: '2027-12-25' }, 30_000);
    const days = ['7f0101', '7f0501', '7f0c19'].map(date => expect.stringContaining(date) as string);
    expect(exceptions()).toEqual([expect.anything(), ...days]);
});

test('exceptions are all added, however many a slow device lets wait', async () => {
    const { site, add, exceptions } = await start();
    site.device(7).traits.delayMs = 1500;
    const dates = Array.from({ length: 12 }, (_, day) => `2026-12-${day + 10}`);
    // Twelve forms are sent within 1.2 seconds, before the first answer at 1.5.
    for (const date of dates) await add({ date }, 100);
    // The last date is sent once more while it still waits, and must not count twice: 13 in all,
    // with the one from the start. Three requests for each of twelve, one after another, take 54
    // of the 60 seconds.
    await add({ date: dates[11] }, 60_000);
    expect(exceptions()).toHaveLength(1 + dates.length);
});

test('a second press of Send while a slow device is still being asked, or has just answered, adds nothing more', async () => {
    const { site, add, exceptions } = await start();
    const before = exceptions();
    site.device(7).traits.delayMs = 1000;
    // Its size is read, it is enlarged, and then written.
    await add({}, 1500);
    await add({}, 1000);
    const [card] = await add({}, 700);
    expect(card?.reply).toBeDefined();
    await add({}, 10_000);
    expect(exceptions()).toEqual([...before, expect.stringContaining('7e0c19')]);
});

test('an exception that cannot be written changes nothing on the device', async () => {
    const { site, add } = await start();
    const [card] = await add({ date: '2026-02-30' });
    expect(card).toMatchObject({ outcome: 'notSent', reason: expect.stringContaining("Date doesn't exist") });
    // The date is checked before anything goes out, even the question for the size.
    expect(site.asked()).toEqual([]);
});

test('a device that keeps the size to itself and grows by the write is no failure', async () => {
    const { site, played, toasts, add, exceptions } = await start();
    site.device(7).traits.before = ({ service, request }) => {
        if (service !== 'writeProperty') return;
        if (request.propertyArrayIndex === 0) throw new Refusal('property', 'write-access-denied');
        // The list grows as the write arrives, with a filler in the second place, so there is room
        // for index 2 although the size was refused.
        played.set('exception-schedule', [event(1), event(9)]);
    };
    const cards = await add();
    expect(exceptions()).toHaveLength(2);
    expect(cards.filter(({ reply }) => reply?.explanation)).toEqual([]);
    expect([NotificationsInstance.length(), toasts()]).toEqual([0, []]);
});

test('a silent device is not said to have been sent anything but the question for its size', async () => {
    const { site, add, toasts } = await start();
    site.device(7).traits.before = () => {
        throw Breakdown.silence();
    };
    const [card] = await add({}, 20_000);
    expect(card).toMatchObject({ outcome: 'notSent', reason: expect.stringContaining('Nothing was written') });
    const told = [expect.stringMatching(/^Not sent: Write Exception Schedule, Schedule 1, 2026-12-25, .*Nothing was written/)];
    // One toast, and no write at all: without a size there is no place to write to.
    expect([site.asked('writeProperty'), toasts()]).toEqual([[], told]);
    site.device(7).traits.before = undefined;
    await add();
    // The two writes are the longer size and the exception. The toast is still the earlier one, as
    // success adds none.
    expect([site.asked('writeProperty').length, toasts()]).toEqual([2, told]);
});

test('a refused exception that is sent again is a new one again, and overwrites none', async () => {
    const { site, add, addAgain, exceptions } = await start();
    const before = exceptions();
    site.device(7).traits.before = ({ service }) => {
        if (service === 'readProperty') throw new Refusal('device', 'operational-problem');
    };
    // Index 1 belongs to the exception that is there. The size can't be read, so nothing is
    // written, and sending the card again must look for a new place and not use that 1.
    const [refused] = await add({ propertyArrayIndex: 1 });
    site.device(7).traits.before = undefined;
    await addAgain(refused!);
    expect(exceptions()).toEqual([...before, expect.stringContaining('7e0c19')]);
});

test('a refusal that comes after the list was made longer tells of the empty exception that stays', async () => {
    const { site, add, exceptions } = await start();
    site.device(7).traits.before = ({ service, request }) => {
        // Only the exception itself is refused. The size was already written, so the list stays
        // two long with an empty place.
        if (service === 'writeProperty' && request.propertyArrayIndex === 2) throw new Refusal('property', 'invalid-data-type');
    };
    const [card] = await add();
    expect(exceptions()).toHaveLength(2);
    expect(card).toMatchObject({ reply: { explanation: expect.anything() }, reason: expect.stringContaining('has stayed') });
});

test('an exception that the device leaves unanswered tells of the room that was made for it', async () => {
    const { site, add, exceptions } = await start();
    site.device(7).traits.before = ({ service, request }) => {
        if (service === 'writeProperty' && request.propertyArrayIndex === 2) throw Breakdown.silence();
    };
    const [card] = await add({}, 20_000);
    expect(exceptions()).toHaveLength(2);
    // The write did go out, so this is `unanswered` and not `notSent`: the device may have carried
    // it out.
    expect(card).toMatchObject({ outcome: 'unanswered', reason: expect.stringMatching(/^Timed out.* may have stayed there\.$/) });
});

test('when the answer to the longer list is lost, the list itself says whether to go on', async () => {
    const { site, played, add, exceptions } = await start();
    const [before] = exceptions();
    // The device is silent about the new size, either without having changed it or, with `grows`,
    // after it has. From outside both look alike, and only reading the size again tells them
    // apart.
    const loseAnswer = (grows: boolean) => {
        site.device(7).traits.before = ({ service, request }) => {
            if (service !== 'writeProperty' || request.propertyArrayIndex !== 0) return;
            if (grows) played.write('exception-schedule', Tagged.Unsigned(2), { index: 0 });
            throw Breakdown.silence();
        };
    };
    loseAnswer(false);
    const [card] = await add({}, 20_000);
    expect(card).toMatchObject({ outcome: 'notSent', reason: expect.stringContaining('An empty exception') });
    expect(exceptions()).toEqual([before]);
    loseAnswer(true);
    await add({}, 20_000);
    // The same exception goes through this time, since the first attempt wrote nothing that it
    // could repeat.
    expect(exceptions()).toEqual([before, expect.stringContaining('7e0c19')]);
});

test('nothing is added to a device that does not tell its size: the page may have come with the number of another', async () => {
    const { site, add, exceptions } = await start();
    const before = exceptions();
    site.device(7).traits.before = ({ request }) => {
        // The whole request is searched as text, so that index 0 is found however deep it lies and
        // whichever service asks for it.
        if (JSON.stringify(request).includes('"propertyArrayIndex":0')) throw new Refusal('property', 'invalid-array-index');
    };
    const [card] = await add({ propertyArrayIndex: 1 });
    expect(card).toMatchObject({ outcome: 'notSent', reason: expect.stringContaining("doesn't say how many exceptions") });
    expect(exceptions()).toEqual(before);
});

test('an exception of a test step that is stopped is not written, or whole once there is room for it', async () => {
    const { site, add, addAndStop, exceptions } = await start();
    const before = exceptions();
    site.device(7).traits.delayMs = 1000;
    // After 500 ms the first question is still open, so nothing has been changed and the step can
    // simply end.
    expect(await addAndStop(500)).toMatchObject({ outcome: 'notSent', reason: expect.stringContaining('stopped') });
    expect(exceptions()).toEqual(before);
    // After 1500 ms the list is being made longer. To stop there would leave an empty exception,
    // so the write is still carried out.
    await addAndStop(1500);
    const once = [...before, expect.stringContaining('7e0c19')];
    expect(exceptions()).toEqual(once);
    // The same exception, sent from the page after the step, is added once more and not taken for
    // a repeat of it.
    await add({}, 10_000);
    expect(exceptions()).toEqual([...once, expect.stringContaining('7e0c19')]);
});
