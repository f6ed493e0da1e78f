/*
 * Checks saved test sequences from end to end: how an outcome is judged, how a run proceeds, stops
 * and reports, what a sequence file may contain, how a step is worded, and which device it belongs
 * to. Most cases are variations of the one `read` step, spread into a new object with some fields
 * replaced. The run tests use a sequence state whose sending is faked: dispatch hands out a
 * request id, and findEntry returns the prepared outcome for that id. The clock is faked too and
 * starts at 0, so a run moves on only as a test advances the timers.
 */
import { mount } from '@vue/test-utils';
import { createPinia } from 'pinia';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Decode, Frames, Refused } from '../../../../../test/Packets';
import { FakeBridge } from '../../../bridge/testing';
import {
    BuildDefaultParametersForCommand,
    EvaluateExpectation,
    GetBACnetCommandDefinition,
    NegativeVariants,
    ParseSequenceFile,
    RunReport,
    SequenceToFile,
    StepParameters,
} from '../../../Common/Commands';
import type { CommandExpectation, CommandForm, JudgedEntry, TestSequence, TestStep } from '../../../Common/Commands';
import { LossesNow } from '../../../stores/DialogState';
import { DeviceOf } from './DeviceCheck';
import { FullTitle, StepLines, StepTitle } from './StepLines';
import { useTestSequences, type TestSequences } from './useTestSequences';
import { ProvideTestSequences } from './WindowSequences';

const row = { objectType: 0, objectInstance: 1, propertyIdentifier: 87, usePropertyArrayIndex: true, propertyArrayIndex: 8 };
const read: TestStep = {
    commandName: 'SendReadProperty',
    title: 'Read',
    action: 'bacnetClient:SendReadProperty',
    payload: { networkKey: '/IP/10.0.0.5:47808/0//12/0/1', properties: [row], _meta: { origin: 'user' } },
};
/**
 * The frame is decoded for real, but `rawBytes` is the same fixed text for each of them. The
 * report test looks for exactly that text, split into octets.
 */
const answered = (octets: Uint8Array): JudgedEntry => ({
    outcome: 'sent',
    invokeId: 7,
    reply: { decoded: { BACnetPacket: Decode(octets) }, rawBytes: '0a1b2c' },
});
const answeredWith = (values: Record<string, unknown>) =>
    answered(Frames.ReadPropertyMultipleAck([[['analog-value', 1], values]]));
/**
 * An acknowledgement in which every property was refused counts as an error, and the message names
 * the refusal. With one value among the refusals it passes as a Complex-ACK, and both are counted.
 */
const NO_VALUE = 'Expected Complex-ACK; got Error (property / unknownProperty)';
const acknowledged = answered(Frames.SimpleAck('writeProperty'));
const unknownObject = answered(Frames.Error('readProperty', { errorClass: 1, errorCode: 31 }));
const vendorsError = answered(Frames.Error('readProperty', { errorClass: 1, errorCode: 300 }));
/**
 * Spread over an entry that has a reply, this replaces the outcome and leaves the reply in place.
 * The judgement then has to follow the outcome: no reply.
 */
const timedOut: JudgedEntry = { outcome: 'unanswered', reason: 'Timed out waiting for a reply after 3.0s.' };
/**
 * An entry without an invoke id or a reply: whether silence is its final outcome depends on the
 * time that has passed since `ms`.
 */
