/*
 * Turns what a page sent as feedback into a plain text message and sends it through the cloud
 * client. SubmitFeedback takes the unchecked input through BuildFeedbackSubmissionPayload, which
 * puts defaults where a value is missing or unfit, then through BuildFeedbackMessage, and hands
 * the text to a client configured anew for each call. Failures come back as an outcome with a
 * code: SUBMIT_REJECTED for an answer that isn't ok, SUBMIT_FAILED for whatever was thrown.
 */
import os from 'node:os';
import { DEFAULT_CLOUDFLARE_APP_NAME, DEFAULT_FEEDBACK_EMAIL, DEFAULT_FEEDBACK_URL } from '../Common/BuildSettings';
import { DEFAULT_FEEDBACK_HMAC_SECRET } from '../Common/Host/BuildSecrets';
import { loggerObj } from '../Common/Host/Logger';
import { OverrideEnv } from '../Common/Host/OverrideEnv';
import type { FeedbackOutcome } from '../Common/Records/MainProcess';
import { isRecord, messageOf } from '../Common/Unknown';
import { Feedback, IsUnnamedService } from '../Platform/CloudClient';

const logger = loggerObj.child({ label: 'Feedback' });

const TIMEOUT_MS = 15_000;
const RETRY = `Feedback submission failed. Please retry or email ${DEFAULT_FEEDBACK_EMAIL}.`;

/**
 * Anything but a string becomes empty, so a number or an object can't get into the text fields of
 * the message.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/**
 * Asked for at each call rather than once at load, so a changed override counts from the next
 * submission on.
 */
const feedbackUrl = () => OverrideEnv('FEEDBACK_URL') ?? DEFAULT_FEEDBACK_URL;

/** Whether the build names somebody who would read it. */
export const WantsFeedback = (): boolean => !IsUnnamedService(feedbackUrl());

export const GetMainDiagnostics = () => ({
    platform: process.platform,
    arch: process.arch,
    osType: os.type(),
    osRelease: os.release(),
    osVersion: os.version(),
    cpus: os.cpus().length,
    totalMemory: os.totalmem(),
    freeMemory: os.freemem(),
    uptimeSeconds: os.uptime(),
});

/** What a page sent counts as unknown. */
export function BuildFeedbackSubmissionPayload(feedback: unknown) {
    // Input that isn't a record is read as an empty one, so each field falls to its default
    // instead of throwing.
    const { rating, comments, needsResponse, email, source, appVersion, diagnostics } = isRecord(feedback) ? feedback : {};
    const [from, version] = [textOf(source) || 'unknown', textOf(appVersion) || 'unknown'];
    // The typed address is used only when an answer is wanted; otherwise the default one takes its
    // place. A rating other than 'up' or 'down', such as 'sideways', becomes 'none'.
    return {
        name: `Quorvane BACnet Brindor v${version} user`,
        email: needsResponse ? textOf(email) : DEFAULT_FEEDBACK_EMAIL,
        subject: `Quorvane BACnet Brindor feedback (${from})`,
        message: textOf(comments),
        rating: rating === 'up' || rating === 'down' ? rating : 'none',
        needsResponse: Boolean(needsResponse),
        metadata: {
            appVersion: version,
            source: from,
            rendererDiagnostics: isRecord(diagnostics) ? diagnostics : {},
            mainDiagnostics: GetMainDiagnostics(),
            submittedAt: new Date().toISOString(),
        },
    };
}

export type FeedbackPayload = ReturnType<typeof BuildFeedbackSubmissionPayload>;

/**
 * Source and version appear twice: as lines for the reader, and again in the JSON of the whole
 * metadata at the end.
 */
export const BuildFeedbackMessage = ({
    name,
    email,
    subject,
    message,
    rating,
    needsResponse,
    metadata,
}: FeedbackPayload): string =>
    [
        'Quorvane BACnet Brindor Feedback',
        `Name: ${name}`,
        `Email: ${email}`,
        `Subject: ${subject}`,
        `Source: ${metadata.source}`,
        `App Version: ${metadata.appVersion}`,
        `Rating: ${rating}`,
        `Needs Response: ${needsResponse ? 'Yes' : 'No'}`,
        '',
        'Comments:',
        message || '(none)',
        '',
        'Diagnostics (renderer + main):',
        JSON.stringify(metadata, undefined, 2),
    ].join('\n');

export const BuildFeedbackSessionId = (source: string): string => `${source || 'unknown'}-${Date.now()}`;

/** Never fails: what went wrong is a sentence for the user. */
export async function SubmitFeedback(feedback: unknown): Promise<FeedbackOutcome> {
    try {
        // Building the payload stands inside the try as well, so that an error there also becomes
        // an outcome.
        const payload = BuildFeedbackSubmissionPayload(feedback);
        const client = new Feedback();
        client.config({
            url: feedbackUrl(),
            appName: DEFAULT_CLOUDFLARE_APP_NAME,
            appVersion: payload.metadata.appVersion,
            hmacSecret: OverrideEnv('FEEDBACK_HMAC_SECRET') ?? DEFAULT_FEEDBACK_HMAC_SECRET,
            timeout: TIMEOUT_MS,
        });
        const sessionId = BuildFeedbackSessionId(payload.metadata.source);
        const { ok, status, responseText } = await client.send(BuildFeedbackMessage(payload), { sessionId });
        if (ok) {
            logger.info(`Feedback submitted successfully. status=${status}`);
            return { ok, status };
        }
        // An empty response text gives way to the retry sentence, so the user doesn't get a blank
        // reason.
        const error = responseText || RETRY;
        logger.error(`Feedback submission rejected by remote endpoint. status=${status}, message=${error}`);
        return { ok, status, error, code: 'SUBMIT_REJECTED' };
    } catch (failure) {
        const reason = messageOf(failure);
        logger.error(`Feedback submission failed: ${reason}`);
        return { ok: false, error: `${RETRY} Error: ${reason}`, code: 'SUBMIT_FAILED' };
    }
}
