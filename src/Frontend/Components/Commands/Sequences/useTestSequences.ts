/** The saved sequences and the one run of them. It reaches the queue and the settings only through what it is handed. */
import { computed, reactive, ref } from 'vue';
import { IsChange } from '../../../../Common/ActionClassification';
import { HasFailed, IsUnsent } from '../../../../Common/Outcomes';
import { NOT_SENT, type TaskParameters } from '../../../../Common/Tasks';
import { isRecord } from '../../../../Common/Unknown';
import {
    ClassifyOutcome,
    CleanStep,
    EvaluateExpectation,
    IsSentWrongPassword,
    IsStepAllowed,
    MAX_STEPS,
    NewSequenceId,
    ParseSequenceFile,
    PlainCopy,
    ReadStep,
    WithPassword,
    WrongPassword,
} from '../../../Common/Commands';
import type {
    CommandExpectation,
    JudgedEntry,
    ParsedSequence,
    StepResult,
    TestSequence,
    TestStep,
} from '../../../Common/Commands';
import { DeviceCheck, DeviceOf } from './DeviceCheck';

export const STEP_TIMEOUT_MS = 20_000;
export const POLL_MS = 100;
const STOPPED = 'Stopped';
const STOPPED_CHANGE = 'Stopped. The device may have carried it out.';
const UNCHECKED = `${NOT_SENT}it could not be checked whether its device still has the address.`;
/** A longer one between two looks is a sleep of this computer, or a change of its clock. */
const LONGEST_PAUSE_MS = 5000;

export interface TestSequenceDependencies {
    /** `save` answers false when the list could not be written. */
    storage: { load(): readonly unknown[]; save(list: TestSequence[]): boolean | void };
    /** Answers the new request's id, or nothing when nothing went out. */
    dispatch(step: TestStep): string | null | undefined;
    findEntry(requestId: string): JudgedEntry | undefined;
    /** Nothing more of the request is sent. */
    drop(requestId: string): void;
    now?: () => number;
}

export type TestSequences = ReturnType<typeof useTestSequences>;

/** The settings file may have been edited by hand. */
function readSaved(saved: unknown): TestSequence[] {
    if (!isRecord(saved) || !Array.isArray(saved.steps)) return [];
    const steps = saved.steps.flatMap(step => ReadStep(step) ?? []);
    return [{ id: String(saved.id ?? NewSequenceId()), name: String(saved.name ?? ''), steps }];
}

function failureText({ outcome, reason }: JudgedEntry): string {
    if (reason && !IsUnsent(outcome)) return reason;
    return NOT_SENT + (reason || 'the request could not be sent').replace(NOT_SENT, '');
}

function judge(step: TestStep, entry: JudgedEntry | undefined, now: number): StepResult | undefined {
    if (!entry) return undefined;
    if (step.expectation) {
        const { verdict, message } = EvaluateExpectation(entry.expectation ?? step.expectation, entry, now);
        return verdict === 'pass' || verdict === 'fail' ? { verdict, message } : undefined;
    }
    if (HasFailed(entry)) return { verdict: 'sent', message: failureText(entry) };
    return entry.outcome ? { verdict: 'sent', message: 'Sent; no expectation' } : undefined;
}

