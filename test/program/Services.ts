import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import https from 'node:https';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net';
import { readFileSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { CertificateAuthority, type Identity } from '../site/CertificateAuthority';

export interface NotedRequest {
    method: string;
    /** With the question behind it. */
    path: string;
    headers: IncomingMessage['headers'];
    body: Buffer;
    /** When it had come whole. */
    time: number;
}

export interface PlayedAnswer {
    /** 200 when absent. */
    status?: number;
    headers?: Record<string, string>;
    /** Text as it stands, anything else as JSON. */
    body?: unknown;
    delayMs?: number;
    /** After the body: one octet every 50 ms, or as many as are taken, and never an end. */
    goesOn?: 'dripping' | 'pouring';
    /** Takes the question and says nothing. */
    silent?: boolean;
}

/** As README.md of the cloud client describes it. */
export function isSigned({ headers, body }: NotedRequest, key = SIGNING_KEY): boolean {
    const signed = createHmac('sha256', Buffer.from(key, 'hex'))
        .update(`${String(headers['x-time'])}\n`)
        .update(body);
    return headers['x-signature'] === signed.digest('hex');
}

type Listen = (host: string, port: number) => Promise<Server>;

const PORT = 8443;
/** Of the played builds: they sign with the first and register with the second. */
export const SIGNING_KEY = '5a'.repeat(32);
export const REGISTRATION_SECRET = 'registration of the test';

async function listenHere(host: string, port: number): Promise<Server> {
    const server = createServer().listen(port, host);
    await once(server, 'listening');
    return server;
}

async function* endless(manner: 'dripping' | 'pouring') {
    for (;;) {
        if (manner === 'dripping') await delay(50);
        yield Buffer.alloc(manner === 'dripping' ? 1 : 65_536, ' ');
    }
}

/** All services of the maker as one https server on a computer of the test's own. It notes every request and answers as told. */
export class Services {
    readonly requests: NotedRequest[] = [];
    /** Its certificate is checked by whoever is started with `environment`. */
    readonly authority: CertificateAuthority;
    /** To what it wasn't told about. */
    otherwise: PlayedAnswer = { status: 404 };
    private readonly answers = new Map<string, (request: NotedRequest) => PlayedAnswer>();
    private readonly connections = new Set<Socket>();
    private readonly server: https.Server;
    private door?: Server;
    private distrust?: () => void;
    private port = 0;

    private constructor(
        private readonly listen: Listen,
        folder: string,
    ) {
        this.authority = new CertificateAuthority(folder, 'Services CA');
        this.server = https.createServer(this.contextOf(this.authority.issue('localhost')), (request, response) => {
            this.serve(request, response).catch(() => response.destroy()); // whoever asked has gone
        });
        this.server.on('tlsClientError', () => undefined); // whoever doesn't trust it hangs up
    }

    /** `listen` is that of a namespace; without one the server is there for the test's own process, which then trusts it. */
    static async open(folder: string, listen?: Listen): Promise<Services> {
        const services = new Services(listen ?? listenHere, folder);
        if (!listen) services.trustHere();
        services.port = listen ? PORT : 0;
        await services.comeBack();
        return services;
    }

    get address(): string {
        return `https://localhost:${this.port}`;
    }

    /** Starts a program that was built without services as one that has these. */
    get environment(): NodeJS.ProcessEnv {
        return {
            NODE_EXTRA_CA_CERTS: this.authority.certificate,
            UPDATE_BASE_URL: this.address,
            FEEDBACK_URL: `${this.address}/feedback`,
            FEEDBACK_HMAC_SECRET: SIGNING_KEY,
            TELEMETRY_URL: `${this.address}/telemetry`,
            TELEMETRY_HMAC_SECRET: SIGNING_KEY,
            PUSH_TO_CLOUD_API_BASE_URL: this.address,
            PUSH_TO_CLOUD_SITE_BASE_URL: this.address,
            PUSH_TO_CLOUD_REGISTRATION_SECRET: REGISTRATION_SECRET,
        };
    }

    /** From now on, for that path with any question behind it: "/feedback". */
    answer(path: string, answer: PlayedAnswer | ((request: NotedRequest) => PlayedAnswer)): void {
        this.answers.set(path, typeof answer === 'function' ? answer : () => answer);
    }

    requestsTo(path: string): NotedRequest[] {
        return this.requests.filter(request => request.path.split('?')[0] === path);
    }

    /** Shows another certificate from the next connection on. */
    show(identity: Identity): void {
        this.server.setSecureContext(this.contextOf(identity));
    }

    /** As a server that is switched off: its port is closed. */
    goAway(): void {
        this.door?.close();
        for (const connection of this.connections) connection.destroy();
    }

    close(): void {
        this.goAway();
        this.distrust?.();
    }

    async comeBack(): Promise<void> {
        this.door = await this.listen('127.0.0.1', this.port);
        this.port = (this.door.address() as AddressInfo).port;
        this.door.on('connection', connection => {
            this.connections.add(connection);
            connection.on('close', () => this.connections.delete(connection)).on('error', () => undefined);
            this.server.emit('connection', connection);
        });
    }

    private contextOf({ certificate, key }: Identity): { cert: Buffer; key: Buffer } {
        return { cert: readFileSync(certificate), key: readFileSync(key) };
    }

    private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const parts: Buffer[] = [];
        for await (const part of request) parts.push(part as Buffer);
        const { method = '', url: path = '', headers } = request;
        const noted = { method, path, headers, body: Buffer.concat(parts), time: Date.now() };
        this.requests.push(noted);
        const told = this.answers.get(path.split('?')[0]!)?.(noted) ?? this.otherwise;
        if (told.silent) return;
        await delay(told.delayMs ?? 0);
        response.writeHead(told.status ?? 200, told.headers);
        const { body = '' } = told;
        response.write(typeof body === 'string' ? body : JSON.stringify(body));
        if (told.goesOn) await pipeline(endless(told.goesOn), response);
        response.end();
    }

    /** Node takes further authorities only at the start of a process: here each request is given them. */
    private trustHere(): void {
        const { request } = https;
        const ca = readFileSync(this.authority.certificate);
        https.request = ((address: string, options: https.RequestOptions) =>
            request(address, { ca, ...options })) as typeof request;
        syncBuiltinESMExports();
        this.distrust = () => {
            https.request = request;
            syncBuiltinESMExports();
        };
    }
}
