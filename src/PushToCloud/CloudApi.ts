import { isRecord, messageOf } from '../Common/Unknown';
import { PlainText, RequestService, ServiceError } from '../Platform/CloudClient';

const TIMEOUT_MS = 15_000;
/** For an upload that a poor line takes long for. */
const TOTAL_TIMEOUT_MS = 60_000;

export interface RequestResult {
    statusCode: number;
    /** The parsed JSON; text that is none as it is, and null for an empty answer. */
    body: unknown;
}

export interface CloudRequest {
    method?: string;
    headers?: Record<string, string>;
    timeoutMs?: number;
}

export const IsSuccess = (status: number) => status >= 200 && status < 300;

function parse(text: string): unknown {
    try {
        return text === '' ? null : JSON.parse(text);
    } catch {
        return text;
    }
}

/** Gives a result for every status. */
export async function MakeRequest(
    address: string,
    { method, headers, timeoutMs = TIMEOUT_MS }: CloudRequest = {},
    body?: unknown,
): Promise<RequestResult> {
    try {
        const { status, text } = await RequestService(address, {
            method,
            headers: { 'Content-Type': 'application/json', ...headers },
            body: typeof body === 'string' || body === undefined ? body : JSON.stringify(body),
            idleTimeoutMs: timeoutMs,
            totalTimeoutMs: Math.max(timeoutMs, TOTAL_TIMEOUT_MS),
        });
        // A page that stands in for the service while it is down, say, must not pass for its word.
        if (IsSuccess(status) && /^\s*</.test(text))
            throw new ServiceError('malformed', 'a web page answered in place of the service');
        return { statusCode: status, body: parse(text) };
    } catch (error) {
        if (error instanceof ServiceError && error.code === 'timeout') throw new Error(`Request timed out after ${timeoutMs}ms`);
        throw error;
    }
}

/** In the service's words, if it has given any. */
function failureOf({ statusCode, body }: RequestResult): string {
    const error = isRecord(body) ? body.error : undefined;
    return PlainText(isRecord(error) && error.message) || `HTTP ${statusCode}`;
}

export class CloudFailure extends Error {
    constructor(
        message: string,
        /** Without the words that say what failed. */
        readonly reason: string,
    ) {
        super(message);
    }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const isCreated = (status: number) => status === 200 || status === 201;

export interface NewSite {
    siteId: string;
    token: string;
}

export interface Session {
    token: string;
    /** In milliseconds since 1970; null: no known end. */
    expiresAt: number | null;
}

export interface RemoteSite {
    siteId: string;
    name: string;
    createdAt: string;
}

/** The service that takes the values, at an https address without a slash at its end. */
export class CloudApi {
    constructor(private readonly baseUrl: string) {}

    RegisterSite(secret: string, name: string): Promise<NewSite> {
        const headers = { 'X-Registration-Secret': secret };
        return this.askForSite('/api/sites/register', headers, name, {
            refused: 'Anonymous registration failed: ',
            incomplete: 'Registration response missing siteId or token',
        });
    }

    CreateSite(sessionToken: string, name: string): Promise<NewSite> {
        const headers = { Authorization: `Session ${sessionToken}` };
        return this.askForSite('/api/sites', headers, name, {
            refused: 'Site creation failed: ',
            incomplete: 'Create site response missing siteId or token',
        });
    }

    async ExchangeSession(loginToken: string): Promise<Session> {
        const headers = { Authorization: `Bearer ${loginToken}` };
        const answer = await this.ask('/api/auth/session', { method: 'POST', headers }, 'Session exchange failed: ');
        const token = textOf(answer.sessionToken);
        if (!token) throw new CloudFailure('Session exchange returned no token', 'No session token returned.');
        const { expiresAt } = answer;
        const end = typeof expiresAt === 'string' || typeof expiresAt === 'number' ? new Date(expiresAt).getTime() : NaN;
        return { token, expiresAt: Number.isNaN(end) ? null : end };
    }

    async ListSites(sessionToken: string): Promise<RemoteSite[]> {
        const headers = { Authorization: `Session ${sessionToken}` };
        const { sites } = await this.ask('/api/sites', { headers }, 'Failed to list sites: ');
        if (!Array.isArray(sites)) return [];
        return sites.filter(isRecord).map(({ siteId, id, name, createdAt }) => ({
            siteId: textOf(siteId) || textOf(id),
            name: textOf(name),
            createdAt: textOf(createdAt),
        }));
    }

    /** Answers the status. */
    async UploadValues(siteToken: string, envelope: string): Promise<number> {
        const headers = { Authorization: `Bearer ${siteToken}` };
        return (await MakeRequest(`${this.baseUrl}/api/telemetry`, { method: 'POST', headers }, envelope)).statusCode;
    }

    private async ask(
        path: string,
        request: CloudRequest,
        failure: string,
        isTaken = IsSuccess,
        body?: unknown,
    ): Promise<Record<string, unknown>> {
        const fail = (reason: string) => new CloudFailure(failure + reason, reason);
        const result = await MakeRequest(this.baseUrl + path, request, body).catch(error => {
            throw fail(messageOf(error));
        });
        if (!isTaken(result.statusCode)) throw fail(failureOf(result));
        return isRecord(result.body) ? result.body : {};
    }

    private async askForSite(
        path: string,
        headers: Record<string, string>,
        name: string,
        failures: { refused: string; incomplete: string },
    ): Promise<NewSite> {
        const answer = await this.ask(path, { method: 'POST', headers }, failures.refused, isCreated, { name });
        const [siteId, token] = [textOf(answer.siteId), textOf(answer.token)];
        if (!siteId || !token) throw new Error(failures.incomplete);
        return { siteId, token };
    }
}
