/*
 * Checks how useProcedureRun follows a run from kept and live progress messages, and how it
 * cancels or ends one. `show` runs it in an effect scope on a fake bridge that answers with the
 * given history; `hear` then delivers live messages. Flushing promises marks the moment when the
 * history has been taken in, so what is heard before it is held back first.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, it, onTestFinished } from 'vitest';
import { effectScope } from 'vue';
import type { AnyProgressMessage, ProcedureProgressMessage } from '../../../../Common/Records/Procedures';
import { EventNames } from '../../../bridge';
import { FakeBridge } from '../../../bridge/testing';
import { useProcedureRun } from './useProcedureRun';

const message = (sequence: number, more: Partial<ProcedureProgressMessage> = {}): ProcedureProgressMessage => ({
    ...{ procedureId: 'p1', requestId: 'r1', sequence, mode: 'backup', networkKey: '/IP/10.0.0.9:47808/0//7' },
    ...{ deviceInstance: 7, filePath: '/b.json', timeStamp: '' },
    ...{ status: 'running', event: { level: 'info', step: 'files', message: `step ${sequence}` } },
    ...more,
});

function show(history: ProcedureProgressMessage[] = []) {
    const host = FakeBridge();
    host.answer(EventNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS, () => history);
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const run = scope.run(() => useProcedureRun({ onAdopt: () => undefined }))!;
    const hear = (...messages: AnyProgressMessage[]) =>
        messages.forEach(each => host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, each));
    return { host, run, hear, lines: () => run.log.value.map(entry => entry.message) };
}

it('takes up a running procedure, each message once, and never a download', async () => {
    const { run, hear, lines } = show([message(1), message(2)]);
    // Held until the history is in. Message 2 then repeats a kept one and is dropped, the download
    // is another kind, and 3 follows on.
    hear(message(2), { ...message(1, { procedureId: 'p2' }), mode: 'download', fileInstance: 1 }, message(3));
    await flushPromises();
    hear(message(4, { status: 'succeeded' }));
    expect([run.status.value, ...lines()]).toEqual(['succeeded', 'step 1', 'step 2', 'step 3', 'Saved the backup to /b.json.']);
});

it('opens idle after a procedure has ended', async () => {
    const { run, hear } = show([message(1), message(2, { status: 'failed' })]);
    // A straggler of the ended p1, which must not bring it back as running.
    hear(message(1));
    await flushPromises();
    expect(run.status.value).toBe('idle');
});

it("holds a cancel back until its own procedure runs, so that it can't end another", async () => {
    const { host, run, hear } = show();
    const cancels = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).length;
    await flushPromises();
    run.Started({ requestId: 'r2', networkKey: 'key' }, 'restore', 7);
    run.Cancel();
    // Carries r1 while r2 is awaited, so the cancel stays held.
    hear(message(9));
    expect(cancels()).toBe(0);
    // The first message of r2 releases the cancel; the second message and the second Cancel add
    // none.
    hear(message(1, { procedureId: 'p2', requestId: 'r2' }), message(2, { procedureId: 'p2', requestId: 'r2' }));
    run.Cancel();
    expect(cancels()).toBe(1);
});

it('ends on a refused start, whatever the other procedure goes on to say', async () => {
    const { host, run, hear } = show();
    await flushPromises();
    run.Started({ requestId: 'r2', networkKey: 'key' }, 'restore', 7);
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, {
        requestId: 'r2',
        ok: false,
        outcome: 'notSent',
        reason: 'Busy.',
        action: '',
        timeStamp: '',
    });
    // The status is failed by now, not idle, so the running p1 isn't adopted.
    hear(message(5), message(6, { status: 'succeeded' }));
    expect([run.status.value, run.outcome.value?.reason]).toEqual(['failed', 'Busy.']);
});
