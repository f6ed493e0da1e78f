/*
 * Follows sent requests from registration to the words on their card. Sent starts a tracker on a
 * fake bridge, registers one request and returns functions that deliver what the backend would:
 * the result of sending, and decoded frames as activity log messages. The tests then compare the
 * wording, the outcome kind, the values read back, or the mounted card. The clock is faked
 * throughout, because the order of requests and readings and the time for gathering replies depend
 * on it. The last group skips the tracker and feeds decoded packets straight to the extractors.
 */
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { effectScope, nextTick } from 'vue';
import { any, Decode, Frames, messageCases } from '../../../../../test/Packets';
import { ConsumesConfirmedRequestSlot } from '../../../../Common/ActionClassification';
import type { Outcome } from '../../../../Common/Outcomes';
import type { BACnetPacket } from '../../../../Common/Packet';
import type { BrindorState } from '../../../../Common/Records/BrindorState';
import type { ProcedureProgressMessage, ProcedureStatus } from '../../../../Common/Records/Procedures';
import type { ScCertificateProgressMessage } from '../../../../Common/Records/ScCertificates';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { PropertyElement } from '../../../../Common/Tasks';
import { EventNames } from '../../../bridge';
import { FakeBridge } from '../../../bridge/testing';
import { ClassifyOutcome, type CommandForm } from '../../../Common/Commands';
import { useBrindorStore } from '../../../stores/Brindor';
import { OutcomeText, TellingOf } from '../../../Common/Wording/RequestSentences';
import { Toasts } from '../../../stores/Toasts';
import { OfLastPress } from '../Sending/LastPress';
import type { CommandResultEntry } from './CommandResultEntry';
import { ExtractReadFileData, ExtractReplyTable } from './Extractors';
import { ValuesShowing } from './ReadValues';
import { ToReplyRow } from './Replies';
import ResultCard from './ResultCard.vue';
import { useCommandResults } from './useCommandResults';

/**
 * Ends in the device number, which is why the expected texts say "device 1200". It is also the
 * default sender of a reply.
 */
const networkKey = '/IP/10.0.0.11:47808/0//1200';
const WRITE = 'bacnetClient:SendWriteProperty';
const TIMED_OUT = 'Timed out waiting for a reply after 3.0s.';
/**
 * Also answers the list edits in Gather, where the request ID ties the frame to its request.
 */
const ACK = Frames.SimpleAck('writeProperty');
/**
 * The tests recognise this refusal by the words "read-only" in its explanation.
 */
const DENIED = Frames.Error('writeProperty', { errorClass: 2, errorCode: 40 });

/**
 * Writes differ by object instance and priority here, while the value stays '1'. A test that needs
 * another value or no priority spreads this and replaces the field.
 */
const write = (objectInstance: number, priority = 8): PropertyElement => ({
    ...{ objectType: 1, objectInstance, propertyIdentifier: 85, usePropertyArrayIndex: false, propertyArrayIndex: 0 },
    ...{ usePriority: true, priority, value: '1' },
});

// Date is faked along with the timers, so the time stamps made in the helpers move only when a
// test advances the clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
    // The toasts are shared by the tests; what one leaves behind would break another that expects
    // an empty list.
    Toasts.ClearAll();
    vi.useRealTimers();
});

/**
 * The bridge is created before the tracker, so that the tracker finds it when it starts. The
 * request is registered as 'one' on the page 'Page'; the helpers below refer to it by that ID.
 * Tests that need more requests register them through the returned tracker.
 */
function Sent(action: TaskAction, properties?: PropertyElement[]) {
    const host = FakeBridge();
    const scope = effectScope();
    // Stopping the scope ends the tracker's effects with the test, so they can't react to what a
    // later test delivers.
    onTestFinished(() => scope.stop());
    const tracker = scope.run(useCommandResults)!;
    tracker.RegisterSentRequest('Page', 'one', action, { networkKey, properties });
    return {
        host,
        scope,
        entry: tracker.FindEntry('one')!,
        // Without a reason the request went out; with one it counts as unanswered, unless the test
        // names another outcome. An invoke ID is given only for actions that take up a confirmed
        // request slot, as the others have no transaction to number.
        result: (reason?: string, outcome: Outcome = reason ? 'unanswered' : 'sent') =>
            host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, {
                requestId: 'one',
                ok: !reason,
                outcome,
                invokeId: ConsumesConfirmedRequestSlot(action) ? 1 : undefined,
                reason,
                action,
                timeStamp: new Date().toISOString(),
            }),
        tracker,
        // With asked, the frame answers request 'one' for just those properties. Without it the
        // message has no request ID and stands for other traffic, such as a read by somebody else,
        // whose start is askedAt. The two don't mix: asked replaces the whole requestData, and
        // askedAt with it.
        reply: (frame: Uint8Array, asked?: PropertyElement[], sender = networkKey, askedAt?: string) =>
            host.deliver(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, {
                networkKey: sender,
                ...{ direction: 'inbound', connectionString: '10.0.0.11:47808', networkType: 'IP', rawBytes: '' },
                timeStamp: new Date().toISOString(),
                payload: { BACnetPacket: Decode(frame) },
                requestData: { timeStamp: askedAt },
                ...(asked && { requestId: 'one', requestData: { parameters: { networkKey, properties: asked } } }),
            }),
    };
}

/**
 * The stub keeps the button for sequences, and whatever it needs, out of the card. Unmounting at
 * the end stops the card from rendering on into other tests.
 */
function ShowCard(entry: CommandResultEntry) {
    const card = mount(ResultCard, { props: { entry }, global: { stubs: { AddToSequence: true } } });
    onTestFinished(() => card.unmount());
    return card;
}

it('shows all that a write would undo whose user is asked to agree to it', () => {
    const { entry } = Sent('bacnetClient:SendWritePropertyConstructed');
    // Seventy lines are far more than a shortened list would show, so a limit on the number of
    // changes would fail here.
    const changes = Array.from({ length: 70 }, (_, line) => `There now: ${line}`);
    const card = ShowCard(Object.assign(entry, { changes }));
    expect(card.findAll('li').map(line => line.text())).toEqual(expect.arrayContaining(changes));
});

