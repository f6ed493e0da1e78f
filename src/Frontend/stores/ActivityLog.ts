/** The most recent messages that were sent and received. Plain data: it changes thousands of times a second during a scan. */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { ActivityLogMessage, TimeoutNotice } from '../../Common/Records/Replies';
import { messageOf } from '../../Common/Unknown';
import { ApplicationSettings, logger } from '../bridge';
import { EntryOfMessage, EntryOfRequest, type ActivityLogEntry, type LoggedRequest } from '../Common/Logs/ActivityLogEntry';
import { PDU_NAMES } from '../Common/Logs/PacketInfo';
import { OwnConnectionString } from './Brindor';

export const DEFAULT_MAX_ENTRIES = 100;
export const MIN_MAX_ENTRIES = 1;
export const MAX_MAX_ENTRIES = 10_000;
/** A frame that comes by two ways comes within this; a poll of the same value comes later. */
const DEDUP_WINDOW_MS = 250;
const MAX_RECENT_SIGNATURES = 500;
/** Wording a long log all at once would hold up the click that opens it. */
const MAX_UNWORDED = 200;

/** Oldest first. */
const entries: ActivityLogEntry[] = [];
/** Messages that came after the entries. Most of a scan's are dropped unseen, so they are worded only when somebody looks. */
const unworded: ActivityLogMessage[] = [];
const subscribers = new Set<() => void>();
/** When each was last recorded, oldest first. */
const signatures = new Map<string, number>();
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

function isDuplicate({ direction, networkKey, connectionString, rawBytes, payload }: ActivityLogMessage): boolean {
    const signature = [direction, networkKey, connectionString, rawBytes || JSON.stringify(payload)].join('|');
    const now = performance.now();
    if (now - (signatures.get(signature) ?? -Infinity) < DEDUP_WINDOW_MS) return true;
    signatures.delete(signature);
    signatures.set(signature, now);
    for (const [oldest, time] of signatures) {
        if (signatures.size <= MAX_RECENT_SIGNATURES && now - time < DEDUP_WINDOW_MS) break;
        signatures.delete(oldest);
    }
    return false;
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

/** A duplicate is dropped. */
export function RecordActivityLogMessage(message: ActivityLogMessage): void {
    if (isDuplicate(message)) return;
    unworded.push(message);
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
    signatures.clear();
    changed();
}

export const GetMaxEntries = (): number => maxEntries;

/** Takes whatever was typed, and answers the maximum now in force. Saving it is the caller's. */
export function SetMaxEntries(value: unknown): number {
    maxEntries = NormalizeMaxEntries(value);
    changed();
    return maxEntries;
}
