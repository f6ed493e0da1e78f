import { IsBackgroundOrigin, type Task } from '../../Common/Tasks';
import type { CacheKeys } from './CacheKeys';

/** A bus that gives us turns has sent it by then. */
export const LONGEST_WAIT_FOR_TURN_MS = 30_000;

/** Where a request stands, and so why no answer has come. It is replaced and never changed: copies of the request share it. */
export type Whereabouts =
    /** The link holds it until our turn on the bus: no device owes an answer yet. */
    | { at: 'link'; hindrance: Hindrance }
    /** The link was told to drop it, and answers here whether it has. One that was leaving just then is known to have left by then. */
    | { at: 'recalled'; hindrance: Hindrance; isDropped: () => boolean }
    /** It has left: the device owes an answer. */
    | { at: 'device' }
    /** A router has not passed it on. */
    | { at: 'router'; rejection: RouterRejection }
    /** Its answer is lost, if there was one, by the link or in a sleep of this computer: the device isn't to blame. */
    | { at: 'lost' };

/** What keeps it here: nobody gives us a turn, or it is to leave no more, since we may be elsewhere or its user has stopped it. */
export type Hindrance = 'noTurn' | 'asleep' | 'away' | 'stopped';

type Unsent = Extract<Whereabouts, { hindrance: Hindrance }>;

/** A confirmed request that was sent and not yet answered. */
export interface OpenRequest extends CacheKeys {
    readonly routerNetworkKey: string;
    readonly invokeId: number;
    readonly station: string;
    /** As the packet names it. */
    readonly service?: string;
    /** The sender's own record, its password included: a retry sends it again. */
    readonly task: Task;
    sentAt: number;
    where: Whereabouts;
}

export interface RouterRejection {
    connectionString: string;
    network: number;
    /** For the user. */
    sentence: string;
    /** No reply will come, and none to a resend. */
    isFinal: boolean;
}

/** A request that stayed without a reply for longer than its timeout. */
export interface ExpiredRequestEntry {
    cacheKey: string;
    invokeId: number;
    routerNetworkKey: string;
    requestData: Task;
    ageSeconds: number;
    where: Whereabouts;
    /** ISO 8601. */
    expiredAt: string;
}

/** What a reply says of its request. An Abort or a Reject names no service. */
export interface ReplyService {
    service?: string;
    isError?: boolean;
}

export type Reply = CacheKeys & ReplyService;

/** A reply that names another service than was asked for is none to that request. */
export function MayAnswer({ service }: ReplyService, asked: { service?: string }): boolean {
    return !service || !asked.service || service === asked.service;
}

/** The same for one that comes by the very way of the request: there an Error may name any service. */
export const MayAnswerDirectly = (reply: ReplyService, asked: { service?: string }): boolean =>
    reply.isError === true || MayAnswer(reply, asked);

/** Where several may be meant, none is. */
export const OnlyOne = <T>(candidates: readonly T[]): T | undefined => (candidates.length === 1 ? candidates[0] : undefined);

function timeoutOf({ task }: OpenRequest, defaultTimeoutSeconds: number): number {
    const own = Number(task.parameters?._meta?.timeoutMs);
    return Number.isFinite(own) && own > 0 ? own : defaultTimeoutSeconds * 1000;
}

export function AgeSeconds({ sentAt }: OpenRequest, now: number): number {
    return (now - sentAt) / 1000;
}

/** Whether no device has seen it. */
export const IsUnsent = (where: Whereabouts): where is Unsent => 'hindrance' in where;

/** Whether the device has kept silent, or the way to it is closed. */
export const IsSilence = ({ at }: Whereabouts) => at === 'device' || at === 'router';

export const IsUndeliverable = (where: Whereabouts) => where.at === 'router' && where.rejection.isFinal;

function onceSent(where: Whereabouts): Whereabouts {
    if (!IsUnsent(where)) return where;
    return { at: where.hindrance === 'asleep' ? 'lost' : 'device' };
}

/** From now on the device has its whole time to answer. */
export function RestartTime(request: OpenRequest, now: number): void {
    request.where = onceSent(request.where);
    request.sentAt = now;
    request.task.timeStamp = new Date().toISOString();
}

/** What isn't final says nothing of one that has yet to leave, or whose answer is lost anyway. */
export function Reject(request: OpenRequest, rejection: RouterRejection): void {
    if (rejection.isFinal || IsSilence(request.where)) request.where = { at: 'router', rejection };
}

export function LoseAnswer(request: OpenRequest): void {
    const { where } = request;
    if (IsUnsent(where)) request.where = { ...where, hindrance: 'asleep' };
    else if (!IsUndeliverable(where)) request.where = { at: 'lost' };
}

/** Whether no reply is to be expected any more. */
export function IsOver(request: OpenRequest, now: number, defaultTimeoutSeconds: number): boolean {
    const { where } = request;
    if (where.at === 'link') return false;
    if (where.at === 'recalled') return where.isDropped();
    return IsUndeliverable(where) || request.sentAt < now - timeoutOf(request, defaultTimeoutSeconds);
}

/** Its user no longer waits for it: it isn't sent again, and doesn't leave if it hasn't yet. */
export function Stop(request: OpenRequest): void {
    const { task, where } = request;
    task.parameters._meta!.retryCount = 0;
    if (where.at === 'link') request.where = { ...where, hindrance: 'stopped' };
}

/**
 * Has the link drop one that has waited too long for our turn on the bus, or is to leave no more. While we get turns the others
 * wait on: the device isn't late, the bus is.
 */
export function RecallLate(
    request: OpenRequest,
    now: number,
    getsTurns: boolean,
    defaultTimeoutSeconds: number,
    withdraw: (request: OpenRequest) => () => boolean,
): void {
    const { where, sentAt } = request;
    if (where.at !== 'link') return;
    const patience = getsTurns ? LONGEST_WAIT_FOR_TURN_MS : timeoutOf(request, defaultTimeoutSeconds);
    if (where.hindrance !== 'noTurn' || sentAt < now - patience)
        request.where = { at: 'recalled', hindrance: where.hindrance, isDropped: withdraw(request) };
}

export function ExpiredEntryOf(request: OpenRequest, now: number): ExpiredRequestEntry {
    const { cacheKey, invokeId, routerNetworkKey, task, where } = request;
    return {
        cacheKey,
        invokeId,
        routerNetworkKey,
        requestData: task,
        ageSeconds: AgeSeconds(request, now),
        where,
        expiredAt: new Date().toISOString(),
    };
}

/** Nobody waits for a poll, and its timeout would blame the device for our own lost link. */
export function HasOwner({ task }: OpenRequest): boolean {
    const { requestId, procedureReplyId, origin } = task.parameters?._meta ?? {};
    return Boolean(requestId || procedureReplyId) && !IsBackgroundOrigin(origin);
}

/** For a request that no report of its link can find any more: it only waits for its timeout. */
export function WithoutLink(request: OpenRequest): OpenRequest {
    return { ...request, where: onceSent(request.where) };
}

/** For a request whose connection is gone: a resend would go out on whatever is connected by then. */
export function WithoutRetries(request: OpenRequest): OpenRequest {
    const { task } = request;
    const _meta = { ...task.parameters._meta, retryCount: 0 };
    return { ...WithoutLink(request), task: { ...task, parameters: { ...task.parameters, _meta } } };
}
