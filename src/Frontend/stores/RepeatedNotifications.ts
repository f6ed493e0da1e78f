/** Devices send a notification again until they hear that it has arrived, and some do so anyway. */
import {
    IsUnspecified,
    NOTIFY_TYPE_ACK_NOTIFICATION,
    SameObject,
    type EventNotification,
} from '../Common/Logs/EventNotification';
import type { EventNotificationEntry as Entry } from './EventNotificationLog';
import { HaveOneSource } from './Notifiers';

/** Later than this, an equal notification is a new one. */
const REPEAT_WINDOW_MS = 60_000;
/** A device that has heard no reply sends its request again within this. Later, the same invoke id may be that of a new one. */
const RETRY_WINDOW_MS = 10_000;
/** Notifications with one time stamp arrive within this of each other, from a device whose clock runs. */
const SAME_MOMENT_MS = 1000;

const isAck = ({ notifyType }: EventNotification) => notifyType === NOTIFY_TYPE_ACK_NOTIFICATION;

/**
 * Whether equal stamps mean one event. Numbers begin anew when a device restarts, and one whose clock isn't set, or stands, stamps all
 * its notifications alike.
 */
const isDated = (fresh: Entry, list: readonly Entry[]): boolean =>
    !!fresh.timeStamp.octets &&
    !IsUnspecified(fresh.timeStamp) &&
    !list.some(
        entry =>
            entry.timeStamp.text === fresh.timeStamp.text &&
            entry.key !== fresh.key &&
            !isAck(entry) &&
            fresh.lastArrival - entry.lastArrival > SAME_MOMENT_MS &&
            HaveOneSource(entry, fresh),
    );

/** A copy may arrive after what its object has sent since. */
const hasLaterNumber = ({ timeStamp }: Entry, than: Entry): boolean =>
    (timeStamp.sequenceNumber ?? 0) > (than.timeStamp.sequenceNumber ?? 0);

/** The listed notification that this one repeats. Undated, it is a new event if another has come since, or if that one is settled. */
export function FindRepeated(fresh: Entry, list: readonly Entry[]): Entry | undefined {
    const isWithin = (limitMs: number, entry: Entry) => fresh.lastArrival - entry.lastArrival <= limitMs;
    const isEqual = (entry: Entry) => entry.key === fresh.key && isWithin(REPEAT_WINDOW_MS, entry) && HaveOneSource(entry, fresh);
    if (isDated(fresh, list)) return list.find(isEqual);

    const latest = list.find(
        entry =>
            SameObject(entry, fresh) &&
            entry.processIdentifier === fresh.processIdentifier &&
            HaveOneSource(entry, fresh) &&
            (isAck(fresh) || !isAck(entry)) &&
            !hasLaterNumber(entry, fresh),
    );
    if (!latest || !isEqual(latest)) return undefined;
    if (latest.acknowledgement === 'awaited') return latest;
    // Copies for several recipients have invoke ids of their own, and the later alarm may overtake some.
    const isCopy = latest.acknowledgement === 'overtaken' || (fresh.invokeId !== undefined && fresh.invokeId === latest.invokeId);
    return isCopy && isWithin(RETRY_WINDOW_MS, latest) ? latest : undefined;
}
