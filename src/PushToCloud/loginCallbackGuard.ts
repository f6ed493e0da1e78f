import type { IncomingHttpHeaders } from 'node:http';

/** What a browser sends when it follows a redirect in a tab. Images, scripts and frames of a page have other values. */
const NAVIGATION = { 'sec-fetch-mode': 'navigate', 'sec-fetch-dest': 'document' };

/** Only a browser that was sent there is let through. The reason never holds the token. */
export function IsAcceptableLoginCallbackRequest(request: { method?: string; headers: IncomingHttpHeaders } | undefined): {
    accepted: boolean;
    reason: string;
} {
    const refuse = (reason: string) => ({ accepted: false, reason });
    if (!request) return refuse('No request to inspect.');
    const { method = '', headers } = request;
    if (!['GET', 'HEAD'].includes(method.toUpperCase()))
        return refuse(`Refused login callback: method ${method || '(none)'} is not a browser navigation.`);
    if (headers.origin) return refuse('Refused login callback: request carried an Origin header, so it came from a web page.');
    for (const [name, expected] of Object.entries(NAVIGATION)) {
        if ((headers[name] ?? expected) !== expected)
            return refuse(`Refused login callback: its ${name} header says that a web page asked for it.`);
    }
    return { accepted: true, reason: '' };
}
