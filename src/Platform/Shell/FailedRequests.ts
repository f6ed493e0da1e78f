/*
 * Follows a page's network events by request id and reports requests that failed or got a status
 * of 400 or more. The map holds those still under way; the first ending event takes the entry out,
 * so a 404 whose loading then finishes is told once.
 */
import type { BrowserSession } from './BrowserConnection';

export interface FailedRequest {
    method: string;
    address: string;
    /** "error=net::ERR_CONNECTION_REFUSED" or "HTTP 404". */
    reason: string;
    /** "Script", "Stylesheet" and so on. */
    resourceType: string;
}

/** Tells of each request of a page that brought nothing. */
export async function WatchRequests(session: BrowserSession, tell: (failed: FailedRequest) => void): Promise<void> {
    const open = new Map<string, Pick<FailedRequest, 'method' | 'address'>>();
    // Without a reason the request is only forgotten.
    const end = (requestId: string, reason = '', resourceType = 'Other') => {
        const request = open.get(requestId);
        open.delete(requestId);
        if (request && reason) tell({ ...request, reason, resourceType });
    };
    // A redirect keeps its request id, so the new address replaces the old.
    session.on('Network.requestWillBeSent', ({ requestId, request: { method, url } }) =>
        open.set(requestId, { method, address: url }),
    );
    session.on(
        'Network.responseReceived',
        ({ requestId, response: { status }, type }) => status >= 400 && end(requestId, `HTTP ${status}`, type),
    );
    session.on('Network.loadingFailed', ({ requestId, errorText, type }) => end(requestId, `error=${errorText}`, type));
    session.on('Network.loadingFinished', ({ requestId }) => end(requestId));
    // Comes last, so that the listeners are there before events start.
    await session.send('Network.enable');
}
