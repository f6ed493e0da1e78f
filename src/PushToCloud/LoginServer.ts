import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { EscapeHtml } from '../Common/EscapeHtml';
import type { Logger } from '../Common/Logger';
import { messageOf } from '../Common/Unknown';
import { CloudFailure, type Session } from './CloudApi';
import { IsAcceptableLoginCallbackRequest } from './loginCallbackGuard';

export const LOGIN_TIMEOUT_MS = 5 * 60 * 1000;
/** For the browser to take its last page. */
const FAREWELL_MS = 1000;

function answer(response: ServerResponse, status: number, type?: string, body?: string): void {
    response.writeHead(status, { Connection: 'close', ...(type && { 'Content-Type': `${type}; charset=utf-8` }) }).end(body);
}

function answerPage(response: ServerResponse, status: number, heading: string, text: string): void {
    const page = `<!doctype html><title>${heading}</title><h1>${heading}</h1><p>${EscapeHtml(text)}</p>`;
    answer(response, status, 'text/html', page);
}

/**
 * Waits on the loopback until the browser comes back from the cloud's web site, and answers the session. The port is open
 * for that long only, and at most until the signal.
 *
 * Any page in the user's browser can find the port, and could sign him in to the account of a stranger: only who knows the
 * value that went out with the port is let through.
 */
export async function ReceiveLogin(
    {
        openBrowser,
        exchange,
        siteHost,
    }: {
        openBrowser: (port: number, state: string) => unknown;
        exchange: (loginToken: string) => Promise<Session>;
        siteHost: string;
    },
    signal: AbortSignal,
    logger: Logger,
): Promise<Session> {
    signal.throwIfAborted();
    let succeed!: (session: Session) => void;
    let fail!: (error: unknown) => void;
    const ended = new Promise<Session>((resolve, reject) => ([succeed, fail] = [resolve, reject]));
    const state = randomBytes(32).toString('hex');
    /** A browser may ask twice, and a token is good for one exchange. */
    let exchanging: Promise<Session> | undefined;

    async function take(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const [path, query] = (request.url ?? '').split('?', 2);
        if (path !== '/callback') return answer(response, 404);
        const sent = new URLSearchParams(query);
        const { accepted, reason } =
            sent.get('state') === state
                ? IsAcceptableLoginCallbackRequest(request)
                : { accepted: false, reason: "Refused login callback: it doesn't bring back the state that was sent along." };
        if (!accepted) {
            logger.warn(reason);
            return answer(response, 403, 'text/plain', 'Forbidden');
        }
        const token = sent.get('token');
        if (!token) {
            answer(response, 400, 'text/plain', 'Missing token parameter');
            return fail(new Error(`No token received from ${siteHost} callback`));
        }
        try {
            const session = await Promise.race([(exchanging ??= exchange(token)), ended]);
            answerPage(response, 200, 'Signed in', 'You can close this browser tab and return to Quorvane BACnet Brindor.');
            succeed(session);
        } catch (error) {
            answerPage(response, 500, 'Login failed', error instanceof CloudFailure ? error.reason : messageOf(error));
            fail(error);
        }
    }

    const server = createServer((request, response) => void take(request, response)).on('error', fail);
    const timeout = setTimeout(() => fail(new Error('Login timed out')), LOGIN_TIMEOUT_MS);
    const stop = () => fail(signal.reason);
    signal.addEventListener('abort', stop);
    try {
        server.listen(0, '127.0.0.1');
        await Promise.race([once(server, 'listening'), ended]);
        const address = server.address();
        if (!address || typeof address === 'string') throw new Error('Failed to start callback server');
        await Promise.race([openBrowser(address.port, state), ended]);
        return await ended;
    } finally {
        clearTimeout(timeout);
        signal.removeEventListener('abort', stop);
        server.close();
        setTimeout(() => server.closeAllConnections(), FAREWELL_MS).unref();
    }
}
