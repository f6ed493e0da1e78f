/** The most recent messages that were sent and received. Plain data: it changes thousands of times a second during a scan. */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { ActivityLogMessage, TimeoutNotice } from '../../Common/Records/Replies';
import { messageOf } from '../../Common/Unknown';
import { ApplicationSettings, logger } from '../bridge';
import {
    EntryOfMessage,
    EntryOfRequest,
    type ActivityLogEntry,
    type LoggedMessage,
    type LoggedRequest,
} from '../Common/Logs/ActivityLogEntry';
import { PDU_NAMES } from '../Common/Logs/PacketInfo';
import { OwnConnectionString } from './Brindor';

export const DEFAULT_MAX_ENTRIES = 100;
export const MIN_MAX_ENTRIES = 1;
export const MAX_MAX_ENTRIES = 10_000;
/** A frame that comes by two ways comes within this; a poll of the same value comes later. */
const DEDUP_WINDOW_MS = 250;
const MAX_LATEST = 500;
/** Wording a long log all at once would hold up the click that opens it. */
const MAX_UNWORDED = 200;

/** Oldest first. */
const entries: ActivityLogEntry[] = [];
/** Messages that came after the entries. Most of a scan's are dropped unseen, so they are worded only when somebody looks. */
const unworded: ActivityLogMessage[] = [];
const subscribers = new Set<() => void>();
/** The latest messages by what makes them equal, oldest first. */
const latest = new Map<string, { message: LoggedMessage; recordedAt: number }>();
let maxEntries = NormalizeMaxEntries(ApplicationSettings.settings.activityLogMaxRecordCount || DEFAULT_MAX_ENTRIES);
let lastId = 0;

function NormalizeMaxEntries(value: unknown): number {
    const count = Number.parseInt(String(value), 10);
    return Number.isNaN(count) ? DEFAULT_MAX_ENTRIES : Math.min(Math.max(count, MIN_MAX_ENTRIES), MAX_MAX_ENTRIES);
}

function changed(): void {
    while (entries.length + unworded.length > maxEntries) {
        if (entries.shift()) continue;
        unworded.shift();
        lastId++; // the numbers show that messages have gone by
    }
    if (unworded.length > MAX_UNWORDED) wordMessages();
    for (const subscriber of subscribers) subscriber();
}

/** The message that this one repeats. One that repeats none is kept for those that follow. */
function originalOf(message: LoggedMessage): LoggedMessage | undefined {
    const { direction, networkKey, connectionString, rawBytes, payload } = message;
    const signature = [direction, networkKey, connectionString, rawBytes || JSON.stringify(payload)].join('|');
    const now = performance.now();
    const known = latest.get(signature);
    if (known && now - known.recordedAt < DEDUP_WINDOW_MS) return known.message;
    latest.delete(signature);
    latest.set(signature, { message, recordedAt: now });
    for (const [oldest, { recordedAt }] of latest) {
        if (latest.size <= MAX_LATEST && now - recordedAt < DEDUP_WINDOW_MS) break;
        latest.delete(oldest);
    }
    return undefined;
}

/**
 * Only a reply knows the request id. Devices behind one router may use the same invoke id at once, so the station counts too,
 * whichever router has brought the reply.
 */
function LinkRequestToReply({
    requestId,
    invokeId,
    stationKey,
}: Pick<ActivityLogEntry, 'requestId' | 'invokeId' | 'stationKey'>): void {
    if (!requestId || !invokeId) return;
    const node = networkKeyDecoder.GetNodeKey(stationKey);
    const request = entries.findLast(
        entry =>
            entry.invokeId === invokeId &&
            networkKeyDecoder.GetNodeKey(entry.stationKey) === node &&
            entry.direction === 'outbound' &&
            entry.packetType === PDU_NAMES.ConfirmedRequestPDU,
    );
    if (request) request.requestId ||= requestId;
}

function wordMessages(): void {
    for (const message of unworded.splice(0)) {
        try {
            const entry = EntryOfMessage(++lastId, message, OwnConnectionString.value);
            if (entry.direction === 'inbound') LinkRequestToReply(entry);
            entries.push(entry);
        } catch (error) {
            logger.error(`Could not record a message of ${message.connectionString}: ${messageOf(error)}`);
        }
    }
}

/** A request without a reply gets its id from the notice of its timeout, whose link to the log would else find nothing. */
export function LinkUnansweredRequest({ requestData, _timeoutInvokeId }: TimeoutNotice): void {
    const { networkKey, _meta } = requestData.parameters ?? {};
    if (!_meta?.requestId || _timeoutInvokeId === undefined) return;
    wordMessages();
    const stationKey = networkKeyDecoder.GetRouterNetworkKey(networkKey ?? '') || '';
    LinkRequestToReply({ requestId: _meta.requestId, invokeId: String(_timeoutInvokeId), stationKey });
}

/** One that comes again is counted in the row of the first. */
export function RecordActivityLogMessage(message: ActivityLogMessage): void {
    const logged = { ...message };
    const original = originalOf(logged);
    if (original) original.times = (original.times ?? 1) + 1;
    else unworded.push(logged);
    changed();
}

/** For what the commands window has queued. The log keeps a copy, without its passwords. */
export function RecordOutboundRequest(request: LoggedRequest): ActivityLogEntry {
    wordMessages();
    const entry = EntryOfRequest(++lastId, request);
    entries.push(entry);
    changed();
    return entry;
}

/** Told after every change; answers the function that ends it. */
export function SubscribeActivityLog(subscriber: () => void): () => void {
    subscribers.add(subscriber);
    return () => subscribers.delete(subscriber);
}

/** Oldest first. */
export function GetEntries(): ActivityLogEntry[] {
    wordMessages();
    return entries.slice();
}

export function ClearActivityLog(): void {
    entries.length = unworded.length = 0;
    latest.clear();
    changed();
}

export const GetMaxEntries = (): number => maxEntries;

/** Takes whatever was typed, and answers the maximum now in force. Saving it is the caller's. */
export function SetMaxEntries(value: unknown): number {
    maxEntries = NormalizeMaxEntries(value);
    changed();
    return maxEntries;
}
