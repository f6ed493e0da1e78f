import { randomUUID } from 'node:crypto';
import { DISMISSED_AGAIN } from '../../../Common/BacnetScConnectionSteps';
import { loggerObj } from '../../../Common/Host/Logger';
import { NETWORK_TYPE_SC_ENUMERATION as SC } from '../../../Common/NetworkKey';
import type { NetworkParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { enumerationName } from '../../../Enumerations/Lookup';
import { readFrame } from '../../../Platform/BACnetStack';
import type { BACnetStack, Messenger } from '../../contracts';
import { BufferToHexString, BufferToString } from '../../requests/Octets';
import { HEARTBEAT_SECONDS, MAX_BVLC_OCTETS, MAX_NPDU_OCTETS } from '../core/SecureConnectLimits';
import type { AdapterReports, NetworkAdapterContract, ScTestResult } from '../types/NetworkAdapterContract';
import { bvlcFunctionName, summarizeBacnetScFrame } from './FrameSummary';
import { areRuntimeConfigsEquivalent, buildRuntimeConfig, type BacnetScRuntimeConfig } from './HubConfiguration';
import { BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL, HubSocket } from './HubSocket';
import { InboundQueue } from './InboundQueue';
import { deriveVmacFromUuid, isValidUuid, parseUuidBytes } from './Identity';
import { LinkReport } from './LinkReport';
import { TestConnection } from './TestConnection';

const logger = loggerObj.child({ label: 'BacnetScAdapter' });

/** Each frame in the log, for support. */
const isVerbose = /^\s*true\s*$/i.test(process.env.BACNET_SC_VERBOSE_TRANSPORT_LOGS ?? '');

/** What the stack takes as a WebSocket's status. */
const webSocketStatus = { open: 2, closed: 3, failed: 4 } as const;

/** Annex AB.2: the functions and flags that the link itself looks at. */
const ENCAPSULATED_NPDU = 0x01;
const CONNECT_REQUEST = 0x06;
const VIRTUAL_ADDRESSES = 0x0c;
const RESULT_NAK = 1;
/** The error code of a refusal that names none. */
const OTHER = 0;

/** Of a WebSocket that the hub has ended in good order: with no more to say, on leaving, or without a code. */
const REGULAR_CLOSES: readonly (number | undefined)[] = [1000, 1001, 1005];
/** Two devices with one ID push each other off the hub for ever, within seconds. A hub that restarts lets its nodes stay for longer. */
const MAX_DISMISSALS = 3;
const SOON_MS = 30_000;

export type HubConnectorStack = Pick<
    BACnetStack,
    | 'RegisterCallbackInitiateWebsocket'
    | 'RegisterCallbackDisconnectWebsocket'
    | 'SetBACnetSCUuid'
    | 'SetBACnetSCHubConnector'
    | 'SetBACnetSCSettings'
    | 'SetBACnetSCWebSocketStatus'
>;

export interface BacnetScAdapterDependencies {
    stack: HubConnectorStack;
    messenger: Pick<Messenger, 'Send' | 'ActivityLogMessage' | 'StatsIncrement'>;
}

/** A hub that the stack wants a WebSocket to. */
interface Hub {
    socket: HubSocket;
    /** Of the latest Connect-Request: its Connect-Accept repeats it. */
    requestId?: number;
    isAccepted: boolean;
    /** When it has accepted. */
    joinedAt: number;
    /** What the hub itself has given as its reason. */
    refusal?: string;
}

interface PendingConnect {
    resolve(): void;
    reject(reason: Error): void;
}

/** Others may be at the primary hub all the same, as when only we are refused there. */
const AT_FAILOVER_HUB =
    "At the failover hub, since the primary one can't be joined. Devices that are at the primary one don't answer. Test the connection on the Connect page to see why.";

const octetsOf = (text: string) => Buffer.from(text);
const textOf = (octets: Uint8Array, length: number) => Buffer.from(octets.subarray(0, length)).toString();
const carriesNodes = ([bvlcFunction, flags = 0]: Uint8Array) =>
    bvlcFunction === ENCAPSULATED_NPDU || (flags & VIRTUAL_ADDRESSES) !== 0;

/**
 * The BACnet/SC data link (Annex AB), for nodes only. The stack's hub connector decides which hub we talk to, and when; here are
 * the WebSockets. All others know the network by the primary hub's URI, whichever hub carries the frames.
 */
export class BacnetScAdapter implements NetworkAdapterContract {
    private config?: BacnetScRuntimeConfig;
    private readonly hubs = new Map<string, Hub>();
    /** By hub, how often in a row it has let us in at the first dial and soon dismissed us. */
    private readonly dismissals = new Map<string, number>();
    private readonly inbound = new InboundQueue();
    private readonly report: LinkReport;
    private pending?: PendingConnect;
    /** Of the connect that runs, for whoever wants to end it. */
    private attempt?: AbortController;
    /** Others have been told that we are connected. */
    private isUp = false;
    private localVmac: Uint8Array | null = null;
    private readonly generatedUuid = randomUUID();
    private reports?: AdapterReports;

    constructor(private readonly parts: BacnetScAdapterDependencies) {
        this.report = new LinkReport(parts.messenger);
    }

    IsConnected = () => this.hubInUse !== undefined;
    IsAtFailoverHub = () => this.hubInUse !== undefined && this.hubInUse.socket.uri !== this.config?.primaryHub;
    GetLocalVmac = () => this.localVmac;
    GetShownCertificates = () => this.hubInUse?.socket.shown;
    GetOwnHosts = () => (this.config && this.localVmac ? [BufferToHexString(this.localVmac).toUpperCase()] : []);
    GetHubConnectionString = () => (this.hubInUse && this.config ? octetsOf(this.config.primaryHub) : null);
    /** Nodes have no address of their own in a connection string: all go to the hub. */
    GetOwnConnectionString = () => this.GetHubConnectionString();
    DescribeConnectionString = (octets: Uint8Array) => (octets?.length ? BufferToString(octets) : false);
    TestConnection = (parameters: NetworkParameters): Promise<ScTestResult> =>
        TestConnection(
            parameters,
            this.uuidOf(parameters),
            ({ primaryHub, credentials }) =>
                this.hubInUse?.socket.uri === primaryHub && this.config?.credentials.digest === credentials.digest,
        );

    ReportTo(reports: AdapterReports): void {
        this.reports = reports;
    }

    /** The stack's Network Port needs it. */
    async EnsureDeviceUuidConfigured(parameters: NetworkParameters): Promise<string> {
        const { stack } = this.parts;
        const uuid = this.uuidOf(parameters);
        stack.RegisterCallbackInitiateWebsocket((hub: Uint8Array, length: number) => this.openHub(textOf(hub, length)));
        stack.RegisterCallbackDisconnectWebsocket((hub: Uint8Array, length: number) => this.dropHub(textOf(hub, length)));
        if (!stack.SetBACnetSCUuid(parseUuidBytes(uuid), 16))
            throw new Error(`Failed to configure BACnet/SC device UUID: ${uuid}.`);
        return uuid;
    }

    async Connect(parameters: NetworkParameters): Promise<boolean> {
        const attempt = (this.attempt = new AbortController());
        try {
            const config = await this.readConfiguration(parameters);
            if (this.config && this.IsConnected() && areRuntimeConfigsEquivalent(this.config, config)) {
                logger.info('BACnet/SC connect requested with the active configuration; keeping the existing websocket session.');
                // The page may show those of a test.
                this.report.emitDiagnostics();
                this.remarkFailover();
                return true;
            }
            this.report.ladder.reset();
            await this.release();
            attempt.signal.throwIfAborted();
            await this.EnsureDeviceUuidConfigured(parameters);
            await this.join(config, attempt.signal);
            return true;
        } catch (error) {
            // Else the stack would go on dialling behind a failed state.
            await this.release();
            throw error;
        } finally {
            if (this.attempt === attempt) this.attempt = undefined;
        }
    }

    CancelConnect(): boolean {
        this.attempt?.abort(new Error('The connect was cancelled.'));
        return this.attempt !== undefined;
    }

    GetGap(): 'short' | 'long' | undefined {
        // A socket closes, or fills, a moment before its end is reported: what left the queue then would be lost.
        if (!this.config || this.pending || this.hubInUse?.socket.canSend) return undefined;
        return this.isUp ? 'short' : 'long';
    }

    async Disconnect(): Promise<void> {
        this.CancelConnect();
        await this.release();
    }

    SendMessage(message: Uint8Array, length: number, connection: Uint8Array, connectionLength: number): number {
        const frame = message.subarray(0, length);
        const name = textOf(connection, connectionLength);
        const hub = this.hubFor(name, frame);
        if (isVerbose)
            logger.debug(`To ${hub?.socket.uri ?? `${name}, which has no connection`}: ${summarizeBacnetScFrame(frame)}`);
        if (!hub || length === 0 || !hub.socket.send(frame)) return 0;
        if (frame[0] === CONNECT_REQUEST) this.noteConnectRequest(hub, frame);
        return this.count('Sent', length);
    }

    RecvMessage(...areas: Parameters<NetworkAdapterContract['RecvMessage']>): number {
        return this.count('Recv', this.inbound.deliver(...areas));
    }

    /** The page shows them under the primary hub's name: what keeps us from that one stands, whatever becomes of the failover hub. */
    private showsSteps = (uri: string): boolean => !this.hubInUse && uri === this.config?.primaryHub;

    private get hubInUse(): Hub | undefined {
        const accepted = (uri = '') => [this.hubs.get(uri)].find(hub => hub?.isAccepted);
        return accepted(this.config?.primaryHub) ?? accepted(this.config?.secondaryHub);
    }

    private hubFor(name: string, frame: Uint8Array): Hub | undefined {
        if (!carriesNodes(frame)) return this.hubs.get(name);
        return name === this.config?.primaryHub ? this.hubInUse : undefined;
    }

    private count(direction: 'Sent' | 'Recv', length: number): number {
        if (length > 0) {
            this.parts.messenger.StatsIncrement(['SC', 'Messages', direction]);
            this.parts.messenger.StatsIncrement(['SC', 'Bytes', direction], length);
        }
        return length;
    }

    private uuidOf({ deviceUuid }: NetworkParameters): string {
        const chosen = String(deviceUuid ?? '').trim();
        return isValidUuid(chosen) ? chosen : this.generatedUuid;
    }

    private async readConfiguration(parameters: NetworkParameters): Promise<BacnetScRuntimeConfig> {
        try {
            return await buildRuntimeConfig(parameters, this.uuidOf(parameters));
        } catch (error) {
            this.report.ladder.reset();
            this.report.ladder.fail({ step: 'ready', summary: messageOf(error), remedy: '' }, messageOf(error));
            throw error;
        }
    }

    /** Ends when a hub has accepted; fails when the last one can't be had, or after the time that the settings give. */
    private async join(config: BacnetScRuntimeConfig, cancelled: AbortSignal): Promise<void> {
        const { primaryHub, secondaryHub, connectTimeoutMs, deviceUuid } = config;
        this.report.begin(config);
        this.config = config;
        const accepted = new Promise<void>((resolve, reject) => (this.pending = { resolve, reject }));
        const cancel = () => this.pending?.reject(cancelled.reason as Error);
        cancelled.addEventListener('abort', cancel);
        const timer = setTimeout(() => this.giveUp(), connectTimeoutMs);
        try {
            this.configureHubConnector(config);
            this.report.ladder.setStep('ready', 'ok', `UUID ${deviceUuid}, hub connector configured`);
            logger.info(
                `BACnet/SC: joining ${[primaryHub, secondaryHub].filter(Boolean).join(' or ')} as ${deviceUuid} within ${connectTimeoutMs} ms.`,
            );
            await accepted;
        } finally {
            clearTimeout(timer);
            cancelled.removeEventListener('abort', cancel);
            this.pending = undefined;
        }
    }

    private configureHubConnector({ primaryHub, secondaryHub, connectTimeoutMs, deviceUuid }: BacnetScRuntimeConfig): void {
        const { stack } = this.parts;
        const vmac = deriveVmacFromUuid(parseUuidBytes(deviceUuid));
        const [primary, secondary] = [octetsOf(primaryHub), octetsOf(secondaryHub)];
        this.localVmac = vmac;
        if (!stack.SetBACnetSCHubConnector(vmac, vmac.length, primary, primary.length, secondary, secondary.length))
            throw new Error(`Failed to configure BACnet/SC hub connector for primary hub ${primaryHub}`);
        const seconds = Math.round(connectTimeoutMs / 1000);
        if (!stack.SetBACnetSCSettings(MAX_BVLC_OCTETS, MAX_NPDU_OCTETS, seconds, seconds, seconds, HEARTBEAT_SECONDS))
            throw new Error('Failed to apply BACnet/SC stack settings (SetBACnetSCSettings returned false)');
        this.reports?.frameWaiting();
    }

    /** Takes leave of the hub, and ends when its WebSocket has closed. */
    private async release(): Promise<void> {
        const nothing = new Uint8Array();
        const hubs = [...this.hubs.values()];
        this.isUp = false;
        // First, since a hub that we leave hasn't failed.
        this.config = undefined;
        // It answers false. Its callbacks come from inside the call, and its last frame too.
        this.parts.stack.SetBACnetSCHubConnector(nothing, 0, nothing, 0, nothing, 0);
        this.hubs.clear();
        this.dismissals.clear();
        this.inbound.clear();
        this.report.end();
        await Promise.all(hubs.map(({ socket }) => socket.close()));
    }

    private giveUp(): void {
        const { connectTimeoutMs, primaryHub } = this.config!;
        for (const { socket } of this.hubs.values())
            this.report.noteFailure(
                socket,
                `websocket connect timed out after ${connectTimeoutMs}ms`,
                this.showsSteps(socket.uri),
            );
        const reason =
            this.report.reasons ||
            `BACnet/SC websocket connect timed out after ${connectTimeoutMs}ms: the BACnet/SC stack did not ask to open a connection to ${primaryHub}, so the hub was not contacted. Disconnect and connect again; if it repeats, restart the application.`;
        this.pending?.reject(new Error(reason));
    }

    /** The stack asks for a WebSocket. False: there will be none. */
    private openHub(uri: string): boolean {
        const { config, report } = this;
        if (!config) return false;
        const tell = (status: number, errorCode = 0) => {
            this.parts.stack.SetBACnetSCWebSocketStatus(octetsOf(uri), octetsOf(uri).length, status, errorCode);
            this.reports?.frameWaiting();
        };
        const isCurrent = () => this.hubs.get(uri) === hub;
        let hasOpened = false;
        const socket = new HubSocket(uri, config, {
            passed: step => {
                if (isCurrent() && this.showsSteps(uri)) report.ladder.setStepsThrough(step);
            },
            open: () => {
                if (!isCurrent()) return;
                hasOpened = true;
                if (this.showsSteps(uri)) {
                    report.ladder.setStep('upgrade', 'ok', `subprotocol ${BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL}`);
                    report.ladder.setStep('connectRequest', 'active', 'waiting for the stack to send Connect-Request');
                }
                if (uri === config.primaryHub) report.ladder.summarizeHub(socket.shown.ofHub, config.credentials);
                report.noteSocket(
                    uri,
                    'websocketConnected',
                    `TLS and WebSocket upgrade complete, subprotocol ${BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL}`,
                );
                tell(webSocketStatus.open);
            },
            message: octets => isCurrent() && this.receive(hub, octets),
            ended: (reason, closeCode) => {
                if (!isCurrent()) return;
                this.hubs.delete(uri);
                if (hasOpened) report.noteSocket(uri, 'websocketClosed', reason);
                tell(closeCode === 0 ? webSocketStatus.failed : webSocketStatus.closed, closeCode);
                this.lose(hub, reason);
            },
        });
        const hub: Hub = { socket, isAccepted: false, joinedAt: -Infinity };
        void this.hubs.get(uri)?.socket.close();
        this.hubs.set(uri, hub);
        if (this.showsSteps(uri)) report.ladder.startDial(uri);
        report.noteDial(uri);
        return true;
    }

    /** The stack gives a hub up: its time has run out, it has refused us, fallen silent or taken leave. */
    private dropHub(uri: string): void {
        const hub = this.hubs.get(uri);
        if (!hub) return;
        this.hubs.delete(uri);
        void hub.socket.close();
        const silence = hub.isAccepted ? 'no answer to a heartbeat' : 'websocket connect timed out';
        this.lose(hub, hub.refusal ?? silence);
    }

    private lose(hub: Hub, reason: string): void {
        const { config, report } = this;
        if (!config) return;
        if (hub.isAccepted) this.reports?.answersLost();
        const isInUse = this.hubInUse !== undefined;
        // The failover hub is left once the primary has accepted.
        if (isInUse && hub.isAccepted && hub.socket.uri !== config.primaryHub) return;
        if (this.countDismissals(hub) === MAX_DISMISSALS) return this.giveWay(hub, reason);
        report.noteFailure(hub.socket, reason, this.showsSteps(hub.socket.uri));
        // After the primary the stack turns to the failover hub.
        if (isInUse || hub.socket.uri !== (config.secondaryHub || config.primaryHub)) return;
        if (this.pending) return this.pending.reject(new Error(report.reasons));
        // Told once for each loss; the steps show each later dial.
        if (!this.isUp) return;
        this.isUp = false;
        this.reports?.linkInterrupted(report.reasons);
    }

    private countDismissals({ socket: { uri, progress }, joinedAt, refusal }: Hub): number {
        const isDismissed = refusal !== undefined || REGULAR_CLOSES.includes(progress.closeCode);
        const isSoon = performance.now() - joinedAt < SOON_MS;
        const times = isDismissed && isSoon ? (this.dismissals.get(uri) ?? 0) + 1 : 0;
        this.dismissals.set(uri, times);
        return times;
    }

    /** Only the user can end the quarrel: until then the other device has the hub. */
    private giveWay(hub: Hub, reason: string): void {
        const { report } = this;
        report.noteFailure(hub.socket, `${DISMISSED_AGAIN}: ${reason}`, true);
        const { reasons } = report;
        void this.release();
        this.reports?.linkLost(reasons);
    }

    private noteConnectRequest(hub: Hub, frame: Uint8Array): void {
        hub.requestId = Buffer.from(frame).readUInt16BE(2);
        hub.socket.progress.reachedStep = 'connectRequest';
        if (!this.showsSteps(hub.socket.uri)) return;
        this.report.ladder.setStep('connectRequest', 'ok', 'sent, awaiting Connect-Accept');
        this.report.ladder.setStep('connectAccept', 'active');
    }

    private receive(hub: Hub, octets: Uint8Array): void {
        const { uri } = hub.socket;
        if (isVerbose) logger.debug(`From ${uri}: ${summarizeBacnetScFrame(octets)}`);
        if (octets.length > MAX_BVLC_OCTETS)
            return logger.warn(`BACnet/SC: a message of ${octets.length} octets from ${uri} is longer than we take; dropped.`);
        // Nothing of a node counts before the hub has let us in.
        const isOfNode = carriesNodes(octets);
        if (isOfNode && !hub.isAccepted) return;
        if (!isOfNode) this.hearHub(hub, octets);
        this.inbound.push({ octets, source: octetsOf(isOfNode ? this.config!.primaryHub : uri) });
        this.reports?.frameWaiting();
    }

    /** The stack gets these messages too, and acts on them. */
    private hearHub(hub: Hub, octets: Uint8Array): void {
        const { message, messageId } = readFrame(SC, octets)?.sc ?? {};
        if (message?.function === 'DisconnectRequest') hub.refusal = 'the hub has taken leave';
        if (hub.isAccepted) return;
        if (message?.function === 'ConnectAccept' && messageId === hub.requestId) return this.accept(hub);
        if (message?.function !== 'BVLCResult' || message.content.result.code !== RESULT_NAK) return;
        const { function: refused, errorCode = OTHER, errorDetails } = message.content.result;
        const name = enumerationName('BACnetErrorCode', errorCode) ?? `error code ${errorCode}`;
        const reason = errorDetails?.length ? Buffer.from(errorDetails).toString() : name;
        hub.refusal = `BACnet/SC ${bvlcFunctionName(refused) ?? refused} was rejected by the hub for ${hub.socket.uri}: ${reason}`;
        hub.socket.progress.refusalCode = errorCode;
    }

    private accept(hub: Hub): void {
        const isFirst = !this.hubInUse;
        hub.isAccepted = true;
        hub.joinedAt = performance.now();
        hub.socket.progress.reachedStep = 'connectAccept';
        this.report.noteAccepted(hub.socket.uri);
        if (!this.IsAtFailoverHub()) this.report.ladder.setStepsThrough('connectAccept', 'session established');
        // The primary hub has taken the failover hub's place.
        if (!isFirst) return this.reports?.turnsChanged();
        const wasInterrupted = !this.isUp && !this.pending;
        this.isUp = true;
        this.pending?.resolve();
        if (wasInterrupted) this.reports?.linkResumed();
        this.remarkFailover();
    }

    private remarkFailover(): void {
        if (this.IsAtFailoverHub()) this.reports?.turnsChanged(AT_FAILOVER_HUB);
    }
}
