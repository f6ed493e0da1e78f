import { NetworkSession } from './Brindor';
import type { DeviceEntry } from './DeviceTreeDatabase';
import { useOwnDevicesStore } from './OwnDevices';

/** Whether it has announced itself, or answered for its own Device object, in this network session. */
export const IsHeard = (device: DeviceEntry | undefined): boolean => device?.heardIn === NetworkSession.value;

/**
 * What the tree holds when a new network session begins is from before until it is heard again: we may be in another building. Whoever
 * draws a conclusion from what is on the network asks this first. Our own devices go with us.
 */
export const IsFromBefore = (device: DeviceEntry | undefined): boolean =>
    device !== undefined &&
    device.foundIn !== NetworkSession.value &&
    !IsHeard(device) &&
    !useOwnDevicesStore().HostedKindOf(device._meta.path);