/**
 * The instance names the first write that failed. WritePropertyMultiple is carried out in order,
 * so with 3 of three writes the first two are done, and with 1 none is. An instance of 9 isn't
 * among them and leaves open how far the device came.
 */
const FAILED_TOGETHER = (instance: number) =>
    Frames.Error('writePropertyMultiple', {
        error: { errorClass: 2, errorCode: 40 },
        firstFailedWriteAttempt: { objectIdentifier: { type: 1, instance }, propertyIdentifier: 85 },
    });
/**
 * ONE goes with a single outcome; THREE is needed wherever part of a request can succeed.
 */
const [ONE, THREE] = [[write(1)], [write(1), write(2), write(3)]];
/**
 * An accepted write to this object type must be told with the hint that it takes effect only with
 * "Activate changes".
 */
const PORT = [{ ...write(1), objectType: 56, propertyIdentifier: 64 }];

describe('what is told of a write is what has happened on the device:', () => {
    // The fourth column is the verdict: undefined while waiting, true, false, 'partly', or
    // 'perhaps' if the device may have acted without an answer. The pattern is matched against
    // label, sent and news joined by bars, so a bar in it pins a text to its part.
    it.each<[string, PropertyElement[], (sent: ReturnType<typeof Sent>) => void, boolean | string | undefined, RegExp]>([
        ['sent', ONE, ({ result }) => result(), undefined, /^Waiting.*= 1 at priority 8, device 1200.$/],
        ['accepted', ONE, ({ reply }) => reply(ACK, ONE), true, /^Sent.*= 1 at priority 8, device 1200/],
        ['accepted by a Network Port', PORT, ({ reply }) => reply(ACK, PORT), true, /^Sent.*only with "Activate changes"/],
        ['refused', ONE, ({ reply }) => reply(DENIED, ONE), false, /^Refused.*read-only/],
        ['unanswered', ONE, ({ result }) => result(TIMED_OUT), 'perhaps', /^No answer came.*It may still have taken effect/],
        ['lost with the client', ONE, ({ result }) => result('Stopped.', 'lost'), 'perhaps', /^No answer came.*may still/],
        ['without a turn', ONE, ({ result }) => result('No token.', 'noTurn'), false, /^Not sent.*No token/],
        ['refused by a router', ONE, ({ result }) => result('No route.', 'undelivered'), false, /^Failed.*No route/],
        [
            'refused at the last of three',
            THREE,
            ({ reply }) => reply(FAILED_TOGETHER(3), THREE),
            'partly',
            /^Not all written\|Written: Analog Output 1, Analog Output 2 .*\|Not written: Analog Output 3. /,
        ],
        ['not understood', THREE, ({ reply }) => reply(Frames.Reject(4), THREE), false, /^Refused.*Invalid Tag/],
        ['refused at the first of three', THREE, ({ reply }) => reply(FAILED_TOGETHER(1), THREE), false, /^Refused/],
        [
            'refused without a place',
            THREE,
            ({ reply }) => reply(FAILED_TOGETHER(9), THREE),
            'partly',
            /^Not all written\|Perhaps written: Analog Output 1, Analog Output 2, Analog Output 3/,
        ],
        [
            'sent one by one, and answered in part',
            THREE,
            ({ reply, result }) => {
                // The first write is accepted and the second refused before the time runs out, so
                // the timeout can concern only the third, which is perhaps written.
                reply(ACK, [write(1)]);
                reply(DENIED, [write(2)]);
                result(TIMED_OUT);
            },
            'partly',
            /^Not all written\|Written: Analog Output 1. Perhaps written: Analog Output 3 .*\|Not written: Analog Output 2/,
        ],
    ])('%s', (_, writes, happen, isDone, text) => {
        // The request has to be registered with the same writes that happen answers for, since
        // replies are matched to them by property.
        const sent = Sent(WRITE, writes);
        happen(sent);
        const telling = TellingOf(sent.entry);
        expect([telling.isDone, [telling.label, telling.sent, telling.news].join('|')]).toEqual([
            isDone,
            expect.stringMatching(text),
        ]);
    });

    // Traces one write through three stages: a reading by somebody else arrives while it waits,
    // then its own time runs out, then the acknowledgement comes after all.
    it('what its device says a moment later is told as that, and a toast tells of the missing answer', async () => {
        const { entry, result, reply } = Sent(WRITE, ONE);
        result();
        vi.advanceTimersByTime(1000);
        // Asked for a second after the write went out, so the value may be told beside it; it
        // doesn't count as the answer to the write, and no toast appears yet.
        reply(Frames.ReadPropertyAck(['analog-output', 1], 'present-value', 80), undefined, undefined, new Date().toISOString());
        await nextTick();
        expect([TellingOf(entry).news, Toasts.items]).toEqual(['The device says 80.0.', []]);
        result(TIMED_OUT);
        // Toasts come from a watcher, which Vue runs on the next tick; checked at once, the list
        // would still be empty.
        await nextTick();
        expect(Toasts.items.map(({ request }) => request)).toEqual([entry]);
        // A late acknowledgement turns the label from a missing answer into "Sent".
        reply(ACK, ONE);
        expect(TellingOf(entry).label).toBe('Sent');
    });

    it('a list that took several requests, as one list', () => {
        // Each call makes a tracker of its own, so both entries can bear the ID 'one'. The second
        // has the form of a constructed write, whose property stands in the payload itself and not
        // in a list.
        const [first, second] = [Sent(WRITE, [write(1)]), Sent('bacnetClient:SendWritePropertyConstructed')];
        Object.assign(second.entry, { payload: { networkKey, ...write(2), value: { date: '2026-12-24', time: '10:00' } } });
        first.reply(ACK, [write(1)]);
        second.result(TIMED_OUT);
        // The entries are handed over newest first, yet the text names write 1 before write 2.
        const press = () => TellingOf(OfLastPress([second.entry, first.entry])!);
        expect(press()).toMatchObject({
            label: 'Perhaps not all written',
            sent: expect.stringMatching(/^Written.* 1\. Perhaps written.* 2 /),
        });
        // An empty list still counts as given, so the reply carries the request ID without naming
        // a property. The refusal comes after the timeout and replaces "perhaps written" with "not
        // written".
        second.reply(DENIED, []);
        expect(press().news).toMatch(/^Not written: Analog Output 2\..*read-only/);
    });

    // The object comes from the form parameters, as the payload of these requests has no list of
    // properties. Without an object, the choice made on the page is told, so '1' has to read
    // "Disable".
    it.each<[TaskAction, string, CommandForm, string]>([
        [
            'bacnetClient:SendAddListElement',
            'Add List Element',
            {
                ...{ objectType: 6, objectInstance: 1, propertyIdentifier: 23, elementShape: 'calendarEntry' },
                calendarElements: [{ kind: 'date', date: '2026-12-31' }],
            },
            'Calendar 1, 2026-12-31',
        ],
        ['bacnetClient:SendDeviceCommunicationControl', 'Device Communication Control', { enableDisable: '1' }, 'Disable'],
    ])('%s: by its page where that may be out of sight, and by what was chosen there', (action, title, formParameters, what) => {
        const { entry, result } = Sent(action);
        // The command name is the action without its prefix, and the page's title is looked up by
        // it.
        Object.assign(entry, { commandName: action.replace('bacnetClient:', ''), formParameters });
        result(TIMED_OUT);
        expect(OutcomeText(entry)).toContain(`No answer came: ${title}, ${what}, device 1200. It may`);
        expect(ShowCard(entry).text()).toContain(what);
    });
});

