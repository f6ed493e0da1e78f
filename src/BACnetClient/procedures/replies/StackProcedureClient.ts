import { BrokerNames as Names } from '../../../Common/BrokerNames';
import { Datatype } from '../../../Common/Packet';
import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import type { Task, TaskOrigin } from '../../../Common/Tasks';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import {
    FILE_ACCESS_RECORD,
    FILE_ACCESS_STREAM,
    RecordWriteUnavailableReason,
    SendAtomicWriteFileRecords,
} from '../../actions/objects/Files';
import { MaxRequestBytesFor } from '../../actions/frame';
import type { Action } from '../../contracts';
import { LONGEST_WAIT_FOR_TURN_MS } from '../../requests/OpenRequest';
import type { ReinitializeName } from '../Identifiers';
import { FILE_ACCESS_METHOD, REINITIALIZE } from '../Identifiers';
import type { GetContext } from '../SendNow';
import { SendNow } from '../SendNow';
import type { ConfirmedReply, FileAccess } from './ConfirmedReplies';
import { HasLeft } from './ConfirmedReplies';
import type { ProcedureReplyWaiters } from './ProcedureReplyWaiters';

const FALLBACK_MARGIN_MS = 5000;
const SHUTDOWN_REPLY_TIMEOUT_MS = 1500;
const SHUTDOWN_REPEAT_MS = 500;
const GAP_REPEAT_MS = 500;
const USUAL_REPEAT_MS = 1000;
const LEFT = 'The connection to its network has ended.';
const RECORD_WRITE_WHAT = 'Restoring a record-access file';

const WHOLE_PROPERTY = { usePropertyArrayIndex: false, propertyArrayIndex: 0 };
const REQUEST_ACCESS = { stream: FILE_ACCESS_STREAM, record: FILE_ACCESS_RECORD };

interface Sending {
    sender?: Action;
    /** No cancel ends the wait for its answer. */
    isUninterruptible?: boolean;
    /** Once the link is about to go there is no time to find out whether it was lost: it is repeated until it is answered. */
    isHarmlessTwice?: boolean;
}

/**
 * What one run of a procedure needs of its device. Each request is an ordinary task for the action that the commands window
 * uses too, and so shows in the activity log. None fails: whatever happens is a `ConfirmedReply`. It is sent once, and again only
 * while its link is away or about to go: all other patience is the run's.
 */
export class StackProcedureClient {
    private readonly interruptions = new Set<() => void>();
    /** The reply ids of the requests that are under way. */
    private readonly open = new Set<string>();
    /** The link is about to go. */
    isLinkEnding = false;
    /** Why nothing more may go out. */
    private ending?: string;
    /** Asked once the link was away, before anything else goes out. It may stop the run. */
    private afterReturn?: () => Promise<void>;
    /** Its own requests wait for nothing. */
    private isAsking = false;
    private returnsSeen = 0;
    /** The last request got no answer, and nobody could be reached: the device isn't to blame. */
    private reachedNobody = false;

    constructor(
        readonly networkKey: string,
        private timeoutMs: number,
        private readonly waiters: ProcedureReplyWaiters,
        private readonly context: GetContext,
        private readonly origin: TaskOrigin = 'backup-restore',
    ) {}

    ReadProperty(objectType: number, objectInstance: number, propertyIdentifier: number): Promise<ConfirmedReply> {
        const properties = [{ objectType, objectInstance, propertyIdentifier, ...WHOLE_PROPERTY }];
        return this.send(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, { properties });
    }

    /** So many items of a list or a log, from an index that counts from 1. */
    ReadRangeByPosition(
        objectType: number,
        objectInstance: number,
        propertyIdentifier: number,
        referenceIndex: number,
        count: number,
    ): Promise<ConfirmedReply> {
        const list = { objectType, objectInstance, propertyIdentifier, ...WHOLE_PROPERTY };
        return this.send(Names.EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_POSITION, { ...list, referenceIndex, count });
    }

