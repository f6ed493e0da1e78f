import { isLinkPort } from './AddressGroups';
import type { LinkPort } from './Contracts';
import type { Lapse } from './ForeignRegistration';

type SendMessage = (
    frame: Uint8Array,
    length: number,
    connection: Uint8Array,
    connectionLength: number,
    port: number,
    broadcast: boolean,
) => unknown;
type RecvMessage = (
    frame: Uint8Array,
    frameSize: number,
    source: Uint8Array,
    sourceLength: Uint8Array,
    destination: Uint8Array,
    destinationLength: Uint8Array,
    connectionSize: number,
    port: Uint8Array,
) => unknown;

interface Callbacks {
    sendMessage: SendMessage;
    recvMessage: RecvMessage;
    systemTime: () => unknown;
    debugLog: (text: string, length: number, level: 0 | 1) => unknown;
    registrationLapsed: (bbmd: Uint8Array, why: Lapse) => unknown;
    broadcastsMissed: (bbmd: Uint8Array) => unknown;
    isOwnAddress: (address: Uint8Array) => unknown;
    isBroadcastAddress: (address: Uint8Array) => unknown;
    ownAddress: (port: LinkPort) => unknown;
    initiateWebSocket: (hub: Uint8Array, length: number) => unknown;
    disconnectWebSocket: (hub: Uint8Array, length: number) => unknown;
    certificateProgress: (...report: CertificateReport) => unknown;
    certificateSignRequest: (procedure: number, request: Uint8Array, length: number, held: HeldCertificates) => unknown;
    certificateIssuerChange: (procedure: number, held: HeldCertificates, place: number, issuer: Uint8Array) => unknown;
}

/** The certificates that a device has now, as its files hold them, and whom it serves with them. Each is missing where it doesn't tell. */
export interface HeldCertificates {
    issuers?: Uint8Array[] | undefined;
    operational?: Uint8Array | undefined;
    isHub?: boolean | undefined;
    /** Of other devices, beside its own connection to the hub. */
    acceptsDirectConnections?: boolean | undefined;
}

/** Of a certificate procedure. The error means something only where it has failed. */
export type CertificateReport = [
    id: number,
    procedure: number,
    step: number,
    status: number,
    errorClass: number,
    errorCode: number,
];

/** A frame as the link has delivered it. */
export interface DeliveredFrame {
    octets: Uint8Array;
    port: LinkPort;
    source: Uint8Array;
    /** Empty where the link doesn't tell. */
    destination: Uint8Array;
}

const FRAME_SIZE = 2048;
const CONNECTION_SIZE = 255;

function freshAreas() {
    const areas = Buffer.alloc(FRAME_SIZE + 2 * CONNECTION_SIZE + 6);
    let end = 0;
    const next = (size: number) => areas.subarray(end, (end += size));
    return {
        frame: next(FRAME_SIZE),
        source: next(CONNECTION_SIZE),
        sourceLength: next(1),
        destination: next(CONNECTION_SIZE),
        destinationLength: next(1),
        port: next(4),
    };
}

/** The links and the clock, which the system answers for. Nothing that it throws comes through. */
export class Links {
    private readonly callbacks: Partial<Callbacks> = {};
    /** For the next frame: most calls find none waiting. */
    private areas = freshAreas();
    private sending = false;
    private clock: number | undefined;
    private total = 0;
    private readonly lastFailures = new Map<string, string>();

    register<N extends keyof Callbacks>(name: N, callback: unknown): boolean {
        if (typeof callback !== 'function') return false;
        this.callbacks[name] = callback as Callbacks[N];
        return true;
    }

    /** Seconds since 1970-01-01 UTC. */
    now(): number {
        const time = this.call('system time', () => this.callbacks.systemTime?.());
        return typeof time === 'number' && Number.isFinite(time) ? time : Date.now() / 1000;
    }

    /** Seconds that have passed, for timers: a clock that is set back doesn't hold them up. */
    elapsed(): number {
        const now = this.now();
        if (this.clock !== undefined && now > this.clock) this.total += now - this.clock;
        this.clock = now;
        return this.total;
    }

    log(text: string, level: 'error' | 'info'): void {
        try {
            this.callbacks.debugLog?.(text, text.length, level === 'error' ? 0 : 1);
        } catch {
            // There is nobody left to tell.
        }
    }

    registrationLapsed(bbmd: Uint8Array, why: Lapse): void {
        this.call('lapsed registration', () => this.callbacks.registrationLapsed?.(bbmd, why));
    }