// The columns are the property, the value as typed, the octets that the device holds, and the text
// for both. Six octets read as an IPv4 address and a port, where BAC0 is 47808; four as the
// address alone. The last property has no known form, so its typed 14 is taken as hex digits and
// told as 0x14, not as the number 14.
it.each([
    [423, '0x0E', '0E', '14 (0x0E)'],
    [423, '0A2F0015BAC0', '0A2F0015BAC0', '10.47.0.21:47808'],
    [400, '0x0A2F0015', '0A2F0015', '10.47.0.21'],
    [4194303, '14', '14', '0x14'],
])('octets are told as people write them: property %i', (propertyIdentifier, value, held, text) => {
    const properties = [{ objectType: 56, objectInstance: 1, propertyIdentifier, dataType: 6, value }];
    // The write is acknowledged first and its value read afterwards, since both texts are
    // compared: the one of what was sent and the one of what the device says.
    const { entry, reply } = Sent(WRITE, properties);
    reply(ACK, properties);
    reply(
        Frames.ReadPropertyAck(['network-port', 1], propertyIdentifier, any(6, Buffer.from(held, 'hex'))),
        undefined,
        undefined,
        '9',
    );
    expect(TellingOf(entry)).toMatchObject({
        sent: expect.stringContaining(` = ${text},`),
        news: expect.stringContaining(`says ${text}.`),
    });
});

describe('writes that go out one by one', () => {
    // Equal writes are the harder case: an answer names the same property for both, so it can't
    // tell by that alone which of them it belongs to.
    it.each([
        ['different', [write(1), write(2)]],
        ['equal', [write(1), write(1)]],
    ])('keeps the refusal of the first of two %s writes', (_kind, writes) => {
        const { entry, result, reply } = Sent(WRITE, writes);
        result();
        reply(DENIED, writes.slice(0, 1));
        // The acceptance of the second write comes last and must not cover the refusal of the
        // first; otherwise the card would show a success.
        reply(ACK, writes.slice(1));
        expect(entry.reply?.explanation).toMatch(/read-only/);
        expect(ClassifyOutcome(entry)?.kind).toBe('error');
    });

    // The answers come out of order: write 3, a timeout, then write 2. After the first of them the
    // outcome must still be open, as two writes wait.
    it('decides nothing until all are answered, and keeps a timeout', () => {
        const { entry, result, reply } = Sent(WRITE, [write(1), write(2), write(3)]);
        result();
        reply(ACK, [write(3)]);
        expect(ClassifyOutcome(entry)).toBeNull();
        result(TIMED_OUT);
        // A later write that went out fine has no reason; it must not wipe the timeout of the one
        // before, so the outcome stays 'no-reply'.
        result();
        reply(ACK, [write(2)]);
        expect(ClassifyOutcome(entry)?.kind).toBe('no-reply');
    });

    // The first write went out and may have taken effect, though the second never got its turn.
    // The newest outcome alone would say that nothing was done, so the uncertain one has to win.
    it("doesn't say that nothing was sent when one was, and wasn't answered", () => {
        const { entry, result } = Sent(WRITE, [write(1), write(2)]);
        result(TIMED_OUT);
        result('No token.', 'noTurn');
        expect(TellingOf(entry).isDone).toBe('perhaps');
    });

    it('takes one acknowledgement for all that travelled together', () => {
        const { entry, result, reply } = Sent(WRITE, [write(1), write(2)]);
        result();
        // The reply names both writes, as one that went out for them together does; each is then
        // answered, and no second acknowledgement is awaited.
        reply(ACK, [write(1), write(2)]);
        expect(ClassifyOutcome(entry)?.kind).toBe('simple-ack');
    });
});

