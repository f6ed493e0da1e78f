import { NetworkKeyDecoder } from '../bridge';
import { deviceTree } from './DeviceTreeDatabase';
import { IsHeard } from './FromBefore';

/**
 * A device is mute when it announces itself and answers nothing: it is switched on, and what it is asked, or its answers, get lost on the
 * way. One that was well until it announced itself may have lost its power since, unless it was asked at once.
 */

export function NoteAnnounced(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device) device.answers ??= false;
}

export function NoteAnswered(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device) device.answers = true;
}

/** `isAtOnce`: it was asked because it had just announced itself. */
export function NoteUnanswered(deviceKey: string, isAtOnce: boolean): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device?.answers) device.answers = isAtOnce ? false : undefined;
}

/** A search for it has brought no I-Am. */
export function NoteUnheard(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device?.answers === false) device.answers = undefined;
}

/** On BACnet/IP alone: on a trunk, at a hub and behind a router there are other reasons. */
export function IsMute(deviceKey: string): boolean {
    const device = deviceTree.GetDevice(deviceKey);
    const isDirect = NetworkKeyDecoder.GetNetworkType(deviceKey) === 'IP' && !NetworkKeyDecoder.GetDestinationNetwork(deviceKey);
    return isDirect && IsHeard(device) && device?.answers === false;
}
