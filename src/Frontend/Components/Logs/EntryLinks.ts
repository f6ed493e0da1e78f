/** Where the links of an activity log's row lead. An empty key stands for nowhere. */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { ObjectIdOf, type ObjectId } from '../../../Common/Packet';
import { MessageOf, type ActivityLogEntry } from '../../Common/Logs/ActivityLogEntry';
import { FindReadRangeAck } from '../../Common/Logs/LogViewerModel';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { GetDiscoveredDevices } from '../../stores/Discovered';

/** Trend Log, Event Log and Trend Log Multiple. */
const LOG_VIEWER_OBJECT_TYPES = [20, 25, 27];

/** A message that is filed under an address alone belongs to the device there, if the tree has exactly one. */
export function DeviceKeyFor({ networkKey, stationKey }: ActivityLogEntry): string {
    if (networkKeyDecoder.GetDeviceInstance(networkKey) !== false) return DeviceNetworkKey(networkKey);
    const station = networkKeyDecoder.GetRouterNetworkKey(stationKey || networkKey);
    const [device, other] = GetDiscoveredDevices().filter(
        found => networkKeyDecoder.GetRouterNetworkKey(found.networkKey) === station,
    );
    return device && !other ? device.networkKey : '';
}

export function BuildObjectNetworkKey(deviceKey: string, { type, instance }: ObjectId): string {
    return (
        deviceKey && (networkKeyDecoder.UpdateNetworkKey(deviceKey, null, null, null, null, null, type, instance) || deviceKey)
    );
}

export function LogViewerPathFor(entry: ActivityLogEntry): string {
    const log = ObjectIdOf(FindReadRangeAck(MessageOf(entry)?.payload.BACnetPacket), 'ObjectIdentifier');
    return log && LOG_VIEWER_OBJECT_TYPES.includes(log.type) ? BuildObjectNetworkKey(DeviceKeyFor(entry), log) : '';
}
