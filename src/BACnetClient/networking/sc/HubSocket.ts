import { X509Certificate } from 'node:crypto';
import type { Duplex } from 'node:stream';
import type { PeerCertificate, TLSSocket } from 'node:tls';
import type WebSocket from 'ws';
import type { BacnetScFailureContext, BacnetScStepKey } from '../../../Common/BacnetScConnectionSteps';
import { ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { messageOf } from '../../../Common/Unknown';
import type { ShownCertificates } from '../../contracts';
import type { Credentials } from './Credentials';
import { bindingTowards, RefreshLocalAddress, type BacnetScRuntimeConfig } from './HubConfiguration';

/** Annex AB.7.1: a hub refuses any other. */
export const BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL = 'hub.bsc.bacnet.org';
const MAX_MESSAGE_OCTETS = 65_536;
const MAX_UNSENT_OCTETS = 1_048_576;
const CLOSE_LIMIT_MS = 1000;

export interface HubSocketEvents {
    /** Each of the steps from 2 to 5 that the dial has passed. */
    passed(step: BacnetScStepKey): void;
    open(): void;
    message(octets: Uint8Array): void;
    /** Once, also for a dial that fails; never after `close`. The text is the platform's. */
    ended(reason: string, closeCode: number): void;
}

/** Loaded at the first dial: most users never need it. */
const webSocket = () => import('ws').then(({ default: Socket }) => Socket);

/** An aggregate of several addresses' failures has no text of its own. */
function failureText(error: Error): string {
    const errors = (error as AggregateError).errors as unknown[] | undefined;
    return error.message || errors?.map(messageOf).join('; ') || String((error as NodeJS.ErrnoException).code);
}

/** Nothing that only we know of: the devices at the hub have to do with this. */
function sentOver(socket: TLSSocket): string {
    const sent: X509Certificate[] = [];
    for (let next = socket.getPeerX509Certificate(); next; next = next.issuerCertificate) sent.push(next);
    return sent.join('');
}

/** TLS sends the authorities between too: those in the file of our certificate, or else the trusted ones. */
function shownOver(socket: TLSSocket, { ownCertificate, enclosedCas, trustedCa = Buffer.of() }: Credentials): string {
    const raw = (socket.getCertificate() as PeerCertificate | null)?.raw;
    if (!raw) return '';
    const held = [ownCertificate ?? new X509Certificate(raw), enclosedCas].join('\n');
    return ReadCertificates(held).some(each => !each.raw.equals(raw)) ? held : [held, trustedCa].join('\n');
}

/** One WebSocket to a hub, from its dial to its end. */
export class HubSocket {
    /** What the failure of this dial is judged by. */
    readonly progress: Pick<BacnetScFailureContext, 'reachedStep' | 'httpStatusCode' | 'closeCode' | 'refusalCode'> = {};
    shown: ShownCertificates = { ours: '', ofHub: '' };
    private socket?: WebSocket;
    private isClosed = false;

    constructor(
        readonly uri: string,
        readonly config: BacnetScRuntimeConfig,
        private readonly events: HubSocketEvents,
    ) {
        void this.dial().catch((error: unknown) => this.end(messageOf(error)));
    }

    get isOpen(): boolean {
        return this.socket?.readyState === this.socket?.OPEN && this.socket !== undefined;
    }

    /** False also when the hub takes less than we have for it. */
    get canSend(): boolean {
        return this.isOpen && this.socket!.bufferedAmount <= MAX_UNSENT_OCTETS;
    }

    send(octets: Uint8Array): boolean {
        if (!this.canSend) return false;
        this.socket!.send(octets);
        return true;
    }

    /** Ends a dial too. What has been sent before still leaves. */
    async close(): Promise<void> {
        this.isClosed = true;
        const { socket } = this;
        if (!socket || socket.readyState === socket.CLOSED) return;
        if (socket.readyState === socket.CONNECTING) return socket.terminate();
        await new Promise<void>(resolve => {
            const timer = setTimeout(() => socket.terminate(), CLOSE_LIMIT_MS);
            socket.once('close', () => (clearTimeout(timer), resolve()));
            socket.close();
        });
    }

    private async dial(): Promise<void> {
        const [Socket] = await Promise.all([webSocket(), RefreshLocalAddress(this.config)]);
        if (this.isClosed) return;
        const { credentials, localAddress } = this.config;
        const { secureContext, rejectUnauthorized, checkServerIdentity } = credentials;
        const socket = new Socket(this.uri, BACNET_SC_HUB_WEBSOCKET_SUBPROTOCOL, {
            ...{ secureContext, rejectUnauthorized, checkServerIdentity },
            ...bindingTowards(this.uri, localAddress),
            perMessageDeflate: false,
            maxPayload: MAX_MESSAGE_OCTETS,
            skipUTF8Validation: true, // texts are passed over
            finishRequest: request => {
                request.once('socket', connection => this.follow(connection));
                request.end();
            },
        });
        this.socket = socket;
        let failure = '';
        socket.on('open', () => {
            if (this.isClosed) return;
            this.pass('upgrade');
            this.events.open();
        });
        socket.on('message', (data, isBinary) => {
            if (isBinary && !this.isClosed) this.events.message(data as Buffer);
        });
        socket.on('error', error => {
            failure = failureText(error);
            const status = /^Unexpected server response: (\d+)/.exec(failure)?.[1];
            if (status) this.progress.httpStatusCode = Number(status);
        });
        socket.on('close', (code, reason) => {
            this.progress.closeCode = code;
            const why = reason.length > 0 ? `, reason ${reason.toString()}` : '';
            this.end(failure || `closed, status ${code}${why}`, code);
        });
    }

    private follow(connection: Duplex): void {
        const socket = connection as TLSSocket;
        socket.once('connect', () => {
            this.pass('resolve');
            this.pass('tcp');
        });
        socket.once('lookup', (error: Error | null) => error === null && this.pass('resolve'));
        socket.once('secureConnect', () => {
            this.shown = { ours: shownOver(socket, this.config.credentials), ofHub: sentOver(socket) };
            this.pass('tls');
        });
    }

    private pass(step: BacnetScStepKey): void {
        if (this.isClosed) return;
        this.progress.reachedStep = step;
        this.events.passed(step);
    }

    private end(reason: string, closeCode = 0): void {
        if (this.isClosed) return;
        this.isClosed = true;
        this.events.ended(reason, closeCode);
    }
}
