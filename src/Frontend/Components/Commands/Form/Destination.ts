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

const NO_BROADCAST = { broadcast: false, destinationNetworkBroadcast: false, destinationNetworkAll: false };

export const SendsToOneDevice = (page: CommandDefinition): boolean => page.isConfirmedRequest || page.unicastOnly;

/** Where the form's request goes, with the empty fields read as the payload reads them. */
export const EffectiveDestination = (page: CommandDefinition, form: CommandForm) =>
    BuildDestinationPickerDestination(form, { toOneDevice: SendsToOneDevice(page) });

export function IsBroadcastConnection({ networkType, connectionString }: { networkType?: unknown; connectionString?: unknown }) {
    const text = textOf(connectionString);
    return text.split(':')[0] === LIMITED_BROADCAST_ADDRESS || (networkType === 'MSTP' && text === MSTP_BROADCAST);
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

/** The node's routing comes back only with its connection: behind another address it would name another device. */
export function RestoreContextDestination(form: CommandForm, overrides: CommandForm): boolean {
    if (overrides.networkType !== form.networkType) return false;
    form.connectionString ||= overrides.connectionString;
    if (form.networkType !== 'SC' && form.connectionString !== overrides.connectionString) return false;
    form.destinationNetwork = overrides.destinationNetwork;
    form.destinationAddress = overrides.destinationAddress;
    return true;
}

/** Takes every kind of broadcast out of the form. False: there was none. */
export function EndBroadcast(form: CommandForm): boolean {
    const isEveryNetwork = textOf(form.destinationNetwork) === String(GLOBAL_BROADCAST_NETWORK);
    const isEveryDevice = IsBroadcastConnection(form);
    const wasBroadcast = Boolean(form.broadcast || form.destinationNetworkBroadcast) || isEveryDevice || isEveryNetwork;
    Object.assign(form, NO_BROADCAST, isEveryDevice && { connectionString: '' }, isEveryNetwork && { destinationNetwork: '' });
    return wasBroadcast;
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
function dropRoute(form: CommandForm, key: string, before: CommandForm, overrides: CommandForm): void {
    const isSame = (one: unknown, other: unknown) => textOf(one) === textOf(other);
    const isOfContext = ['connectionString', 'destinationNetwork', 'destinationAddress'].every(part =>
        isSame(before[part], overrides[part]),
    );
    const isOfDevice = key === 'destinationDevice' && before.destinationDevice && !form.destinationDevice;
    if (isOfDevice || (key === 'connectionString' && isOfContext))
        Object.assign(form, { destinationNetwork: 0, destinationAddress: '' });
}

/** What follows from the user's change of one field. */
export function FollowChange(form: CommandForm, key: string, before: CommandForm, overrides: CommandForm): void {
    dropRoute(form, key, before, overrides);
    if (key === 'broadcast' && !form.broadcast) {
        // Aimed at one address now: "All networks" left on would have a router pass it to every device behind it.
        EndBroadcast(form);
        RestoreContextDestination(form, overrides);
    } else if ((key === 'destinationNetworkBroadcast' || key === 'destinationNetworkAll') && !form[key]) {
        Object.assign(form, { destinationNetworkBroadcast: false, destinationNetwork: 0 });
    }
    SettleDestination(form);
}
