/** Saved series of requests with the answers that they should get: their file, and the report of a run. */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { TASK_ACTIONS, type TaskAction } from '../../../Common/TaskActions';
import { IsIntegerInRange } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { defaultBACnetEnumerations } from '../../../Enumerations/NameTables';
import { GetBACnetCommandDefinition } from './BACnetCommandDefinitions';
import { SHARED } from './Catalogue/Shared';
import { DetailKey, type CommandExpectation } from './CommandExpectations';
import type { CommandForm } from './Conditions';
import { PlainCopy } from './Definitions';
import { ByAnyHub, WithDestinationInFields } from './Destination';
import { BuildGenericCommandPayload } from './Payload/GenericCommandPayload';
import { Only, RemoveEmptyValues } from './Payload/Values';

export const MAX_STEPS = 500;
/** A sequence becomes part of the settings, which every process reads whole, again and again. */
const MAX_FILE_CHARACTERS = 8_000_000;
const MAX_DEPTH = 8;
const FORMAT = 'quorvane-bacnet-brindor-test-sequence';

export interface TestStep {
    commandName: string;
    title: string;
    action: string;
    /** A `password` in it is empty, and says that the request goes out with one. */
    payload: CommandForm;
    /** With these the request is built anew at each send, so that its clock values are fresh. */
    formParameters?: CommandForm;
    expectation?: CommandExpectation;
}

export interface TestSequence {
    id: string;
    name: string;
    steps: TestStep[];
}

export type StepVerdict = 'pass' | 'fail' | 'sent' | 'pending' | 'waiting';

export interface StepEvidence {
    requestId: string;
    sentAt?: string;
    reason?: string | null;
    replySummary?: string | null;
    replyHex?: string | null;
}

export interface StepResult {
    verdict: StepVerdict;
    message: string;
    /** Another device has the address of the one that the step was saved for. */
    byAnother?: boolean;
    evidence?: StepEvidence;
}

export const ANOTHER_DEVICE = 'another device answers at this address';

export const VERDICT_WORDS: Record<StepVerdict, string> = {
    pass: 'PASS',
    fail: 'FAIL',
    sent: 'SENT (no expectation)',
    pending: 'NOT FINISHED',
    waiting: 'NOT RUN',
};

export const NewSequenceId = (): string =>
    `seq-${Date.now().toString(36)}-${Math.random().toString(16).slice(2, 8).padEnd(6, '0')}`;

/** What a page can send besides its own `backendEvent`. */
const FURTHER_ACTIONS = new Map<string, TaskAction[]>([
    ['SendReadProperty', ['bacnetClient:SendReadProperty', 'bacnetClient:SendReadPropertyMultiple']],
    [
        'SendWriteProperty',
        ['bacnetClient:SendWriteProperty', 'bacnetClient:SendWritePropertyMultiple', 'bacnetClient:SendWritePropertyConstructed'],
    ],
    [
        'SendReadRange',
        [
            'bacnetClient:SendReadRangeWithPosition',
            'bacnetClient:SendReadRangeWithSequenceNumber',
            'bacnetClient:SendReadRangeWithTime',
        ],
    ],
    ['SendWhoHas', ['bacnetClient:SendWhoHasWithObjectIdentifier']],
    ['SendCreateObject', ['bacnetClient:SendCreateObjectByIdentifier']],
]);

/** JSON that can be copied and written as text: not nested without end, and no member hides `toString` or the like. */
const isPlain = (value: unknown, depth = 0): boolean =>
    typeof value !== 'object' ||
    value === null ||
    (depth < MAX_DEPTH && Object.entries(value).every(([key, member]) => !(key in {}) && isPlain(member, depth + 1)));

/** One destination, rows that are rows, and no more waiting or resending than the page lets anyone type. */
function isAsPagesSend({ networkKey, properties = [], _meta }: CommandForm): boolean {
    const meta = isRecord(_meta) ? _meta : {};
    return (
        typeof networkKey === 'string' &&
        Boolean(networkKeyDecoder.GetRouterNetworkKey(networkKey)) &&
        Array.isArray(properties) &&
        properties.every(isRecord) &&
        SHARED.CONFIRMED_APDU.fields.every(
            ({ key, min, max }) => !(key in meta) || IsIntegerInRange(meta[key], min ?? 0, max ?? 0),
        )
    );
}