const sentAt = (ms: number): JudgedEntry => ({ outcome: 'sent', sentAt: new Date(ms).toISOString() });

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/** Each send gets the next of the entries. Whoever is asked whose address it is has it. */
function holder(steps: TestStep[], entries: JudgedEntry[] = []) {
    // `sent` leaves out the device checks, so positions in it match the prepared entries. `saved`
    // gets the whole list at each save, the latest last.
    const sent: TestStep[] = [];
    const saved: TestSequence[][] = [];
    const drop = vi.fn();
    const storage = { load: () => [], save: (list: TestSequence[]) => void saved.push(list) };
    const state = useTestSequences({
        storage,
        // push returns the new length, so the id is the position of the step in `sent`: '0' for
        // the first one, '1' for the second.
        dispatch: step => (step.commandName === 'DeviceCheck' ? 'check' : String(sent.push(step) - 1)),
        // A device check expects the error unknownObject, which means that another device has the
        // address. The acknowledgement fails that expectation, so the run takes the device for the
        // right one and sends the step.
        findEntry: id => (id === 'check' ? acknowledged : entries[Number(id)]),
        drop,
    });
    const { id } = state.Create(' ');
    for (const step of steps) state.AddStep(id, step);
    return { ...state, id, sent, saved, drop };
}

// An error code may be given with hyphens or as a number; both match the decoded name. Silence is
// judged at 3000 ms: a request sent at 0 has then been unanswered for the full 3000 and passes as
// no reply, one sent at 1 has had 2999 and is still waited for. An invoke id keeps the entry
// waiting even after that, and 0 counts as such an id. A request that was not sent, was lost or
// got an unreadable answer doesn't pass for silence.
it.each<[CommandExpectation, JudgedEntry, string]>([
    [{ kind: 'error', errorCode: 'unknown-object' }, unknownObject, 'Got Error (object / unknownObject)'],
    [{ kind: 'error', errorCode: '31' }, unknownObject, 'Got Error (object / unknownObject)'],
    [{ kind: 'error', errorCode: '300' }, vendorsError, 'Got Error (object / Unknown Enumeration Value (300))'],
    [{ kind: 'reject', reason: '9' }, answered(Frames.Reject(9)), 'Got Reject (unrecognizedService)'],
    [{ kind: 'error', errorCode: 'timeout' }, unknownObject, 'Expected Error timeout; got Error (object / unknownObject)'],
    [{ kind: 'complex-ack' }, answeredWith({ units: new Refused(), description: new Refused() }), NO_VALUE],
    [{ kind: 'complex-ack' }, answeredWith({ units: new Refused(), description: 'AHU' }), 'Got Complex-ACK (1 value, 1 refused)'],
    [{ kind: 'simple-ack' }, answered(Buffer.from('810000060000', 'hex')), 'Got Simple-ACK'],
    [
        { kind: 'complex-ack' },
        answered(Buffer.from('810000060020', 'hex')),
        'Expected Complex-ACK; got Reject (ReadBroadcastDistributionTableNak)',
    ],
    [{ kind: 'no-reply' }, timedOut, 'Got no reply'],
    [{ kind: 'simple-ack' }, { ...acknowledged, ...timedOut }, 'Expected Simple-ACK; got no reply'],
    [{ kind: 'no-reply' }, { outcome: 'notTaken', reason: 'It failed.' }, 'Expected no reply; got not sent'],
    [{ kind: 'no-reply' }, { outcome: 'unreadable' }, "Expected no reply; got an answer (it couldn't be decoded)"],
    [{ kind: 'no-reply' }, { outcome: 'lost' }, 'Expected no reply; got no outcome (the BACnet client has stopped)'],
    [{ kind: 'no-reply' }, { ...sentAt(0), replies: [{}] }, 'Expected no reply; got an answer'],
    [{ kind: 'no-reply' }, sentAt(1), 'Waiting for the outcome'],
    [{ kind: 'no-reply' }, sentAt(0), 'Got no reply'],
    [{ kind: 'no-reply' }, { ...sentAt(0), invokeId: 0 }, 'Waiting for the outcome'],
])('judges %j, case %#', (expectation, entry, message) =>
    expect(EvaluateExpectation(expectation, entry, 3000).message).toBe(message),
);

