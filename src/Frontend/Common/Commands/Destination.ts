/** Where a page of the commands window sends to: one value, of which alone the key of its request is made. */
import { networkKeyDecoder, type NetworkTypeName } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../Common/Networks';
import { GLOBAL_BROADCAST_NETWORK, ResolveBroadcastConnectionString } from '../../../Common/RequestEnvelope';
import { IsFiniteNumber } from '../../../Common/taskParameters';
import { textOf } from '../Wording/Words';
import type { CommandForm } from './Conditions';

export const LOCAL_NETWORK = 0;

/** As typed, so it may be half an address. */
export interface Address {
    networkType: NetworkTypeName;
    connectionString: string;
    destinationNetwork: string;
    destinationAddress: string;
}

export type Destination = { to: 'device'; key: string } | ({ to: 'address' | 'everyone' } & Address);

export const IsRemoteNetwork = (network: unknown): boolean =>
    Number(network) > LOCAL_NETWORK && Number(network) < GLOBAL_BROADCAST_NETWORK;

/** What the fields show of it. */
export function AddressOf(destination: Destination): Address {
    if (destination.to !== 'device') {
        const { networkType, connectionString, destinationNetwork, destinationAddress } = destination;
        return { networkType, connectionString, destinationNetwork, destinationAddress };
    }
    const device = networkKeyDecoder.GetNetworkObject(destination.key);
    return {
        networkType: device.physicalLayer || 'IP',
        connectionString: device.connectionString || '',
        destinationNetwork: String(device.destinationNetwork),
        destinationAddress: device.destinationAddress || '',
    };
}

/** Undefined for what is no key of a device. */
export function DeviceAt(given: unknown): Destination | undefined {
    const key = networkKeyDecoder.GetDeviceNetworkKey(textOf(given));
    return key && networkKeyDecoder.GetDeviceInstance(key) !== false ? { to: 'device', key } : undefined;
}

/** None for half an address: what is empty never means everybody. */
export function KeyOf(destination: Destination): string | undefined {
    if (destination.to === 'device') return destination.key;
    const { to, networkType, connectionString, destinationNetwork, destinationAddress } = destination;
    const network = destinationNetwork.trim() || (to === 'address' ? String(LOCAL_NETWORK) : '');
    // A key takes bare digits; the field also takes what any hex field takes.
    const address = destinationAddress.replace(/[\s:-]/g, '');
    const isOnHub = networkType === 'SC';
    const isForNobody = isOnHub && to === 'address' && address === '' && Number(network) !== GLOBAL_BROADCAST_NETWORK;
    if (isForNobody || !IsFiniteNumber(network)) return undefined;
    const connection = isOnHub ? EXISTING_SC_CONNECTION : connectionString.trim();
    return networkKeyDecoder.UpdateNetworkKey('', networkType, connection, String(Number(network)), address) || undefined;
}

/**
 * Test sequences keep a destination as its fields. A stored step goes on reaching whom it was saved for, so here an empty network
 * may mean all of them, and an empty connection everybody.
 */
function readFields(form: Readonly<CommandForm>, toOneDevice: boolean): Destination {
    const networkType = (form.networkType || 'IP') as NetworkTypeName;
    const typed = textOf(form.connectionString).trim();
    const everyone = String(ResolveBroadcastConnectionString(networkType, typed));
    const isBroadcast = form.broadcast === true;
    const connectionString = isBroadcast || (typed === '' && !toOneDevice) ? everyone : typed;
    const isToAllNetworks = form.destinationNetworkBroadcast === true || form.destinationNetworkAll === true;
    const destinationAddress = isToAllNetworks ? '' : textOf(form.destinationAddress).trim();
    const isAddressed =
        networkType === 'SC'
            ? !isBroadcast && destinationAddress !== ''
            : ![everyone, everyone.split(':')[0]].includes(connectionString);
    const unnamed = toOneDevice || isAddressed ? LOCAL_NETWORK : GLOBAL_BROADCAST_NETWORK;
    const named = isToAllNetworks ? GLOBAL_BROADCAST_NETWORK : form.destinationNetwork;
    const address: Destination = {
        to: isBroadcast || (networkType === 'SC' && !isAddressed) ? 'everyone' : 'address',
        ...{ networkType, connectionString, destinationAddress },
        destinationNetwork: String(IsFiniteNumber(named) ? Number(named) : unnamed),
    };
    const device = isBroadcast ? undefined : DeviceAt(form.destinationDevice);
    return device && KeyOf({ to: 'address', ...AddressOf(device) }) === KeyOf(address) ? device : address;
}

/** `toOneDevice` decides what the empty fields of a stored step mean. */
export const DestinationOf = (form: Readonly<CommandForm>, toOneDevice: boolean): Destination =>
    (form.destination as Destination | undefined) ?? readFields(form, toOneDevice);

/** On BACnet/SC a stored step goes by the hub that is connected when it runs: that may have another address by then. */
export function ByAnyHub(networkKey: unknown): unknown {
    const key = textOf(networkKey);
    if (networkKeyDecoder.GetNetworkType(key) !== 'SC') return networkKey;
    return networkKeyDecoder.UpdateNetworkKey(key, '', EXISTING_SC_CONNECTION);
}

/** The form as test sequences keep it, which older versions read too: an empty network would mean all of them there. */
export function WithDestinationInFields({ destination, ...form }: CommandForm): CommandForm {
    return {
        ...form,
        ...(destination !== undefined && { destinationNetwork: textOf(form.destinationNetwork) || LOCAL_NETWORK }),
        ...(form.networkType === 'SC' && {
            connectionString: EXISTING_SC_CONNECTION,
            destinationDevice: ByAnyHub(form.destinationDevice),
        }),
    };
}