    /** The answer to a request that ends the device's backup or restore is always waited for. */
    ReinitializeDevice(name: ReinitializeName, password: string): Promise<ConfirmedReply> {
        const isHarmlessTwice = name === 'end backup' || name === 'abort restore';
        return this.send(
            Names.EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE,
            { reinitializedStateOfDevice: REINITIALIZE[name], password },
            { isUninterruptible: isHarmlessTwice || name === 'end restore', isHarmlessTwice },
        );
    }

    /** `start` and `count` are octets of a stream, else records. */
    ReadFile(fileInstance: number, access: FileAccess, start: number, count: number): Promise<ConfirmedReply> {
        const fields = { fileInstance, fileAccessMethod: REQUEST_ACCESS[access], fileStart: start, requestedCount: count };
        return this.send(Names.EVENT_BACNET_CLIENT_SEND_ATOMIC_READ_FILE, fields);
    }

    /** Octets for a stream, a list of them for records. */
    WriteFile(fileInstance: number, start: number, data: Buffer | Buffer[]): Promise<ConfirmedReply> {
        const action = Names.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE;
        return Array.isArray(data)
            ? this.send(action, { fileInstance, fileStartRecord: start, records: data }, { sender: SendAtomicWriteFileRecords })
            : this.send(action, { fileInstance, fileStart: start, fileDataHex: data.toString('hex') });
    }

    WriteFileSize(objectInstance: number, size: number): Promise<ConfirmedReply> {
        return this.writeFileNumber(objectInstance, PROPERTY.FILE_SIZE, size);
    }

    /** Of a file with record access. */
    WriteRecordCount(objectInstance: number, count: number): Promise<ConfirmedReply> {
        return this.writeFileNumber(objectInstance, PROPERTY.RECORD_COUNT, count);
    }

    CreateFileObject(objectInstance: number, access: FileAccess): Promise<ConfirmedReply> {
        const value = String(FILE_ACCESS_METHOD[access]);
        return this.send(Names.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_IDENTIFIER, {
            objectType: OBJECT_TYPE.FILE,
            objectInstance,
            initialValues: [{ propertyIdentifier: PROPERTY.FILE_ACCESS_METHOD, dataType: Datatype.Enumerated, value }],
        });
    }

    /** To the device's own address. Answers whether it went out. */
    WhoIs(instance: number): boolean {
        if (this.endedBy()) return false;
        const parameters = {
            networkKey: this.networkKey,
            broadcast: false,
            deviceInstanceRangeLowLimit: instance,
            deviceInstanceRangeHighLimit: instance,
            _meta: { priority: TASK_PRIORITY.USER, origin: this.origin, reference: 'restore-who-is' },
        };
        return SendNow({ action: Names.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, parameters }, this.context()).ok;
    }

    /** Empty when records can be written. */
    RecordWriteUnavailableReason(): string {
        return RecordWriteUnavailableReason(this.context(), RECORD_WRITE_WHAT);
    }

    /** The longest APDU that the link carries, and the device as far as that is known. */
    MaxRequestBytes(): number {
        return MaxRequestBytesFor(this.networkKey, this.context());
    }

    /** Another one stands for a sleep of this computer too: another device may answer from then on. */
    get session(): number {
        return this.context().connections.GetConnectionState().sessionId;
    }

    get clock() {
        return this.context().clock;
    }

    /** The least time from one try of a request to the next. */
    get repeatMs(): number {
        return this.isLinkEnding ? SHUTDOWN_REPEAT_MS : USUAL_REPEAT_MS;
    }

    /** Answers whether it has lasted that long. */
    Sleep(ms: number): Promise<boolean> {
        return new Promise(resolve => {
            const end = (isOver: boolean) => {
                clearTimeout(timer);
                this.interruptions.delete(interrupt);
                resolve(isOver);
            };
            const interrupt = () => end(false);
            const timer = setTimeout(end, ms, true);
            this.interruptions.add(interrupt);
        });
    }

    /** Ends the waits that are under way; later ones run as usual. */
    CancelPending(): void {
        for (const interrupt of [...this.interruptions]) interrupt();
    }

    /** Requests from now on must end soon. */
    Hurry(): void {
        this.isLinkEnding = true;
        this.timeoutMs = SHUTDOWN_REPLY_TIMEOUT_MS;
    }

