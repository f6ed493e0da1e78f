import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { OverlayObjectIdentityOnNetworkKey, ToDeviceInstance } from '../../../../Common/RequestEnvelope';
import { EXISTING_SC_CONNECTION } from '../../../../Common/Networks';
import type { NumberOrText } from '../../../../Common/Tasks';
import { DestinationOf, KeyOf, type CommandForm } from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { deviceTree } from '../../../stores/DeviceTreeDatabase';
import { GetDiscoveredHubs } from '../../../stores/Discovered';

/** A form for BACnet/SC only says "the hub we are at". The tree files what it holds, and replies, under that hub's address. */
function withItsHub(address: string): string {
    if (networkKeyDecoder.GetConnectionString(address) !== EXISTING_SC_CONNECTION) return address;
    const [hub, ...others] = GetDiscoveredHubs();
    return (hub && others.length === 0 && networkKeyDecoder.UpdateNetworkKey(address, '', hub)) || address;
}

/**
 * The key of the one device that the form names: the chosen one, else the tree's device at the typed address, else that address
 * without an instance. Never the instance of the node that the window was opened on: replies are filed under this key.
 */
export function DestinationKeyOf(form: CommandForm): string | undefined {
    if (form.networkKey) return withItsHub(textOf(form.networkKey));
    const destination = DestinationOf(form, true);
    const key = KeyOf(destination);
    const address = key && withItsHub(key);
    if (!address || destination.to === 'device') return address;
    const connection = deviceTree.GetDatabase()[networkKeyDecoder.GetConnectionNetworkKey(address) || ''];
    const routerKey = networkKeyDecoder.GetRouterNetworkKey(address);
    const [device, ...others] = Object.values(connection?.devices ?? {}).filter(
        ({ _meta }) => networkKeyDecoder.GetRouterNetworkKey(_meta.path) === routerKey,
    );
    return device && others.length === 0 ? device._meta.path : address;
}

export function BuildNetworkKey(form: CommandForm, objectType: NumberOrText, objectInstance: NumberOrText): string | undefined {
    const device = DestinationKeyOf(form);
    if (!device) return undefined;
    // A Device object's instance would take the place of the device's own, be it the wildcard or a slip of the finger.
    const isKnown = networkKeyDecoder.GetDeviceInstance(device) !== false;
    if (Number(objectType) === BACNET_OBJECT_TYPE_DEVICE && (isKnown || ToDeviceInstance(objectInstance) === null)) return device;
    return OverlayObjectIdentityOnNetworkKey(device, objectType, objectInstance) || undefined;
}