// A timeout is only a guess about the device, so an answer that comes later overrules it, but just
// for the writes that it names.
describe('an acknowledgement after the timeout', () => {
    it('takes the failure back', () => {
        const { entry, result, reply } = Sent(WRITE, [write(1)]);
        result();
        result(TIMED_OUT);
        reply(ACK, [write(1)]);
        // Three things change together: the fate of the write, the reason, which is removed, and
        // the mark that the answer came late.
        expect(entry).toMatchObject({ fates: [{ state: 'sent' }], reason: undefined, isLate: true });
    });

    it('leaves it while another of the writes has no answer', () => {
        const { entry, result, reply } = Sent(WRITE, [write(1), write(2), write(3)]);
        result(TIMED_OUT);
        reply(ACK, [write(1)]);
        reply(DENIED, [write(2)]);
        // The fates stand in the order of the writes. The third has no answer, so the reason of
        // the timeout still applies to the request.
        expect(entry.fates.map(({ state }) => state)).toEqual(['sent', 'refused', 'unanswered']);
        expect(entry.reason).toBe(TIMED_OUT);
    });
});

// The remark on the missing connection is added only if the outcome is 'notTaken' and BACnet/IP
// isn't the active transport. Missing parameters have nothing to do with the connection, so that
// reason stays as it is even with no transport.
it.each([
    ['SendWriteProperty failed.', 'notTaken', null, "SendWriteProperty failed. The Brindor isn't connected to BACnet/IP."],
    ['Failed to send message', 'notTaken', 'BACnetMSTP', "Failed to send message. The Brindor isn't connected to BACnet/IP."],
    ['SendWriteProperty failed.', 'notTaken', 'BACnetIP', 'SendWriteProperty failed.'],
    ['Missing required parameters: properties.', 'notSent', null, 'Missing required parameters: properties.'],
] as const)('%s (%s) on %s reads: %s', (reason, outcome, activeTransport, shown) => {
    // The store has to exist and hold the transport before the result arrives, because the reason
    // is completed at that moment.
    setActivePinia(createPinia());
    useBrindorStore().applyState({ brindor: {}, activeTransport } as BrindorState);
    const { entry, result } = Sent(WRITE, [write(1)]);
    result(reason, outcome);
    expect(entry.reason).toBe(shown);
});

