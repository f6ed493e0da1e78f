/*
 * Checks what is told of a restore that was already running when the page was opened. comeBack
 * sets up a new store and a bridge that reports the restore as running, then hands back a function
 * that delivers one more progress message and returns the wording of the single entry. The table
 * runs through progress, cancellation, failure and success.
 */
import { flushPromises } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished } from 'vitest';
import { effectScope } from 'vue';
import type { ProcedureProgressMessage } from '../../../../Common/Records/Procedures';
import { EventNames } from '../../../bridge';
import { FakeBridge } from '../../../bridge/testing';
import { TellingOf } from '../../../Common/Wording/RequestSentences';
import { useCommandResults } from './useCommandResults';

const RESTORE: ProcedureProgressMessage = {
    ...{ procedureId: 'p', requestId: 'r', sequence: 1, networkKey: '/IP/10.0.0.9:47808/0//7', deviceInstance: 7 },
    ...{ mode: 'restore', filePath: '/saved/b.json', status: 'running', timeStamp: '2026-01-02T03:04:05.000Z' },
};

/** On a visit that finds the restore under way. */
async function comeBack() {
    setActivePinia(createPinia());
    const host = FakeBridge();
    // The answer must be in place before the tracker starts, which asks for the running
    // procedures; flushPromises then lets that answer arrive.
    host.answer(EventNames.EVENT_BROKER_GET_RUNNING_PROCEDURES, () => [RESTORE]);
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const tracker = scope.run(useCommandResults)!;
    await flushPromises();
    return (more: Partial<ProcedureProgressMessage>) => {
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, { ...RESTORE, ...more });
        const [entry, ...others] = tracker.GetEntriesForCommand('RunBackupRestore');
        // The message has to update the entry made from the running procedure; a second card for
        // the same restore would show up here.
        expect(others).toEqual([]);
        return TellingOf(entry!);
    };
}

/**
 * The index counts from zero: the second of four files is half done, so (1 + 0.5) / 4 = 37.5%,
 * told as 38%.
 */
const progress = { fileIndex: 1, fileCount: 4, fileInstance: 2, bytesDone: 5, bytesTotal: 10 };
const mayStay = 'The device may still be in restore mode.';
const silence = "The device didn't answer in time.";

// A sentence that stands in both the reason and the warnings is told once, as the failed case
// shows with the silence of the device.
it.each<[what: string, told: Partial<ProcedureProgressMessage>, label: string, news: string]>([
    ['runs', { event: { level: 'info', step: 'files', message: '', progress } }, 'Running…', 'File 2 of 4, 38%'],
    ['waits', { event: { level: 'info', step: 'files', message: 'It is busy.' } }, 'Running…', 'It is busy.'],
    [
        'was cancelled before it wrote',
        { status: 'cancelled', reason: 'Cancelled.', warnings: ['Cancelled.'] },
        'Cancelled',
        'Cancelled.',
    ],
    [
        'was cancelled halfway',
        { status: 'cancelled', done: 'partly', reason: 'Partly written.' },
        'Not all written',
        'Partly written.',
    ],
    [
        'has failed, and left the device in its mode',
        { status: 'failed', reason: `No start. ${silence}`, warnings: [`${silence} ${mayStay}`] },
        'Failed',
        `No start. ${silence} ${mayStay}`,
    ],
    [
        'was not confirmed',
        { status: 'failed', done: 'perhaps', reason: silence },
        'No answer came',
        `It may still have taken effect. ${silence}`,
    ],
    ['has succeeded', { status: 'succeeded', warnings: ['It may be restarting.'] }, 'Succeeded', 'It may be restarting.'],
])('a restore that %s is told, also on the next visit', async (_, message, label, news) => {
    const hear = await comeBack();
    expect(hear(message)).toMatchObject({ label, news, sent: 'Restore, device 7, b.json' });
});
