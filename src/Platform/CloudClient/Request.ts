import { request } from 'node:https';

export interface ServiceAnswer {
    /** A redirect is a status like any other: none is followed. */
    status: number;
    text: string;
}

export interface RequestOptions {
    /** GET when absent. */
    method?: string;
    headers?: Record<string, string>;
    body?: string | Uint8Array;
    /** The longest silence. */
    idleTimeoutMs?: number;
    /** The longest time in all, however steadily the answer drips. */
    totalTimeoutMs?: number;
    signal?: AbortSignal;
}

/** "malformed" is an answer that can't be taken; "network" everything that kept one from coming. */
export type ServiceFailure = 'unnamed' | 'network' | 'timeout' | 'malformed';

/** Its message is plain text that a user can read. */
export class ServiceError extends Error {
    constructor(
        readonly code: ServiceFailure,
        message: string,
    ) {
        super(message);
    }
}

const MAX_ANSWER_OCTETS = 1024 * 1024;
const CANCELLED = 'the request was cancelled';

/** The top-level domain that never exists marks the addresses that whoever ships the program has to fill in. */
export function IsUnnamedService(address: string): boolean {
    if (!URL.canParse(address)) return false;
    const { hostname, pathname } = new URL(address);
    return /(^|[.@])invalid\.?$/i.test(hostname || pathname); // a mail address is all path
}

function toServiceError(error: NodeJS.ErrnoException): ServiceError {
    if (error instanceof ServiceError) return error;
    if (error.code?.startsWith('HPE_')) return new ServiceError('malformed', 'the answer is no HTTP');
    return new ServiceError('network', error.message || error.code || 'no connection'); // several addresses that fail have no message
}

/** The one way to a service on the internet: over https with its certificate checked, whatever the environment says. */
export async function RequestService(address: string, options: RequestOptions = {}): Promise<ServiceAnswer> {
    if (IsUnnamedService(address)) throw new ServiceError('unnamed', 'this build names no such service');
    if (!URL.canParse(address) || new URL(address).protocol !== 'https:')
        throw new ServiceError('network', 'the address of the service is no https address');
    if (options.signal?.aborted) throw new ServiceError('network', CANCELLED);
    return exchange(address, options).catch((error: Error) => {
        throw toServiceError(error);
    });
}

function exchange(address: string, options: RequestOptions): Promise<ServiceAnswer> {
    const { method, headers, body, idleTimeoutMs = 10_000, totalTimeoutMs = 30_000, signal } = options;
    return new Promise((resolve, reject) => {
        const sent = request(address, { method, headers, agent: false, rejectUnauthorized: true, timeout: idleTimeoutMs });
        const end = (error: Error) => {
            reject(error);
            sent.destroy();
        };
        const cancel = () => end(new ServiceError('network', CANCELLED));
        const endLate = () => end(new ServiceError('timeout', 'the service did not answer in time'));
        const timer = setTimeout(endLate, totalTimeoutMs);
        signal?.addEventListener('abort', cancel);
        sent.on('error', end).on('timeout', endLate);
        sent.on('close', () => {
            clearTimeout(timer);
            signal?.removeEventListener('abort', cancel);
        });
        sent.on('response', answer => {
            const parts: Buffer[] = [];
            let length = 0;
            answer.on('error', end);
            answer.on('data', (part: Buffer) => {
                length += part.length;
                if (length > MAX_ANSWER_OCTETS) end(new ServiceError('malformed', 'the answer is longer than 1 MB'));
                else parts.push(part);
            });
            answer.on('end', () => resolve({ status: answer.statusCode ?? 0, text: Buffer.concat(parts).toString() }));
        });
        sent.end(body);
    });
}