    broadcastsMissed(bbmd: Uint8Array): void {
        this.call('missed broadcasts', () => this.callbacks.broadcastsMissed?.(bbmd));
    }

    /** The connection string by which others reach us on the link; undefined while it is down. */
    ownAddress(port: LinkPort): Uint8Array | undefined {
        const address = this.call('own connection string', () => this.callbacks.ownAddress?.(port));
        return address instanceof Uint8Array && address.length > 0 ? address : undefined;
    }

    /** Whether a B/IP address is one of the link's. */
    isOwnAddress = (address: Uint8Array): boolean =>
        this.call('isOwnAddress', () => this.callbacks.isOwnAddress?.(address)) === true;

    /** Whether a B/IP address is the broadcast one of a subnet that we are on. */
    isBroadcastAddress = (address: Uint8Array): boolean =>
        this.call('isBroadcastAddress', () => this.callbacks.isBroadcastAddress?.(address)) === true;

    /** Whether a WebSocket to the hub is being opened, or open. */
    initiateWebSocket(hub: Uint8Array): boolean {
        const { initiateWebSocket } = this.callbacks;
        return this.call('initiate WebSocket', () => initiateWebSocket?.(Buffer.from(hub), hub.length)) === true;
    }

    disconnectWebSocket(hub: Uint8Array): void {
        this.call('disconnect WebSocket', () => this.callbacks.disconnectWebSocket?.(Buffer.from(hub), hub.length));
    }

    certificateProgress(...report: CertificateReport): void {
        this.call('certificate procedure', () => this.callbacks.certificateProgress?.(...report));
    }

    /** What the issuer file at that place is to hold, in place of the octets given. Undefined when it mustn't change. */
    issuerToWrite(procedure: number, held: HeldCertificates, place: number, issuer: Uint8Array): Uint8Array | undefined {
        const { certificateIssuerChange } = this.callbacks;
        if (!certificateIssuerChange) return issuer;
        const approved = this.call('issuer change', () => certificateIssuerChange(procedure, held, place, issuer));
        return approved instanceof Uint8Array ? approved : undefined;
    }

    /** Whether somebody has been asked for the certificate. */
    askForCertificate(procedure: number, request: Uint8Array, held: HeldCertificates): boolean {
        const { certificateSignRequest } = this.callbacks;
        const ask = () => {
            certificateSignRequest?.(procedure, Buffer.from(request), request.length, held);
            return certificateSignRequest !== undefined;
        };
        return this.call('sign request', ask) === true;
    }

    /** Whether the link has taken the frame. */
    send(port: LinkPort, frame: Uint8Array, connection: Uint8Array, broadcast: boolean): boolean {
        const { sendMessage } = this.callbacks;
        if (!sendMessage || this.sending) return false;
        this.sending = true;
        const accepted = this.call('send', () =>
            sendMessage(Buffer.from(frame), frame.length, Buffer.from(connection), connection.length, port, broadcast),
        );
        this.sending = false;
        return typeof accepted === 'number' && accepted > 0;
    }

    /** The next frame that waits. A frame that can't be taken counts as none. */
    receive(): DeliveredFrame | undefined {
        const { recvMessage } = this.callbacks;
        if (!recvMessage) return undefined;
        const { frame, source, sourceLength, destination, destinationLength, port: portArea } = this.areas;
        const length = this.call('receive', () =>
            recvMessage(frame, FRAME_SIZE, source, sourceLength, destination, destinationLength, CONNECTION_SIZE, portArea),
        );
        if (typeof length !== 'number' || !(length > 0)) return undefined;
        this.areas = freshAreas();
        const port = portArea.readUInt32LE(0);
        if (length > FRAME_SIZE || !isLinkPort(port)) {
            this.log(`A frame of ${length} octets from Network Port ${port} can't be taken.`, 'error');
            return undefined;
        }
        return {
            octets: new Uint8Array(frame.buffer, frame.byteOffset, length),
            port,
            source: new Uint8Array(source.subarray(0, sourceLength[0])),
            destination: new Uint8Array(destination.subarray(0, destinationLength[0])),
        };
    }

    /** What the callback answers, or undefined where it fails. They run many times a second: the same failure is told once. */
    private call(name: string, callback: () => unknown): unknown {
        try {
            return callback();
        } catch (error) {
            const text = `The ${name} callback failed: ${String(error)}`;
            if (text !== this.lastFailures.get(name)) this.log(text, 'error');
            this.lastFailures.set(name, text);
            return undefined;
        }
    }
}
