/** The notifications that devices have sent. They are kept apart from the activity log: an alarm must still be there when someone looks. */
import { shallowRef } from 'vue';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { ErrorOf, InvokeIdOf, ServiceOf, TextOf } from '../../Common/Packet';
import type { ActivityLogMessage } from '../../Common/Records/Replies';
import type { NumberOrText } from '../../Common/Tasks';
import { Settle, type Acknowledgement } from '../Common/Logs/Acknowledgement';
import {
    IsAcknowledgedBy,
    IsLaterStamp,
    NOTIFY_TYPE_ACK_NOTIFICATION,
    ParseEventNotification,
    SameObject,
    type EventNotification,
} from '../Common/Logs/EventNotification';
import { HasTwins, HaveOneSource, IsAtSender, NotifierKeyOf, SourceStationOf, StationOf } from './Notifiers';
import { FindRepeated } from './RepeatedNotifications';

export const MAX_ENTRIES = 500;
const [NORMAL, FAULT] = [0, 1];
/** With these a device says that it has no such alarm, or a later one in its place. */
const FORGOTTEN = ['invalidTimeStamp', 'invalidEventState', 'noAlarmConfigured', 'unknownObject'];

export interface EventNotificationEntry extends EventNotification {
    id: number;
    /** Equal for a notification and its repeats, which have one source too. */
    key: string;
    receivedAt: string;
    /** On the window's steady clock. */
    lastArrival: number;
    /** The address that it came from. */
    networkKey: string;
    acknowledgement: Acknowledgement;
    /** Of a confirmed notification. */
    invokeId?: number;
    repeats: number;
}
type Entry = EventNotificationEntry;

/** Newest first. A change replaces the list and the entries that it touches, so views follow it. */
const entries = shallowRef<readonly Entry[]>([]);
let lastId = 0;

export const GetEventNotifications = (): readonly Entry[] => entries.value;

export const IsAwaitingAcknowledgement = ({ ackRequired, acknowledgement, notifyType }: Entry): boolean =>
    ackRequired && acknowledgement === 'awaited' && notifyType !== NOTIFY_TYPE_ACK_NOTIFICATION;

export const CountAwaitingAcknowledgement = (): number => entries.value.filter(IsAwaitingAcknowledgement).length;

function settle(to: Acknowledgement, isMeant: (entry: Entry) => boolean): void {
    entries.value = entries.value.map(entry => (isMeant(entry) ? Settle(entry, to) : entry));
}

const MarkAcknowledged = (isMeant: (entry: Entry) => boolean) => settle('given', entry => entry.ackRequired && isMeant(entry));

/** The device keeps one acknowledgement for all states that are neither normal nor a fault: that of the latest. */
const transitionOf = ({ toStateValue: state }: EventNotification) => (state === NORMAL || state === FAULT ? state : 'offnormal');

const SameTransition = (a: EventNotification, b: EventNotification) => SameObject(a, b) && transitionOf(a) === transitionOf(b);

/** The instance decides only where nothing has come from the station itself, and no two devices wrongly share it. */
function sentBy(networkKey: string | undefined, instance: number | false | null): (entry: Entry) => boolean {
    const station = StationOf(networkKey);
    const isFromStation = (entry: Entry) => station !== false && SourceStationOf(entry) === station;
    return entries.value.some(isFromStation)
        ? isFromStation
        : ({ deviceInstance }) => deviceInstance === instance && !HasTwins(deviceInstance);
}

export const GetEventNotificationsOf = (deviceKey: string): Entry[] =>
    entries.value.filter(sentBy(deviceKey, networkKeyDecoder.GetDeviceInstance(deviceKey)));

/**
 * An ack notification can arrive after the next alarm of its kind, which still waits. Some devices stamp it as they stamped
 * the alarm, the others with the time of the acknowledgement.
 */
function takeAckNotification(ack: EventNotification, networkKey: string | undefined): void {
    const isOfDevice = sentBy(networkKey, ack.deviceInstance);
    const isMeant = (entry: Entry) =>
        entry.notifyType !== NOTIFY_TYPE_ACK_NOTIFICATION && isOfDevice(entry) && SameTransition(entry, ack);
    const named = entries.value.find(entry => isMeant(entry) && entry.timeStamp.text === ack.timeStamp.text);
    MarkAcknowledged(entry => isMeant(entry) && (named ? entry.id <= named.id : !IsLaterStamp(entry.timeStamp, ack.timeStamp)));
}

