import { NetworkSession } from './Brindor';
import type { DeviceEntry } from './DeviceTreeDatabase';
import { useOwnDevicesStore } from './OwnDevices';

/**
 * What the tree holds when a new network session begins is from before until it is heard again: we may be in another building. Whoever
 * draws a conclusion from what is on the network asks this first. Our own devices go with us.
 */
export const IsFromBefore = (device: DeviceEntry | undefined): boolean =>
    device !== undefined && device.heardIn !== NetworkSession.value && !useOwnDevicesStore().HostedKindOf(device._meta.path);
