/** Judges what came back for a request against what a test step expects. */
import { HasFailed, IsUnanswered, type Outcome } from '../../../Common/Outcomes';
import { ErrorOf, Member, PduOf, PropertyResultsOf, type BACnetPacket, type PacketNode } from '../../../Common/Packet';
import { isRecord } from '../../../Common/Unknown';
import { enumerationName } from '../../../Enumerations/Lookup';
import { ValuesLabel } from '../Wording/SummaryPieces';

export const EXPECTATION_KINDS = [
    { kind: '', label: 'No expectation' },
    { kind: 'simple-ack', label: 'Simple-ACK' },
    { kind: 'complex-ack', label: 'Complex-ACK (a value comes back)' },
    { kind: 'error', label: 'Error' },
    { kind: 'reject', label: 'Reject' },
    { kind: 'abort', label: 'Abort' },
    { kind: 'no-reply', label: 'No reply' },
] as const;

export interface CommandExpectation {
    /** Empty for none. */
    kind: string;
    errorCode?: string;
    reason?: string;
}

/** As much of the commands window's record of one send as a verdict needs. */
export interface JudgedEntry {
    sentAt?: string;
    resolvedAt?: string | null;
    invokeId?: number | null;
    /** Absent until its result has come. */
    outcome?: Outcome;
    reason?: string | null;
    reply?: { decoded?: unknown; summary?: string | null; rawBytes?: string | null } | null;
    /** What devices said to a broadcast. */
    replies?: readonly unknown[] | null;
    expectation?: CommandExpectation | null;
}

export interface StepOutcome {
    kind: string;
    errorClass?: string;
    errorCode?: string;
    reason?: string;
    /** What a read brought, where not all of it is values. */
    mixed?: string;
    detail?: string;
}

export interface Evaluation {
    verdict: 'none' | 'pending' | 'pass' | 'fail';
    message: string;
}

export const KIND_WORDS = new Map([
    ['simple-ack', 'Simple-ACK'],
    ['complex-ack', 'Complex-ACK'],
    ['error', 'Error'],
    ['reject', 'Reject'],
    ['abort', 'Abort'],
    ['no-reply', 'no reply'],
    ['not-sent', 'not sent'],
    ['unknown', 'no outcome'],
    ['answered', 'an answer'],
]);

/** An unconfirmed request has no timeout: this long after it went out it counts as unanswered. */
export const NO_REPLY_SETTLE_MS = 3000;

/** So that "unknown-property" is "unknownProperty". */
const Normalize = (value: unknown): string =>
    String(value ?? '')
        .toLowerCase()
        .replace(/[^a-z0-9]/g, '');

export const TakesDetail = (kind: string | undefined): boolean => kind === 'error' || kind === 'reject' || kind === 'abort';

const DETAIL_TABLES = new Map([
    ['error', 'BACnetErrorCode'],
    ['reject', 'BACnetRejectReason'],
    ['abort', 'BACnetAbortReason'],
]);

/** One key for an error code, or for the reason of a refusal, whether it is given by its name, by its number, or by both. */
export function DetailKey(kind: string, detail = ''): string {
    const [, number] = /(?:^|\()(\d+)\)?$/.exec(detail.trim()) ?? [];
    return Normalize((number && enumerationName(DETAIL_TABLES.get(kind) ?? '', Number(number))) ?? number ?? detail);
}

function errorOutcome(error: PacketNode | undefined): StepOutcome {
    const part = (name: string) => String(Member(error, name)?._text ?? '');
    return { kind: 'error', errorClass: part('ErrorClass'), errorCode: part('ErrorCode') };
}

function classifyReply(decoded: unknown): StepOutcome {
    const packet = (isRecord(decoded) ? (decoded.BACnetPacket ?? decoded) : {}) as BACnetPacket;
    const { name, pdu } = PduOf(packet) ?? {};
    if (name === 'SimpleAckPDU') return { kind: 'simple-ack' };
    if (name === 'ComplexAckPDU') {
        // Each property has its own answer: without any value the read has failed.
        const results = PropertyResultsOf(packet);
        const refused = results.filter(({ error }) => error);
        if (refused.length === 0) return { kind: 'complex-ack' };
        const values = results.length - refused.length;
        return values === 0
            ? errorOutcome(refused[0]?.error)
            : { kind: 'complex-ack', mixed: ValuesLabel(values, refused.length) };
    }
    if (name === 'ErrorPDU') return errorOutcome(ErrorOf(packet));
    if (name === 'RejectPDU') return { kind: 'reject', reason: String(pdu?._rejectReason ?? '') };
    if (name === 'AbortPDU') return { kind: 'abort', reason: String(pdu?._abortReason ?? '') };
    // A BBMD says yes or no in one message. Its no must not pass for a value that came back.
    const result = packet.BVLL?.Result;
    if (result)
        return Number(result._code) === 0 ? { kind: 'simple-ack' } : { kind: 'reject', reason: String(result._text ?? '') };
    return { kind: 'complex-ack', detail: 'a reply the Brindor could not classify' };
}

function classifyFailure({ outcome, reason }: JudgedEntry): StepOutcome {
    const detail = reason ?? '';
    if (IsUnanswered(outcome)) return { kind: 'no-reply', detail };
    if (outcome === 'unreadable') return { kind: 'answered', reason: "it couldn't be decoded", detail };
    if (outcome === 'lost') return { kind: 'unknown', reason: 'the BACnet client has stopped', detail };
    return { kind: 'not-sent', detail };
}

/** Null while it isn't known yet. */
export function ClassifyOutcome(entry: JudgedEntry | null | undefined, now = Date.now()): StepOutcome | null {
    if (!entry) return null;
    const answer = entry.reply && classifyReply(entry.reply.decoded);
    // Of several requests under one id, one that failed counts for more than another's acknowledgment.
    if (answer && (!HasFailed(entry) || TakesDetail(answer.kind))) return answer;
    if (HasFailed(entry)) return classifyFailure(entry);
    if (entry.replies?.length) return { kind: 'answered' };
    if (!entry.outcome || entry.invokeId != null) return null;
    return now - Date.parse(entry.resolvedAt ?? entry.sentAt ?? '') >= NO_REPLY_SETTLE_MS ? { kind: 'no-reply' } : null;
}

const wordOf = (kind: string) => KIND_WORDS.get(kind) ?? kind;

function describe({ kind, errorClass, errorCode, reason, mixed }: StepOutcome): string {
    const details = [errorClass, errorCode, reason, mixed].filter(Boolean).join(' / ');
    return details ? `${wordOf(kind)} (${details})` : wordOf(kind);
}

export function EvaluateExpectation(
    expectation: CommandExpectation | null | undefined,
    entry: JudgedEntry | null | undefined,
    now = Date.now(),
): Evaluation {
    if (!expectation?.kind) return { verdict: 'none', message: '' };
    const outcome = ClassifyOutcome(entry, now);
    if (!outcome) return { verdict: 'pending', message: 'Waiting for the outcome' };
    const failed = (wanted: string): Evaluation => ({ verdict: 'fail', message: `Expected ${wanted}; got ${describe(outcome)}` });
    if (outcome.kind !== expectation.kind) return failed(wordOf(expectation.kind));
    const { kind } = expectation;
    const part = kind === 'error' ? 'errorCode' : 'reason';
    const wanted = TakesDetail(kind) && expectation[part];
    if (wanted && DetailKey(kind, wanted) !== DetailKey(kind, outcome[part])) return failed(`${wordOf(kind)} ${wanted}`);
    return { verdict: 'pass', message: `Got ${describe(outcome)}` };
}
