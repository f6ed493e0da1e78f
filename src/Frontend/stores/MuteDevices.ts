import { NetworkKeyDecoder } from '../bridge';
import { deviceTree } from './DeviceTreeDatabase';
import { IsHeard } from './FromBefore';

/**
 * A device is mute when it announces itself and answers nothing: it has power, and what it is asked, or its answers, get lost on the way.
 * One that has answered before is so only if it announces itself after its silence has begun: else it may have lost its power, or be late.
 */

export function NoteAnnounced(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device) device.answers ??= false;
}

export function NoteAnswered(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device) device.answers = true;
}

export function NoteUnanswered(deviceKey: string): void {
    const device = deviceTree.GetDevice(deviceKey);
    if (device?.answers) device.answers = undefined;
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
