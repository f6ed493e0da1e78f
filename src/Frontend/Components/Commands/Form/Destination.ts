import { LIMITED_BROADCAST_ADDRESS } from '../../../../Common/Ipv4';
import { DEFAULT_IP_PORT, networkKeyDecoder, type NetworkTypeName } from '../../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../../Common/Networks';
import { DescribeBroadcastDestination, GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { ApplicationSettings } from '../../../bridge';
import {
    AddressOf,
    DeviceAt,
    IsRemoteNetwork,
    KeyOf,
    LOCAL_NETWORK,
    SendsToOneDevice,
    type Address,
    type CommandDefinition,
    type CommandForm,
    type Destination,
} from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';
import { deviceTree } from '../../../stores/DeviceTreeDatabase';

/** The fields that show where a page sends to, and what follows from a change of one of them. */

/** Not the broadcast: switched off, it may bring a device back, and must be able to take that one's place again. */
export const FIELDS_LOCKED_BY_DEVICE_SELECTION: ReadonlySet<string> = new Set([
    'networkType',
    'connectionString',
    'destinationNetwork',
    'destinationNetworkBroadcast',
    'destinationNetworkAll',
    'destinationAddress',
]);

/** A ready key, which an opener may bring, names a device too. */
export const DESTINATION_KEYS: ReadonlySet<string> = new Set([
    'networkKey',
    'destinationDevice',
    'broadcast',
    ...FIELDS_LOCKED_BY_DEVICE_SELECTION,
]);

const THIS_NETWORK = { destinationNetwork: String(LOCAL_NETWORK), destinationAddress: '' };

/** Nothing else writes these fields. */
export function Show(form: CommandForm, destination: Destination): void {
    const address = AddressOf(destination);
    delete form.networkKey;
    Object.assign(form, address, {
        destination,
        destinationDevice: destination.to === 'device' ? destination.key : '',
        broadcast: destination.to === 'everyone',
        destinationNetworkBroadcast: Number(address.destinationNetwork) === GLOBAL_BROADCAST_NETWORK,
        destinationNetworkAll: false,
    });
}

/** Any other page begins with one device: it takes a tick to reach them all from there. */
export const OpensOnBroadcast = (page: CommandDefinition): boolean =>
    !SendsToOneDevice(page) && page.defaultParameters.broadcast === true;

/** Its user can't turn the broadcast off. */
export const OnlyBroadcasts = (page: CommandDefinition): boolean => Boolean(page.fieldOverrides.broadcast?.readOnlyReason);

/** By a hub the connection is the one that there is. */
const at = (address: Address): Destination => ({
    ...{ to: 'address', ...address },
    ...(address.networkType === 'SC' && { connectionString: EXISTING_SC_CONNECTION }),
});

export const Nowhere = (networkType: NetworkTypeName): Destination =>
    at({ networkType, connectionString: '', destinationNetwork: '', destinationAddress: '' });

export function AddressOfNode(node: CommandForm, networkType: NetworkTypeName): Destination {
    if (!node.networkType) return Nowhere(networkType);
    const { connectionString, destinationNetwork, destinationAddress } = node;
    return at({
        networkType: node.networkType as NetworkTypeName,
        connectionString: textOf(connectionString),
        destinationNetwork: textOf(destinationNetwork),
        destinationAddress: textOf(destinationAddress),
    });
}

/** Of BACnet/SC, where the connection is the same for all, only the rest counts. */
export const IsNowhere = ({ networkType, connectionString, destinationNetwork, destinationAddress }: Address): boolean =>
    (networkType === 'SC' || !connectionString.trim()) && !Number(destinationNetwork) && !destinationAddress.trim();

const BROADCAST_CONNECTIONS: Record<NetworkTypeName, () => string> = {
    // A limited broadcast leaves on the adapter's own port.
    IP: () => `${LIMITED_BROADCAST_ADDRESS}:${Number(ApplicationSettings.settings.network.BACnetIP.udp_port) || DEFAULT_IP_PORT}`,
    MSTP: () => '255',
    SC: () => EXISTING_SC_CONNECTION,
};

/** None where the network's MAC addresses are longer than one octet. `known` is one, should the tree not have that network. */
function everyonesAddress(network: string, known: string): string {
    const connections = Object.values(deviceTree.GetDatabase()).map(({ _meta }) => _meta);
    const connection = connections.find(({ destinationNetwork }) => destinationNetwork === Number(network));
    const address = (connection && networkKeyDecoder.GetDestinationAddress(connection.path)) || known;
    return address.replace(/^0x|[\s:-]/gi, '').length > 2 ? '' : 'FF';
}

/** Everyone on one network, or on all. `known`: the MAC address of a device there. */
export const Everyone = (networkType: NetworkTypeName, destinationNetwork: string, known = ''): Destination => ({
    to: 'everyone',
    networkType,
    connectionString: BROADCAST_CONNECTIONS[networkType](),
    destinationNetwork,
    destinationAddress: IsRemoteNetwork(destinationNetwork) ? everyonesAddress(destinationNetwork, known) : '',
});

const isSameAddress = (one: Address, other: Address) =>
    (['connectionString', 'destinationNetwork', 'destinationAddress'] as const).every(part => one[part] === other[part]);

/** Typed, an address may be everybody's too. That is none to come back to, nor to take along to another page. */
export function IsForMany(destination: Destination): boolean {
    const key = KeyOf(destination);
    return key !== undefined && DescribeBroadcastDestination(key) !== '';
}

/** A page that broadcasts by nature opens on its own broadcast, whatever follows the user. */
export const OwnBroadcast = ({ defaultParameters }: CommandDefinition, networkType: NetworkTypeName): Destination =>
    Everyone(networkType, textOf(defaultParameters.destinationNetwork));

/** Several devices may share an address: one that was chosen has its instance. */
export function IsSameDevice(destination: Destination, node: CommandForm): boolean {
    const instance = destination.to === 'device' && networkKeyDecoder.GetDeviceInstance(destination.key);
    if (instance !== false && instance !== Number(node.deviceInstance)) return false;
    type Fields = Partial<Record<keyof Address, unknown>>;
    const asText = ({ networkType, connectionString, destinationNetwork, destinationAddress }: Fields) =>
        [networkType, networkType === 'SC' ? '' : connectionString, Number(destinationNetwork ?? 0), destinationAddress]
            .map(textOf)
            .join('/');
    return asText(AddressOf(destination)) === asText(node);
}

/** What a page remembers beside its destination. */
export interface Memory {
    /** Where it sent to before its user changed that. */
    readonly came: Destination;
    /** The device or address to which it goes back when a broadcast is switched off. */
    readonly home: Destination;
    /** The broadcast that was switched off, and the address that took its place: with that it comes back. */
    readonly broadcast?: { destination: Destination; replacedBy: Address };
    /** What "All networks" or another connection took the place of. */
    readonly route?: Address;
}

interface Aim {
    destination: Destination;
    memory: Memory;
}

export const MemoryFrom = (home: Destination): Memory => ({ came: home, home });

/** A route comes back only with its connection: behind another address it would lead elsewhere. */
const routeBehind = (connectionString: string, { route }: Memory): Partial<Address> =>
    route?.connectionString === connectionString ? route : THIS_NETWORK;

function switchBroadcast(now: Destination, isOn: boolean, memory: Memory): Aim {
    if (isOn === (now.to === 'everyone')) return { destination: now, memory };
    const address = AddressOf(now);
    const { home, broadcast } = memory;
    if (!isOn) {
        const left = { destination: now, replacedBy: AddressOf(home) };
        return { destination: home, memory: { ...memory, broadcast: left } };
    }
    const after = IsNowhere(address) || IsForMany(now) ? memory : { ...memory, home: now };
    // Half an address has no key, so the fields tell.
    if (broadcast && isSameAddress(address, broadcast.replacedBy)) return { destination: broadcast.destination, memory: after };
    const network = address.destinationNetwork.trim() || String(LOCAL_NETWORK);
    return { destination: Everyone(address.networkType, network, address.destinationAddress), memory: after };
}

/** "All networks" and another connection take the place of a route, and give it back. Any other field ends that. */
function routeAfter(now: Address, key: string, value: unknown, { came, route }: Memory): Address | undefined {
    if (key === 'destinationNetworkBroadcast') return value === true ? now : route;
    if (key === 'connectionString') return isSameAddress(now, AddressOf(came)) ? now : route;
    return undefined;
}

function move(now: Destination, key: string, value: unknown, memory: Memory): Destination {
    const address = AddressOf(now);
    const aim = (parts: Partial<Address>): Destination => {
        const next = { ...address, ...parts };
        if (now.to === 'everyone') return Everyone(next.networkType, next.destinationNetwork);
        const isToAllNetworks = Number(next.destinationNetwork) === GLOBAL_BROADCAST_NETWORK;
        return at({ ...next, ...(isToAllNetworks && { destinationAddress: '' }) });
    };
    switch (key) {
        case 'networkKey':
        case 'destinationDevice':
            return DeviceAt(value) ?? (now.to === 'device' ? aim(THIS_NETWORK) : now);
        case 'destinationNetworkBroadcast':
            if (value !== true) return aim(routeBehind(address.connectionString, memory));
            return aim({ destinationNetwork: String(GLOBAL_BROADCAST_NETWORK), destinationAddress: '' });
        case 'connectionString': {
            const connectionString = textOf(value);
            // A route that came with an address stays with it. A typed one goes along to the next.
            const isAsItCame = isSameAddress(address, AddressOf(memory.came));
            const isTyped = !isAsItCame && !isSameAddress(address, { ...address, ...THIS_NETWORK });
            return aim({ ...(!isTyped && routeBehind(connectionString, memory)), connectionString });
        }
        default:
            return aim({ [key]: textOf(value) });
    }
}

/** Where a page sends to once its user has changed that field, and what it remembers from then on. */
export function Change(now: Destination, key: string, value: unknown, before: Memory): Aim {
    const memory = { ...before, route: routeAfter(AddressOf(now), key, value, before) };
    if (key === 'broadcast') return switchBroadcast(now, value === true, memory);
    return { destination: move(now, key, value, memory), memory };
}

/** No router passes on what some pages send: of a device behind one they reach that router. */
export function FitTo(page: CommandDefinition, destination: Destination): Destination {
    const address = AddressOf(destination);
    if (!page.fieldOverrides.destinationNetwork?.readOnlyReason || !Number(address.destinationNetwork)) return destination;
    return { to: destination.to === 'everyone' ? 'everyone' : 'address', ...address, ...THIS_NETWORK };
}
