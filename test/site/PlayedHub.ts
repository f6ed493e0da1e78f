import { readFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { createServer, type Server, type Socket } from 'node:net';
import { duplexPair, type Duplex } from 'node:stream';
import { connect, type SecureContextOptions, type TLSSocket } from 'node:tls';
import { WebSocket, WebSocketServer } from 'ws';
import {
    isForAll,
    readScMessage,
    writeScMessage,
    type ReceivedScMessage,
    type ScContent,
    type ScFunction,
    type ScHeader,
} from '../../src/Platform/BACnetStack/Frame/SecureConnect';
import type { Identity } from './CertificateAuthority';

const SUBPROTOCOL = 'hub.bsc.bacnet.org';
const COMMUNICATION = 7;
export const NODE_DUPLICATE_VMAC = 151;
/** A benchmark sends more than anybody judges. */
const MAX_RECORDED = 100_000;

/** How a hub behaves. A test may change `hub.traits` at any time. */
export interface HubTraits {
    /** Keeps its sockets open, and neither hears nor says anything. */
    silent?: boolean;
    /** Answers every request for a WebSocket with this status. */
    httpStatus?: number;
    /** Chooses no subprotocol. */
    withoutSubprotocol?: boolean;
    /** Never answers a Connect-Request, or with half a Connect-Accept, or ends the connection, as one without room does. */
    accept?: 'never' | 'cut' | 'closed';
    /** Refuses every node with this error code. */
    refusal?: number;
}

export interface HubPlace {
    host: string;
    /** A free one when absent. */
    port?: number;
    /** Listens there; in another network when that is where the hub stands. */
    listen?(host: string, port: number): Promise<Server>;
}

export interface HubCertificates extends Identity {
    /** Path of the certificate of the authority that its nodes come from. */
    authority: string;
}

/** What it shows to its nodes, and whom it trusts. */
type Held = HubCertificates | Pick<SecureContextOptions, 'key' | 'cert' | 'ca'>;

function contextOf(held: Held): SecureContextOptions {
    if (!('authority' in held)) return held;
    const [key, cert, ca] = [held.key, held.certificate, held.authority].map(path => readFileSync(path));
    return { key, cert, ca };
}

interface Node {
    socket: WebSocket;
    address: Buffer;
    uuid: Buffer;
    /** Its certificate's, SHA-256. */
    fingerprint: string;
}

const listenHere = (host: string, port: number): Promise<Server> =>
    new Promise((resolve, reject) => {
        const server = createServer().on('error', reject);
        server.listen(port, host, () => resolve(server));
    });

/** A BACnet/SC hub (AB.5.3). What nodes send to others goes to `pass` too, behind which a building may stand. */
export class PlayedHub {
    traits: HubTraits = {};
    uri = '';
    /** Who has been accepted, by virtual address in hex. */
    readonly nodes = new Map<string, Node>();
    /** Every message of nodes, oldest first. */
    readonly heard: Buffer[] = [];
    /** How many WebSockets were ever opened. */
    dials = 0;
    private readonly fingerprints = new WeakMap<WebSocket, string>();
    private readonly sockets = new Set<Socket>();
    private server?: Server;
    private messageId = 0;
    pass: (npdu: Uint8Array, from: Buffer, to: Uint8Array) => void = () => undefined;

    constructor(
        private readonly place: HubPlace,
        private certificates: Held,
    ) {}

    /** Switches it on, with other certificates where they are given. */
    async start(certificates = this.certificates): Promise<this> {
        this.certificates = certificates;
        const { host, port = 0, listen = listenHere } = this.place;
        const web = new WebSocketServer({
            noServer: true,
            perMessageDeflate: false,
            handleProtocols: () => !this.traits.withoutSubprotocol && SUBPROTOCOL,
        });
        const https = createHttpsServer({
            ...contextOf(certificates),
            ...{ requestCert: true, rejectUnauthorized: true, minVersion: 'TLSv1.2' },
        });
        https.on('tlsClientError', () => undefined); // whom it doesn't trust
        https.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
            socket.on('error', () => undefined);
            const { httpStatus } = this.traits;
            if (httpStatus) return void socket.end(`HTTP/1.1 ${httpStatus} Not now\r\nContent-Length: 0\r\n\r\n`);
            web.handleUpgrade(request, socket, head, client => this.welcome(client, request));
        });
        this.server = await listen(host, port);
        this.server.on('connection', socket => {
            this.sockets.add(socket);
            socket.on('error', () => undefined).on('close', () => this.sockets.delete(socket));
            https.emit('connection', socket);
        });
        const address = this.server.address();
        this.place.port = typeof address === 'object' && address ? address.port : port;
        this.uri = `wss://${host}:${this.place.port}/`;
        return this;
    }

    /** Whether a node with these credentials would trust the hub, and be let in. Needs no network. */
    admits(credentials: SecureContextOptions): Promise<boolean> {
        const [outside, inside] = duplexPair();
        this.server?.emit('connection', inside);
        const socket = connect({ ...credentials, socket: outside, checkServerIdentity: () => undefined });
        const node = new WebSocket(this.uri, SUBPROTOCOL, { createConnection: () => socket });
        return new Promise(resolve => {
            node.on('error', () => resolve(false)).on('open', () => {
                resolve(true);
                node.terminate();
            });
        });
    }

    /** As a power cut does. `start` brings it back at the same place. */
    die(): void {
        this.server?.close();
        for (const socket of this.sockets) socket.destroy();
        this.nodes.clear();
    }

    /** Sends a Disconnect-Request to every node. */
    takeLeave(): void {
        for (const { socket } of this.nodes.values()) this.send(socket, 'DisconnectRequest', {});
    }

    /** Ends every node's WebSocket, as one does that is no longer wanted. */
    close(): void {
        for (const { socket } of this.nodes.values()) socket.close();
    }

    /** Ends them without a word. */
    cut(): void {
        for (const { socket } of this.nodes.values()) socket.terminate();
    }

    /** Any octets as a message, to every node when there is no address. */
    sendRaw(message: Uint8Array | string, address?: Uint8Array): void {
        for (const node of this.nodes.values()) {
            if (!this.traits.silent && (!address || node.address.equals(address))) node.socket.send(message);
        }
    }

    /** Answers whether it has that node; for all there always is somebody. */
    deliver(npdu: Uint8Array, from: Uint8Array, to: Uint8Array): boolean {
        const isBroadcast = isForAll(to);
        if (!isBroadcast && !this.nodes.has(Buffer.from(to).toString('hex'))) return false;
        const header = { messageId: this.nextId(), originating: from, destination: isBroadcast ? to : undefined };
        this.sendRaw(writeScMessage('EncapsulatedNPDU', {}, header, npdu), isBroadcast ? undefined : to);
        return true;
    }

    private welcome(socket: WebSocket, request: IncomingMessage): void {
        this.dials++;
        this.fingerprints.set(socket, (request.socket as TLSSocket).getPeerCertificate().fingerprint256);
        socket.on('error', () => undefined);
        socket.on('message', (data: Buffer, isBinary) => {
            if (!this.traits.silent && isBinary) this.hear(socket, data);
        });
        socket.on('close', () => {
            for (const [address, node] of this.nodes) if (node.socket === socket) this.nodes.delete(address);
        });
    }

    private hear(socket: WebSocket, frame: Buffer): void {
        if (this.heard.push(frame) > MAX_RECORDED) this.heard.splice(0, MAX_RECORDED / 2);
        const received = readScMessage(frame);
        const { message, messageId, destination } = received;
        const sender = [...this.nodes.values()].find(node => node.socket === socket);
        if (message?.function === 'ConnectRequest') return this.admit(socket, message.content, messageId);
        if (!sender) return;
        if (destination) return this.forward(sender.address, received, destination);
        if (message?.function === 'HeartbeatRequest') this.send(socket, 'HeartbeatAck', {}, { messageId });
        if (message?.function === 'DisconnectRequest') this.send(socket, 'DisconnectAck', {}, { messageId });
        if (message?.function === 'DisconnectRequest' || message?.function === 'DisconnectAck') socket.close();
    }

    private admit(socket: WebSocket, request: ScContent<'ConnectRequest'>, messageId: number): void {
        const { accept, refusal } = this.traits;
        const [address, uuid] = [Buffer.from(request.virtualAddress), Buffer.from(request.deviceUuid)];
        const known = this.nodes.get(address.toString('hex'));
        const errorCode = refusal ?? (known && !known.uuid.equals(uuid) ? NODE_DUPLICATE_VMAC : undefined);
        if (accept === 'never') return;
        if (accept === 'closed') return socket.close();
        if (errorCode !== undefined) {
            const error = { errorHeaderMarker: 0, errorClass: COMMUNICATION, errorCode };
            return this.send(socket, 'BVLCResult', { result: { function: 6, code: 1, ...error } }, { messageId });
        }
        const ours = { virtualAddress: Buffer.from('0200000000ff', 'hex'), deviceUuid: Buffer.alloc(16, 7) };
        const answer = writeScMessage('ConnectAccept', { ...request, ...ours }, { messageId });
        if (accept === 'cut') return socket.send(answer.subarray(0, 12));
        known?.socket.terminate();
        this.nodes.set(address.toString('hex'), { socket, address, uuid, fingerprint: this.fingerprints.get(socket) ?? '' });
        socket.send(answer);
    }

    private forward(from: Buffer, { message, messageId, npdu }: ReceivedScMessage, to: Uint8Array): void {
        if (!message) return;
        const octets = npdu?.rest();
        if (octets) this.pass(octets, from, to);
        const header = { messageId, originating: from, destination: isForAll(to) ? to : undefined };
        const passed = writeScMessage(message.function, message.content as never, header, octets);
        for (const node of this.nodes.values()) {
            if (!node.address.equals(from) && (isForAll(to) || node.address.equals(to))) node.socket.send(passed);
        }
    }

    private send<F extends ScFunction>(socket: WebSocket, name: F, content: ScContent<F>, header?: ScHeader): void {
        if (!this.traits.silent) socket.send(writeScMessage(name, content, header ?? { messageId: this.nextId() }));
    }

    private nextId(): number {
        return (this.messageId = (this.messageId % 0xffff) + 1);
    }
}