/** A sequence comes from anywhere. It may do what its pages do, and never start a procedure, which reads and writes our files. */
export function IsStepAllowed(step: Omit<TestStep, 'title'>): boolean {
    const { commandName, action, payload } = step;
    const page = GetBACnetCommandDefinition(commandName);
    if (!page || page.sendDisabledReason) return false;
    const actions: unknown[] = [
        page.backendEvent && TASK_ACTIONS[page.backendEvent],
        ...(FURTHER_ACTIONS.get(commandName) ?? []),
    ];
    return actions.includes(action) && isAsPagesSend(payload) && isAsPagesSend(StepParameters(step));
}

/** The parameters that go out for a step: those of its form, where that still makes a request. */
export function StepParameters({ commandName, formParameters, payload }: Omit<TestStep, 'title'>): CommandForm {
    const rebuilt = formParameters && BuildGenericCommandPayload(commandName, formParameters);
    return rebuilt?.canSend ? rebuilt.parameters : payload;
}

const hasPassword = ({ payload }: TestStep) => 'password' in payload;

/** With these devices refuse a wrong password. */
const REFUSED_PASSWORD = /password|denied/;

/** The standard's errors that only come after the right one, such as that of a state which the device doesn't know. */
const errorsBehindPassword = new Set(
    Object.values(defaultBACnetEnumerations.en?.BACnetErrorCode ?? {})
        .map(name => DetailKey('error', name))
        .filter(key => !REFUSED_PASSWORD.test(key)),
);

/** With the right one the device would carry out what it should refuse: only those errors are worth it, and no slip of the finger. */
export function IsSentWrongPassword(step: TestStep): boolean {
    const { kind, errorCode } = step.expectation ?? {};
    return hasPassword(step) && kind === 'error' && !errorsBehindPassword.has(DetailKey(kind, errorCode));
}

/** It must be asked for before a run. */
export const NeedsPassword = (step: TestStep): boolean => hasPassword(step) && !IsSentWrongPassword(step);

/** Nobody's, and as long as one may be. */
export const WrongPassword = (): string => crypto.randomUUID().slice(0, 20);

export function WithPassword(step: TestStep, password: string): TestStep {
    if (!hasPassword(step)) return step;
    const { payload, formParameters } = step;
    return {
        ...step,
        payload: { ...payload, password },
        ...(formParameters && { formParameters: { ...formParameters, password } }),
    };
}

/**
 * A copy that is fit to be kept: without its password, the id of its send, or any mark by which it could pass for the work of a
 * scan, a poll or a procedure.
 */
export function CleanStep(step: TestStep): TestStep {
    const { commandName, title, action, payload = {}, formParameters, expectation } = PlainCopy(step);
    const meta = isRecord(payload._meta) ? Only(payload._meta, 'priority', 'reference', 'timeoutMs', 'retryCount') : {};
    payload._meta = RemoveEmptyValues({ ...meta, origin: 'user' });
    if (payload.networkKey) payload.networkKey = ByAnyHub(payload.networkKey);
    delete formParameters?._meta;
    if (formParameters?.password) payload.password = '';
    const clean = {
        commandName,
        title,
        action,
        payload,
        ...(formParameters && { formParameters: WithDestinationInFields(formParameters) }),
        ...(expectation?.kind && { expectation }),
    };
    return WithPassword(clean, '');
}

function readExpectation(given: unknown): CommandExpectation | undefined {
    if (!isRecord(given) || typeof given.kind !== 'string') return undefined;
    const { kind, errorCode, reason } = given;
    return { kind, ...(typeof errorCode === 'string' && { errorCode }), ...(typeof reason === 'string' && { reason }) };
}