it('derives the requests that a device must turn down', () => {
    // The object variant changes the instance in two places, the network key and the property
    // element, which have to agree. It also drops the array index, so that the missing object is
    // the one thing left to be turned down.
    const [object, property, index] = NegativeVariants({ ...read, formParameters: {} });
    expect(object).toEqual({
        ...read,
        title: 'Read: object 4194302 (assumes it does not exist)',
        payload: {
            ...read.payload,
            networkKey: '/IP/10.0.0.5:47808/0//12/0/4194302',
            properties: [{ objectType: 0, objectInstance: 4194302, propertyIdentifier: 87, usePropertyArrayIndex: false }],
        },
        expectation: { kind: 'error', errorCode: 'unknownObject' },
    });
    // Here the object stays as it was, so the network key must be unchanged.
    expect(property?.payload).toMatchObject({
        networkKey: read.payload.networkKey,
        properties: [{ propertyIdentifier: 4194302 }],
    });
    expect(index?.payload.properties).toEqual([{ ...row, propertyIdentifier: 77, propertyArrayIndex: 1 }]);
    // A write yields one variant fewer than the read, and a request for more than one property
    // yields none.
    expect(NegativeVariants({ ...read, action: 'bacnetClient:SendWriteProperty' })).toHaveLength(2);
    expect(NegativeVariants({ ...read, payload: { properties: [row, row] } })).toEqual([]);
});

it('runs a copy of the steps one by one, stops when told, and reports', async () => {
    // The title holds a pipe on purpose: unescaped, it would split a cell of the report's table.
    const expecting = { ...read, title: 'a|b', expectation: { kind: 'simple-ack' } };
    const state = holder([expecting, expecting, read, expecting, read], [acknowledged, {}, timedOut]);
    const running = state.Run(state.id);
    // The run has taken its copy by now. The removed step is still sent, and the report below has
    // five rows although the sequence is left with four steps.
    state.RemoveStep(state.id, 1);
    // A clock that is set back makes no step wait longer.
    vi.setSystemTime(-3_600_000);
    await vi.advanceTimersByTimeAsync(19_900);
    // The first step has passed and the second is still within its 20 s, hence two sent. A second
    // Run during the first gives an empty list and doesn't disturb it.
    expect([state.sent.length, await state.Run(state.id)]).toEqual([2, []]);
    // This takes the second step past its 20 s. The third finds its outcome ready, and the fourth,
    // for which no entry was prepared, is being waited for when the run is stopped.
    await vi.advanceTimersByTimeAsync(500);
    state.Stop();
    await vi.advanceTimersByTimeAsync(100);
    // The steps come from the run and not from the sequence, which was changed meanwhile; results
    // and steps are matched by position.
    const report = RunReport({ name: 'AHU', steps: state.run.steps }, await running, 0);
    expect(report).toContain('**1 passed, 2 failed**, 1 sent with no expectation, 1 not run.');
    expect(report.split('\n').slice(8, 13)).toEqual([
        '| 1 | a\\|b | simple-ack | PASS | Got Simple-ACK |',
        '| 2 | a\\|b | simple-ack | FAIL | No outcome within 20 s |',
        '| 3 | Read | none | SENT (no expectation) | Timed out waiting for a reply after 3.0s. |',
        '| 4 | a\\|b | simple-ack | FAIL | Stopped |',
        '| 5 | Read | none | NOT RUN |  |',
    ]);
    expect(report).toContain('- Reply bytes: `0a 1b 2c`');
    // None of them may leave any more: the first would do so among the steps after it.
    expect(state.drop.mock.calls).toEqual([['1'], ['3'], ['2']]);
});

it('tells in the report, wherever it names a device, that another one answered', () => {
    const result = { verdict: 'pass', message: 'Got Simple-ACK', byAnother: true, evidence: { requestId: '1' } } as const;
    expect(RunReport({ name: 'AHU', steps: [read] }, [result]).match(/Read \(another device answers.*?\)/g)).toHaveLength(2);
});