    /** The link has gone. The next one may have another device at this address: it hears nothing of the run. */
    LeaveNetwork(why = LEFT): void {
        this.ending ??= why;
        for (const id of this.open) this.waiters.DeliverLost(id);
        this.CancelPending();
    }

    /** From now on `ask` comes first whenever the link has been away; none ends that. It takes over what the last one hasn't asked yet. */
    AskAfterReturn(ask?: () => Promise<void>): void {
        if (!this.afterReturn) this.returnsSeen = this.linkReturns;
        this.afterReturn = ask;
    }

    /** Nobody can be reached, and the device is asked how it is before anything else: however long that takes, nothing is lost. */
    get canWaitForLink(): boolean {
        return this.reachedNobody && this.afterReturn !== undefined;
    }

    private get linkReturns(): number {
        return this.context().CountLinkReturns?.() ?? 0;
    }

    private mustAsk = () =>
        this.afterReturn !== undefined && !this.isAsking && (this.reachedNobody || this.returnsSeen !== this.linkReturns);

    private async askFirst(): Promise<void> {
        this.isAsking = true;
        await this.afterReturn!().finally(() => (this.isAsking = false));
        // What it has heard is newer than the last return.
        this.returnsSeen = this.linkReturns;
        this.reachedNobody = false;
    }

    /** Also by a sleep that nobody else has noticed yet: a timer of ours may be the first thing after it. */
    private endedBy(): string | undefined {
        this.context().NoticeSleepOrMove?.();
        return this.ending;
    }

    private writeFileNumber(objectInstance: number, propertyIdentifier: number, value: number): Promise<ConfirmedReply> {
        const property = { objectType: OBJECT_TYPE.FILE, objectInstance, propertyIdentifier };
        const written = { dataType: Datatype.UnsignedInteger, value: String(value), usePriority: false };
        return this.send(Names.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, {
            properties: [{ ...property, ...WHOLE_PROPERTY, ...written }],
        });
    }

    private async send(action: Task['action'], fields: object, how: Sending = {}): Promise<ConfirmedReply> {
        if (this.mustAsk()) await this.askFirst();
        const ending = this.endedBy();
        if (ending) return { kind: 'notSent', reason: ending };
        const { waiters, networkKey, timeoutMs, origin } = this;
        const procedureReplyId = waiters.NewReplyId();
        const interrupt = () => waiters.DeliverCancelled(procedureReplyId);
        let again: NodeJS.Timeout | undefined;
        let isPutOff = false;
        const transmit = () => {
            if (this.endedBy()) return;
            isPutOff = this.mustAsk();
            if (isPutOff) return interrupt();
            const _meta = { procedureReplyId, retryCount: 0, timeoutMs, origin };
            const context = this.context();
            const { ok, reason } = SendNow({ action, parameters: { ...fields, networkKey, _meta } }, context, how.sender);
            clearTimeout(again);
            // The link is coming back, and a run that gave up would leave the device with half a file.
            if (!ok && context.IsLinkInterrupted?.()) again = setTimeout(transmit, GAP_REPEAT_MS);
            else if (!ok) waiters.DeliverNotSent(procedureReplyId, reason);
        };

        // One that still waits for its turn on a bus would reach the device after we have reported it as failed.
        const fallbackMs = LONGEST_WAIT_FOR_TURN_MS + 2 * timeoutMs + FALLBACK_MARGIN_MS;
        const waiting = waiters.WaitForReply(procedureReplyId, fallbackMs);
        this.open.add(procedureReplyId);
        if (!how.isUninterruptible) this.interruptions.add(interrupt);
        const repeats = how.isHarmlessTwice ? setInterval(() => this.isLinkEnding && transmit(), SHUTDOWN_REPEAT_MS) : undefined;
        transmit();
        const reply = await waiting;
        clearInterval(repeats);
        clearTimeout(again);
        this.interruptions.delete(interrupt);
        this.open.delete(procedureReplyId);
        this.reachedNobody = reply.kind === 'timeout' && (!HasLeft(reply) || this.context().ReachesNobody?.() === true);
        return isPutOff ? this.send(action, fields, how) : reply;
    }
}
