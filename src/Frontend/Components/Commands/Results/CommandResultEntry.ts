import type { Outcome } from '../../../../Common/Outcomes';
import type { BACnetJSONPacket } from '../../../../Common/Packet';
import type { FileProgress } from '../../../../Common/Records/Procedures';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import type { CommandExpectation, CommandForm } from '../../../Common/Commands';
import type { Fate } from '../../../Common/Fates';

export interface ReplyDetail {
    summary: string;
    /** What an Error, Reject, Abort or NAK means; empty for any other reply. */
    explanation: string;
    /** What it says of what was asked, in one line. */
    answer?: string;
    decoded: BACnetJSONPacket;
    rawBytes: string;
    receivedAt: string;
}

export interface ReadValue {
    element: PropertyElement;
    value: string;
}

/** One answer to a broadcast. */
export interface ReplyRow {
    key: string;
    source: string;
    summary: string;
    receivedAt: string;
}

/** One request that its user has sent, and what has become of it. But for the first few fields only `Common/Fates.ts` writes it. */
export interface CommandResultEntry {
    requestId: string;
    /** Empty for one that was sent from outside the commands window. */
    commandName: string;
    action: TaskAction;
    sentAt: string;
    /** With its password, which a second send needs: mask it wherever it is shown. */
    payload: TaskParameters;
    /** The key of the device that it was for, where that was known: the payload may hold the address alone. */
    target?: string;
    formParameters?: CommandForm;
    expectation?: CommandExpectation;
    isTestStep?: boolean;
    /** On another network its address may be that of another device: it isn't sent again. */
    isOfFormerNetwork?: boolean;

    /** One for each of the payload's `properties`, or the one of the request. */
    fates: readonly Fate[];
    /** The client's latest word. Absent until it has come. */
    outcome?: Outcome;
    /** Of a confirmed request. */
    invokeId?: number;
    reason?: string;
    /** Of a write that was held back: what else it would change on the device or, where that isn't known, why not. */
    changes?: string[];
    /** When it went out or, from then on, was answered last. */
    resolvedAt?: string;
    /** It had timed out when its reply came. */
    isLate?: boolean;
    /** The reply that decides the send. Of several requests: a refusal, else none until all are answered. */
    reply?: ReplyDetail;
    /** The newest word of the device on what was written. */
    readBack?: readonly ReadValue[];
    /** By the `PropertyIdentity` of a written Present_Value: the priority that still commands it. */
    outranked?: Readonly<Record<string, number | undefined>>;
    replies?: readonly ReplyRow[];
    /** Answers are expected that nothing but their kind ties to the request. */
    isListening?: boolean;
    /** It has started a backup, a restore, a file transfer or a change of certificates, which tells of itself. */
    isProcedure?: boolean;
    progress?: FileProgress;
    /** What that does just now, where `progress` doesn't say. */
    step?: string;
}