// A read changes nothing, so its message can end with "Stopped". The other two may have taken
// effect before the stop, and the message has to leave that open.
it.each([
    ['SendReadProperty', 'Stopped'],
    ['SendWriteProperty', 'Stopped. The device may have carried it out.'],
    ['SendReinitializeDevice', 'Stopped. The device may have carried it out.'],
])('has nothing more sent of the step that it is stopped in, and says what is known of it: %s', async (name, message) => {
    const step = { ...read, commandName: name, action: `bacnetClient:${name}` };
    const { id, Run, Stop, drop } = holder([step, step], [{}]);
    const running = Run(id);
    await vi.advanceTimersByTimeAsync(1000);
    // The empty entry has no outcome yet, and waiting for one must not withdraw the request. That
    // happens at the stop, and for the first step alone, since the second was never sent.
    expect(drop).not.toHaveBeenCalled();
    Stop();
    await vi.advanceTimersByTimeAsync(100);
    expect(await running).toMatchObject([{ verdict: 'fail', message }, { verdict: 'waiting' }]);
    expect(drop.mock.calls).toEqual([['0']]);
});

it('sends no step before its device could be asked, and asks again for the next one', async () => {
    const sent: string[] = [];
    const unsent: JudgedEntry = { outcome: 'notSent', reason: 'Not sent: the network connection is down.' };
    // This state is built without `holder`, because here the checks themselves need different
    // outcomes. The ids count each dispatch, checks included.
    const state = useTestSequences({
        storage: { load: () => [{ id: 'one', steps: [read, read, read] }], save: () => true },
        dispatch: step => String(sent.push(step.commandName) - 1),
        // The first two checks can't be sent, so their steps fail without being sent, and each
        // next step asks anew. The third check gets unknownObject, the sign of another device at
        // the address.
        findEntry: id => [unsent, unsent, unknownObject][Number(id)],
        drop: () => undefined,
    });
    const running = state.Run('one');
    await vi.advanceTimersByTimeAsync(1000);
    expect(sent).toEqual(['DeviceCheck', 'DeviceCheck', 'DeviceCheck']);
    state.Stop();
    await vi.advanceTimersByTimeAsync(100);
    // The third step is held back after its check and was neither sent nor judged, so the stop
    // leaves it waiting and doesn't count it as failed.
    expect((await running).map(({ verdict }) => verdict)).toEqual(['fail', 'fail', 'waiting']);
});

it('takes no sleep of the computer for the silence of a device', async () => {
    const state = holder([{ ...read, expectation: { kind: 'no-reply' } }], [sentAt(0)]);
    const running = state.Run(state.id);
    await vi.advanceTimersByTimeAsync(1000);
    // The wall clock jumps by an hour while the timers have advanced by one second, as after a
    // sleep. Measured by the clock alone, the silence would already be long enough to pass.
    vi.setSystemTime(3_600_000);
    await vi.advanceTimersByTimeAsync(1000);
    expect(state.run.results).toMatchObject([{ verdict: 'pending' }]);
    await vi.advanceTimersByTimeAsync(2000);
    // The timers have now advanced by four seconds in all, so the silence was really waited for,
    // and the expectation is met.
    expect(await running).toMatchObject([{ verdict: 'pass' }]);
});

it('keeps a password out of the settings and the file, and sends the one given for the run', async () => {
    // The same object serves as payload and as form, because the password has to be removed from
    // both, and the one given for the run put into both.
    const secret = { password: 'hunter2', networkKey: read.payload.networkKey };
    const restart = { commandName: 'SendReinitializeDevice', title: '', action: 'bacnetClient:SendReinitializeDevice' };
    const state = holder(
        [{ ...restart, payload: { ...secret, _meta: { requestId: 'old' } }, formParameters: secret }, read],
        [acknowledged, acknowledged],
    );
    await state.Run(state.id, () => 'asked');
    // Covers what was saved, what the run keeps and what a file would contain. Neither password
    // may be in them, nor the request id of the earlier send.
    expect(JSON.stringify([state.saved, state.run]) + SequenceToFile(state.Find(state.id)!)).not.toMatch(/hunter2|asked|"old"/);
    expect(state.sent).toMatchObject([{ payload: { password: 'asked' }, formParameters: { password: 'asked' } }, read]);
    // The password given for the run goes only to a step that takes one.
    expect(state.sent[1]?.payload).not.toHaveProperty('password');
});

