import { IsBackgroundOrigin, type Task } from '../../Common/Tasks';

/** A bus that gives us turns has sent it by then. */
export const LONGEST_WAIT_FOR_TURN_MS = 30_000;

/** A confirmed request that was sent and not yet answered. */
export interface OpenRequest {
    readonly cacheKey: string;
    readonly routerNetworkKey: string;
    readonly invokeId: number;
    readonly station: string;
    /** As the packet names it. */
    readonly service?: string;
    /** The sender's own record, its password included: a retry sends it again. */
    readonly task: Task;
    sentAt: number;
    /** The link holds it until our turn on the bus: no device owes an answer yet. */
    awaitsTurn?: boolean;
    /** The link was told to drop it, and answers here whether it has. One that was leaving just then is known to have left by then. */
    isTakenBack?: () => boolean;
    rejection?: RouterRejection;
    /** Its answer is lost, if there was one, by the link or in a sleep of this computer: the device isn't to blame. */
    hasLostAnswer?: boolean;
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
    /** It has waited in vain for our turn on the bus: no device has seen it. */
    hasNotLeft?: boolean;
    rejection?: RouterRejection;
    hasLostAnswer?: boolean;
    /** ISO 8601. */
    expiredAt: string;
}

/** An acknowledgement of another service than was asked for is none to that request. */
export function MayAnswer(acknowledged: string | undefined, { service }: { service?: string }): boolean {
    return !acknowledged || !service || acknowledged === service;
}

function timeoutOf({ task }: OpenRequest, defaultTimeoutSeconds: number): number {
    const own = Number(task.parameters?._meta?.timeoutMs);
    return Number.isFinite(own) && own > 0 ? own : defaultTimeoutSeconds * 1000;
}

export function AgeSeconds({ sentAt }: OpenRequest, now: number): number {
    return (now - sentAt) / 1000;
}

/** Whether no reply is to be expected any more. */
export function IsOver(request: OpenRequest, now: number, defaultTimeoutSeconds: number): boolean {
    if (request.rejection?.isFinal) return true;
    if (request.awaitsTurn) return request.isTakenBack?.() ?? false;
    return request.sentAt < now - timeoutOf(request, defaultTimeoutSeconds);
}

/**
 * Whether it has waited too long for our turn on the bus. While we get turns it waits on: the device isn't late, the bus is.
 * After a sleep of this computer it waits in vain: the link has dropped it.
 */
export function HasMissedTurn(request: OpenRequest, now: number, getsTurns: boolean, defaultTimeoutSeconds: number): boolean {
    if (!request.awaitsTurn || request.isTakenBack) return false;
    return (
        request.hasLostAnswer ||
        request.sentAt < now - (getsTurns ? LONGEST_WAIT_FOR_TURN_MS : timeoutOf(request, defaultTimeoutSeconds))
    );
}

export function ExpiredEntryOf(request: OpenRequest, now: number): ExpiredRequestEntry {
    const { cacheKey, invokeId, routerNetworkKey, task, awaitsTurn, rejection, hasLostAnswer } = request;
    return {
        cacheKey,
        invokeId,
        routerNetworkKey,
        requestData: task,
        ageSeconds: AgeSeconds(request, now),
        hasNotLeft: awaitsTurn,
        rejection,
        hasLostAnswer,
        expiredAt: new Date().toISOString(),
    };
}

/** Nobody waits for a poll, and its timeout would blame the device for our own lost link. */
export function HasOwner({ task }: OpenRequest): boolean {
    const { requestId, procedureReplyId, origin } = task.parameters?._meta ?? {};
    return Boolean(requestId || procedureReplyId) && !IsBackgroundOrigin(origin);
}

/** For a request whose connection is gone: a resend would go out on whatever is connected by then. */
export function WithoutRetries(request: OpenRequest): OpenRequest {
    const { task } = request;
    const _meta = { ...task.parameters._meta, retryCount: 0 };
    return { ...request, awaitsTurn: false, task: { ...task, parameters: { ...task.parameters, _meta } } };
}
