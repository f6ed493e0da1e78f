/**
 * A notification may come from another address than where the tree shows its device: a forwarder has passed it on, the device has
 * moved, or another one wrongly has the same instance. So whoever is at that address is asked for the Device object.
 */
import { ErrorOf, NumberOf, TextOf, type BACnetPacket } from '../../Common/Packet';
import type { ActivityLogMessage } from '../../Common/Records/Replies';
import { EventNames, MessageChannels } from '../bridge';
import { ParseEventNotification } from '../Common/Logs/EventNotification';
import { LocalTimeText, useDeviceHealthStore } from '../stores/DeviceHealth';
import { deviceTree } from '../stores/DeviceTreeDatabase';
import { IsAtSender, SenderKeyOf, StationOf, type Notified } from '../stores/Notifiers';
import { UNKNOWN_OBJECT } from './DeviceHealthPoller';
import { DeviceCheckParameters, SendBACnetAction } from './Senders';

/** At once, by notifications alone: anybody can send them from thousands of addresses. "Acknowledge…" asks all the same. */
const MAX_QUESTIONS = 20;

/** By the key that the device has if it is there. */
const questions = new Map<string, Promise<void>>();

/** Undefined when no reply comes: the client ends every request with a reply or a failed result. */
function replyOf(deviceKey: string): Promise<BACnetPacket | undefined> {
    return new Promise(resolve => {
        const requestId = crypto.randomUUID();
        const end = (packet?: BACnetPacket) => {
            for (const stop of stops) stop();
            resolve(packet);
        };
        const stops = [
            MessageChannels.on(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, message => {
                if (message.requestId === requestId && message.direction === 'inbound') end(message.payload.BACnetPacket);
            }),
            MessageChannels.on(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result => {
                if (result.requestId === requestId && !result.ok) end();
            }),
        ];
        const parameters = DeviceCheckParameters(deviceKey, { requestId });
        if (!SendBACnetAction(EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, parameters, 'SenderCheck')) end();
    });
}

async function ask(deviceKey: string): Promise<void> {
    const health = useDeviceHealthStore();
    health.markInFlight(deviceKey, true);
    const packet = await replyOf(deviceKey);
    const error = ErrorOf(packet);
    const isAnother = NumberOf(error, 'ErrorCode') === UNKNOWN_OBJECT;
    // Only who has the object can refuse its property. Any other Error, such as that of a busy device, leaves the question open.
    const isOpen = error !== undefined && !isAnother && TextOf(error, 'ErrorClass') !== 'property';
    health.markInFlight(deviceKey, isOpen && !health.getRecord(deviceKey).answeredBy);
    if (isAnother) health.recordReplaced(deviceKey);
    else if (packet?.ComplexAckPDU && health.getRecord(deviceKey).answeredBy !== 'itself') health.recordReturn(deviceKey);
    else if (error && !isOpen) health.recordNoStatus(deviceKey, `Answered at ${LocalTimeText()}`);
}

/**
 * Resolves when it is known who is at the address that the notification came from, or nobody answers there. A device that was
 * there at its last poll may have changed places with another since.
 */
export async function FindSender(notification: Notified): Promise<void> {
    const { networkKey, deviceInstance = null } = notification;
    if (!StationOf(networkKey) || deviceInstance === null) return;
    const key = SenderKeyOf(notification);
    const question = questions.get(key) ?? ask(key).finally(() => questions.delete(key));
    questions.set(key, question);
    await question;
}

/** Takes every message, and asks where the tree shows the notifying device elsewhere only. An answer holds for all that follow. */
export function CheckSender({ direction, networkKey, payload }: ActivityLogMessage): void {
    const event = direction === 'inbound' && ParseEventNotification(payload);
    if (!event || questions.size >= MAX_QUESTIONS || !deviceTree.HasDevice(event.deviceInstance ?? NaN)) return;
    const notification = { networkKey, deviceInstance: event.deviceInstance };
    const isKnown = IsAtSender(notification) || useDeviceHealthStore().getRecord(SenderKeyOf(notification)).answeredBy;
    if (!isKnown) void FindSender(notification);
}