const fileOf = (steps: unknown[]) => JSON.stringify({ format: 'quorvane-bacnet-brindor-test-sequence', name: ' ', steps });
/**
 * Adds to the payload of a step that is otherwise accepted, so that a refusal is due to the added
 * part.
 */
const readWith = (more: object) => fileOf([{ ...read, payload: { ...read.payload, ...more } }]);
const summary = {
    ...{ commandName: 'SendGetAlarmSummary', title: '', action: 'bacnetClient:SendGetAlarmSummary' },
    payload: { networkKey: read.payload.networkKey },
};

// Each case is to come back as a result with an error; nothing may be thrown. That matters for the
// object whose `toString` is 0, since converting it to a number throws in JavaScript, and for the
// 4000 nested arrays, which a recursive walk may not survive. Steps are counted from 1 in the
// messages, so a bad second step is called Step 2. The form with the timeoutMs of 1 is refused for
// that field: the same connection string is accepted in the next test.
it.each([
    [readWith({ _meta: { retryCount: 1e9 } }), 'Step 1 is not a request'],
    [fileOf([{ ...summary, formParameters: { connectionString: '10.0.0.9', timeoutMs: 1 } }]), 'Step 1 is not a request'],
    [readWith({ networkKey: 7 }), 'Step 1 is not a request'],
    [readWith({ properties: [null] }), 'Step 1 is not a request'],
    [readWith({ properties: [{ objectType: { toString: 0 } }] }), 'Step 1 is missing'],
    [readWith({ deep: 'here' }).replace('"here"', '['.repeat(4000) + ']'.repeat(4000)), 'Step 1 is missing'],
    [readWith({ padding: ' '.repeat(8_000_000) }), 'too large'],
    ['{', 'not valid JSON'],
    ['{"format":"other","name":"a","steps":[]}', 'saved by the Brindor'],
    [fileOf(Array(501).fill(read)), 'more than 500 steps'],
    [fileOf([read, { ...read, payload: null }]), 'Step 2 is missing'],
    [fileOf([{ ...read, action: 'bacnetClient:StartFileUpload' }]), 'Step 1 is not a request that its command page sends'],
    [fileOf([{ ...read, action: 'bacnetClient:SendWriteProperty' }]), 'Step 1 is not a request'],
    [
        fileOf([{ ...read, commandName: 'RunBackupRestore', action: 'bacnetClient:StartBackupRestoreProcedure' }]),
        'Step 1 is not a request',
    ],
])('refuses the file of case %#', (text, error) =>
    expect(ParseSequenceFile(text)).toEqual({ ok: false, error: expect.stringContaining(error) as string }),
);

it('lets no step of a file pass for the work of a scan, a poll or a procedure', () => {
    const _meta = {
        timeoutMs: 5000,
        origin: 'monitor',
        procedureReplyId: 'reply-1',
        discoveryRunId: 'run',
        isContinuation: true,
    };
    const form = { connectionString: '10.0.0.9' };
    const parsed = ParseSequenceFile(
        fileOf([{ ...summary, payload: { ...summary.payload, _meta }, formParameters: { ...form, _meta } }]),
    );
    const step = parsed.ok ? parsed.sequence.steps[0] : undefined;
    // Of the payload's `_meta` the timeout is kept, the origin becomes the user's, and the marks
    // of other work are gone. The form loses its `_meta` altogether.
    expect([step?.payload._meta, step?.formParameters]).toEqual([{ timeoutMs: 5000, origin: 'user' }, form]);
});