/** An alarm goes on waiting until the device has accepted the acknowledgement, or says that it doesn't wait. */
function takeAnswerToAcknowledgement({ payload: { BACnetPacket: packet }, requestData }: ActivityLogMessage): void {
    const task = requestData?.parameters;
    if (!task || ServiceOf(packet) !== 'acknowledgeAlarm') return;
    const { networkKey } = task;
    const isOfDevice = sentBy(networkKey, networkKeyDecoder.GetDeviceInstance(networkKey));
    const named = entries.value.filter(entry => isOfDevice(entry) && IsAcknowledgedBy(entry, task));
    if (packet.SimpleAckPDU) {
        MarkAcknowledged(
            entry => isOfDevice(entry) && named.some(({ id, ...latest }) => entry.id <= id && SameTransition(entry, latest)),
        );
    } else if (FORGOTTEN.includes(TextOf(ErrorOf(packet), 'ErrorCode') ?? '')) {
        // Any other device says so too, such as the one that has passed the alarm on.
        const isItself = ({ deviceInstance }: Entry) => IsAtSender({ networkKey, deviceInstance });
        settle('forgotten', entry => named.includes(entry) && isItself(entry));
    }
}

/** Priority 0 is the most urgent. */
const urgencyOf = ({ priority }: Entry) => -(priority ?? Infinity);

const objectOf = ({ networkKey, deviceInstance, objectType, objectInstance }: Entry) =>
    [networkKey, deviceInstance, objectType, objectInstance].join('/');

/** A flood from one object pushes out its own, and nothing an alarm that still waits. Of those the urgent ones are the last to go. */
function withinLimit(list: Entry[]): Entry[] {
    if (list.length <= MAX_ENTRIES) return list;
    const settled = list.filter(entry => !IsAwaitingAcknowledgement(entry));
    const lowest = Math.min(...list.map(urgencyOf));
    const spare = settled.length > 0 ? settled : list.filter(entry => urgencyOf(entry) === lowest);
    const counts = new Map<string, number>();
    for (const object of spare.map(objectOf)) counts.set(object, (counts.get(object) ?? 0) + 1);
    const most = Math.max(...counts.values());
    const dropped = spare.findLast(entry => counts.get(objectOf(entry)) === most);
    return list.filter(entry => entry !== dropped);
}

/** Of an object's alarms of one transition the device waits for the latest only. That may arrive before an older one. */
function overtakeOlder(fresh: Entry): void {
    if (!fresh.ackRequired) return;
    settle(
        'overtaken',
        entry =>
            entry.ackRequired &&
            SameTransition(entry, fresh) &&
            HaveOneSource(entry, fresh) &&
            !IsLaterStamp(entry.timeStamp, fresh.timeStamp),
    );
}

/** Takes every message. Answers the new entry; null for a repeat and for what is no notification. */
export function RecordEventNotificationFromPacket(message: ActivityLogMessage): Entry | null {
    if (message.direction === 'outbound') return null;
    takeAnswerToAcknowledgement(message);
    const event = ParseEventNotification(message.payload);
    if (!event) return null;

    const { deviceInstance, objectType, objectInstance, toStateValue, notifyType, timeStamp, processIdentifier } = event;
    const { networkKey = '', timeStamp: receivedAt } = message;
    const source = NotifierKeyOf({ networkKey, deviceInstance });
    const transition = [objectType, objectInstance, toStateValue, notifyType, timeStamp.text, processIdentifier];
    const entry: Entry = {
        ...event,
        id: lastId + 1,
        key: [deviceInstance, ...transition].join('|'),
        receivedAt,
        lastArrival: performance.now(),
        networkKey,
        invokeId: InvokeIdOf(message.payload.BACnetPacket),
        acknowledgement: 'awaited',
        repeats: 0,
    };
    const repeated = FindRepeated(entry, entries.value);
    if (repeated) {
        const { repeats, ...rest } = repeated;
        const again = { ...rest, repeats: repeats + 1, lastArrival: entry.lastArrival };
        entries.value = entries.value.map(each => (each === repeated ? again : each));
        return null;
    }

    lastId = entry.id;
    if (notifyType === NOTIFY_TYPE_ACK_NOTIFICATION) takeAckNotification(event, source);
    overtakeOlder(entry);
    entries.value = withinLimit([entry, ...entries.value]);
    return entry;
}

/** For our own devices, which can get another instance or address: device keys by those before. */
export function MoveEventNotifications(moved: ReadonlyMap<string, string>): void {
    entries.value = entries.value.map(entry => {
        const networkKey = moved.get(`${StationOf(entry.networkKey)}/${entry.deviceInstance}`);
        return networkKey
            ? { ...entry, networkKey, deviceInstance: networkKeyDecoder.GetDeviceInstance(networkKey) || 0 }
            : entry;
    });
}

export function ClearEventNotifications(): void {
    entries.value = [];
}

/** Answers how many there were. */
export function RemoveEventNotificationsForDevice(instance: NumberOrText): number {
    const before = entries.value.length;
    entries.value = entries.value.filter(({ deviceInstance }) => deviceInstance !== Number(instance));
    return before - entries.value.length;
}
