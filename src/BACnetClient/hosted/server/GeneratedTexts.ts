/** Texts of the two objects that every virtual device has without an entry in its table. */
import { CONFIGURATION_FILE_INSTANCE, VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE } from '../../../Common/Records/ObjectsOfEveryDevice';
import type { HostedDevice } from '../store/DeviceStore';
import type { HostedProperty } from './HostedProperty';

const CONFIGURATION_FILE: Record<string, string> = {
    'object-name': 'Configuration file (backup and restore)',
    'file-type': 'application/json',
    description: "This virtual device's objects, as the Brindor saves them. Read during a backup, written during a restore.",
};

/**
 * Answers undefined for any other device, object, property or array element, so the caller can
 * tell "no text here" from a text. Neither object's texts are arrays, which is why a request with
 * an index gets nothing.
 */
export function GeneratedHostedCharacterString(
    device: HostedDevice | undefined,
    { objectType, objectInstance, property, index }: HostedProperty,
): string | undefined {
    if (device?.role !== 'virtual' || index !== undefined) return undefined;
    if (objectType === 'file' && objectInstance === CONFIGURATION_FILE_INSTANCE) return CONFIGURATION_FILE[property];
    if (objectType !== 'network-port' || objectInstance !== VIRTUAL_DEVICE_NETWORK_PORT_INSTANCE) return undefined;
    // The space belongs to the number, so a device without one leaves no gap: network 2001 gives
    // "Virtual network 2001", no number gives "Virtual network". The description below joins the
    // same piece before its full stop.
    const number = device.networkNumber === undefined ? '' : ` ${device.networkNumber}`;
    if (property === 'object-name') return `Virtual network${number}`;
    if (property !== 'description') return undefined;
    return `This virtual device's port on the Brindor's virtual network${number}. The Brindor routes it.`;
}
