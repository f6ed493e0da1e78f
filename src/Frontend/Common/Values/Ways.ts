/** Which keys lead to one device. */
import { NETWORK_TYPE_IP, networkKeyDecoder } from '../../../Common/NetworkKey';
import { IpAddressToOctets } from './IpAddressOctets';

const { GetConnectionString, GetDestinationAddress, GetDestinationNetwork, GetDeviceInstance, GetNetworkType, GetNodeKey } =
    networkKeyDecoder;

/** Several routers lead to its network, or one leads back to the link itself. */
export type SecondWay = 'router' | 'loop';

/** Of a node on BACnet/IP itself, as a router in front of its network would write it. */
function ipMacOf(key: string): string {
    const [host = '', port] = (GetConnectionString(key) || '').split(':');
    return `${IpAddressToOctets(host)}${Number(port).toString(16).padStart(4, '0').toUpperCase()}`;
}

function isLoop(direct: string, routed: string): boolean {
    const isOnLink = GetNetworkType(direct) === NETWORK_TYPE_IP && GetDestinationNetwork(direct) === 0;
    const mac = GetDestinationNetwork(routed) !== 0 && GetDestinationAddress(routed);
    return isOnLink && mac !== false && mac.toUpperCase() === ipMacOf(direct);
}

/** How two keys lead to one device; undefined when they don't. */
export function SecondWayTo(deviceKey: string, other: string): SecondWay | undefined {
    if (deviceKey === other || GetDeviceInstance(deviceKey) !== GetDeviceInstance(other)) return undefined;
    if (GetNodeKey(deviceKey) === GetNodeKey(other)) return 'router';
    return isLoop(deviceKey, other) || isLoop(other, deviceKey) ? 'loop' : undefined;
}
