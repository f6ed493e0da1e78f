/*
 * Carries messages between the program's windows: each entry of ROUTES becomes a listener that
 * passes its payload to the route's receivers, through a detour where the channel has one. What
 * goes to the client window travels over clientRoad, which holds it until that window is ready;
 * the rest leaves through safeIPCSend. On the way the broker keeps the latest state (queue mirror,
 * progress logs, running procedures, COV subscriptions), so that a page can ask for it later and
 * open work can be ended when the client window stops. Nothing is delivered before SetWindows, and
 * AppClosing ends delivery for good.
 */
import { randomUUID } from 'node:crypto';
import { BrokerNames } from '../Common/BrokerNames';
import { CLIENT_STOPPED } from '../Common/ClientStopped';
import { loggerObj } from '../Common/Host/Logger';
import type { Stats } from '../Common/Host/Stats';
import { stats as processStats } from '../Common/Host/Stats';
import { TakeTimeZone } from '../Common/Host/TimeZone';
import { type Hears, IsQueuedChannel, ROUTES, type Route, type ToMain } from '../Common/Link';
import type { RunningProcedure } from '../Common/ProcedureWords';
import type { CovSubscription } from '../Common/Records/CovSubscriptions';
import type { DiscoveryProgress } from '../Common/Records/Discovery';
import type { AnyProgressMessage, ProcedureProgressMessage } from '../Common/Records/Procedures';
import type { ScCertificateProgressMessage } from '../Common/Records/ScCertificates';
import { NO_DESTINATION } from '../Common/Tasks';
import { isRecord } from '../Common/Unknown';
import type { AppWindow } from '../Platform/Shell';
import { CloseWindows } from './AppClosing';
import { AskWindow } from './AskWindow';
import type { QueuedMessage } from './BACnetMessageQueue';
import { BACnetMessageQueue } from './BACnetMessageQueue';
import { NamesUnchosenFile } from './ChosenFiles';
import { ClientRoad } from './ClientRoad';
import { MemoryLog, toMB } from './MemoryLog';
import { summarizeMonitorDataForLog } from './MonitorListData';
import { ongoing } from './OpenRequests';
import { PayloadStats } from './PayloadStats';
import { ProgressLog } from './ProgressLog';
import { QueueMirror } from './QueueMirror';
import { ReceivedPackets } from './ReceivedPackets';
import { isTask, WithOneMeta } from './SentTasks';
import { StatsChannels } from './StatsChannels';
import type { BrokerWindows, ChannelEndpoint } from './Types';

const logger = loggerObj.child({ label: 'Broker' });

const MAX_PROCEDURE_MESSAGES = 500;
const MAX_SC_CERTIFICATE_MESSAGES = 200;
const RESET_MACS_LIMIT_MS = 5000;

/** These go to the main window one at a time; everything else that is sent to the message queue is of use only at once. */
const pacedActions = new Set<string>([BrokerNames.EVENT_FRONTEND_NOTIFICATION, BrokerNames.EVENT_FRONTEND_OPEN_DIALOG]);

/** This sentence reaches the user. */
const NOT_CHOSEN = 'Choose the file in the file dialog first.';

/**
 * Becomes the reason in the last message of a procedure that endProcedure ends. The heading opens
 * the sentence, so it must have no full stop of its own; takeClientStop adds one where the heading
 * stands alone.
 */
const CUT_OFF = `${CLIENT_STOPPED.heading} in the middle of it, and the device wasn't told: see whether it is in operation.`;

/** These change nothing on their device. */
const READING: readonly string[] = ['backup', 'download'] satisfies AnyProgressMessage['mode'][];

/**
 * Goes through messageQueue and not straight to the main window, so that it isn't lost while there
 * is no such window.
 */
const CLIENT_STOPPED_NOTICE: QueuedMessage = {
    action: BrokerNames.EVENT_FRONTEND_NOTIFICATION,
    parameters: {
        name: 'bacnetClientStopped',
        parameters: {
            type: 'danger',
            isDismissable: true,
            heading: CLIENT_STOPPED.heading,
            message: CLIENT_STOPPED.advice,
        },
    },
};