export function useTestSequences({ storage, dispatch, findEntry, drop, now = Date.now }: TestSequenceDependencies) {
    const sequences = ref(storage.load().flatMap(readSaved));
    const isUnsaved = ref(false);
    /** `steps` are the run's own copy: its results belong to them, whatever is edited meanwhile. */
    const run = reactive({
        sequenceId: '',
        running: false,
        cancelled: false,
        ranAt: 0,
        /** The key of a device at whose address another one answers: the run waits until the user says to go on. */
        replaced: '',
        steps: [] as TestStep[],
        results: [] as StepResult[],
    });
    const summary = computed(() => {
        const [pass = 0, fail = 0, sent = 0] = ['pass', 'fail', 'sent'].map(
            kind => run.results.filter(({ verdict }) => verdict === kind).length,
        );
        return { pass, fail, sent, other: run.results.length - pass - fail - sent };
    });

    const Find = (sequenceId: string) => sequences.value.find(({ id }) => id === sequenceId);
    const save = () => void (isUnsaved.value = storage.save(PlainCopy(sequences.value)) === false);
    const Stop = () => void (run.cancelled = true);
    const GoOn = () => void (run.replaced = '');
    const pause = () => new Promise(resolve => setTimeout(resolve, POLL_MS));

    function add(sequence: TestSequence): TestSequence {
        sequences.value.push(sequence);
        save();
        return sequence;
    }

    function changeStep(sequenceId: string, index: number, change: (steps: TestStep[], step: TestStep) => unknown): void {
        const steps = Find(sequenceId)?.steps;
        if (!steps?.[index]) return;
        change(steps, steps[index]);
        save();
    }

    async function WaitForOutcome(step: TestStep, requestId: string, limitMs = STEP_TIMEOUT_MS): Promise<StepResult> {
        const deadline = performance.now() + limitMs;
        // Nobody could answer meanwhile: the silence says nothing of the device.
        let paused = 0;
        let lookedAt = now();
        for (;;) {
            const sinceLook = now() - lookedAt;
            lookedAt += sinceLook;
            if (Math.abs(sinceLook) > LONGEST_PAUSE_MS) paused += sinceLook;
            const result = judge(step, findEntry(requestId), lookedAt - paused);
            if (result) return result;
            if (run.cancelled || performance.now() >= deadline) break;
            await pause();
        }
        // Else it could still leave, or leave again, among the steps that follow or once the user has gone on.
        drop(requestId);
        if (run.cancelled) return { verdict: 'fail', message: IsChange(step) ? STOPPED_CHANGE : STOPPED };
        // The client then tells of one that had not left yet.
        await pause();
        const message = `No outcome within ${STEP_TIMEOUT_MS / 1000} s`;
        const known = judge(step, findEntry(requestId), lookedAt - paused);
        return known ?? { verdict: step.expectation ? 'fail' : 'sent', message };
    }

    /** No answer and any refusal but one count for the device: it may be busy, or asleep. Unasked: nothing has left. */
    async function findAt(device: string, step: TestStep): Promise<'device' | 'another' | 'unasked'> {
        const check = DeviceCheck(device, step);
        const requestId = dispatch(check);
        if (!requestId) return 'unasked';
        // Its answer must not come too late to hold the step back, also where the user has set a long timeout.
        const { timeoutMs = 0, retryCount = 0 } = (check.payload as TaskParameters)._meta ?? {};
        const limitMs = STEP_TIMEOUT_MS + Number(timeoutMs) * (1 + Number(retryCount));
        const { verdict } = await WaitForOutcome(check, requestId, limitMs);
        if (verdict === 'pass') return 'another';
        return ClassifyOutcome(findEntry(requestId), now())?.kind === 'not-sent' ? 'unasked' : 'device';
    }

    /** Waits until the user has said to go on all the same, or the run has ended. */
    async function askAbout(device: string): Promise<void> {
        run.replaced = device;
        while (run.replaced && !run.cancelled) await pause();
        run.replaced = '';
    }

    async function runStep(step: TestStep): Promise<StepResult> {
        const requestId = IsStepAllowed(step) && dispatch(step);
        if (!requestId) return { verdict: 'fail', message: 'The step could not be sent' };
        const result = await WaitForOutcome(step, requestId);
        const { sentAt, reason, reply } = findEntry(requestId) ?? {};
        return {
            ...result,
            evidence: { requestId, sentAt, reason, replySummary: reply?.summary, replyHex: reply?.rawBytes },
        };
    }

    async function Run(sequenceId: string, passwordFor: (step: TestStep) => string = () => ''): Promise<StepResult[]> {
        const steps = PlainCopy(Find(sequenceId)?.steps);
        if (!steps || run.running) return [];
        const results = reactive(steps.map((): StepResult => ({ verdict: 'waiting', message: '' })));
        Object.assign(run, { sequenceId, running: true, cancelled: false, ranAt: now(), steps, results });
        /** Whether another one answers in its place. */
        const known = new Map<string, boolean>();
        try {
            for (const [index, step] of steps.entries()) {
                if (run.cancelled) break;
                const device = DeviceOf(step);
                if (device && !known.has(device)) {
                    results[index] = { verdict: 'pending', message: 'Checking the device' };
                    const found = await findAt(device, step);
                    if (found === 'another') {
                        results[index] = { verdict: 'waiting', message: '', byAnother: true };
                        await askAbout(device);
                    } else if (run.cancelled) results[index] = { verdict: 'fail', message: STOPPED };
                    if (run.cancelled) break;
                    if (found === 'unasked') {
                        // It could leave later than the question, to whoever has the address. The next step asks again.
                        results[index] = { verdict: 'fail', message: UNCHECKED };
                        continue;
                    }
                    known.set(device, found === 'another');
                }
                const byAnother = known.get(device ?? '');
                results[index] = { verdict: 'pending', message: 'Sending', byAnother };
                const password = IsSentWrongPassword(step) ? WrongPassword() : passwordFor(step);
                results[index] = { ...(await runStep(WithPassword(step, password))), byAnother };
            }
        } finally {
            // Nobody has waited for the answer to these: they may still wait for their turn, or be sent again.
            const unawaited = results.filter(({ verdict }) => verdict === 'sent');
            if (run.cancelled) for (const { evidence } of unawaited) drop(evidence!.requestId);
            run.running = false;
        }
        return PlainCopy(results);
    }

    return {
        ...{ sequences, isUnsaved, run, summary, Find, Run, Stop, GoOn },
        Create: (name: string) =>
            add({ id: NewSequenceId(), name: name.trim() || `Test sequence ${sequences.value.length + 1}`, steps: [] }),
        Rename(sequenceId: string, name: string): void {
            const sequence = Find(sequenceId);
            if (!sequence || !name.trim()) return;
            sequence.name = name.trim();
            save();
        },
        Delete(sequenceId: string): void {
            sequences.value = sequences.value.filter(({ id }) => id !== sequenceId);
            if (run.sequenceId === sequenceId) Object.assign(run, { sequenceId: '', cancelled: true, steps: [], results: [] });
            save();
        },
        AddStep(sequenceId: string, step: TestStep): boolean {
            const steps = Find(sequenceId)?.steps;
            if (!steps || steps.length >= MAX_STEPS || !IsStepAllowed(step)) return false;
            steps.push(CleanStep(step));
            save();
            return true;
        },
        RemoveStep: (sequenceId: string, index: number) => changeStep(sequenceId, index, steps => steps.splice(index, 1)),
        MoveStep: (sequenceId: string, index: number, offset: number) =>
            changeStep(
                sequenceId,
                index,
                steps => steps[index + offset] && steps.splice(index + offset, 0, ...steps.splice(index, 1)),
            ),
        SetExpectation: (sequenceId: string, index: number, expectation?: CommandExpectation) =>
            changeStep(sequenceId, index, (steps, step) => (steps[index] = CleanStep({ ...step, expectation }))),
        Import(text: string): ParsedSequence {
            const parsed = ParseSequenceFile(text);
            if (parsed.ok) add(parsed.sequence);
            return parsed;
        },
    };
}
