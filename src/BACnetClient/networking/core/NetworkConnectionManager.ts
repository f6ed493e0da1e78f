/*
 * Requests to connect or disconnect a network run one after another on a single promise chain, so
 * that one transport at most is active. A connect ends the running work, takes the other networks
 * down and has the orchestrator bring the selected one up; the outcomes go out as state events and
 * are kept for retelling. What the adapters report joins the same chain and is checked again when
 * its turn comes, because an earlier request may have changed the situation. The active transport,
 * the interrupted one and the session number are shared by these steps, and listeners hear of them
 * through `setActiveTransport`. The shutdown goes past the chain.
 */
import { isDeepStrictEqual } from 'node:util';
import { Attempt } from '../../../Common/Attempt';
import { BrokerNames } from '../../../Common/BrokerNames';
import { ReadEnvDuration } from '../../../Common/Host/EnvDuration';
import { loggerObj } from '../../../Common/Host/Logger';
import type {
    ConnectionState,
    KnownNetworkName,
    NetworkConnectParameters,
    NetworkConnectRequest,
    NetworkErrorInfo,
    NetworkResult,
    NetworkState,
    NetworkStatePayload,
} from '../../../Common/Records/Network';
import { SanitizeSettingsForLogging, SanitizeSettingsForPersistence } from '../../../Common/Settings';
import type { NetworkParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { WaitAtMost } from '../../../Common/WaitAtMost';
import type { ConnectionManager, Messenger } from '../../contracts';
import type { ConnectionReports, NetworkPorts } from '../../contracts/OwnDevice';
import { EnabledNetworkNames, normalizeNetworkConnectParameters } from '../config/NormalizeConnectParameters';
import { notifyNetworkFailure, SendNotification } from '../errors/ConnectionNotices';
import { fromMessage } from '../errors/NetworkErrors';
import { BacnetScTestConnection } from './BacnetScTestRelay';
import { FailedResult, NetworkOrchestrator } from './NetworkOrchestrator';
import type { NetworkRegistry } from './NetworkRegistry';

const logger = loggerObj.child({ label: 'NetworkConnectionManager' });

const ONLY_ONE = 'Only one network can be connected at a time';
const SC = 'BACnetSC';
/**
 * A failed network counts too, since a failed connect or disconnect doesn't prove that its link is
 * down. Networks that are disabled, disconnected or without a state aren't asked to disconnect;
 * `undefined` is in the type only so that a missing state can be looked up.
 */
const MAY_BE_UP: readonly (NetworkState | undefined)[] = ['connecting', 'connected', 'disconnecting', 'failed'];

export interface ConnectionParts {
    messenger: Pick<
        Messenger,
        | 'Send'
        | 'SendBACnetMessageQueue'
        | 'StatsSet'
        | 'BACnetQueueClear'
        | 'RegisterNetworkConnectCallback'
        | 'RegisterNetworkDisconnectCallback'
        | 'RegisterBacnetScTestConnectionCallback'
    >;
    registry: NetworkRegistry;
    ports: Pick<NetworkPorts, 'EnableNetworkPort' | 'DisableNetworkPort'>;
    loopback: { Reset(): void };
    inFlight: { clear(): void };
    /** Ends subscriptions, transfers and procedures while their link is still up: those of the named networks, or all. */
    beforeTakeDown?(networkNames?: string[]): Promise<unknown>;
    /** The next network may have others at the same addresses: what hasn't ended by now must not reach them. */
    leaveNetwork: () => void;
}

/** A connect that was asked for and has not ended. */
interface PendingConnect {
    /** Empty for none. */
    networkName: string;
    /** As asked for; a reloaded window no longer knows the password. */
    settings: unknown;
    /** A later request ends it: it has no say any more, and its failure is none. */
    isCalledOff: boolean;
    /**
     * Resolves after the request has run and its entry has left the list. A failure of the request
     * shows in the state events, not as a rejection.
     */
    ended: Promise<void>;
}

/**
 * The time and up to six random characters, both in base 36. The padding is for random numbers
 * with a short expansion: 0.5 is "0.i" in base 36, which leaves "i" and becomes "i00000".
 */
const newRequestId = () => `network-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/** Brings one network up at a time, and tells the main window of every outcome. */
export class NetworkConnectionManager implements ConnectionManager, ConnectionReports {
    /**
     * Null also while the link is interrupted: between requests, at most one of this and
     * `interrupted` is set, which is why the checks below can use `activeTransport ??
     * interrupted`.
     */
    private activeTransport: KnownNetworkName | null = null;
    /** The link that was active and tries by itself to come back. */
    private interrupted: KnownNetworkName | null = null;
    /** In the order in which they run. */
    private readonly connects: PendingConnect[] = [];
    /** As the main window was told last. */
    private readonly told = new Map<string, NetworkStatePayload>();
    /** What the active transport was brought up with, without its secrets. */
    private inUse: NetworkConnectParameters = {};
    /**
     * Goes up with each connect that gets as far as taking networks down, when the network in use
     * is left, and on `BeginSession`. An interruption and a resume leave it as it is.
     */
    private sessionId = 0;
    /** Of the request that brought the active transport up. */
    private activeRequestId = '';
    /**
     * The end of the queue. Errors are caught before it is stored, so a request can always be
     * appended to it.
     */
    private chain: Promise<void> = Promise.resolve();
    private readonly listeners = new Set<(state: ConnectionState) => void>();
    private readonly orchestrator: NetworkOrchestrator;

    constructor(private readonly parts: ConnectionParts) {
        const { registry, messenger } = parts;
        this.orchestrator = new NetworkOrchestrator({
            getNetworkAdapter: name => registry.getNetworkAdapter(name),
            isNetworkImplemented: name => registry.isNetworkImplemented(name),
            onBeforeConnect: async (name, block) => {
                await this.PrepareNetwork(name, block);
                // The preparation is awaited, and a newer request may call this connect off
                // meanwhile. Throwing here makes the orchestrator record a failure without calling
                // the adapter's `Connect`, and `bringUp` then keeps that failure quiet. The first
                // entry is the running connect, as finished ones are shifted off.
                if (this.connects[0]?.isCalledOff) throw new Error('The connect was called off.');
            },
            onConnected: async (name, block) => {
                // Until just now the adapter may have been on the last network: it decides by itself when to leave that.
                this.ClearQueuedWork();
                // BACnet/SC is left out because `PrepareNetwork` has already dealt with its port
                // before the connect.
                if (name !== SC) await this.enableNetworkPort(name, block);
            },
            // The flag is true for `connected` alone, so an interrupted link, which goes back to
            // `connecting`, shows as not enabled until it resumes.
            onStateChanged(name, state) {
                const path = registry.getNetworkEnabledStatsPath(name);
                if (path) messenger.StatsSet(path, state === 'connected');
            },
        });
        // A report waits for the request that is running, and may have been overtaken by it.
        registry.listen({
            // The last argument is evaluated when the report's turn comes: if the adapter is
            // connected again by then, the loss is dropped.
            linkLost: (name, reason) =>
                this.queueLoss(
                    name,
                    fromMessage('CONNECTION_LOST', reason),
                    () => !registry.getNetworkAdapter(name)?.IsConnected(),
                ),
            linkInterrupted: (name, reason) => void this.queue(() => this.interrupt(name, reason)),
            linkResumed: name => void this.queue(() => this.resume(name)),
            turnsChanged: (name, problem) => void this.queue(() => this.noteTurns(name, problem)),
            connectRefused: (name, reason) => {
                // The session is noted when the report arrives. If it came in session 4 and a
                // connect that was already queued raises the number to 5, the refusal belongs to
                // the old link and is dropped.
                const { sessionId } = this;
                this.queueLoss(name, fromMessage('CONNECTION_FAILED', reason), () => sessionId === this.sessionId);
            },
        });
    }

    /**
     * Connects and disconnects go through the queue. The BACnet/SC test doesn't: it is handed
     * straight to that adapter and can run beside a queued request.
     */
    registerNetworkConnectCallback(): void {
        const { messenger, registry } = this.parts;
        messenger.RegisterNetworkConnectCallback(request => this.NetworkConnect(request));
        messenger.RegisterNetworkDisconnectCallback(name => this.NetworkDisconnect(name));
        messenger.RegisterBacnetScTestConnectionCallback(request =>
            BacnetScTestConnection(messenger, registry.getNetworkAdapter(SC), request),
        );
    }

    /** It ends a connect that still waits, unless it asks for the same: then that one is the answer to both. */
    NetworkConnect(request: NetworkConnectRequest | undefined): Promise<void> {
        const { connects } = this;
        const enabled = EnabledNetworkNames(request?.parameters);
        // One enabled network gives its name and none gives an empty string. Several give a list
        // such as "BACnetIP,BACnetSC", which is no key of the parameters, so no settings are found
        // for it.
        const networkName = enabled.join();
        const settings = SanitizeSettingsForPersistence(request?.parameters?.[networkName as KnownNetworkName]);
        const last = connects.at(-1);
        const isAskedFor = last && !last.isCalledOff && last.networkName === networkName;
        // Only the newest entry is compared. If it was called off, the same request is queued
        // afresh, so connect, disconnect, connect of one network ends connected if the last
        // connect succeeds.
        if (isAskedFor && isDeepStrictEqual(last.settings, settings)) return last.ended;

        // One that is refused changes nothing.
        if (request?.parameters && enabled.length <= 1) this.callOff(connects);
        // The shift is attached before another request can be appended to the chain, so it runs
        // before the next request starts. That keeps `connects[0]` the running connect, on which
        // the call-off checks rely.
        const ended = this.queue(() => this.ConnectOneNetwork(request)).then(() => void connects.shift());
        // Added after the call-off, so that the request doesn't end itself. It is still in time
        // for the request to find it, because promise callbacks don't run before this method has
        // returned.
        connects.push({ networkName, settings, isCalledOff: false, ended });
        return ended;
    }

    /** It ends a connect of that network which still waits, and needn't wait for it. */
    NetworkDisconnect(networkName: string | undefined): Promise<void> {
        const name = String(networkName ?? '').trim();
        // Connects of other networks stay valid, and the disconnect waits behind them in the
        // queue.
        this.callOff(this.connects.filter(connect => connect.networkName === name));
        return this.queue(() => this.DisconnectOneNetwork(name));
    }

    /** For the shutdown: it waits for no request, tells nobody, and never fails. */
    async disconnectAllNetworks(): Promise<void> {
        const limit = ReadEnvDuration('NETWORK_DISCONNECT_TIMEOUT_MS', 3000, 500, logger);
        const start = Date.now();
        try {
            // Goes to the orchestrator directly, for each network of the registry whatever its
            // state. An undefined result means that the limit has passed; the disconnects aren't
            // cancelled by that.
            const results = await WaitAtMost(
                this.orchestrator.disconnectAll(this.parts.registry.getAvailableNetworks()),
                limit,
                undefined,
            );
            if (!results)
                return logger.debug(
                    `disconnectAllNetworks: timeout after ${limit}ms. Continuing shutdown with pending disconnects.`,
                );
            const failed = results.filter(result => !result.success).length;
            logger.debug(
                `disconnectAllNetworks: completed in ${Date.now() - start}ms. networks=${results.length}, failed=${failed}`,
            );
        } catch (error) {
            logger.warn(
                `disconnectAllNetworks: error while disconnecting networks, continuing shutdown. message=${messageOf(error)}`,
            );
        }
    }

    GetConnectionState(): ConnectionState {
        return { activeTransport: this.activeTransport, sessionId: this.sessionId };
    }

    BeginSession(): void {
        this.sessionId++;
        // Sets the same transport again on purpose: this is what tells the listeners the new
        // session number.
        this.setActiveTransport(this.activeTransport);
    }

    OnConnectionStateChanged(listener: (state: ConnectionState) => void): () => void {
        // A function that is added twice is kept once, so a single call of the returned function
        // removes it.
        this.listeners.add(listener);
        return () => void this.listeners.delete(listener);
    }

    /** Requests never overlap, so the later one has the last word. */
    private queue(request: () => Promise<void> | void): Promise<void> {
        // The error is caught here so that one failed request doesn't block those behind it. The
        // returned promise therefore resolves after a failure as well.
        this.chain = this.chain.then(request).catch(error => logger.error(`A network request failed: ${messageOf(error)}`));
        return this.chain;
    }

    private callOff(connects: readonly PendingConnect[]): void {
        for (const connect of connects) {
            // Set before the adapter is told, so that whatever the cancellation sets off finds the
            // flag. A connect that still waits in the queue is flagged too, and an entry with no
            // name or several has no adapter to cancel.
            connect.isCalledOff = true;
            this.parts.registry.getNetworkAdapter(connect.networkName)?.CancelConnect?.();
        }
    }

    GetRequestInUse(): NetworkConnectParameters | undefined {
        // Undefined means that no state has been told and no connect is pending. An empty object
        // means that there is a history, but no settings are in use.
        if (this.told.size + this.connects.length === 0) return undefined;
        const { inUse, activeTransport: name } = this;
        // A recording can end while the link stays up. Only an explicit false counts: an adapter
        // that can't tell leaves the setting as it was asked for. The stored settings aren't
        // changed, a corrected copy is returned.
        const hasEnded = name && inUse[name] && this.parts.registry.getNetworkAdapter(name)?.IsRecording?.() === false;
        return hasEnded ? { ...inUse, [name]: { ...inUse[name], recordWiresharkLog: false } } : inUse;
    }

    TellStates(): void {
        const { messenger } = this.parts;
        // The records go out as they were, with their old request ids and timestamps.
        for (const record of this.told.values())
            messenger.Send(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED, record);
        const next = this.connects.at(-1);
        if (!next?.networkName || next.isCalledOff) return;
        // The newest connect is shown as running even if it still waits. Its id is worked out only
        // when it runs, hence the empty one here. This record also replaces the one last told for
        // that network.
        this.sendState({ networkName: next.networkName, enabled: true, success: false, state: 'connecting' }, '');
    }

    private async ConnectOneNetwork(request: NetworkConnectRequest | undefined): Promise<void> {
        const given = request?.parameters?._meta?.requestId;
        // A missing, blank or non-text id is replaced, so that the events and log lines of a
        // request can always be matched.
        const id = (typeof given === 'string' && given.trim()) || newRequestId();
        logger.debug(`NetworkConnect [${id}]. networkConnectParameters: ${JSON.stringify(SanitizeSettingsForLogging(request))}`);
        if (!request?.action || !request.parameters) return logger.error('networkConnectParameters is missing parameters');
        if (request.action !== BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECT)
            return logger.error('NetworkConnect. Action is not bacnetClient:NetworkConnect');

        const { messenger } = this.parts;
        const enabled = EnabledNetworkNames(request.parameters);
        // The Connect page waits for "connected" or "failed".
        const refuse = (reason: string) => {
            for (const name of enabled)
                this.sendState(FailedResult(name, true, fromMessage('INVALID_CONFIGURATION', reason)), id);
        };
        // Checked before anything is taken down, so a refused request leaves the link in use
        // alone.
        if (enabled.length > 1) {
            const names = enabled.join(', ');
            logger.error(`NetworkConnect [${id}]: refused, more than one network enabled: ${names}`);
            refuse(ONLY_ONE);
            const fullDescription = `The request enabled ${names}. Choose one network on the Connect page. Correlation ID: ${id}`;
            return SendNotification(messenger, { heading: ONLY_ONE, message: ONLY_ONE, fullDescription });
        }
        try {
            // Comes before the take-down for the same reason: settings that can't be normalized
            // throw while the old link is still up.
            const blocks = await normalizeNetworkConnectParameters(request.parameters);
            const [selected] = enabled;
            await this.takeOthersDown(selected, id);
            // Without a selected network this brings nothing up, but the request still ends with
            // the connected event, whose summary is empty and whose active transport is null.
            await this.bringUp(selected, selected === undefined ? {} : (blocks[selected] as NetworkParameters), id);
        } catch (error) {
            logger.error(`NetworkConnect [${id}]: Error processing networks: ${messageOf(error)}`);
            refuse(messageOf(error));
            const message = `Error processing network configuration: ${messageOf(error)}`;
            SendNotification(messenger, { message, fullDescription: `Correlation ID: ${id}` });
        }
    }

    /** The selected network keeps its link: its adapter decides whether that still fits. */
    private async takeOthersDown(selected: string | undefined, id: string): Promise<void> {
        this.sessionId++;
        // Has to precede the disconnects, because ending subscriptions needs the old link. No
        // names are passed, so the work on the selected network ends as well.
        await this.endWorkOn();
        this.ClearQueuedWork();
        logger.info(
            `NetworkConnect [${id}]: session ${this.sessionId}, connecting ${selected ?? 'nothing'} (was ${this.activeTransport ?? 'nothing'}).`,
        );
        const others = this.parts.registry.getAvailableNetworks().filter(name => name !== selected);
        const states = this.orchestrator.getStateSnapshot();
        // Suppose BACnetIP is selected, BACnetMSTP is connected and BACnetSC has no state. Only
        // BACnetMSTP is asked to disconnect and is told as `disconnected`; BACnetSC has no result
        // and is told as `disabled` below.
        const results = await this.orchestrator.disconnectAll(others.filter(name => MAY_BE_UP.includes(states[name])));
        for (const networkName of others) {
            this.parts.ports.DisableNetworkPort(networkName);
            const result = results.find(found => found.networkName === networkName);
            this.sendState(result ?? { networkName, enabled: false, success: true, state: 'disabled' }, id);
            if (result?.success === false)
                logger.error(
                    `NetworkConnect [${id}]: ${networkName} did not disconnect cleanly: ${result.error?.message || 'unknown error'}`,
                );
        }
        this.interrupted = null;
        // This also holds if the selected network was the active one: it counts as inactive until
        // `bringUp` has its result.
        if (this.activeTransport) this.setActiveTransport(null);
    }

    private async bringUp(selected: string | undefined, block: NetworkParameters, id: string): Promise<void> {
        const { messenger } = this.parts;
        const summary = await this.orchestrator.connectAll(selected === undefined ? {} : { [selected]: block });
        // Read after the connect has ended, as it may be called off at any moment until then. A
        // connect that succeeded all the same is reported and becomes active, and the next request
        // starts from there.
        const isCalledOff = this.connects[0]?.isCalledOff;
        logger.debug(`NetworkConnect [${id}] summary: ${JSON.stringify(summary)}`);
        for (const result of summary.results) {
            // The request that follows tells of the end.
            if (!result.success && isCalledOff) continue;
            this.sendState(result, id);
            if (!result.success) notifyNetworkFailure(messenger, result, block, id);
        }
        this.activeRequestId = id;
        const { enabled, recordWiresharkLog } = block;
        // Only these two fields are picked from the block, so passwords and other settings never
        // get into what `GetRequestInUse` returns. They are kept after a failed connect too.
        this.inUse = selected === undefined ? {} : { [selected]: { enabled, recordWiresharkLog } };
        // Only the registry's networks have an adapter that can succeed.
        this.setActiveTransport(summary.successCount > 0 ? (selected as KnownNetworkName) : null);
        if (summary.failureCount > 0 && isCalledOff) return logger.info(`NetworkConnect [${id}]: ${selected} was called off.`);
        if (summary.failureCount > 0)
            return logger.warn(`NetworkConnect [${id}]: ${selected} failed. Connected event not emitted.`);
        logger.debug(`NetworkConnect [${id}]: Done`);
        messenger.Send(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED, {
            requestId: id,
            summary,
            ...this.GetConnectionState(),
        });
    }

    private async DisconnectOneNetwork(name: string): Promise<void> {
        if (name === '') return logger.warn('NetworkDisconnect called without a network name.');
        const { messenger } = this.parts;
        const id = newRequestId();
        try {
            // While the link is still up, and for this network only; work on another one goes on.
            await this.endWorkOn([name]);
            const results = await this.orchestrator.disconnectAll([name]);
            // Runs whether or not the adapter disconnected cleanly. The listeners thus know that
            // the transport is gone before the state event is sent.
            this.leave(name);
            for (const result of results) {
                this.sendState(result, id);
                const heading = `Error disconnecting ${name} network`;
                const fullDescription = result.error?.message || 'Unknown network disconnect error';
                if (!result.success) SendNotification(messenger, { heading, message: heading, fullDescription });
            }
        } catch (error) {
            logger.error(`NetworkDisconnect [${id}] error: ${messageOf(error)}`);
            SendNotification(messenger, {
                message: `Error disconnecting network: ${messageOf(error)}`,
                fullDescription: `Correlation ID: ${id}`,
            });
        }
    }

    private queueLoss(name: string, error: NetworkErrorInfo, stillHolds: () => boolean): void {
        void this.queue(() => {
            // Checked in the queue and not on arrival: a request that ran in between may have left
            // this network. An interrupted link can still be lost for good, so it counts as well.
            if (name !== (this.activeTransport ?? this.interrupted) || !stillHolds()) return;
            const result = this.orchestrator.fail(name, true, error);
            this.leave(name);
            this.sendState(result, this.activeRequestId);
            notifyNetworkFailure(this.parts.messenger, result, {}, this.activeRequestId);
        });
    }

    /** All that waits for the link goes on waiting: it may be back in a moment. */
    private interrupt(name: string, reason: string): void {
        if (name !== this.activeTransport || this.parts.registry.getNetworkAdapter(name)?.IsConnected()) return;
        const result = this.orchestrator.interrupt(name, fromMessage('CONNECTION_LOST', reason));
        // Has to come before the active transport is cleared, or nothing would be left to resume.
        // In contrast to `leave`, the session number and the queued work stay untouched.
        this.interrupted = this.activeTransport;
        this.setActiveTransport(null);
        this.sendState(result, this.activeRequestId);
        notifyNetworkFailure(this.parts.messenger, result, {}, this.activeRequestId);
    }

    private resume(name: string): void {
        const { interrupted } = this;
        // A connect, or a disconnect of this network, clears `interrupted`, so a late report can't
        // bring back a link that was given up.
        if (name !== interrupted || !this.parts.registry.getNetworkAdapter(name)?.IsConnected()) return;
        this.interrupted = null;
        this.setActiveTransport(interrupted);
        this.sendState(this.orchestrator.resume(name), this.activeRequestId);
    }

    private noteTurns(networkName: string, problem?: string): void {
        if (networkName !== this.activeTransport) return;
        const adapter = this.parts.registry.getNetworkAdapter(networkName);
        // The adapter is asked now, while the text comes from the report. Hearing nobody outranks
        // the failover hub, and what is neither is taken as a missing token.
        const code = adapter?.HearsNobody?.() ? 'UNHEARD' : adapter?.IsAtFailoverHub?.() ? 'FAILOVER_HUB' : 'NO_TOKEN';
        const error = problem === undefined ? undefined : fromMessage(code, problem);
        // The network stays `connected` either way. A report without a problem sends a null error,
        // which clears the earlier one.
        this.sendState({ networkName, enabled: true, success: true, state: 'connected', error }, this.activeRequestId);
    }

    /** The link is down: what was meant for it goes too. */
    private leave(name: string): void {
        this.parts.ports.DisableNetworkPort(name);
        // The port is disabled for whichever network was named, but the session and the queued
        // work belong to the network in use. Disconnecting another one must not disturb them.
        if (name !== (this.activeTransport ?? this.interrupted)) return;
        this.interrupted = null;
        this.sessionId++;
        this.ClearQueuedWork();
        this.setActiveTransport(null);
    }

    private async endWorkOn(networkNames?: string[]): Promise<void> {
        const end = () => this.parts.beforeTakeDown?.(networkNames);
        await Attempt(end, logger.warn, 'Could not cancel the COV subscriptions: ');
    }

    /**
     * Runs when a connect begins, again once the new link is up, and when the network in use is
     * left. Each step is attempted separately and has its own warning.
     */
    private ClearQueuedWork(): void {
        const { leaveNetwork, loopback, messenger, inFlight } = this.parts;
        Attempt(leaveNetwork, logger.warn, 'Could not end the work on the last network: ');
        Attempt(() => loopback.Reset(), logger.warn, 'Could not reset the local loopback: ');
        Attempt(() => messenger.BACnetQueueClear(), logger.warn, 'Could not empty the request queue: ');
        Attempt(() => inFlight.clear(), logger.warn, 'Could not clear the confirmed requests: ');
    }

    /** The stack's hub connector needs the Network Port object, and that needs the device's UUID. */
    async PrepareNetwork(name: string, block: NetworkParameters): Promise<void> {
        // The UUID has to be set before the port is enabled. An error in either step is logged and
        // goes no further, so the orchestrator still calls the adapter's `Connect`.
        if (name !== SC) return;
        try {
            await this.parts.registry.getNetworkAdapter(name)?.EnsureDeviceUuidConfigured?.(block);
            await this.enableNetworkPort(name, block);
        } catch (error) {
            logger.error(`BACnet/SC pre-connect EnableNetworkPort failed (continuing connect attempt): ${messageOf(error)}`);
        }
    }

    private async enableNetworkPort(name: string, block: NetworkParameters): Promise<void> {
        const { registry, ports } = this.parts;
        // The port name can differ from the network's: BACnetMSTP is enabled as "MSTP". A network
        // that the registry doesn't know has no port name and is skipped.
        const portName = registry.getNetworkPortName(name);
        if (portName && registry.shouldEnableNetworkPort(name)) await ports.EnableNetworkPort(portName, block);
    }

    private sendState(result: NetworkResult, requestId: string): void {
        // The error is null where there is none, so each record has the field. Only the latest
        // record of a network is kept, and `TellStates` repeats that one.
        const record = { ...result, error: result.error ?? null, requestId, timestamp: new Date().toISOString() };
        this.told.set(result.networkName, record);
        this.parts.messenger.Send(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED, record);
    }

    private setActiveTransport(name: KnownNetworkName | null): void {
        // Assigned before the listeners run, so that the state they get is the new one. There is
        // no check for an unchanged name, because `BeginSession` needs the call.
        this.activeTransport = name;
        for (const listener of this.listeners)
            Attempt(() => listener(this.GetConnectionState()), logger.error, 'Connection state listener failed: ');
    }
}