it('sends a step to its device by whichever hub is connected, not by the one that it was saved at', () => {
    const saved = '/SC/wss%3A%2F%2F10.0.0.2%3A4443%2F/0/0A2F14010001/5001';
    const formParameters = { networkType: 'SC', connectionString: 'wss://10.0.0.2:4443/', destinationDevice: saved };
    const steps = [
        { ...read, payload: { ...read.payload, networkKey: `${saved}/0/1` } },
        { ...summary, payload: { networkKey: saved }, formParameters: { ...formParameters, destinationAddress: '0A2F14010001' } },
    ];
    const parsed = ParseSequenceFile(fileOf(steps));
    // The hub's part of the key is replaced by a fixed text for the existing connection, while
    // network, address and instance stay. This holds for a step with a form and for one without.
    const device = '/SC/(existing%20SC%20connection)/0/0A2F14010001/5001';
    // StepParameters keeps the object at the end of the first key, and DeviceOf cuts the key down
    // to the device.
    expect(parsed.ok && parsed.sequence.steps.map(step => [StepParameters(step).networkKey, DeviceOf(step)])).toEqual([
        [`${device}/0/1`, device],
        [device, device],
    ]);
});

const groupWarning = expect.stringContaining('carries it out') as string;

// Each row has the lines that describe the step and the title that a new step gets. A broadcast is
// described as such even where its key names device 12. A value of 250 characters stays whole in
// the lines, but the title is cut and ends in an ellipsis. The lines are compared as a whole, so a
// password showing up among them would fail the case.
it.each<[string, TestStep['payload'], string[], title: string]>([
    [
        'SendWriteGroup',
        { networkKey: '/IP/10.0.0.5:47808/65535/' },
        ['Write Group to 10.0.0.5:47808, all networks', groupWarning],
        'Write Group: 10.0.0.5:47808, all networks',
    ],
    [
        'SendWriteGroup',
        { networkKey: '/IP/10.0.0.5:47808/0//12', broadcast: true },
        ['Write Group to every device on this network', groupWarning],
        'Write Group: every device on this network',
    ],
    [
        'SendWriteGroup',
        { networkKey: '/IP/255.255.255.255:47808/2001/FF/', broadcast: true },
        ['Write Group to every device on network 2001 / FF', groupWarning],
        'Write Group: every device on network 2001 / FF',
    ],
    [
        'SendWriteProperty',
        { ...read.payload, properties: [{ ...row, value: '21.5', usePriority: true, priority: 8 }] },
        ['Write Property to device 12 at 10.0.0.5:47808', expect.stringMatching(/ = 21.5 at priority 8$/) as string],
        'Write Property: device 12, Analog Input 1, Priority Array [8] = 21.5 at priority 8',
    ],
    [
        'SendWriteProperty',
        { ...read.payload, properties: [{ ...row, value: 'x'.repeat(250) }] },
        ['Write Property to device 12 at 10.0.0.5:47808', expect.stringMatching(/x{250}$/) as string],
        expect.stringMatching(/^.{100,160}…$/) as string,
    ],
    [
        'SendGetAlarmSummary',
        { networkKey: '/SC/hub/0/0A2F14010001/' },
        ['Get Alarm Summary to 0A2F14010001 at hub'],
        'Get Alarm Summary: 0A2F14010001 at hub',
    ],
    // As earlier versions have saved it, and others write it: without its form.
    [
        'SendDeviceCommunicationControl',
        { networkKey: read.payload.networkKey, enableDisable: 0, password: 'hunter2' },
        ['Device Communication Control to device 12 at 10.0.0.5:47808', 'Enable'],
        'Device Communication Control: device 12, Enable',
    ],
    [
        'SendWriteDateList',
        {
            networkKey: read.payload.networkKey,
            ...{ objectType: 6, objectInstance: 1, propertyIdentifier: 23, value: [{ date: '2027-12-24' }] },
        },
        [
            'Write Calendar Dates to device 12 at 10.0.0.5:47808',
            'Calendar 1, Date List',
            expect.stringContaining('replaces') as string,
        ],
        'Write Calendar Dates: device 12, Calendar 1, Date List',
    ],
])('says who gets %s with %j, whatever its title, and names a new step after that', (commandName, payload, lines, title) => {
    FakeBridge();
    // Title and action stay those of the read, so what differs in the wording comes from the
    // command name and the payload.
    const step = { ...read, commandName, payload };
    expect([StepLines(step), StepTitle(step)]).toEqual([lines, title]);
});