/**
 * A message goes on only if its detour calls forward, and with the payload the detour gives it.
 * False from forward means that at least one receiver didn't take it.
 */
type Detour = (payload: unknown, forward: (payload: unknown) => boolean) => unknown;

/**
 * All of these may be left out. Without chosenPaths each absolute path in a file-naming task
 * counts as unchosen, so such a task is refused.
 */
export interface BrokerServices {
    stats?: Stats;
    /** The files that the user has chosen in dialogs. */
    chosenPaths?: ReadonlySet<string>;
    cloudPush?: { RecordValue(networkKey: string, values: unknown): void };
}

/** Carries every message between the windows, which never address each other. */
export class Broker {
    private windowHandles: BrokerWindows = {};
    /**
     * Set once, by AppClosing, and not set back.
     */
    private isShuttingDown = false;
    /** Windows that take nothing, since too much waits for them already. */
    private readonly fullWindows = new Set<AppWindow>();
    /**
     * Null until the first progress arrives, after a progress message without a usable record, and
     * after the client window has stopped.
     */
    private latestDiscoveryProgress: DiscoveryProgress | null = null;
    /**
     * The last list reported, replaced as a whole and not merged.
     */
    private covSubscriptions: CovSubscription[] = [];

    private readonly procedureProgressLog = new ProgressLog<ProcedureProgressMessage>('string', MAX_PROCEDURE_MESSAGES);
    private readonly scCertificateProgressLog = new ProgressLog<ScCertificateProgressMessage>(
        'number',
        MAX_SC_CERTIFICATE_MESSAGES,
    );
    /**
     * Keyed by procedureId. Device procedures and SC certificate procedures share this map, so an
     * id must not occur in both kinds at once.
     */
    private readonly runningProcedures = new Map<unknown, RunningProcedure>();
    private readonly receivedPackets = new ReceivedPackets();
    private readonly payloadStats = new PayloadStats();
    private readonly memoryLog = new MemoryLog(() => this.memoryFigures(), logger);
    private readonly messageQueue = new BACnetMessageQueue(message => this.ProcessMessage(message), logger);
    private readonly statsChannels: StatsChannels;
    /**
     * The callback reads statsChannels, which the constructor sets only after the fields are
     * initialised, so it must not run while QueueMirror is being built.
     */
    private readonly queueMirror = new QueueMirror(value =>
        this.statsChannels.SetStats({ key: ['General', 'BACnetQueueLength'], value }),
    );
    /**
     * Sending through safeIPCSend gives the client window the same checks for shutdown, crash and
     * overload as the others. Answers that the road makes up itself reach the main window on the
     * channel used for command results.
     */
    private readonly clientRoad = new ClientRoad({
        send: (window, channel, payload) => this.safeIPCSend(window, channel, payload),
        answer: result => this.sendToFrontend(BrokerNames.EVENT_FRONTEND_COMMAND_RESULT, result),
        stopped: () => this.takeClientStop(),
    });

