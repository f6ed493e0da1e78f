/*
 * Derives from an entry and the current time how its card looks and whether an answer is still
 * due. The functions store nothing, so the time has to be passed in anew for a deadline to take
 * effect. StatusOf picks the label, and IsListening supplies the shared rule for the deadline.
 */
import { CircleAlert, CircleCheck, CircleX, Hourglass } from '@lucide/vue';
import type { CommandResultEntry } from './CommandResultEntry';

/**
 * 'ok' reads "Sent" because it says that the request went out, not that the device agreed.
 */
const STATUSES = {
    pending: { label: 'Sending…', icon: Hourglass, tone: undefined },
    ok: { label: 'Sent', icon: CircleCheck, tone: 'success' },
    failed: { label: 'Failed', icon: CircleX, tone: 'danger' },
} as const;
const HELD_BACK = { label: 'Not sent', icon: CircleAlert, tone: 'warning' } as const;
const UNANSWERED = { label: 'No answer came', icon: CircleAlert, tone: 'warning' } as const;
const PROCEDURES = {
    running: { label: 'Running…', icon: Hourglass, tone: undefined },
    succeeded: { label: 'Succeeded', icon: CircleCheck, tone: 'success' },
    failed: STATUSES.failed,
    cancelled: { label: 'Cancelled', icon: CircleX, tone: 'warning' },
} as const;

/** The device has answered, and said no. */
export const IsRefused = ({ reply }: CommandResultEntry): boolean => Boolean(reply?.explanation);

/**
 * A refused request can have status 'ok', so both have to be checked.
 */
export const IsTroubled = (entry: CommandResultEntry): boolean => entry.status === 'failed' || IsRefused(entry);

/**
 * The deadline itself still counts as listening. Without one the default of 0 has long passed, so
 * the answer is false.
 */
export const IsListening = ({ status, listeningUntil = 0 }: CommandResultEntry, now: number): boolean =>
    status !== 'failed' && now <= listeningUntil;

/** It went out, and nobody knows yet what the device makes of it. */
export const IsAwaited = (entry: CommandResultEntry, now: number): boolean =>
    entry.status === 'ok' && !entry.reply && (entry.invokeId !== undefined || (!entry.replies && IsListening(entry, now)));

/** How a request has gone so far, in a word. */
export function StatusOf(entry: CommandResultEntry, now: number) {
    // The order decides: the state of a procedure hides all else, then comes a write that was held
    // back, and then the status of the send.
    const { status, procedure, changes, listeningUntil, reply, replies } = entry;
    if (procedure) return PROCEDURES[procedure];
    if (changes) return HELD_BACK;
    // With listeningUntil at 1000 and no reply, the card says "Sent" at 1000 and "No answer came"
    // at 1001. An empty list of replies counts as none. A failed request also gets past this test,
    // so the next line checks for 'ok' to keep its "Failed".
    const isUnanswered = listeningUntil && !IsListening(entry, now) && !reply && !replies?.length;
    return status === 'ok' && isUnanswered ? UNANSWERED : STATUSES[status];
}
