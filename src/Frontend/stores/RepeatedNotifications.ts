/** Devices send a notification again until they hear that it has arrived, and some do so anyway. */
import {
    IsUnspecified,
    NOTIFY_TYPE_ACK_NOTIFICATION,
    SameObject,
    type EventNotification,
} from '../Common/Logs/EventNotification';
import type { EventNotificationEntry as Entry } from './EventNotificationLog';
import { HaveOneSource } from './Notifiers';

/** Sequence numbers start again when a device restarts: later than this, an equal notification is a new one. */
const REPEAT_WINDOW_MS = 60_000;
/** Notifications with one time stamp arrive within this of each other, from a device whose clock runs. */
const SAME_MOMENT_MS = 1000;

const isAck = ({ notifyType }: EventNotification) => notifyType === NOTIFY_TYPE_ACK_NOTIFICATION;

/** A device whose clock isn't set, or stands, stamps all its notifications alike. */
const isWithoutClock = (fresh: Entry, list: readonly Entry[]): boolean =>
    IsUnspecified(fresh.timeStamp) ||
    (!!fresh.timeStamp.octets &&
        list.some(
            entry =>
                entry.timeStamp.text === fresh.timeStamp.text &&
                entry.key !== fresh.key &&
                !isAck(entry) &&
                fresh.lastArrival - entry.lastArrival > SAME_MOMENT_MS &&
                HaveOneSource(entry, fresh),
        ));

/** The listed notification that this one repeats. A stamp that says nothing doesn't tell a repeat from the next alarm. */
export function FindRepeated(fresh: Entry, list: readonly Entry[]): Entry | undefined {
    const isEqual = (entry: Entry) =>
        entry.key === fresh.key && fresh.lastArrival - entry.lastArrival <= REPEAT_WINDOW_MS && HaveOneSource(entry, fresh);
    const isOfObject = (entry: Entry) =>
        SameObject(entry, fresh) &&
        entry.processIdentifier === fresh.processIdentifier &&
        HaveOneSource(entry, fresh) &&
        (isAck(fresh) || !isAck(entry));
    const isStamped = !isWithoutClock(fresh, list);
    const latest = list.find(isStamped ? isEqual : isOfObject);
    if (!latest || !isEqual(latest)) return undefined;

    const isSameRequest = fresh.invokeId !== undefined && fresh.invokeId === latest.invokeId;
    const isSettled = latest.acknowledgement === 'forgotten' || latest.acknowledgement === 'given';
    return isStamped || isSameRequest || !isSettled ? latest : undefined;
}
