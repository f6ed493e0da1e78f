/** The notifications that devices have sent. They are kept apart from the activity log: an alarm must still be there when someone looks. */
import { shallowRef } from 'vue';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { ErrorOf, InvokeIdOf, ServiceOf, TextOf } from '../../Common/Packet';
import type { ActivityLogMessage } from '../../Common/Records/Replies';
import type { NumberOrText } from '../../Common/Tasks';
import {
    IsAcknowledgedBy,
    IsLaterStamp,
    IsUnspecified,
    NOTIFY_TYPE_ACK_NOTIFICATION,
    ParseEventNotification,
    type EventNotification,
} from '../Common/Logs/EventNotification';
import { useDeviceHealthStore } from './DeviceHealth';
import { deviceTree } from './DeviceTreeDatabase';

export const MAX_ENTRIES = 500;
/** Sequence numbers start again when a device restarts: later than this, an equal notification is a new one. */
const REPEAT_WINDOW_MS = 60_000;
/** Notifications with one time stamp arrive within this of each other, from a device whose clock runs. */
const SAME_MOMENT_MS = 1000;
const [NORMAL, FAULT] = [0, 1];
/** With these a device says that it has no such alarm, or a later one in its place. */
const FORGOTTEN = ['invalidTimeStamp', 'invalidEventState', 'noAlarmConfigured', 'unknownObject'];

export interface EventNotificationEntry extends EventNotification {
    id: number;
    /** Equal for a notification and its repeats. */
    key: string;
    receivedAt: string;
    /** On the window's steady clock. */
    lastArrival: number;
    /** The address that it came from. */
    networkKey: string;
    acknowledged: boolean;
    /** The device has refused the acknowledgement as it no longer holds this alarm, such as after a restart. */
    forgotten: boolean;
    /** The device waits for the acknowledgement of a later alarm in its place. */
    overtaken: boolean;
    /** Of a confirmed notification. */
    invokeId?: number;
    repeats: number;
}
type Entry = EventNotificationEntry;

/** Newest first. A change replaces the list and the entries that it touches, so views follow it. */
const entries = shallowRef<readonly Entry[]>([]);
let lastId = 0;

export const GetEventNotifications = (): readonly Entry[] => entries.value;

export const IsAwaitingAcknowledgement = ({ ackRequired, acknowledged, forgotten, overtaken, notifyType }: Entry): boolean =>
    ackRequired && !acknowledged && !forgotten && !overtaken && notifyType !== NOTIFY_TYPE_ACK_NOTIFICATION;

export const CountAwaitingAcknowledgement = (): number => entries.value.filter(IsAwaitingAcknowledgement).length;

function MarkAcknowledged(isMeant: (entry: Entry) => boolean): void {
    entries.value = entries.value.map(entry => (entry.ackRequired && isMeant(entry) ? { ...entry, acknowledged: true } : entry));
}

/** The device keeps one acknowledgement for all states that are neither normal nor a fault: that of the latest. */
const transitionOf = ({ toStateValue: state }: EventNotification) => (state === NORMAL || state === FAULT ? state : 'offnormal');

const SameObject = (a: EventNotification, b: EventNotification) =>
    (['deviceInstance', 'objectType', 'objectInstance'] as const).every(field => a[field] === b[field]);

const SameTransition = (a: EventNotification, b: EventNotification) => SameObject(a, b) && transitionOf(a) === transitionOf(b);

const stationOf = (networkKey = '') => networkKeyDecoder.GetRouterNetworkKey(networkKey);

/**
 * The device that a notification is from, where the tree knows that, else the address that it came from: a Notification
 * Forwarder passes on those of others, and can't acknowledge them.
 */
export function NotifierKeyOf({
    networkKey = '',
    deviceInstance,
}: Partial<Pick<Entry, 'networkKey' | 'deviceInstance'>>): string {
    const known = deviceTree.WithInstance(deviceInstance ?? NaN).map(({ _meta }) => _meta.path);
    const sender = known.find(path => stationOf(path) === stationOf(networkKey));
    if (sender) return sender;
    // One that has moved sends from its new address, while another device answers at the known one.
    const [device, twin] = known.filter(path => !useDeviceHealthStore().getRecord(path).isReplaced);
    return device && !twin ? device : networkKey;
}

const sourceStationOf = (entry: Entry) => stationOf(NotifierKeyOf(entry));
const haveOneSource = (a: Entry, b: Entry) => sourceStationOf(a) === sourceStationOf(b);

