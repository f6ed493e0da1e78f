import { LIMITED_BROADCAST_ADDRESS } from '../../../../Common/Ipv4';
import { DEFAULT_IP_PORT, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../../Common/Networks';
import { GLOBAL_BROADCAST_NETWORK } from '../../../../Common/RequestEnvelope';
import { ApplicationSettings } from '../../../bridge';
import { BuildDestinationPickerDestination, type CommandDefinition, type CommandForm } from '../../../Common/Commands';
import { textOf } from '../../../Common/Wording/Words';

/** The rules that keep the destination fields of a form in step. Each changes the form that it is given. */

export const MSTP_BROADCAST = '255';

export const FIELDS_LOCKED_BY_DEVICE_SELECTION: ReadonlySet<string> = new Set([
    'networkType',
    'connectionString',
    'broadcast',
    'destinationNetwork',
    'destinationNetworkBroadcast',
    'destinationNetworkAll',
    'destinationAddress',
]);

/** A ready key, which an opener may bring, goes before them all. */
export const DESTINATION_KEYS: ReadonlySet<string> = new Set([
    'networkKey',
    'destinationDevice',
    ...FIELDS_LOCKED_BY_DEVICE_SELECTION,
]);

const NO_BROADCAST = { broadcast: false, destinationNetworkBroadcast: false, destinationNetworkAll: false };

export const SendsToOneDevice = (page: CommandDefinition): boolean => page.isConfirmedRequest || page.unicastOnly;

/** Any other page begins with one device: it takes a tick to reach them all from there. */
export const OpensOnBroadcast = (page: CommandDefinition): boolean =>
    !SendsToOneDevice(page) && page.defaultParameters.broadcast === true;

/** Where the form's request goes, with the empty fields read as the payload reads them. */
export const EffectiveDestination = (page: CommandDefinition, form: CommandForm) =>
    BuildDestinationPickerDestination(form, { toOneDevice: SendsToOneDevice(page) });

export function IsBroadcastConnection({ networkType, connectionString }: { networkType?: unknown; connectionString?: unknown }) {
    const text = textOf(connectionString);
    return text.split(':')[0] === LIMITED_BROADCAST_ADDRESS || (networkType === 'MSTP' && text === MSTP_BROADCAST);
}

/** On BACnet/SC there is no connection string to fill in, and a request without an address goes to everybody. */
export function HasDestination(form: CommandForm): boolean {
    if (form.networkType !== 'SC') return textOf(form.connectionString).trim() !== '';
    const isBroadcast = form.broadcast || form.destinationNetworkBroadcast || Number(form.destinationNetwork) > 0;
    return Boolean(isBroadcast || textOf(form.destinationAddress).trim());
}

/** Several devices may share an address: one that was chosen has its instance. */
export function IsSameDevice(destination: CommandForm, node: CommandForm): boolean {
    const instance = networkKeyDecoder.GetDeviceInstance(textOf(destination.destinationDevice));
    if (instance !== false && instance !== Number(node.deviceInstance)) return false;
    const addressOf = ({ networkType, connectionString, destinationNetwork, destinationAddress }: CommandForm) =>
        [networkType, networkType === 'SC' ? '' : connectionString, Number(destinationNetwork ?? 0), destinationAddress]
            .map(textOf)
            .join('/');
    return addressOf(destination) === addressOf(node);
}

/** The key holds all of the address, so a device that has left the tree meanwhile is still reached. */
export function ApplyChosenDevice(form: CommandForm): boolean {
    const device = networkKeyDecoder.GetNetworkObject(textOf(form.destinationDevice));
    if (!device.physicalLayer) return false;
    Object.assign(form, NO_BROADCAST, {
        networkType: device.physicalLayer,
        connectionString: device.connectionString || '',
        destinationNetwork: device.destinationNetwork,
        destinationAddress: device.destinationAddress || '',
    });
    return true;
}

/** A route comes back only with its connection: behind another address it would name another device. */
function returnTo(home: CommandForm, form: CommandForm): void {
    if (home.networkType !== form.networkType) return;
    form.connectionString ||= home.connectionString;
    if (form.networkType !== 'SC' && form.connectionString !== home.connectionString) return;
    form.destinationNetwork = home.destinationNetwork;
    form.destinationAddress = home.destinationAddress;
}

/** Takes every kind of broadcast out of the form. */
export function EndBroadcast(form: CommandForm): void {
    const isEveryNetwork = textOf(form.destinationNetwork) === String(GLOBAL_BROADCAST_NETWORK);
    const isEveryDevice = IsBroadcastConnection(form);
    Object.assign(form, NO_BROADCAST, isEveryDevice && { connectionString: '' }, isEveryNetwork && { destinationNetwork: '' });
}

/** A page that broadcasts by nature opens on its own broadcast, whatever follows the user. */
export function StartBroadcast(form: CommandForm, { defaultParameters }: CommandDefinition): void {
    const isMstp = form.networkType === 'MSTP';
    Object.assign(form, isMstp && { connectionString: MSTP_BROADCAST }, {
        destinationDevice: '',
        broadcast: !isMstp,
        destinationNetwork: defaultParameters.destinationNetwork,
        destinationNetworkBroadcast: defaultParameters.destinationNetworkBroadcast === true,
        destinationNetworkAll: false,
        destinationAddress: '',
    });
}

/** A limited broadcast leaves on the adapter's own port. */
const broadcastAddress = () =>
    `${LIMITED_BROADCAST_ADDRESS}:${Number(ApplicationSettings.settings.network.BACnetIP.udp_port) || DEFAULT_IP_PORT}`;

/** Fields that a switch disables hold what the switch means. */
export function SettleDestination(form: CommandForm): void {
    if (ApplyChosenDevice(form)) return;
    if (form.destinationNetworkAll) Object.assign(form, { broadcast: true, destinationNetworkBroadcast: true });
    if (form.networkType === 'SC') form.connectionString = EXISTING_SC_CONNECTION;
    else if (form.broadcast) form.connectionString = form.networkType === 'MSTP' ? MSTP_BROADCAST : broadcastAddress();
    if (form.destinationNetworkBroadcast)
        Object.assign(form, { destinationNetwork: GLOBAL_BROADCAST_NETWORK, destinationAddress: '' });
}

/** A route that came with an address goes with it: behind another one it would lead elsewhere. A typed route stays. */
function dropRoute(form: CommandForm, key: string, before: CommandForm, home: CommandForm): void {
    const isSame = (one: unknown, other: unknown) => textOf(one) === textOf(other);
    const isOfHome = ['connectionString', 'destinationNetwork', 'destinationAddress'].every(part =>
        isSame(before[part], home[part]),
    );
    const isOfDevice = key === 'destinationDevice' && before.destinationDevice && !form.destinationDevice;
    if (isOfDevice || (key === 'connectionString' && isOfHome))
        Object.assign(form, { destinationNetwork: 0, destinationAddress: '' });
}

/** What follows from the user's change of one field. `home`: where the page sends to by itself. */
export function FollowChange(form: CommandForm, key: string, before: CommandForm, home: CommandForm): void {
    delete form.networkKey;
    dropRoute(form, key, before, home);
    if (key === 'broadcast' && !form.broadcast) {
        // Aimed at one address now: "All networks" left on would have a router pass it to every device behind it.
        EndBroadcast(form);
        returnTo(home, form);
    } else if ((key === 'destinationNetworkBroadcast' || key === 'destinationNetworkAll') && !form[key]) {
        Object.assign(form, { destinationNetworkBroadcast: false, destinationNetwork: 0 });
    }
    SettleDestination(form);
}