    /** What the broker does with some messages on their way; all others go on as they came. */
    private readonly detours: Partial<Record<string, Detour>> = {
        // The request is entered in openRequests before forward: a road that refuses the task
        // reports its result inside that call, and the request must be known by then. The mirror
        // grows only when the task was sent or held, so a refused task doesn't count as queued.
        [BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH]: (sent, forward) => {
            const task = WithOneMeta(sent);
            if (!isTask(task)) return this.clientRoad.refuse(task, NO_DESTINATION);
            if (NamesUnchosenFile(task, this.services.chosenPaths)) return this.clientRoad.refuse(task, NOT_CHOSEN);
            this.clientRoad.openRequests.add(task);
            if (forward(task)) this.queueMirror.push(task);
        },
        // When clearMirror refuses the payload, the client window isn't asked either, so the
        // mirror and the real queue stay in step.
        [BrokerNames.EVENT_BROKER_BACNET_QUEUE_CLEAR]: (payload, forward) => this.clearMirror(payload) && forward(payload),
        // the first word of every page, also of one that was loaded after the client window had stopped
        [BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_GET]: (payload, forward) => {
            if (this.clientRoad.hasStopped) this.sendToFrontend(BrokerNames.EVENT_FRONTEND_BACNET_CLIENT_STOPPED);
            else forward(payload);
        },
        [BrokerNames.EVENT_BROKER_TIME_ZONE]: (zone, forward) => {
            TakeTimeZone(zone);
            forward(zone);
        },
        // openRequests gets the packet as it came; the receivers get only what the sanitizer
        // returns.
        [BrokerNames.EVENT_BROKER_RECEIVED_PACKET_AS_JSON]: (packet, forward) => {
            this.clientRoad.openRequests.takePacket(packet);
            forward(this.receivedPackets.sanitizeReceivedPacketForFrontend(packet));
        },
        [BrokerNames.EVENT_BROKER_COMMAND_RESULT]: (result, forward) => {
            this.clientRoad.openRequests.takeResult(result);
            forward(result);
        },
        // The fresh id keeps two errors with the same content apart.
        [BrokerNames.EVENT_BROKER_SEND_BACNET_ERROR]: (error, forward) => forward({ id: randomUUID(), error }),
        // Recorded before it is forwarded, so a page that asks for the log on receiving the
        // message finds it there.
        [BrokerNames.EVENT_BROKER_PROCEDURE_PROGRESS]: (message, forward) => {
            this.takeProgress(message, this.procedureProgressLog);
            forward(message);
        },
        [BrokerNames.EVENT_BROKER_SC_CERTIFICATE_PROGRESS]: (message, forward) => {
            this.takeProgress(message, this.scCertificateProgressLog);
            forward(message);
        },
        // Stores and forwards the same array; anything that is no array becomes an empty list for
        // both.
        [BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS]: (list, forward) =>
            forward((this.covSubscriptions = Array.isArray(list) ? list : [])),
        [BrokerNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA]: (data, forward) => this.takeMonitorListData(data, forward),
        [BrokerNames.EVENT_BROKER_MONITOR_LIST_UPDATE_VALUES]: (data, forward) => this.takeMonitorListData(data, forward),
    };

    constructor(
        private readonly channels: ChannelEndpoint,
        private readonly services: BrokerServices = {},
    ) {
        const stats = services.stats ?? processStats;
        stats.Set(['General', 'StartupDate'], new Date());
        this.statsChannels = new StatsChannels(stats, change =>
            this.sendToFrontend(BrokerNames.EVENT_FRONTEND_SET_BACNET_STATS, change),
        );
        // Needs statsChannels, which registers its own listeners at the end of SetupListeners.
        this.SetupListeners();
        // Writes its first line at once and calls memoryFigures for it, so it comes after
        // everything those figures read.
        this.memoryLog.start();
    }

    /** All windows there are, each time one was created. */
    SetWindows(windows: BrokerWindows): void {
        // The copy comes first because setWindow may at once release held messages or report a
        // stopped client, and takeClientStop then writes to the main window through these handles.
        // Later changes to the caller's object have no effect here; it must call again.
        this.windowHandles = { ...windows };
        this.clientRoad.setWindow(windows.bacnetClient);
    }

    /** The latest word of each transfer and procedure that goes on with a device. */
    RunningProcedures(): RunningProcedure[] {
        // A new array, so callers may go through it while the map changes; the messages in it are
        // shared.
        return [...this.runningProcedures.values()];
    }

