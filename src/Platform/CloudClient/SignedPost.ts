import { createHmac } from 'node:crypto';
import { IsUnnamedService, RequestService, ServiceError } from './Request';

export interface SignedPost {
    url: string;
    /** 32 bytes as 64 hexadecimal digits. */
    hmacSecret: string;
    body: string | Uint8Array;
    headers?: Record<string, string>;
    /** In milliseconds, in all. */
    timeout: number;
}

export interface Verdict {
    ok: boolean;
    /** The HTTP status: a refusal can come with 200, as from the sign-in page of a hotel's network. */
    status: number;
    /** Why not, in the service's own words; empty where it gave none. */
    error: string;
}

const MAX_ERROR_LENGTH = 500;

/** A service's words as one line without markup: they are shown where markup would be rendered. */
export function PlainText(words: unknown): string {
    if (typeof words !== 'string') return '';
    const line = words.replace(/<[^<>]*>/g, ' ').replace(/[<>\s\p{C}]+/gu, ' ');
    return Array.from(line.trim()).slice(0, MAX_ERROR_LENGTH).join('');
}

/** Fails where there is nobody to send to, or nothing to sign with. */
export function checkSignedService(url: string, hmacSecret: string): void {
    if (IsUnnamedService(url) || !hmacSecret) throw new ServiceError('unnamed', 'this build names no such service');
    if (!/^[\da-f]{64}$/i.test(hmacSecret))
        throw new ServiceError('unnamed', "this build's signing key isn't 64 hexadecimal digits");
}

function readVerdict(text: string): { ok?: unknown; error?: unknown } {
    try {
        return Object(JSON.parse(text)) as object;
    } catch {
        return {};
    }
}

/** Sends a JSON text, as it is or packed, in the form that README.md describes. */
export async function postSigned({ url, hmacSecret, body, headers, timeout }: SignedPost): Promise<Verdict> {
    checkSignedService(url, hmacSecret);
    const time = new Date().toISOString();
    const signature = createHmac('sha256', Buffer.from(hmacSecret, 'hex')).update(`${time}\n`).update(body).digest('hex');
    const { status, text } = await RequestService(url, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'X-Time': time, 'X-Signature': signature, ...headers },
        body,
        idleTimeoutMs: timeout,
        totalTimeoutMs: timeout,
    });
    const { ok, error } = readVerdict(text);
    return { ok: ok === true && status >= 200 && status < 300, status, error: PlainText(error) };
}
