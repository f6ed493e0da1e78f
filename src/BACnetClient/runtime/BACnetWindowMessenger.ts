/*
 * Carries messages between the client window and the main process, and owns the queue of tasks
 * waiting to be sent. Incoming messages pass through `On`, outgoing ones through `Send`. Tasks
 * from a window and tasks made here both enter by `enqueue`, which refuses outdated ones, stamps
 * changes with the session and wakes the loops. The dispatcher draws them with `BACnetQueuePop`,
 * while cancellations and network changes take them out early. Removals are reported to the
 * broker's mirror, and tasks are sent there with the password masked.
 */
import { Attempt } from '../../Common/Attempt';
import { BrokerNames } from '../../Common/BrokerNames';
import type { QueuedMessage } from '../../Common/Channels';
import { loggerObj } from '../../Common/Host/Logger';
import type { Hears } from '../../Common/Link';
import type { BACnetJSONPacket } from '../../Common/Packet';
import { TravelsWithoutTree } from '../../Common/Records/Replies';
import type { ActivityLogMessage, BACnetErrorNotice, PublishedReply } from '../../Common/Records/Replies';
import { SanitizeSettingsForLogging } from '../../Common/Settings';
import {
    NO_DESTINATION,
    NOT_SENT,
    ON_ANOTHER_NETWORK,
    type CommandResult,
    type ConfirmedRequestsUpdate,
    type Task,
    type TaskMeta,
} from '../../Common/Tasks';
import type { ClientLink, Clock, Collaborators, Hook, Messenger, ReadTarget, StatsPath } from '../contracts';
import type { ReceivedPacket } from '../inbound/InboundContext';
import type { Gap } from '../networking/types/NetworkAdapterContract';
import type { CBACnetDiagnostics } from '../diagnostics/BACnetDiagnostics';
import { VERBOSE_PACKET_LOGGING } from '../diagnostics/BACnetDiagnostics';
import type { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import { MASKED_PASSWORD, WithMaskedPassword } from '../requests/maskPassword';
import { IsChange, IsScanTask } from '../../Common/ActionClassification';
import type { DiscardListeners } from '../scheduling/BACnetQueue';
import { CreateBACnetQueue, TellOwner } from '../scheduling/BACnetQueue';
import type { BACnetRequestScheduler } from '../scheduling/BACnetRequestScheduler';
import { GetStationKey } from '../scheduling/Stations';
import { GatheredStats } from './GatheredStats';
import { ReadRequests } from './ReadRequests';
import { Resends } from './Resends';
import { ScanBrake } from './ScanBrake';

const logger = loggerObj.child({ label: 'BACnetWindowMessenger' });

/** This sentence reaches the user. */
const NOT_SERIALIZABLE = { error: 'Data not serializable', originalType: 'object' };

/**
 * The hook type is derived from the `Messenger` method that takes it, so the two cannot drift
 * apart.
 */
type HookOf<Name extends keyof Messenger> = Parameters<Messenger[Name]>[0];

/**
 * Whatever is made later or changes while the client runs comes as a function. Call it at each use
 * and don't keep its result.
 */
interface MessengerParts {
    link: ClientLink;
    clock: Clock;
    inFlight: CBACnetConfirmRequestCatch;
    diagnostics: CBACnetDiagnostics;
    /** They are made after the messenger, which they need. */
    collaborators(): Pick<Collaborators, 'discovery' | 'procedures'>;
    /** A task may be ready to leave. */
    wake(): void;
    /**
     * Undefined means that the link has no gap. `short` and `long` lead to different ways of
     * drawing from the queue in `BACnetQueuePop`.
     */
    linkGap(): Gap | undefined;
    /** The `sessionId` of the connection in use. */
    session(): number;
    /** This computer may have been asleep until just now. */
    noticeSleep(): void;
}

/** The client window's door to the main process. It keeps the task queue, and the broker's mirror in step with it. */
export class BACnetWindowMessenger implements Messenger {
    readonly BACnetQueue: BACnetRequestScheduler;
    readonly resends = new Resends();
    private readonly brake = new ScanBrake();
    private readonly reads: ReadRequests;
    private readonly stats = new GatheredStats(update => this.Send(BrokerNames.EVENT_STATS_UPDATE, update));
    /**
     * Gives the queue and `TellOwner` their way back to whoever asked for a task: a command result
     * for a request, `DeliverNotSent` for a procedure. The collaborators are looked up at the time
     * of the call because they don't exist yet when this object is made.
     */
    private readonly owners: DiscardListeners = {
        CommandResult: result => this.CommandResult(result),
        DeliverNotSent: (replyId, reason) => this.parts.collaborators().procedures.DeliverNotSent(replyId, reason),
    };

    constructor(private readonly parts: MessengerParts) {
        this.BACnetQueue = CreateBACnetQueue(parts.inFlight, this.owners);
        this.reads = new ReadRequests(parts.clock);
        // A task that arrives here goes straight to `enqueue`. Only `BACnetQueuePush` also sends a
        // mirror push, for tasks that start in this window.
        this.On(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH, task => this.enqueue(task));
        // A clear that names a discovery run removes that run only; one without a name empties the
        // whole queue.
        this.On(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR, clear =>
            clear?.discoveryRunId ? this.cancelRun(clear.discoveryRunId) : this.BACnetQueueClear(),
        );
        this.On(BrokerNames.EVENT_BACNET_CLIENT_BACNET_REQUEST_DROP, requestId => this.dropRequest(requestId));
        // Applied replies may release the brake on scans, so the loops are woken to try the queue
        // again.
        this.On(BrokerNames.EVENT_BACNET_CLIENT_REPLIES_APPLIED, applied => {
            this.brake.noteApplied(applied);
            parts.wake();
        });
    }

    /**
     * If the send throws, the same channel gets the substitute object, so its listener still hears
     * something. That second send is outside the `try`, and its failure reaches the caller.
     */
    readonly Send: Messenger['Send'] = (channel, ...payload) => {
        const { link, diagnostics } = this.parts;
        try {
            diagnostics.recordOutboundMessage(channel, payload[0]);
            return link.send(channel, ...payload);
        } catch {
            logger.error(`IPC Send: Data not serializable event=${channel}`);
            return link.send(channel, ...([NOT_SERIALIZABLE] as unknown as typeof payload));
        }
    };

    readonly On: Messenger['On'] = (channel, listener) =>
        this.parts.link.on(channel, payload =>
            Attempt(
                () => {
                    // Looking for sleep comes before the listener, so a message that arrives just
                    // after waking is handled once the sleep has been dealt with.
                    this.parts.noticeSleep();
                    return listener(payload);
                },
                logger.error,
                `The listener of ${channel} failed: `,
            ),
        );

    /**
     * Not for a request of a procedure, which expects some failures, mends others and reports the rest in its own words. A virtual
     * object that follows another device's has none to report with.
     */
    SendBACnetError(error: BACnetErrorNotice | string): void {
        // A plain string carries no request data, so it yields an empty object and is sent. With a
        // `procedureReplyId`, only the origin `remoteFollowSource` gets through.
        const { procedureReplyId, origin } = (typeof error !== 'string' && error.requestData.parameters?._meta) || {};
        if (procedureReplyId && origin !== 'remoteFollowSource') return;
        this.Send(BrokerNames.EVENT_BROKER_SEND_BACNET_ERROR, error);
    }

    SendConfirmedRequestsUpdate(update: ConfirmedRequestsUpdate): void {
        this.Send(BrokerNames.EVENT_BROKER_CONFIRMED_REQUESTS_UPDATE, update);
    }

    SendBACnetMessageQueue(message: QueuedMessage): void {
        this.Send(BrokerNames.EVENT_BROKER_MESSAGE_QUEUE_PUSH, message);
    }

    ReceivedPacketAsJSON(networkKey: `/${string}`, packet: BACnetJSONPacket, answer: ReceivedPacket): void {
        const shown = VERBOSE_PACKET_LOGGING ? `: ${JSON.stringify(packet)}` : '';
        logger.debug(`BACnetWindowMessenger.ReceivedPacketAsJSON ${networkKey}${shown}`);
        // The sequence number ties a published reply to the brake, which hears through
        // `noteApplied` what has been applied since.
        const sequence = this.brake.notePublished();
        // Without its tree, a reply carries the network key inside `frame`; otherwise the key is
        // the name of the property that holds the packet. `frame` has to come after the spread of
        // `answer`, whose own `frame` would otherwise replace the one with the sequence.
        const reply: PublishedReply = TravelsWithoutTree(packet)
            ? { ...answer, frame: { ...answer.frame, sequence, networkKey } }
            : { [networkKey]: packet, ...answer, frame: { ...answer.frame, sequence } };
        this.Send(BrokerNames.EVENT_BROKER_RECEIVED_PACKET_AS_JSON, reply);
    }

    ActivityLogMessage(message: ActivityLogMessage): void {
        const sent = TravelsWithoutTree(message.payload) ? { ...message, payload: undefined } : message;
        this.Send(BrokerNames.EVENT_BROKER_ACTIVITY_LOG_MESSAGE, sent as ActivityLogMessage);
    }

    CommandResult(result: CommandResult): void {
        this.Send(BrokerNames.EVENT_BROKER_COMMAND_RESULT, result);
    }

    SendReadyEventToMain(): void {
        this.Send(BrokerNames.EVENT_MAIN_WINDOW_READY, 'bacnet-client');
    }

    StatsSet(key: StatsPath, value: unknown): void {
        this.stats.set(key, value);
    }

    StatsIncrement(key: StatsPath, amount = 1): void {
        this.stats.increment(key, amount);
    }

    BACnetQueuePush(task: Task): void {
        // The mirror hears of a task only if the queue took it. A refused one has already been
        // dealt with inside `enqueue`.
        if (this.enqueue(task)) this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH, WithMaskedPassword(task));
    }

    NoteSentPastQueue(task: Task): void {
        // A task that never waited in the queue is still made known to `resends`, which the
        // dispatcher asks whether a task has been overtaken.
        this.resends.noteSentPastQueue(task);
    }

    /**
     * During a short gap only `popHere` is asked. Otherwise `pop` gets a flag that is true in a
     * long gap or while the brake holds, which depends on the number of recent requests in flight.
     * Undefined means that nothing may leave now, not that the queue is empty.
     */
    BACnetQueuePop(): Task | undefined {
        const gap = this.parts.linkGap();
        // A scan can go on whenever the link is back; nobody waits that long for a request of his own, least of all a write.
        const task =
            gap === 'short'
                ? this.BACnetQueue.popHere()
                : this.BACnetQueue.pop(gap === 'long' || this.brake.isHeld(this.parts.inFlight.countRecent()));
        if (task) this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, WithMaskedPassword(task));
        return task;
    }

    /** Whether it was asked for before we may have come to another network. */
    IsOutdated(task: Task): boolean {
        // Only changes can be outdated. One stamped in session 4 is outdated once session 5 is in
        // use, while a read is not. A change without a stamp hasn't been queued yet and passes.
        const { sessionId } = task.parameters?._meta ?? {};
        return IsChange(task) && sessionId !== undefined && sessionId !== this.parts.session();
    }

    /** Takes the changes that wait out of the queue, for whoever calls to tell their owners. */
    TakeChanges(): Task[] {
        return this.take(IsChange);
    }

    /**
     * The key is turned into a station key before the queue is searched. As with `TakeChanges`,
     * nobody but the mirror is told, so the caller has to see to the owners.
     */
    TakeFollowUps(networkKey: string): Task[] {
        const taken = this.BACnetQueue.takeFollowUps(GetStationKey(networkKey));
        for (const task of taken) this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, WithMaskedPassword(task));
        return taken;
    }

    BACnetQueueLength(): number {
        return this.BACnetQueue.size();
    }

    BACnetQueueClear(): void {
        this.BACnetQueue.empty();
        this.parts.collaborators().discovery.handleQueueCleared();
        // An empty object names no run and so stands for the whole mirror, unlike the message that
        // `cancelRun` sends.
        this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR, {});
    }

    SendReadProperty(networkKey: string, properties: readonly ReadTarget[], meta?: TaskMeta): boolean {
        const task = this.reads.taskFor(networkKey, properties, meta);
        if (task) this.BACnetQueuePush(task);
        // The answer tells whether `taskFor` made a task, not whether the queue accepted it or
        // anything was sent.
        return task !== undefined;
    }

    RegisterNetworkConnectCallback(hook: HookOf<'RegisterNetworkConnectCallback'>): void {
        this.hook(
            BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECT,
            hook,
            request => `callback ${JSON.stringify(SanitizeSettingsForLogging(request))}`,
        );
    }

    RegisterNetworkDisconnectCallback(hook: HookOf<'RegisterNetworkDisconnectCallback'>): void {
        this.hook(BrokerNames.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, hook, request => `callback ${JSON.stringify(request)}`);
    }

    RegisterBacnetScTestConnectionCallback(hook: HookOf<'RegisterBacnetScTestConnectionCallback'>): void {
        this.hook(BrokerNames.EVENT_BACNET_CLIENT_BACNET_SC_TEST_CONNECTION, hook);
    }

    RegisterBrindorConfigCallbacks(
        ...[get, setIdentity, virtualDevice, reset]: Parameters<Messenger['RegisterBrindorConfigCallbacks']>
    ): void {
        // The replacer is called for properties at every depth, so a nested `password` is masked
        // too.
        const masked = (request: unknown) =>
            JSON.stringify(request, (name, value) => (name === 'password' ? MASKED_PASSWORD : value));
        this.hook(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET, () => get());
        this.hook(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY, setIdentity, masked);
        // The last two callbacks are optional. Without one, its channel gets no listener.
        if (virtualDevice) this.hook(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE, virtualDevice, masked);
        if (reset) this.hook(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_RESET, () => reset());
    }

    /**
     * The log line is written before the hook runs, so it is there even if the hook throws. Leave
     * out `forLog` for a payload that shouldn't be logged, or pass a function that masks it.
     */
    private hook<Channel extends keyof Hears<'bacnetClient'>>(
        channel: Channel,
        hook: Hook<Channel>,
        forLog?: (payload: unknown) => string,
    ): void {
        logger.debug(`registering ${channel}`);
        this.On(channel, payload => {
            if (forLog) logger.debug(`${channel} ${forLog(payload)}`);
            return hook(payload);
        });
    }

    private enqueue(task: Task): boolean {
        // Discovery hears of the run before the checks below, so it knows of it even when this
        // task is refused.
        if (IsScanTask(task)) this.parts.collaborators().discovery.observeRun(task.parameters._meta);
        if (this.IsOutdated(task)) {
            // The broker has it in its mirror, if it came from a window.
            this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, WithMaskedPassword(task));
            TellOwner(task, 'notSent', NOT_SENT + ON_ANOTHER_NETWORK, this.owners);
            return false;
        }
        if (!this.BACnetQueue.push(task)) {
            // A task without parameters names no owner, so nobody can be told.
            if (task.parameters) TellOwner(task, 'notSent', NO_DESTINATION, this.owners);
            return false;
        }
        // The stamp is what `IsOutdated` compares later, when the task is drawn. A change that
        // already had one has passed the check above, so its number stays the same.
        if (IsChange(task)) task.parameters._meta!.sessionId = this.parts.session();
        this.resends.noteQueued(task);
        // `wake` only books a later pass. `BACnetQueuePush` can therefore send its mirror push
        // before the task is drawn and its removal is sent.
        this.parts.wake();
        return true;
    }

    private take(isMeant: (task: Task) => boolean): Task[] {
        const taken = this.BACnetQueue.take(isMeant);
        for (const task of taken) this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, WithMaskedPassword(task));
        return taken;
    }

    /** Its user has stopped waiting for it: nothing of it leaves from now on. What has left may still be answered. */
    private dropRequest(requestId: string): void {
        // The request is stopped among those in flight as well as in the queue, since part of its
        // tasks may have left already. Those still waiting end as `cancelled`, not as `notSent`.
        this.parts.inFlight.stop(requestId);
        for (const task of this.take(({ parameters }) => parameters._meta?.requestId === requestId))
            TellOwner(task, 'cancelled', 'It was given up before it was sent.', this.owners);
    }

    /** The broker has cleared its mirror already, but pushes of ours may have been on their way to it. */
    private cancelRun(discoveryRunId: string): void {
        this.BACnetQueue.removeRun(discoveryRunId);
        this.parts.collaborators().discovery.clear(discoveryRunId);
        this.Send(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR, { discoveryRunId });
    }
}
