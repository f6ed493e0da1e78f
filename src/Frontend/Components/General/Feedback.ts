/*
 * Turns what the user entered on the feedback form into one message and hands it to the main
 * process over MessageChannels. BuildFeedbackPayload fills the gaps, trims the texts and adds the
 * diagnostics of the window; SubmitFeedback sends the result unchanged. Building and sending are
 * separate steps, so the diagnostics, timestamp included, date from the building.
 */
import { CONTACT_US_URL, DEFAULT_FEEDBACK_EMAIL } from '../../../Common/BuildSettings';
import { EventNames, MessageChannels } from '../../bridge';

export type Rating = 'up' | 'down' | 'none';

/** By their labels on the About page; those that the client has not told yet are "?". */
type VersionTable = Record<string, string | undefined>;

/**
 * "Node.js" looks up "Node.js Version". A missing or empty entry becomes "unknown", but a "?" is
 * passed on as it is.
 */
const versionIn = (table: VersionTable, name: string) => table[`${name} Version`] || 'unknown';

/** What the window knows of itself, for whoever reads the feedback. */
export const BuildRendererDiagnostics = (versions: VersionTable = {}) => ({
    timestamp: new Date().toISOString(),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'unknown',
    locale: navigator.language || 'unknown',
    userAgent: navigator.userAgent || 'unknown',
    platform: navigator.platform || 'unknown',
    language: navigator.language || 'unknown',
    hardwareConcurrency: navigator.hardwareConcurrency || 0,
    screen: { width: screen.width, height: screen.height, devicePixelRatio: devicePixelRatio || 1 },
    appVersion: versionIn(versions, 'QRV BACnet Brindor'),
    stackVersion: versionIn(versions, 'QRV BACnet Stack'),
    browserVersion: versionIn(versions, 'Browser'),
    nodeVersion: versionIn(versions, 'Node.js'),
});

/**
 * Defaults replace only undefined, so callers must leave a field out rather than pass null, on
 * which trim would throw.
 */
export interface FeedbackInput {
    rating?: Rating;
    comments?: string;
    needsResponse?: boolean;
    email?: string;
    /**
     * An empty string counts as missing here, and both are sent as "about".
     */
    source?: string;
    versionInfo?: VersionTable;
}

/** An address that was typed goes out only when the user wants a reply. */
export const BuildFeedbackPayload = ({
    rating = 'none',
    comments = '',
    needsResponse = false,
    email = '',
    source = '',
    versionInfo = {},
}: FeedbackInput) => ({
    rating,
    comments: comments.trim(),
    needsResponse,
    email: needsResponse ? email.trim() : DEFAULT_FEEDBACK_EMAIL,
    source: source || 'about',
    appVersion: versionIn(versionInfo, 'QRV BACnet Brindor'),
    diagnostics: BuildRendererDiagnostics(versionInfo),
});

/**
 * Derived from the builder, so a field added there is part of what SubmitFeedback accepts without
 * a second declaration.
 */
export type FeedbackSubmission = ReturnType<typeof BuildFeedbackPayload>;

/**
 * Returns what invoke returns and catches nothing, so success and failure are for the caller to
 * handle.
 */
export const SubmitFeedback = (feedback: FeedbackSubmission) =>
    MessageChannels.invoke(EventNames.EVENT_MAIN_SUBMIT_FEEDBACK, feedback);

/**
 * Sends without waiting for an answer. The address is a build constant, not something the caller
 * can choose.
 */
export const OpenContactUs = (): unknown => MessageChannels.send(EventNames.EVENT_MAIN_OPEN_WEB, CONTACT_US_URL);