// These readings are requested by somebody else and carry no request ID. What ties them to a write
// is the device, the property and the time at which they were asked for.
describe('what is told of the device beside a write', () => {
    const held = (objectInstance: number, value: number) =>
        Frames.ReadPropertyAck(['analog-output', objectInstance], 'present-value', value);
    /** Whoever has asked for it. */
    const read = ({ reply }: ReturnType<typeof Sent>, value: number, askedAt = new Date().toISOString(), instance = 1) =>
        reply(held(instance, value), undefined, undefined, askedAt);
    // Joins the values read back with commas, so an entry without them gives an empty text.
    const says = ({ readBack = [] }: CommandResultEntry) => readBack.map(({ value }) => value).join();

    // Takes a write through an hour of readings and notes after each step what the entry holds.
    it('is the newest answer, and none that was asked for before its own', () => {
        const sent = Sent(WRITE, [write(1)]);
        const texts: string[] = [];
        const after = (ms: number, happen: () => void) => {
            vi.advanceTimersByTime(ms);
            happen();
            texts.push(says(sent.entry));
        };
        sent.result();
        // One millisecond before the write went out: the 97 that answers it may be the old value
        // and is ignored, though it arrives later.
        const before = new Date(Date.now() - 1).toISOString();
        after(1000, () => read(sent, 97, before));
        after(1000, () => read(sent, 48));
        // The acknowledgement empties the entry, since the 48 was asked for before the device had
        // accepted the write. The same value counts again once it has been read anew.
        after(1000, () => sent.reply(ACK, [write(1)]));
        after(250, () => read(sent, 48));
        after(8000, () => read(sent, 50));
        after(3_600_000, () => read(sent, 21));
        expect(texts).toEqual(['', '48.0', '', '48.0', '50.0', '21.0']);
        // After leaving the network the entry keeps its last value, and the 99 no longer reaches
        // it.
        sent.tracker.LeaveNetwork();
        after(1000, () => read(sent, 99));
        expect(texts.at(-1)).toBe('21.0');
    });

    // The reading is asked for one second after the write and arrives after the timeout at two. An
    // acknowledgement drops readings asked for before it, but a timeout marks no moment at which
    // the device acted, so 98 is kept.
    it('tells of a write without an answer too, though the read had gone out before its time was over', () => {
        const sent = Sent(WRITE, [write(1)]);
        sent.result();
        vi.advanceTimersByTime(1000);
        const askedAt = new Date().toISOString();
        vi.advanceTimersByTime(1000);
        sent.result(TIMED_OUT);
        read(sent, 98, askedAt);
        expect(says(sent.entry)).toBe('98.0');
    });

    // Once a later write has changed a value, the reading no longer shows what the earlier one
    // left, so it moves away from it. A refused or open write has changed nothing yet, and the 50
    // stays.
    it.each<[string, Uint8Array | undefined, string]>([
        ['done', ACK, ''],
        ['refused', DENIED, '50.0'],
        ['not answered yet', undefined, '50.0'],
    ])('goes with a later write of the same value that is %s', (_, answer, told) => {
        const sent = Sent(WRITE, [write(1), write(2)]);
        const { tracker, entry, reply, host } = sent;
        reply(ACK, [write(1), write(2)]);
        read(sent, 50);
        read(sent, 7, undefined, 2);
        // The same object on another device is written successfully as well, to show that the 7 of
        // object 2 isn't taken away by a write elsewhere.
        const elsewhere = '/IP/10.0.0.12:47808/0//1201';
        const later = [
            { requestId: 'elsewhere', networkKey: elsewhere, value: write(2), frame: ACK },
            { requestId: 'later', networkKey, value: write(1), frame: answer },
        ];
        for (const { requestId, networkKey: to, value, frame } of later) {
            const parameters = { networkKey: to, properties: [value] };
            tracker.RegisterSentRequest('Page', requestId, WRITE, parameters);
            // The case without a frame ends at the registration: the later write is on its way and
            // unanswered.
            if (!frame) continue;
            host.deliver(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, {
                ...{ networkKey: to, direction: 'inbound', connectionString: '', networkType: 'IP', rawBytes: '', requestId },
                ...{ timeStamp: new Date().toISOString(), payload: { BACnetPacket: Decode(frame) }, requestData: { parameters } },
            });
        }
        expect(says(entry)).toBe([told, '7.0'].filter(Boolean).join());
        // Two properties were written, so the news must give the object with the value even when a
        // single reading is left.
        expect(TellingOf(entry).news, 'nobody may take it for the other').toContain('Analog Output 2 = 7.0');
    });

    // Builds a priority array of 16 slots. Index 0 is priority 1, hence at + 1; priorities that
    // aren't given are Null, so { 10: 50 } fills the tenth slot alone. Without an argument the
    // array is wholly released.
    const commanded = (priorities: Record<number, number> = {}) => {
        const slots = Array.from({ length: 16 }, (_, at) => (at + 1 in priorities ? any(4, priorities[at + 1]) : any(0, null)));
        return Frames.ReadPropertyAck(['analog-output', 1], 'priority-array', slots);
    };

    // The slots decide, with a lower number ranking higher. Written at 16 with { 10: 50, 16: 1 },
    // priority 10 holds the output and is named. A write that names no priority counts as 16. Slot
    // 6 is the one for the minimum on and off times: if the next slot in use holds the same value,
    // as in { 6: 50, 16: 50 }, the write has already taken effect and nothing is named; if they
    // differ, the device still waits.
    it.each<[string, PropertyElement, Record<number, number>, string]>([
        ['a higher priority', write(1, 16), { 10: 50, 16: 1 }, '50.0 (priority 10 still commands it).'],
        [
            'one, where none was named',
            { ...write(1), usePriority: false },
            { 8: 50, 16: 1 },
            '50.0 (priority 8 still commands it).',
        ],
        ['its own or a lower one', write(1, 8), { 8: 50, 10: 1 }, '50.0.'],
        ["the device's minimum off time, which it has begun", write(1, 16), { 6: 50, 16: 50 }, '50.0.'],
        ['one that it waits for', write(1, 16), { 6: 50, 16: 1 }, '50.0 (priority 6 still commands it).'],
        ['a higher one beside that', write(1, 16), { 6: 50, 10: 50 }, '50.0 (priority 10 still commands it).'],
        ['a higher one that waits for it, too', write(1, 16), { 6: 50, 10: 1 }, '50.0 (priority 6 still commands it).'],
        ['it after a release, before a lower one', write(1, 8), { 6: 50, 12: 1 }, '50.0 (priority 6 still commands it).'],
        ['it after a release, before the default', write(1, 8), { 6: 50 }, '50.0 (priority 6 still commands it).'],
        ['it after the release of a higher one', write(1, 1), { 6: 50, 16: 1 }, '50.0 (priority 6 still commands it).'],
        ['none where it was written itself', write(1, 6), { 6: 50, 16: 1 }, '50.0.'],
        ['none after a release that a lower one has followed', write(1, 8), { 6: 50, 12: 50 }, '50.0.'],
    ])('names the priority that keeps it from taking effect, if any: %s', (_, value, priorities, told) => {
        const sent = Sent(WRITE, [value]);
        // The acknowledgement comes first, as it would discard readings made before it. The array
        // is delivered ahead of the value, so that the value can be told with it.
        sent.reply(ACK, [value]);
        const askedAt = new Date().toISOString();
        sent.reply(commanded(priorities), undefined, undefined, askedAt);
        read(sent, 50);
        expect(TellingOf(sent.entry).news).toBe(`The device says ${told}`);
        // The card shows the same text without the full stop that ends the sentence, so it is cut
        // off.
        expect(ShowCard(sent.entry).text()).toContain(`Present Value = ${told.slice(0, -1)}`);
        // A newer array with no slot in use removes the remark, though the value itself hasn't
        // been read again.
        sent.reply(commanded(), undefined, undefined, askedAt);
        expect(TellingOf(sent.entry).news, 'released').toBe('The device says 50.0.');
        sent.reply(commanded(priorities), undefined, undefined, askedAt);
        // The value is now 1 while the highest slot in use still reads 50. Both can't be current,
        // so the array is out of date and no priority may be named.
        read(sent, 1);
        expect(TellingOf(sent.entry).news, 'released since that was read').toBe('The device says 1.0.');
    });

    // Two writes at the same priority need one value. Writes to object 1 at 8 and at 10 add its
    // priority array, property 87; object 2, written once, gets none.
    it.each([
        [[write(1), write(1)], ['1/1/85/-']],
        [
            [write(1), write(2), write(1, 10)],
            ['1/1/85/-', '1/2/85/-', '1/1/87/-'],
        ],
    ])('is the value, and the priorities only where several were written', (properties, values) =>
        expect([...ValuesShowing({ networkKey, properties })]).toEqual(values),
    );
});

