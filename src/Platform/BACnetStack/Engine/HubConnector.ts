import { isSame } from '../Codec/Octets';
import {
    isForAll,
    VIRTUAL_ADDRESS_LENGTH,
    writeScMessage,
    type ReceivedScMessage,
    type ScContent,
    type ScFunction,
    type ScHeader,
} from '../Frame/SecureConnect';
import { connectionName } from './AddressGroups';
import type { HubLink } from './Contracts';

/** Lengths in octets, times in seconds. */
export interface HubSettings {
    maxBvlcLength: number;
    maxNpduLength: number;
    /** Covers a dial and the hub's Connect-Accept together, and the wait for a heartbeat. */
    connectWait: number;
    disconnectWait: number;
    reconnectTime: number;
    heartbeat: number;
}

interface HubConnectorParts {
    elapsed(): number;
    nextMessageId(): number;
    send(hub: Uint8Array, frame: Uint8Array): boolean;
    /** Whether a WebSocket to the hub is being opened. */
    initiate(hub: Uint8Array): boolean;
    disconnect(hub: Uint8Array): void;
    accepted(): void;
    log(text: string): void;
}

/** What the system says of a WebSocket. */
export const webSocketStatus = { connecting: 1, open: 2, closed: 3, failed: 4 } as const;

interface Hub {
    readonly uri: Uint8Array;
    phase: 'idle' | 'dialling' | 'connecting' | 'connected' | 'leaving';
    /** When the hub's time is up; while it is connected, when it has been silent for too long. */
    until: number;
    /** It has been silent, and is asked for a heartbeat. */
    isAsked: boolean;
    /** Of the Connect-Request, which the Connect-Accept repeats. */
    messageId: number;
    /** The latest that no tick has looked at. */
    status: number | undefined;
}

const NO_ADDRESS = new Uint8Array(VIRTUAL_ADDRESS_LENGTH);
const NAK = 1;
const COMMUNICATION = 7;
const FUNCTION_UNKNOWN = 143;
const HEADER_NOT_UNDERSTOOD = 146;
/** By error code: we take no direct connections, and know no proprietary functions. */
const refused: Partial<Record<ScFunction, number>> = { AddressResolution: 45, ProprietaryMessage: 144 };

/** Keeps us connected to the primary hub, or else to the failover hub (AB.6.2). The system opens the WebSockets. */
export class HubConnector implements HubLink {
    macAddress: Uint8Array = NO_ADDRESS;
    private uuid: Uint8Array | undefined;
    /** The one that we have connected with: a later one waits for the next connect of the system. */
    private uuidInForce: Uint8Array | undefined;
    private settings: HubSettings | undefined;
    /** None until the system wants to be connected; then the primary, and the failover hub if there is one. */
    private hubs: Hub[] = [];
    private next: { hub: Hub; at: number } | undefined;

    constructor(private readonly parts: HubConnectorParts) {}

    get state(): HubLink['state'] {
        return this.hubInUse === undefined ? 0 : this.hubInUse === this.hubs[0] ? 1 : 2;
    }

    identify(uuid: Uint8Array): void {
        this.uuid = Uint8Array.from(uuid);
    }

    configure(settings: HubSettings): void {
        this.settings = settings;
    }

    connect(macAddress: Uint8Array, uris: readonly Uint8Array[]): void {
        this.disconnect();
        this.macAddress = Uint8Array.from(macAddress);
        this.uuidInForce = this.uuid;
        this.hubs = uris.map(uri => ({
            uri: Uint8Array.from(uri),
            phase: 'idle',
            until: Infinity,
            isAsked: false,
            messageId: 0,
            status: undefined,
        }));
        this.next = { hub: this.hubs[0]!, at: 0 };
    }

    /** At once, since no tick may follow. */
    disconnect(): void {
        const hubs = this.hubs;
        if (this.hubInUse) this.send(this.hubInUse.uri, 'DisconnectRequest', {});
        this.hubs = [];
        this.next = undefined;
        for (const { phase, uri } of hubs) if (phase !== 'idle') this.parts.disconnect(uri);
    }

    /** The next tick acts on it. False when there is no such WebSocket. */
    noteStatus(uri: Uint8Array, status: number): boolean {
        const hub = this.find(uri);
        if (!hub || hub.phase === 'idle') return false;
        hub.status = status;
        return true;
    }

    tick(): boolean {
        this.uuidInForce ??= this.uuid;
        if (this.hubs.length === 0 || !this.settings || !this.uuidInForce) return false;
        const now = this.parts.elapsed();
        for (const hub of this.hubs) {
            if (hub.phase !== 'idle' && (this.takeStatus(hub) || this.takeTime(hub, now))) return true;
        }
        if (!this.next || now < this.next.at) return false;
        this.dial(this.next.hub, now);
        return true;
    }

    /** Told of each message that comes in. The engine takes the NPDU. */
    receive(from: Uint8Array, received: ReceivedScMessage): void {
        const { originating, message } = received;
        // What we send to ourselves never was at the hub.
        if (this.hubs.length === 0 || isSame(originating, this.macAddress)) return;
        const hub = originating ? this.hubInUse : this.find(connectionName(from));
        if (hub?.phase === 'connected') this.hear(hub);
        if (hub && !originating) {
            switch (message?.function) {
                case 'ConnectAccept':
                    if (hub.phase === 'connecting' && received.messageId === hub.messageId) this.accept(hub);
                    return;
                case 'BVLCResult':
                    if (hub.phase === 'connecting' && message.content.result.code === NAK) this.drop(hub, 'refuses us');
                    return;
                case 'DisconnectRequest':
                    if (hub.phase !== 'connected') return;
                    this.send(hub.uri, 'DisconnectAck', {}, { messageId: received.messageId });
                    return this.drop(hub, 'takes leave');
                case 'DisconnectAck':
                    if (hub.phase === 'leaving') this.drop(hub, 'has let us go');
                    return;
            }
        }
        this.answer(from, received);
    }

