/*
 * Decides what becomes of the requests that the browser pauses through the protocol's Fetch
 * domain. The constructor listens for them, and start() switches the pausing on. A navigation is
 * first held against the address of its window; what passes is either a call from a page's script,
 * a file of the page folder, or something that goes on to the network. Refusals and missing
 * documents are also told to the window, so that the program hears of them.
 */
import type { Protocol } from 'devtools-protocol';
import type { BrowserSession } from './BrowserConnection';
import { describeFailure } from './Endpoint';
import { syncPath } from './Page/Setup';
import type { PageWindow } from './PageWindow';
import { readPageFile, readTyped, type PageAnswer } from './PageFiles';

type PausedRequest = Protocol.Fetch.RequestPausedEvent;

export interface PageRequestsOptions {
    /**
     * Without a closing slash: the patterns and the comparison in take() add one.
     */
    origin: string;
    pageRoot: string;
    icon?: string;
    /** Sent with every answer. */
    headers: Record<string, string>;
    /**
     * Asked with the id of the requesting frame; undefined means that the frame is no window's
     * main page.
     */
    windowOf(target: string): PageWindow | undefined;
    answer(from: PageWindow, channel: string, payload: unknown): unknown;
}

const withoutHash = (address: string) => address.split('#')[0];
const iconPath = '/favicon.ico'; // where the browser looks when a page names no icon

/** Answers every request to the pages' private origin, and refuses every navigation of any window to elsewhere. */
export class PageRequests {
    constructor(
        private readonly browser: BrowserSession,
        private readonly options: PageRequestsOptions,
    ) {
        browser.on('Fetch.requestPaused', request => void this.take(request).catch(() => undefined)); // its page may be gone meanwhile
    }

    async start(): Promise<void> {
        // A request that matches none of these is not paused, such as a development server's
        // images.
        const patterns = [
            { urlPattern: `${this.options.origin}/*` },
            { urlPattern: `*${syncPath}` },
            { urlPattern: '*', resourceType: 'Document' as const },
        ];
        await this.browser.send('Fetch.enable', { patterns });
    }

    /**
     * The browser holds a paused request until a Fetch command settles it. The check of
     * navigations comes first, so a document at the private origin is served only where its window
     * is meant to be.
     */
    private async take(request: PausedRequest): Promise<void> {
        const { requestId, resourceType, frameId } = request;
        const address = request.request.url;
        const window = this.options.windowOf(frameId);
        if (resourceType === 'Document' && !this.isAllowed(request, window)) {
            await this.browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
            if (window?.crashed) await window.load(); // the link of the browser's crash page has taken that page away
        } else if (new URL(address).pathname === syncPath) {
            await this.fulfill(request, await this.answerInvoke(request, window));
        } else if (address.startsWith(`${this.options.origin}/`)) {
            await this.serveFile(request, window);
        } else {
            await this.browser.send('Fetch.continueRequest', { requestId }); // a page of a development server
        }
    }

    private isAllowed({ request, redirectedRequestId }: PausedRequest, window: PageWindow | undefined): boolean {
        if (!window) return false;
        // PageWindow.load() writes the address before it navigates, so the program's own
        // navigation passes. With page?a=1 as address, page?a=1#end passes and page?a=2 does not.
        const staysHere = withoutHash(request.url) === withoutHash(window.address);
        if (staysHere && redirectedRequestId === undefined) return true;
        window.emit(redirectedRequestId === undefined ? 'navigationRefused' : 'redirectRefused', request.url);
        return false;
    }

    private async serveFile(request: PausedRequest, window: PageWindow | undefined): Promise<void> {
        const { pageRoot, icon } = this.options;
        const { pathname } = new URL(request.request.url);
        let answer = await readPageFile(pageRoot, pathname);
        if (answer.status !== 200 && pathname === iconPath && icon !== undefined) answer = await readTyped(icon);
        if (answer.status !== 200 && request.resourceType === 'Document') {
            // Told before the request fails, so that the window reports this precise reason and
            // ignores the general one that the navigation brings afterwards.
            window?.failLoading('net::ERR_FILE_NOT_FOUND');
            await this.browser.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Failed' });
        } else {
            await this.fulfill(request, answer);
        }
    }

    /**
     * The status is 200 for failures too: the body tells them apart, with either an answer or a
     * failure in it. A request without a body fails in JSON.parse and ends as such a failure.
     */
    private async answerInvoke({ request }: PausedRequest, window: PageWindow | undefined): Promise<PageAnswer> {
        let answer: object;
        try {
            const { channel, payload } = JSON.parse(request.postData ?? '') as { channel: string; payload?: unknown };
            if (!window) throw new Error('Only the page of a window may ask');
            answer = { answer: await this.options.answer(window, channel, payload) };
        } catch (error) {
            answer = { failure: describeFailure(error) };
        }
        return { status: 200, type: 'application/json', body: Buffer.from(JSON.stringify(answer)) };
    }

    private async fulfill({ requestId }: PausedRequest, { status, type, body }: PageAnswer): Promise<void> {
        // The last two stand behind the configured headers and so win over equal names.
        const headers = { ...this.options.headers, 'Content-Type': type, 'Cache-Control': 'no-store' };
        const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }));
        await this.browser.send('Fetch.fulfillRequest', {
            requestId,
            responseCode: status,
            responseHeaders,
            body: body.toString('base64'),
        });
    }
}