describe('the card of a change that is not done', () => {
    // The day tells the changes apart: two requests are the same change if they add the same date
    // to the same list.
    const date = (day: number) => ({ objectInstance: 1, propertyIdentifier: 23, calendarElements: [{ date: `2026-12-${day}` }] });

    // The Who-Is is there only to obtain a tracker and a bridge. Its card belongs to another page,
    // so it doesn't appear among those of 'Dates'.
    function Gather() {
        const { tracker, host } = Sent('bacnetClient:SendWhoIs');
        let sends = 0;
        return {
            cards: () => tracker.GetEntriesForCommand('Dates').map(({ requestId }) => requestId),
            // The IDs count from 1 in the order of sending, so a card's ID tells when it was sent.
            // The answer follows at once; a test passes another frame for a refusal.
            send(action: TaskAction, payload: object, frame = ACK, expectation?: { kind: string }): void {
                const requestId = `${++sends}`;
                tracker.RegisterSentRequest('Dates', requestId, action, { networkKey, ...payload }, undefined, expectation);
                host.deliver(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, {
                    ...{ networkKey, direction: 'inbound', connectionString: '', networkType: 'IP', rawBytes: '', requestId },
                    ...{ timeStamp: new Date().toISOString(), payload: { BACnetPacket: Decode(frame) } },
                });
            },
        };
    }

    // Of 14 requests the ten newest stay, 14 down to 5, and the refused third beside them.
    it('stays when newer ones push the others out, until the same is done', () => {
        const { cards, send } = Gather();
        const add = (day: number, frame?: Uint8Array) => send('bacnetClient:SendAddListElement', date(day), frame);
        for (let day = 1; day <= 14; day++) add(day, day === 3 ? DENIED : ACK);
        expect(cards()).toEqual([...['14', '13', '12', '11', '10', '9', '8', '7', '6', '5'], '3']);
        add(3, DENIED);
        // This one succeeds, so both refusals for day 3 lose their claim to stay. Ten more
        // requests then push them out, and just the usual ten cards remain.
        add(3);
        for (let day = 15; day <= 24; day++) add(day);
        expect(cards()).toHaveLength(10);
    });

    // Eleven running restores would push out an ordinary card, but the failed one stays. Each has
    // a file path of its own, so the success that finally releases it can't be matched by file.
    it('makes room for those of later restores once one has succeeded, from whatever file', () => {
        const { tracker, host } = Sent('bacnetClient:SendWhoIs');
        const restore = (requestId: string, status: ProcedureStatus) => {
            const start = { networkKey, mode: 'restore', deviceInstance: 1200, filePath: `/${requestId}.json` } as const;
            tracker.RegisterSentRequest('Restores', requestId, 'bacnetClient:StartBackupRestoreProcedure', start);
            host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, {
                ...{ ...start, requestId, status, procedureId: requestId, sequence: 1, timeStamp: '' },
            });
        };
        restore('failed', 'failed');
        for (let times = 0; times < 11; times++) restore(`${times}`, 'running');
        expect(tracker.FindEntry('failed')).toBeDefined();
        restore('done', 'succeeded');
        // One more start follows the success, so that the list is cut again before the failed card
        // is looked for.
        restore('next', 'running');
        expect(tracker.FindEntry('failed')).toBeUndefined();
    });

    // "The same value" means the same property at the same priority, whatever was written to it:
    // '2' after '1' settles it, but priority 10 doesn't settle priority 8. A refusal in a test
    // step that carried an expectation isn't held back at all.
    it.each<[string, PropertyElement, { kind: string } | undefined, boolean]>([
        ['another value', write(2), undefined, true],
        ['the same value at another priority', write(1, 10), undefined, true],
        ['the same value', { ...write(1), value: '2' }, undefined, false],
        ['whatever, after a test step', write(2), { kind: 'error' }, false],
    ])('makes room once a later write is done: %s', (_, later, expectation, isKept) => {
        const { cards, send } = Gather();
        send(WRITE, { properties: [write(1)] }, DENIED, expectation);
        // Eleven later writes are one more than the ten cards that stay by themselves, so card 1
        // survives only if it is held as not done.
        for (let times = 0; times < 11; times++) send(WRITE, { properties: [later] });
        expect(cards().includes('1')).toBe(isKept);
    });
});

describe("a BBMD's answer", () => {
    // The code is the last octet of the result frame: 00 for success, other values for the refusal
    // of a certain request.
    const result = (code: string) => `8100000600${code}`;
    const table = '8103000e0a140005bac0ffffffff';
    // Rows without a summary show frames that must not count: a plain success is no answer to a
    // read, which expects its table, and the code 60 isn't the refusal of a registration.
    it.each([
        ['RegisterForeignDevice', result('00'), /Successful/i, 'simple-ack'],
        ['RegisterForeignDevice', result('30'), /NAK/, 'reject'],
        ['ReadForeignDeviceTable', result('40'), /NAK/, 'reject'],
        ['ReadBroadcastDistributionTable', table, /Distribution/, 'complex-ack'],
        ['ReadBroadcastDistributionTable', result('00'), undefined, undefined],
        ['RegisterForeignDevice', result('60'), undefined, undefined],
    ] as const)('to %s, %s', (request, hex, summary, kind) => {
        const { entry, reply } = Sent(`bacnetClient:Send${request}`);
        reply(Buffer.from(hex, 'hex'));
        expect(entry.reply?.summary).toEqual(summary && expect.stringMatching(summary));
        // Only a refusal needs an explanation; a success or a table has its summary alone.
        expect(Boolean(entry.reply?.explanation)).toBe(kind === 'reject');
        expect(ClassifyOutcome(entry)?.kind).toBe(kind);
    });
});

// The result names no request, so four are open at once and one is picked. A success goes to the
// newest that it can answer, here the deletion; a refusal goes to the request that its code
// belongs to.
it.each([
    ['a plain success', '00', [undefined, undefined, /Successful/i], [true, false, false]],
    ['a refusal of the registration', '30', [undefined, /NAK/, undefined], [true, true, true]],
    ['a refusal of the table', '10', [/NAK/, undefined, undefined], [true, true, true]],
])('%s of a BBMD is told of one request alone', (_, code, summaries, listening) => {
    const { tracker, entry, reply } = Sent('bacnetClient:SendReadBroadcastDistributionTable');
    const actions = ['WriteBroadcastDistributionTable', 'RegisterForeignDevice', 'DeleteForeignDeviceTableEntry'] as const;
    const sent = actions.map(name => {
        // A second between the requests gives them a clear order of age.
        vi.advanceTimersByTime(1000);
        tracker.RegisterSentRequest(name, name, `bacnetClient:Send${name}`, { networkKey });
        return tracker.FindEntry(name)!;
    });
    reply(Buffer.from(`8100000600${code}`, 'hex'));
    expect(sent.map(one => one.reply?.summary)).toEqual(summaries.map(text => text && expect.stringMatching(text)));
    // After the success the two older requests that it could have been for stop listening as well,
    // while the read goes on waiting for its table. The refusals leave all three listening.
    expect([entry, ...sent.slice(0, 2)].map(({ isListening }) => isListening)).toEqual(listening);
});

