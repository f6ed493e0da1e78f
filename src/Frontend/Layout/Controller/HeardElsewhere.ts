import { WILDCARD_INSTANCE } from '../../../Common/taskParameters';
import { NetworkKeyDecoder } from '../../bridge';
import { SecondWayTo } from '../../Common/Values/Ways';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { deviceTree, type DeviceEntry } from '../../stores/DeviceTreeDatabase';
import { IsHeard } from '../../stores/FromBefore';
import { useOwnDevicesStore } from '../../stores/OwnDevices';

const { GetDestinationNetwork, GetDeviceInstance, GetNetworkType } = NetworkKeyDecoder;

/** Whether it has been heard in this network session, and answered its last poll if there was one. */
function isThere(device: DeviceEntry): boolean {
    const { state, answeredBy } = useDeviceHealthStore().getRecord(device._meta.path);
    return IsHeard(device) && (state !== 'bad' || answeredBy === 'itself');
}

/**
 * Where else on its network a device's instance is heard, the latest found: it may have moved there, or be another device. Those of our
 * own are others. While the tree holds both, a second way to its address is none to another. An address alone names no device, and
 * those that aren't configured yet share one instance.
 */
export function HeardElsewhere(deviceKey: string): string | undefined {
    const instance = GetDeviceInstance(deviceKey);
    if (instance === false || instance === WILDCARD_INSTANCE) return undefined;
    const isShown = deviceTree.GetDevice(deviceKey) !== undefined;
    const isElsewhere = (path: string) =>
        path !== deviceKey &&
        GetNetworkType(path) === GetNetworkType(deviceKey) &&
        GetDestinationNetwork(path) === GetDestinationNetwork(deviceKey) &&
        !(isShown && SecondWayTo(deviceKey, path)) &&
        !useOwnDevicesStore().HostedKindOf(path);
    return deviceTree.WithInstance(instance).findLast(device => isElsewhere(device._meta.path) && isThere(device))?._meta.path;
}