// `before` is what the generated name already contains after the device, `end` what FullTitle adds
// from the form. A week of month of 1 reads as "Days 1-7" and 6 as "Last 7 days". The password of
// the restart step must not be added.
it.each<[string, CommandForm, string, string]>([
    ['SendReinitializeDevice', { reinitializedStateOfDevice: '1', password: 'hunter2' }, '', ', Warm start'],
    [
        'SendLifeSafetyOperation',
        { requestOperation: 4, useObjectIdentifier: true, objectType: 21, objectInstance: 3 },
        ', Life Safety Point 3',
        ', Reset',
    ],
    ['SendWriteExceptionSchedule', { periodKind: 'date', date: '2027-12-24' }, ', Schedule 1', ', 2027-12-24'],
    [
        'SendWriteExceptionSchedule',
        { periodKind: 'weekNDay', weekOfMonth: 1, dayOfWeek: 5 },
        ', Schedule 1',
        ', Any month, Days 1-7, Friday',
    ],
    ['SendWriteExceptionSchedule', { periodKind: 'calendarReference', calendarInstance: 7 }, ', Schedule 1', ', Calendar 7'],
    [
        'SendWriteDateList',
        {
            entries: [
                { kind: 'weekNDay', month: 'any', weekOfMonth: 6, dayOfWeek: 1 },
                { kind: 'dateRange', startDate: '2027-12-24', endDate: '2028-01-02' },
                { kind: 'date', date: '2027-05-01' },
            ],
        },
        ', Calendar 1',
        ', Any month, Last 7 days, Monday, 2027-12-24 to 2028-01-02, 2027-05-01',
    ],
])('a step of %s says what is done by %j, also one that an earlier version has named', (commandName, given, before, end) => {
    FakeBridge();
    const destination = { networkType: 'IP', connectionString: '10.0.0.5:47808', destinationDevice: '/IP/10.0.0.5:47808/0//12' };
    // The values of the case are spread last, so they win over the shared ones: the Life Safety
    // Point has instance 3, not 1.
    const formParameters = BuildDefaultParametersForCommand(commandName, { objectInstance: 1, ...destination, ...given });
    const name = `${GetBACnetCommandDefinition(commandName)!.title}: device 12${before}`;
    // The same step twice, once under its generated name and once under a title of the user's own,
    // which must come back unchanged.
    const titles = [name, 'The second'].map(title => FullTitle({ ...read, commandName, formParameters, title }));
    expect(titles).toEqual([name + end, 'The second']);
});

it('does not say of a step that adds an exception that it replaces one', () => {
    FakeBridge();
    const linesWith = (enlargeArray: boolean) => {
        const given = {
            connectionString: '10.0.0.5:47808',
            objectInstance: 1,
            periodKind: 'date',
            date: '2026-12-24',
            enlargeArray,
        };
        const commandName = 'SendWriteExceptionSchedule';
        // Joined into one text, so that the search below covers all lines wherever the warning
        // stands.
        return StepLines({ ...read, commandName, formParameters: BuildDefaultParametersForCommand(commandName, given) }).join();
    };
    expect([true, false].map(adds => linesWith(adds).includes('This replaces'))).toEqual([false, true]);
});

/**
 * Ends in a slash, so that appending "/12" gives the double slash of a key whose address part is
 * empty.
 */
const ADDRESS = '/IP/10.0.0.5:47808/0/';
/**
 * Has the same instance as the key of device 12. That makes it the Device object itself, the case
 * in which the instance in a key may come from the request and not from a known device.
 */
const itself = { objectType: 8, objectInstance: 12, propertyIdentifier: 77 };
const form = { networkType: 'IP', connectionString: '10.0.0.5:47808', objectType: 8, objectInstance: 12 };