// The lone write takes the first success. Of the codes that follow, 00 goes to the newest request,
// the registration; 10 then corrects the write to a refusal, and 50 refuses the deletion.
it('a refusal by a BBMD reaches its request after a plain success that was for another', () => {
    const { tracker, entry, reply } = Sent('bacnetClient:SendWriteBroadcastDistributionTable');
    const answer = (code: string) => reply(Buffer.from(`8100000600${code}`, 'hex'));
    answer('00');
    vi.advanceTimersByTime(1000);
    tracker.RegisterSentRequest('Page', 'two', 'bacnetClient:SendDeleteForeignDeviceTableEntry', { networkKey });
    tracker.RegisterSentRequest('Page', 'three', 'bacnetClient:SendRegisterForeignDevice', { networkKey });
    for (const code of ['00', '10', '50']) answer(code);
    const summaries = [entry, ...['two', 'three'].map(id => tracker.FindEntry(id)!)].map(one => one.reply?.summary);
    expect(summaries).toEqual([/NAK/, /NAK/, /Successful/i].map(text => expect.stringMatching(text)));
});

it('an Initialize-Routing-Table is answered by the router asked, and by no table that another request has asked for', () => {
    // The first frame is a bare acknowledgement, the second carries a port mapping and so belongs
    // to a query.
    const [ack, table] = ['810a000801800700', '810a000c0180070107d10200'].map(hex => Buffer.from(hex, 'hex'));
    const { entry, reply } = Sent('bacnetClient:SendInitializeRoutingTable');
    reply(table!);
    // The right kind of frame from another station: it doesn't count, because the request wasn't a
    // broadcast. Only the same frame from the station asked makes a row.
    reply(ack!, undefined, '/IP/10.0.0.12:47808/0//');
    expect(entry.replies).toEqual([]);
    reply(ack!);
    expect(entry.replies).toHaveLength(1);
});

// An empty answer means that no frame is delivered. Without one, the card may not stay at waiting
// or at "Sent" once the time for replies is over.
it.each([
    ['RegisterForeignDevice', '810000060000', 'Sent'],
    ['ReadForeignDeviceTable', '', 'No answer came'],
    ['WhoIs', '', 'No answer came'],
] as const)('the card of %s, answered by "%s", says "%s" once nobody listens any more', async (request, answer, status) => {
    const { entry, result, reply } = Sent(`bacnetClient:Send${request}`);
    result();
    const card = ShowCard(entry);
    expect(card.text()).toMatch(/^(Sent|Waiting for the reply…)/);
    if (answer) reply(Buffer.from(answer, 'hex'));
    // Twelve seconds go beyond the ten for gathering replies. The async form also lets Vue render
    // the change before the text is read.
    await vi.advanceTimersByTimeAsync(12_000);
    expect(card.text()).toMatch(new RegExp(`^${status}`));
});

// The running state arrives before the result of the start and must survive it. Each later status
// then replaces the one before, even a failure by a success.
it("a procedure's card takes its end, also when its first word comes before the result of its start", async () => {
    const { entry, host, result } = Sent('bacnetClient:StartBackupRestoreProcedure');
    const card = ShowCard(entry);
    const tell = async (status: ProcedureStatus, reason?: string) => {
        const message = { requestId: 'one', status, reason, mode: 'backup' } as ProcedureProgressMessage;
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, message);
        await nextTick();
        return card.text();
    };
    expect(await tell('running')).toMatch(/^Running/);
    result();
    expect(await tell('failed', 'The device is busy.')).toMatch(/^Failed.*The device is busy\.$/);
    expect(await tell('succeeded')).toMatch(/^Succeeded/);
});

// Certificate procedures report through an event of their own. Waiting for a signature isn't an
// end, so the card still says that it runs; only the failure closes it.
it('the card of a certificate procedure takes its end too', async () => {
    const { entry, host, result } = Sent('bacnetClient:StartSCCertificateProcedure');
    const card = ShowCard(entry);
    result();
    const texts: string[] = [];
    for (const status of ['waiting-for-signature', 'failed'] as const) {
        const message = { requestId: 'one', status, reason: 'The device is busy.' } as ScCertificateProgressMessage;
        host.deliver(EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, message);
        await nextTick();
        texts.push(card.text());
    }
    expect(texts).toEqual([expect.stringMatching(/^Running/), expect.stringMatching(/^Failed.*The device is busy\.$/)]);
});

it('lists each answer to a Who-Is once, for ten seconds, up to the cap', () => {
    const iAm = (instance: number) =>
        Frames.Request('iAm', {
            iAmDeviceIdentifier: { type: 8, instance },
            maxApduLengthAccepted: 480,
            segmentationSupported: 3,
            vendorId: 1,
        });
    const late = Sent('bacnetClient:SendWhoIs');
    late.result();
    // The repeated answer of device 1 is listed once, and a Who-Is from another station is no
    // answer at all.
    for (const frame of [iAm(1), iAm(1), Frames.Request('whoIs', {})]) late.reply(frame);
    // One millisecond past the ten seconds, so the answer of device 2 comes too late.
    vi.advanceTimersByTime(10_001);
    late.reply(iAm(2));
    expect(late.entry.replies?.map(({ summary }) => summary)).toEqual([expect.stringContaining('device 1,')]);

    const crowded = Sent('bacnetClient:SendWhoIs');
    // All 300 answers differ and arrive within the time, so the cap alone limits the list.
    for (let instance = 0; instance < 300; instance++) crowded.reply(iAm(instance));
    expect(crowded.entry.replies).toHaveLength(250);
});

it.each([
    ['/IP/10.0.0.1:47808/0//7', '10.0.0.1:47808'],
    ['/IP/10.0.0.1:47808/5/0A/7', '10.0.0.1:47808, network 5 / 0A'],
    ['/SC/wss%3A%2F%2Fhub/0/0A2F14010001/7', '10.0.0.1:47808, MAC 0A2F14010001'],
])('says of an answer from %s where it came from', (networkKey, source) => {
    // The packet doesn't matter here: the source is worded from the key and the connection. A
    // network is named with its address; behind a hub, where there is no network, the MAC tells
    // the devices apart.
    const payload = { BACnetPacket: Decode(Frames.Request('whoIs', {})) };
    const link = { connectionString: '10.0.0.1:47808', networkType: 'IP', rawBytes: '', timeStamp: '' };
    expect(ToReplyRow({ direction: 'inbound', networkKey, payload, ...link }).source).toBe(source);
});

