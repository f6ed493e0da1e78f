import { networkKeyDecoder } from '../../Common/NetworkKey';
import { ServiceOf, type BACnetJSONPacket } from '../../Common/Packet';
import { AgedMap } from '../requests/AgedMap';

const MAX_OPEN_NOTIFICATIONS = 256;

const keyOf = (networkKey: string, invokeId: string) => `${networkKeyDecoder.GetNodeKey(networkKey)}|${invokeId}`;

/** The confirmed notifications that our hosted devices have sent by themselves. Their answers are no replies to the user. */
export class HostedNotifications {
    private readonly open = new AgedMap<string, true>(MAX_OPEN_NOTIFICATIONS);

    /**
     * Takes every confirmed request: the next one under its number ends a notification that nobody has answered, so that a late
     * reply to the user is none to it. `networkKey` is that of the station which gets the frame.
     */
    noteSent({ BACnetPacket: packet }: BACnetJSONPacket, networkKey: string): void {
        const invokeId = packet.ConfirmedRequestPDU?._invokeId;
        if (invokeId === undefined) return;
        const key = keyOf(networkKey, invokeId);
        this.open.delete(key);
        if (ServiceOf(packet)?.includes('Notification')) this.open.set(key, true);
    }

    isAnswered(sender: string, invokeId: string): boolean {
        return this.open.delete(keyOf(sender, invokeId));
    }
}