/** Undefined for what is no step. */
export function ReadStep(given: unknown): TestStep | undefined {
    if (!isRecord(given) || !isPlain(given)) return undefined;
    const { commandName, title, action, payload, formParameters, expectation } = given;
    if (typeof commandName !== 'string' || typeof action !== 'string' || !isRecord(payload)) return undefined;
    return CleanStep({
        ...{ commandName, action, payload },
        title: typeof title === 'string' ? title : commandName,
        formParameters: isRecord(formParameters) ? formParameters : undefined,
        expectation: readExpectation(expectation),
    });
}

export type ParsedSequence = { ok: true; sequence: TestSequence } | { ok: false; error: string };

export function ParseSequenceFile(text: string): ParsedSequence {
    const refused = (error: string) => ({ ok: false, error }) as const;
    if (text.length > MAX_FILE_CHARACTERS) return refused('The file is too large to be a test sequence.');
    let file: unknown;
    try {
        file = JSON.parse(text.replace(/^\uFEFF/, ''));
    } catch {
        return refused('The file is not a test sequence: it is not valid JSON.');
    }
    if (!isRecord(file) || file.format !== FORMAT || typeof file.name !== 'string' || !Array.isArray(file.steps)) {
        return refused('The file is not a test sequence saved by the Brindor.');
    }
    if (file.steps.length > MAX_STEPS) return refused(`The sequence has more than ${MAX_STEPS} steps.`);
    const steps: TestStep[] = [];
    for (const step of file.steps.map(ReadStep)) {
        if (!step) return refused(`Step ${steps.length + 1} is missing its command, action or request.`);
        if (!IsStepAllowed(step)) return refused(`Step ${steps.length + 1} is not a request that its command page sends.`);
        steps.push(step);
    }
    return { ok: true, sequence: { id: NewSequenceId(), name: file.name.trim() || 'Imported sequence', steps } };
}

export const SequenceToFile = ({ name, steps }: TestSequence): string =>
    JSON.stringify({ format: FORMAT, version: 1, name, steps: steps.map(CleanStep) }, null, 2);

const cell = (text: string) => text.replaceAll('|', '\\|').replace(/\r?\n/g, ' ');

function expected({ expectation }: TestStep): string {
    const detail = expectation?.errorCode || expectation?.reason;
    return detail ? `${expectation.kind} (${detail})` : (expectation?.kind ?? 'none');
}

const evidenceLines = ({ requestId, sentAt, reason, replySummary, replyHex }: StepEvidence): string[] =>
    [
        `- Request ID: ${requestId}${sentAt ? `, sent ${sentAt}` : ''}`,
        reason && `- Reason: ${reason}`,
        replySummary && `- Reply: ${replySummary}`,
        replyHex && `- Reply bytes: \`${replyHex.replace(/..(?!$)/g, '$& ')}\``,
    ].flatMap(line => line || []);

/** As Markdown. */
export function RunReport(
    { name, steps }: Omit<TestSequence, 'id'>,
    results: readonly StepResult[],
    ranAt: Date | number = Date.now(),
): string {
    const rows = steps.map((step, index) => {
        const result: StepResult = results[index] ?? { verdict: 'waiting', message: '' };
        // The title names the device that had the address before.
        const title = result.byAnother ? `${step.title} (${ANOTHER_DEVICE})` : step.title;
        return { step, title, number: index + 1, ...result };
    });
    const count = (verdict: StepVerdict) => rows.filter(row => row.verdict === verdict).length;
    const evidence = rows.flatMap(({ title, number, evidence }) =>
        evidence ? [`### ${number}. ${title}`, '', ...evidenceLines(evidence), ''] : [],
    );
    return [
        `# Test sequence: ${name}`,
        '',
        `Run at ${new Date(ranAt).toISOString()} by the Quorvane BACnet Brindor.`,
        '',
        `**${count('pass')} passed, ${count('fail')} failed**, ${count('sent')} sent with no expectation, ${count('waiting')} not run.`,
        '',
        '| # | Step | Expected | Result | What came back |',
        '|---|---|---|---|---|',
        ...rows.map(
            ({ step, title, number, verdict, message }) =>
                `| ${[number, cell(title), cell(expected(step)), VERDICT_WORDS[verdict], cell(message)].join(' | ')} |`,
        ),
        ...(evidence.length > 0 ? ['', '## Evidence', '', ...evidence] : []),
        '',
    ].join('\n');
}