// A row without a third element expects no device. The same request for the Device object gives a
// device when it stands alone, but none once an error is expected, because then the instance need
// not exist. With a form, the form decides: without a destination device there is none, and with
// one, its device 7 wins over the 12 in the payload.
it.each<[string, Partial<TestStep>, string?]>([
    ['a device', {}, `${ADDRESS}/12`],
    ['an object of it', { payload: { ...read.payload, networkKey: `${ADDRESS}/12/0/1` } }, `${ADDRESS}/12`],
    ['a device on MS/TP', { payload: { ...read.payload, networkKey: '/MSTP/5/0//12/0/1' } }, '/MSTP/5/0//12'],
    [
        'a device by a hub',
        { payload: { networkKey: '/SC/wss%3A%2F%2Fh/0/0A0B0C0D0E0F/12' } },
        '/SC/wss%3A%2F%2Fh/0/0A0B0C0D0E0F/12',
    ],
    ['an address', { payload: { ...read.payload, networkKey: ADDRESS } }],
    ['the wildcard', { payload: { ...read.payload, networkKey: `${ADDRESS}/4194303` } }],
    [
        'everyone',
        {
            commandName: 'SendWriteGroup',
            action: 'bacnetClient:SendWriteGroup',
            payload: { networkKey: `${ADDRESS}/12`, broadcast: true },
        },
    ],
    ['its own Device object', { payload: { networkKey: `${ADDRESS}/12`, properties: [itself] } }, `${ADDRESS}/12`],
    [
        'a Device object that nobody may have',
        { payload: { networkKey: `${ADDRESS}/12`, properties: [itself] }, expectation: { kind: 'error' } },
    ],
    [
        'a form with an address',
        { commandName: 'SendDeleteObject', action: 'bacnetClient:SendDeleteObject', formParameters: form },
    ],
    [
        'a form with a device',
        {
            commandName: 'SendDeleteObject',
            action: 'bacnetClient:SendDeleteObject',
            formParameters: { ...form, destinationDevice: `${ADDRESS}/7` },
        },
        `${ADDRESS}/7`,
    ],
])('knows which device a step for %s was saved for', (_, step, device) => expect(DeviceOf({ ...read, ...step })).toBe(device));

it('reads its own file back, and moves a step only within the list', () => {
    const state = holder([read, { ...read, title: 'Second', expectation: { kind: 'abort' } }]);
    // The first step can't move up, so this changes nothing; the next call then swaps the two.
    state.MoveStep(state.id, 0, -1);
    state.MoveStep(state.id, 0, 1);
    state.Import(SequenceToFile(state.Find(state.id)!));
    // The import is added beside the original, so the last saved list holds both.
    const [original, imported] = state.saved.at(-1)!;
    expect(original?.steps.map(({ title }) => title)).toEqual(['Second', 'Read']);
    // The import gets an id of its own, so the original's is put in its place before the two are
    // compared.
    expect({ ...imported, id: original?.id }).toEqual(original);
});

it('warns while a run would be cut off by the close of its window', async () => {
    // Assigned in `setup` while the component is mounted, because the sequences are provided from
    // within a component.
    let sequences!: TestSequences;
    const setup = () => {
        // No entry is ever found, so the run can't finish by itself while the window is open.
        sequences = ProvideTestSequences({ dispatch: () => '1', findEntry: () => undefined, drop: () => undefined });
        return () => null;
    };
    const page = mount({ setup }, { global: { plugins: [createPinia()] } });
    const { id } = sequences.Create('Valve');
    sequences.AddStep(id, read);
    // A sequence with a step in it is no loss as long as it isn't running.
    expect(LossesNow()).toEqual([]);
    const run = sequences.Run(id);
    // Checked without waiting for anything: the warning has to be there as soon as Run has been
    // called.
    expect(LossesNow()).toEqual([expect.stringContaining('The test sequence Valve is still running')]);
    page.unmount();
    // After the unmount the timers let the run come to its end. If it went on regardless, the
    // await below would not return.
    await vi.runAllTimersAsync();
    await run;
    expect(LossesNow()).toEqual([]);
});