it("lists a router's table, so that a step cannot pass as unanswered", () => {
    const { entry, reply } = Sent('bacnetClient:SendInitializeRoutingTableQuery');
    // A table that a plain Initialize-Routing-Table ignores is the expected answer to the query.
    // The row names network and port, as the count alone wouldn't give what was asked for.
    reply(Buffer.from('810a000c0180070107d10200', 'hex'));
    expect(entry.replies?.[0]?.summary).toMatch(/1 port mapping, network 2001 on port 2$/);
    expect(ClassifyOutcome(entry)?.kind).toBe('answered');
});

describe('the data of a reply', () => {
    beforeEach(() => void FakeBridge());
    // Encodes the sample values of a service as acknowledgement frames and decodes them again, so
    // the extractors see the node tree of the real decoder and not one written by hand.
    const acks = (service: string) =>
        messageCases
            .filter(one => one.service === service && one.part === 'ack')
            .map(({ value }) => Decode(Frames.Ack(service as 'readProperty', value as never)));

    it('reads alarms, audit records and file data as the decoder gives them', () => {
        expect(ExtractReplyTable(acks('getAlarmSummary')[0]!, {})?.rows).toEqual([
            ['analog value (1)', 'High Limit', 'Acknowledged', 'Not acknowledged', 'Acknowledged'],
        ]);
        expect(ExtractReplyTable(acks('getEventInformation')[0]!, {})?.rows).toEqual([
            [
                'analog value (1)',
                'High Limit',
                expect.stringMatching(/14:30:05.*, not acknowledged$/),
                expect.stringMatching(/0, acknowledged$/),
                expect.stringMatching(/2026.*, acknowledged$/),
            ],
        ]);
        // The second object has no notification class, which gives an empty last cell and not a
        // shorter row.
        expect(ExtractReplyTable(acks('getEnrollmentSummary')[0]!, {})?.rows).toEqual([
            ['analog value (1)', 'Out Of Range', 'High Limit', '100', '4'],
            ['file (4)', 'Change Of State', 'Normal', '50', ''],
        ]);
        const audit = ExtractReplyTable(acks('auditLogQuery').at(-1)!, {});
        // The cells compared are operation, source, target and value. A log status and a time
        // change have no source or target, so their text stands alone after two empty cells.
        expect(audit?.rows.map(cells => cells.slice(2, 6).join('|'))).toEqual([
            'Log status|||b010',
            'Write|device (1001)|5, 0x0102AB / binary output (2) / Present Value|active',
            'Time change|||-2.5',
        ]);
        // The device has said that nothing follows, so no start for a further query may be
        // offered.
        expect(audit?.nextSequence).toBeUndefined();
        expect(ExtractReadFileData(acks('atomicReadFile')[0]!)?.hex).toBe('0102AB0102AB');
    });

    // Puts records that count as already decoded into the packet, so that the numbering can be
    // tested without a frame. The request is what the numbers are worked out from.
    const logTable = (data: object[], request: object, firstSequenceNumber?: number, resultFlags?: object) => {
        const records = data.map(datum => ({ timestamp: 'noon', datum }));
        const decoded = { records, firstSequenceNumber, resultFlags };
        const packet: unknown = { ComplexAckPDU: { ReadRangeAck: { DecodedLogRecords: decoded } } };
        return ExtractReplyTable(packet as BACnetPacket, { ...request });
    };

    // The device holds more, and the last item isn't among those sent: the reply was cut short.
    const cut = { firstItem: false, lastItem: false, moreItems: true };
    // Two records answer each request. Backwards from 100 they are 99 and 100, unless the reply
    // was cut short, when their place is unknown and '#' counts from 1. Forwards the first is 100
    // even then. A sequence number beats both, and a count without an index gives no position.
    it.each<[object, number | undefined, string, string, object?]>([
        [{ referenceIndex: 100, count: -50 }, undefined, 'Position', '99'],
        [{ referenceIndex: 100, count: -50 }, undefined, 'Position', '99', { ...cut, lastItem: true }],
        // It may hold the oldest of what was asked for.
        [{ referenceIndex: 100, count: -50 }, undefined, '#', '1', cut],
        [{ referenceIndex: 100, count: -50 }, 1000, 'Sequence', '1000', cut],
        [{ referenceIndex: 100, count: 50 }, undefined, 'Position', '100', cut],
        [{}, undefined, 'Position', '1'],
        [{ count: 5 }, 1000, 'Sequence', '1000'],
        [{ count: 5 }, undefined, '#', '1'],
    ])('numbers the log records of %j', (request, firstSequenceNumber, label, first, flags) => {
        const data = [-1.5, 2].map(value => ({ kind: 'real', value }));
        // The CSV shows the label and the first number together, so one text checks that both come
        // from the same choice.
        expect(logTable(data, request, firstSequenceNumber, flags)?.csv).toContain(
            `${label},Timestamp,Value,Status\n${first},noon,-1.5,`,
        );
    });

    const event = { initiatingDevice: 7, eventObjectType: 0, eventObjectInstance: 1, eventType: 5, toState: 3 };
    it.each([
        [{ kind: 'failure', errorClass: 7, errorCode: 30 }, 'Failure: error class 7, error code 30 (timeout)'],
        [
            { kind: 'notification', ...event, notifyType: 2 },
            'Ack-notification (2): device 7, analog-input (0) 1, out-of-range (5), to high-limit (3)',
        ],
    ])('names what a log noted in place of a value: %j', (datum, text) => {
        // The whole cell must equal the text, as toContain compares the elements of an array.
        expect(logTable([datum], {})?.rows[0]).toContain(text);
    });
});