    /** Shows the monitor list, which the main window feeds from then on. */
    async OpenMonitorListWindow({ background = false } = {}): Promise<void> {
        logger.debug(`monitorList:open:window${background ? ' (background)' : ''}`);
        // Sent before the checks below, so the main window is asked to feed the list even if
        // showing the window then fails.
        this.sendToFrontend(BrokerNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
        const window = this.windowHandles.monitorListWindow;
        if (this.isShuttingDown) return logger.debug('Window show blocked during shutdown');
        if (!window || window.destroyed) return logger.warn('Window destroyed, cannot show');
        try {
            // Restoring is left out in the background.
            if (!background && window.minimized) await window.restore();
            await window.show({ focus: !background });
            // without the focus it may come up behind the main window
            if (background) await window.raise();
        } catch (error) {
            logger.error(`Error showing window:${(error as Error).message}`);
        }
    }

    /** Asks the windows to stop; from then on nothing else is sent to them. Never fails: the results say how it went. */
    async AppClosing(): Promise<string[]> {
        // Must come first: from here safeIPCSend refuses everything, and takeClientStop ignores
        // the end of the client window, which would otherwise be shown to the user as a failure.
        this.isShuttingDown = true;
        this.statsChannels.close();
        this.queueMirror.stop();
        this.messageQueue.destroy();
        this.memoryLog.stop();
        logger.debug('AppClosing: shutdown flag set, preventing further IPC operations');
        // Works on the channels directly, since safeIPCSend no longer lets anything through.
        const results = await CloseWindows(this.channels, this.windowHandles, logger);
        logger.debug('AppClosing complete, continue with closing of application');
        return results;
    }

    private SetupListeners(): void {
        const { channels } = this;
        for (const route of ROUTES) this.carry(route);
        this.listenCounting(BrokerNames.EVENT_BROKER_MESSAGE_QUEUE_PUSH, message => this.takeMessage(message));
        // The mirror channels keep the count right for tasks that the client window queues or
        // finishes itself; tasks from the pages enter the mirror in the push detour.
        channels.listen(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH, (_, task) => this.queueMirror.push(task));
        channels.listen(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, (_, task) => this.queueMirror.remove(task));
        // reported also when we asked for it: tasks that the client window had queued itself may have been on their way here
        channels.listen(BrokerNames.EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR, (_, payload) => this.clearMirror(payload));

        // Hands over the sending window itself, because clientRoad counts as ready only when this
        // is the same window that SetWindows gave it.
        channels.listen(BrokerNames.EVENT_BACNET_CLIENT_READY, from => this.clientRoad.takeReady(from));
        channels.handle(BrokerNames.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH, () => this.queueMirror.length);
        channels.handle(BrokerNames.EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS, () => ({
            ...this.queueMirror.diagnostics(),
            latestDiscoveryProgress: this.latestDiscoveryProgress,
        }));
        channels.handle(BrokerNames.EVENT_BROKER_GET_RUNNING_PROCEDURES, () => this.RunningProcedures());
        channels.handle(BrokerNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS, () => this.procedureProgressLog.all());
        channels.handle(BrokerNames.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS, () => this.scCertificateProgressLog.all());
        channels.handle(BrokerNames.EVENT_BROKER_GET_COV_SUBSCRIPTIONS, () => this.covSubscriptions);
        channels.handle(BrokerNames.EVENT_MSTP_RESET_OBSERVED_MACS, () => this.resetObservedMacs());
        this.statsChannels.listen(channels);
    }

    /**
     * Builds the one listener of a route. Windows are looked up at each send, so one that is
     * created or replaced later is reached without registering again.
     */
    private carry({ channel, arrivesAs, from, to }: Route): void {
        const sendTo = (party: Route['to'][number], payload: unknown) =>
            party === 'bacnetClient'
                ? this.clientRoad.send(arrivesAs, payload)
                : this.safeIPCSend(this.windowHandles[party], arrivesAs, payload);
        // The map sends to all receivers before every looks at the results; every alone would stop
        // at the first false. With results [false, true] both were tried and the outcome is false.
        const forward = (payload: unknown) => to.map(party => sendTo(party, payload)).every(Boolean);
        const detour = this.detours[channel];
        const take = detour ? (payload: unknown) => detour(payload, forward) : forward;
        if (from.includes('bacnetClient')) this.channels.listen(channel, (_, payload) => take(payload));
        else this.listenCounting(channel, take);
    }

    /** Measuring a message costs as much as sending it. Packets are spared that: the client window counts what it sends. */
    private listenCounting(channel: ToMain, take: (payload: unknown) => unknown): void {
        // Measured as it came and before the detour, so messages that are later refused or lost
        // count too.
        this.channels.listen(channel, (_, payload) => {
            this.payloadStats.recordIpcPayload(channel, payload);
            take(payload);
        });
    }

    /** False: nobody is there to take the message, and it is lost. */
    private safeIPCSend(window: AppWindow | undefined, channel: string, payload?: unknown): boolean {
        // Silent, as losses are expected during shutdown and a crashed window would fill the log.
        if (this.isShuttingDown || window?.crashed) return false;
        // A destroyed window is reported for any channel, a missing one not for monitor list
        // channels.
        if (!window || window.destroyed) {
            // the monitor list is created late
            if (window || !channel.startsWith('monitorList:')) logger.warn(`The window is not there, cannot send: ${channel}`);
            return false;
        }
        const isTaken = window.send(channel, payload);
        // One warning for each jam: three refusals in a row log once, and a message that gets
        // through clears the mark, so the next refusal is logged again.
        if (isTaken) this.fullWindows.delete(window);
        else if (!this.fullWindows.has(window)) {
            this.fullWindows.add(window);
            logger.warn(`The window ${window.name} does not keep up and loses messages, cannot send: ${channel}`);
        }
        return isTaken;
    }

    private sendToFrontend(channel: keyof Hears<'frontend'>, payload?: unknown): boolean {
        return this.safeIPCSend(this.windowHandles.frontend, channel, payload);
    }

    /** All of it, or what waits of one discovery run. */
    private clearMirror(payload: unknown): boolean {
        // No record, or a record without discoveryRunId, clears everything; 'run-1' removes only
        // that run. An empty string, null or a number is refused, so that a faulty id can't empty
        // the whole queue.
        const discoveryRunId = isRecord(payload) ? payload.discoveryRunId : undefined;
        if (discoveryRunId === undefined) this.BACnetQueueClear();
        else if (discoveryRunId && typeof discoveryRunId === 'string') this.queueMirror.removeRun(discoveryRunId);
        else {
            logger.warn('Refused to clear the queue of a discovery run that has no name');
            return false;
        }
        return true;
    }

    private BACnetQueueClear(): void {
        logger.debug(`Clearing Queue - Current size: ${this.queueMirror.length}`);
        this.queueMirror.clear();
        logger.debug(`Cleared Queue - After Empty size: ${this.queueMirror.length}`);
    }

    private takeMessage(message: unknown): void {
        // The action is used as the channel name below, so it is checked against the known
        // channels first.
        if (!isRecord(message) || !IsQueuedChannel(message.action)) {
            return logger.warn('Dropped a message for the main window that names no channel');
        }
        const { action, parameters } = message;
        if (action === BrokerNames.EVENT_FRONTEND_DISCOVERY_PROGRESS && isRecord(parameters)) {
            this.latestDiscoveryProgress = isRecord(parameters.progress)
                ? (parameters.progress as unknown as DiscoveryProgress)
                : null;
        }
        // Paced messages wait in the queue; the others are tried once, and are lost if the main
        // window can't take them.
        if (pacedActions.has(action)) this.messageQueue.push({ action, parameters });
        else this.sendToFrontend(action, parameters);
    }

    /** A message waits until there is a page to show it. */
    private ProcessMessage({ action, parameters }: QueuedMessage): boolean {
        // Testing for the window first avoids a warning from safeIPCSend at each attempt made
        // before it exists.
        return this.windowHandles.frontend !== undefined && this.sendToFrontend(action, parameters);
    }

    private takeMonitorListData(data: unknown, forward: (data: unknown) => boolean): void {
        // Forwarded first, so that the windows don't wait for the log and the cloud. Each
        // top-level key of the data is then handed on as a network key with its values.
        forward(data);
        logger.silly(summarizeMonitorDataForLog(data));
        if (!isRecord(data)) return;
        for (const [networkKey, values] of Object.entries(data)) this.services.cloudPush?.RecordValue(networkKey, values);
    }

    private takeProgress(message: unknown, log: ProgressLog<unknown>): void {
        this.clientRoad.openRequests.takeProgress(message);
        log.record(message);
        if (!isRecord(message)) return;
        const { procedureId, status } = message;
        // The newest ongoing message replaces the one before it; any status outside ongoing
        // removes the procedure, and for an unknown id that does nothing.
        if (ongoing.has(status)) this.runningProcedures.set(procedureId, message as unknown as RunningProcedure);
        else this.runningProcedures.delete(procedureId);
    }

    /**
     * Called by clientRoad after it has answered the open requests. State is brought to its end
     * first and the pages are told of the stop afterwards, so what they ask for then is already up
     * to date.
     */
    private takeClientStop(): void {
        if (this.isShuttingDown) return;
        this.BACnetQueueClear();
        this.latestDiscoveryProgress = null;
        this.covSubscriptions = this.covSubscriptions.map(one => ({
            ...one,
            status: 'expired',
            detail: `${CLIENT_STOPPED.heading}.`,
            autoRenew: false,
            renewing: false,
        }));
        this.sendToFrontend(BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS, this.covSubscriptions);
        // endProcedure leaves the map alone, so it is cleared once all have been ended.
        this.RunningProcedures().forEach(last => this.endProcedure(last));
        this.runningProcedures.clear();
        this.sendToFrontend(BrokerNames.EVENT_FRONTEND_BACNET_CLIENT_STOPPED);
        this.messageQueue.push(CLIENT_STOPPED_NOTICE);
    }

    /** A page that is opened later would else show it as running for ever, and nobody would look after the device. */
    private endProcedure(last: RunningProcedure): void {
        // One higher than the last message, so that the end ranks as newer: after sequence 41
        // comes 42.
        const [sequence, timeStamp] = [last.sequence + 1, new Date().toISOString()];
        const nothingMore = { event: undefined, step: undefined, stepName: undefined };
        // Its last word may be older than what it has done since.
        const done = 'mode' in last && READING.includes(last.mode) ? undefined : (last.done ?? 'perhaps');
        // Later fields override those of last. A backup gets done undefined; any other procedure
        // keeps the done it reported, or gets 'perhaps' if it reported none.
        const end = { ...last, ...nothingMore, status: 'failed', done, reason: CUT_OFF, sequence, timeStamp };
        // Only SC certificate messages carry a procedure field, which decides the log and the
        // channel.
        const [log, channel] =
            'procedure' in last
                ? [this.scCertificateProgressLog, BrokerNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS]
                : [this.procedureProgressLog, BrokerNames.EVENT_FRONTEND_PROCEDURE_PROGRESS];
        log.record(end);
        this.sendToFrontend(channel, end);
    }

    private async resetObservedMacs(): Promise<{ success: boolean; message?: string }> {
        // Before the client window is ready, and during shutdown, AskWindow is given no window to
        // ask.
        const isReady = !this.isShuttingDown && this.clientRoad._bacnetClientReady;
        const answer = await AskWindow(
            this.channels,
            isReady ? this.windowHandles.bacnetClient : undefined,
            BrokerNames.EVENT_BACNET_CLIENT_MSTP_RESET_OBSERVED_MACS,
            BrokerNames.EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT,
            RESET_MACS_LIMIT_MS,
        );
        if (answer.kind === 'gone') return { success: false, message: 'The BACnet client is not running.' };
        if (answer.kind !== 'answered') return { success: false, message: 'The BACnet client did not answer.' };
        // An answer that is no record leaves both fields undefined and so ends as a refusal with
        // the general sentence; only an exact true counts as success.
        const { success, message } = isRecord(answer.payload) ? answer.payload : {};
        if (success === true) return { success };
        return { success: false, message: typeof message === 'string' ? message : 'The MS/TP adapter refused it.' };
    }

    private memoryFigures(): Record<string, unknown> {
        const { all } = this.payloadStats;
        const { topEvent, topBytes } = this.payloadStats.getTopIpcPayloadEvent();
        // Counts come from the mirror and the handles as they stand, so a destroyed window that is
        // still registered is included. The sanitizer's figures are spread last and would win over
        // an equal name.
        return {
            queueLength: this.queueMirror.length,
            bufferedEventsForBacnetClient: this.clientRoad.heldMessages,
            bacnetClientReady: this.clientRoad._bacnetClientReady,
            registeredWindowHandles: Object.values(this.windowHandles).filter(Boolean).length,
            ipcPayloadMessageCount: all.messages,
            ipcPayloadMBTotal: toMB(all.bytes),
            ipcPayloadTopEvent: topEvent,
            ipcPayloadTopEventMB: toMB(topBytes),
            ...this.receivedPackets.receivedPacketSanitizerStats,
        };
    }
}
