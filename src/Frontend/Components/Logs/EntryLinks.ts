/** Where the links of an activity log's row lead. An empty key stands for nowhere. */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { BodyOf, ObjectIdOf, type ObjectId } from '../../../Common/Packet';
import { MessageOf, type ActivityLogEntry } from '../../Common/Logs/ActivityLogEntry';
import { FindReadRangeAck, LOG_VIEWER_OBJECT_TYPES } from '../../Common/Logs/LogViewerModel';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { GetDiscoveredDevices } from '../../stores/Discovered';
import { NotifierKeyOf } from '../../stores/Notifiers';

/** The device whose objects it names. At an address alone that is the device there, if the tree has exactly one. */
export function DeviceKeyFor(entry: ActivityLogEntry): string {
    const { networkKey, subjectKey } = entry;
    // Compared with false, since 0 is a valid device instance.
    if (networkKeyDecoder.GetDeviceInstance(networkKey) !== false) return DeviceNetworkKey(networkKey);
    const notifying = ObjectIdOf(BodyOf(MessageOf(entry)?.payload.BACnetPacket)?.node, 'InitiatingDeviceIdentifier');
    // A notification names its sender, which settles the matter: the key comes from the subject's
    // address and that instance, or is empty if no device instance can be read from it. The search
    // by address below is not tried then.
    if (notifying) {
        const source = NotifierKeyOf({ networkKey: subjectKey, deviceInstance: notifying.instance });
        return networkKeyDecoder.GetDeviceInstance(source) === false ? '' : source;
    }
    const station = networkKeyDecoder.GetRouterNetworkKey(subjectKey || networkKey);
    // Two matches are enough to know: a second device with the same router key sets `other`, and
    // the answer is empty rather than a guess.
    const [device, other] = GetDiscoveredDevices().filter(
        found => networkKeyDecoder.GetRouterNetworkKey(found.networkKey) === station,
    );
    return device && !other ? device.networkKey : '';
}

/**
 * An empty device key stays empty. If no object key comes out, the device's own key is returned,
 * so the link still leads to the device.
 */
export function BuildObjectNetworkKey(deviceKey: string, { type, instance }: ObjectId): string {
    return (
        deviceKey && (networkKeyDecoder.UpdateNetworkKey(deviceKey, null, null, null, null, null, type, instance) || deviceKey)
    );
}

/**
 * Only a ReadRange reply about one of the log object types gets a path.
 */
export function LogViewerPathFor(entry: ActivityLogEntry): string {
    const log = ObjectIdOf(FindReadRangeAck(MessageOf(entry)?.payload.BACnetPacket), 'ObjectIdentifier');
    return log && LOG_VIEWER_OBJECT_TYPES.includes(log.type) ? BuildObjectNetworkKey(DeviceKeyFor(entry), log) : '';
}