/** Two devices may wrongly have one instance: it decides only where nothing has come from the station itself. */
function sentBy(networkKey: string | undefined, instance: number | false | null): (entry: Entry) => boolean {
    const station = stationOf(networkKey);
    const isFromStation = (entry: Entry) => station !== false && sourceStationOf(entry) === station;
    return entries.value.some(isFromStation) ? isFromStation : entry => entry.deviceInstance === instance;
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
    const isOfDevice = sentBy(task.networkKey, networkKeyDecoder.GetDeviceInstance(task.networkKey));
    const named = entries.value.filter(entry => isOfDevice(entry) && IsAcknowledgedBy(entry, task));
    if (packet.SimpleAckPDU) {
        MarkAcknowledged(
            entry => isOfDevice(entry) && named.some(({ id, ...latest }) => entry.id <= id && SameTransition(entry, latest)),
        );
    } else if (FORGOTTEN.includes(TextOf(ErrorOf(packet), 'ErrorCode') ?? '')) {
        // Any other device says so too, such as the one that has passed the alarm on.
        const answering = networkKeyDecoder.GetDeviceInstance(task.networkKey);
        entries.value = entries.value.map(entry =>
            named.includes(entry) && entry.deviceInstance === answering ? { ...entry, forgotten: true } : entry,
        );
    }
}

/** A flood of events must not push out an alarm that still waits. */
function withinLimit(list: Entry[]): Entry[] {
    if (list.length <= MAX_ENTRIES) return list;
    const isSpare = [({ overtaken }: Entry) => overtaken, (entry: Entry) => !IsAwaitingAcknowledgement(entry)];
    const spare = isSpare.map(test => list.findLastIndex(test)).find(index => index >= 0);
    return list.toSpliced(spare ?? MAX_ENTRIES, 1);
}

const isAck = ({ notifyType }: EventNotification) => notifyType === NOTIFY_TYPE_ACK_NOTIFICATION;

/** A device whose clock isn't set, or stands, stamps all its notifications alike. */
const isWithoutClock = (fresh: Entry): boolean =>
    IsUnspecified(fresh.timeStamp) ||
    (!!fresh.timeStamp.octets &&
        entries.value.some(
            entry =>
                entry.timeStamp.text === fresh.timeStamp.text &&
                entry.key !== fresh.key &&
                !isAck(entry) &&
                fresh.lastArrival - entry.lastArrival > SAME_MOMENT_MS &&
                haveOneSource(entry, fresh),
        ));

/** The listed notification that this one repeats. A stamp that says nothing doesn't tell a repeat from the next alarm. */
function findRepeated(fresh: Entry): Entry | undefined {
    const isRepeated = ({ key, lastArrival }: Entry) => key === fresh.key && fresh.lastArrival - lastArrival <= REPEAT_WINDOW_MS;
    if (!isWithoutClock(fresh)) return entries.value.find(isRepeated);
    const latest = entries.value.find(
        entry =>
            SameObject(entry, fresh) &&
            entry.processIdentifier === fresh.processIdentifier &&
            haveOneSource(entry, fresh) &&
            (isAck(fresh) || !isAck(entry)),
    );
    if (!latest || !isRepeated(latest)) return undefined;
    const isSameRequest = fresh.invokeId !== undefined && fresh.invokeId === latest.invokeId;
    return isSameRequest || !(latest.acknowledged || latest.forgotten) ? latest : undefined;
}

/** Of an object's alarms of one transition the device waits for the latest only. That may arrive before an older one. */
function overtakeOlder(fresh: Entry): void {
    if (!fresh.ackRequired) return;
    const isOlder = (entry: Entry) =>
        entry.ackRequired &&
        SameTransition(entry, fresh) &&
        haveOneSource(entry, fresh) &&
        !IsLaterStamp(entry.timeStamp, fresh.timeStamp);
    entries.value = entries.value.map(entry => (isOlder(entry) ? { ...entry, overtaken: true } : entry));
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
        key: [stationOf(source), deviceInstance, ...transition].join('|'),
        receivedAt,
        lastArrival: performance.now(),
        networkKey,
        invokeId: InvokeIdOf(message.payload.BACnetPacket),
        acknowledged: false,
        forgotten: false,
        overtaken: false,
        repeats: 0,
    };
    const repeated = findRepeated(entry);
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
        const networkKey = moved.get(`${stationOf(entry.networkKey)}/${entry.deviceInstance}`);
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
