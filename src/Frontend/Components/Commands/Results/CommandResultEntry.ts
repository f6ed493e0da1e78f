import type { Outcome } from '../../../../Common/Outcomes';
import type { BACnetJSONPacket } from '../../../../Common/Packet';
import type { Done, FileProgress, ProcedureStatus } from '../../../../Common/Records/Procedures';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import type { CommandExpectation, CommandForm } from '../../../Common/Commands';

/** "ok" says that the request went out, not that the device took it. */
export type CommandResultStatus = 'pending' | 'ok' | 'failed';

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

/** One send of the commands window. */
export interface CommandResultEntry {
    requestId: string;
    commandName: string;
    action: TaskAction;
    sentAt: string;
    /** On another network its address may be that of another device: it isn't sent again. */
    isOfFormerNetwork?: boolean;
    status: CommandResultStatus;
    /** Other requests go first: it hasn't been sent yet, and sent again now it would go out without them. */
    isPreparing?: boolean;
    invokeId?: number;
    /** Absent until its result has come, and again once a procedure that it has started tells of itself. */
    outcome?: Outcome;
    reason?: string;
    /** Of a write that was held back: what else it would change on the device or, where that isn't known, why not. */
    changes?: string[];
    resolvedAt?: string;
    /** It had timed out when its reply came. */
    isLate?: boolean;
    /** With its password, which a second send needs: mask it wherever it is shown. */
    payload: TaskParameters;
    /** The key of the device that it was for, where that was known: the payload may hold the address alone. */
    target?: string;
    formParameters?: CommandForm;
    /** The reply that decides the send. Of several requests: a refusal, else none until all are answered. */
    reply?: ReplyDetail;
    /** The latest reply to each of the payload's `properties`, where it has several: they may travel one by one. */
    elementReplies?: (ReplyDetail | undefined)[];
    /** The requests that it stands for, each with some of its `properties`. */
    parts?: readonly CommandResultEntry[];
    /** What the device held just after a write. */
    readBack?: ReadValue[];
    replies?: ReplyRow[];
    /** For as long an answer is expected that nothing but its kind ties to the request. */
    listeningUntil?: number;
    /** How far a backup, a restore or a file transfer has got: its start is no more than accepted. */
    procedure?: ProcedureStatus;
    /** What it has changed on its device. Where it has ended early, `reason` tells what that has left there. */
    done?: Done;
    progress?: FileProgress;
    /** What it does just now, where `progress` doesn't say. */
    step?: string;
    expectation?: CommandExpectation;
    isTestStep?: boolean;
}