    private get hubInUse(): Hub | undefined {
        return this.hubs.find(({ phase }) => phase === 'connected');
    }

    private find(uri: Uint8Array): Hub | undefined {
        return this.hubs.find(hub => isSame(hub.uri, uri));
    }

    private takeStatus(hub: Hub): boolean {
        const { status } = hub;
        hub.status = undefined;
        if (status === webSocketStatus.closed || status === webSocketStatus.failed) {
            this.leave(hub);
        } else if (status === webSocketStatus.open && hub.phase === 'dialling') {
            hub.phase = 'connecting';
            hub.messageId = this.parts.nextMessageId();
            const { maxBvlcLength, maxNpduLength } = this.settings!;
            const node = { virtualAddress: this.macAddress, deviceUuid: this.uuidInForce! };
            const sizes = { maxBvlcLengthAccepted: maxBvlcLength, maxNpduLengthAccepted: maxNpduLength };
            this.send(hub.uri, 'ConnectRequest', { ...node, ...sizes }, { messageId: hub.messageId });
        } else {
            return false;
        }
        return true;
    }

    private takeTime(hub: Hub, now: number): boolean {
        if (now < hub.until) return false;
        if (hub.phase === 'connected' && !hub.isAsked) {
            hub.isAsked = true;
            hub.until = now + this.settings!.connectWait;
            this.send(hub.uri, 'HeartbeatRequest', {});
        } else {
            this.drop(hub, hub.phase === 'connected' ? 'has fallen silent' : 'has not answered in time');
        }
        return true;
    }

    private dial(hub: Hub, now: number): void {
        const { connectWait } = this.settings!;
        const isFirstOfTwo = hub === this.hubs[0] && this.hubs.length > 1;
        this.next = undefined;
        Object.assign(hub, { phase: 'dialling', until: now + (isFirstOfTwo ? connectWait / 2 : connectWait), status: undefined });
        if (!this.parts.initiate(hub.uri)) this.leave(hub);
    }

    private accept(hub: Hub): void {
        const [primary, failover] = this.hubs;
        const { disconnectWait, reconnectTime } = this.settings!;
        hub.phase = 'connected';
        this.hear(hub);
        this.parts.accepted();
        if (hub !== primary) {
            this.next = { hub: primary!, at: this.parts.elapsed() + reconnectTime };
        } else if (failover?.phase === 'connected') {
            Object.assign(failover, { phase: 'leaving', until: this.parts.elapsed() + disconnectWait });
            this.send(failover.uri, 'DisconnectRequest', {});
        }
    }

    private hear(hub: Hub): void {
        hub.isAsked = false;
        hub.until = this.parts.elapsed() + this.settings!.heartbeat;
    }

    private drop(hub: Hub, why: string): void {
        this.parts.log(`BACnet/SC: the hub ${Buffer.from(hub.uri).toString()} ${why}.`);
        this.leave(hub, true);
    }

    /** Goes on to the next hub. The system may report the end of a WebSocket while we drop it: by then it isn't ours. */
    private leave(hub: Hub, hasSocket = false): void {
        const isReplaced = hub.phase === 'leaving';
        hub.phase = 'idle';
        if (hasSocket) this.parts.disconnect(hub.uri);
        if (isReplaced) return;
        const [primary, failover] = this.hubs;
        const now = this.parts.elapsed();
        if (hub === primary && failover && failover.phase !== 'connected') {
            if (failover.phase === 'leaving') this.leave(failover, true);
            this.next = { hub: failover, at: now };
        } else if (primary?.phase === 'idle') {
            this.next = { hub: primary, at: Math.min(this.next?.at ?? Infinity, now + this.settings!.reconnectTime) };
        }
    }

    private answer(to: Uint8Array, received: ReceivedScMessage): void {
        const { functionName, functionNumber, messageId, originating, destination, isCut, notUnderstood } = received;
        if (isCut || functionName === 'BVLCResult' || isForAll(destination)) return;
        const header = { messageId, destination: originating };
        const option = notUnderstood === undefined ? undefined : HEADER_NOT_UNDERSTOOD;
        const errorCode = option ?? (functionName ? refused[functionName] : FUNCTION_UNKNOWN);
        if (errorCode !== undefined) {
            const error = { errorHeaderMarker: notUnderstood ?? 0, errorClass: COMMUNICATION, errorCode };
            this.send(to, 'BVLCResult', { result: { function: functionNumber, code: NAK, ...error } }, header);
        } else if (functionName === 'HeartbeatRequest') {
            this.send(to, 'HeartbeatAck', {}, header);
        } else if (functionName === 'AdvertisementSolicitation' && this.settings) {
            const { maxBvlcLength: maxBvlcLengthAccepted, maxNpduLength: maxNpduLengthAccepted } = this.settings;
            const sizes = { maxBvlcLengthAccepted, maxNpduLengthAccepted };
            this.send(to, 'Advertisement', { hubConnectionStatus: this.state, acceptDirectConnections: false, ...sizes }, header);
        }
    }

    private send<F extends ScFunction>(to: Uint8Array, name: F, content: ScContent<F>, header?: ScHeader): void {
        const { messageId = this.parts.nextMessageId(), destination } = header ?? {};
        // One that the link doesn't take is one that got lost: the hub's time goes on.
        this.parts.send(to, writeScMessage(name, content, { messageId, destination }));
    }
}
