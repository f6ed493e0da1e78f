/** From the destination fields of a page to the envelope of its request. Every route out of the commands window passes here. */
import type { NetworkTypeName } from '../../../Common/NetworkKey';
import {
    CreateDefaultNpdu,
    DEFAULT_HOP_COUNT,
    GLOBAL_BROADCAST_NETWORK,
    ResolveBroadcastConnectionString,
    ToDeviceInstance,
    type RequestEnvelope,
    type RequestEnvelopeDestination,
} from '../../../Common/RequestEnvelope';
import { IsFiniteNumber } from '../../../Common/taskParameters';
import type { CommandForm } from './Conditions';

export const LOCAL_NETWORK = 0;

export type DestinationPickerState = Readonly<CommandForm> | null | undefined;

export interface DestinationPickerOptions {
    /** Decides what an empty field means. */
    toOneDevice: boolean;
    deviceInstance?: number | string | null;
}

const toAllNetworks = (state: DestinationPickerState) =>
    state?.destinationNetworkBroadcast === true || state?.destinationNetworkAll === true;

export function ResolveDestinationNetwork(state: DestinationPickerState, defaultNetwork: number): number {
    if (toAllNetworks(state)) return GLOBAL_BROADCAST_NETWORK;
    return IsFiniteNumber(state?.destinationNetwork) ? Number(state.destinationNetwork) : defaultNetwork;
}

export function BuildDestinationPickerDestination(
    state: DestinationPickerState,
    options: DestinationPickerOptions,
): RequestEnvelopeDestination {
    const networkType = (state?.networkType || 'IP') as NetworkTypeName;
    const broadcast = state?.broadcast === true;
    const typed = String(state?.connectionString ?? '').trim();
    const everyone = String(ResolveBroadcastConnectionString(networkType, typed));
    const connectionString = broadcast || (typed === '' && !options.toOneDevice) ? everyone : typed;
    // A network key takes bare digits; the field also takes what any hex field takes.
    const dadr = toAllNetworks(state) ? '' : String(state?.destinationAddress ?? '').replace(/[\s:-]/g, '');
    // An address may be a router's: with the global network, every device behind it would carry the request out.
    const isAddressed =
        networkType === 'SC' ? !broadcast && dadr !== '' : ![everyone, everyone.split(':')[0]].includes(connectionString);
    const toOneStation = options.toOneDevice || isAddressed;
    const deviceInstance = ToDeviceInstance(options.deviceInstance);
    return {
        mode: broadcast ? 'broadcast' : 'address',
        networkType,
        connectionString,
        ...(broadcast && { broadcastScope: 'local' }),
        dnet: ResolveDestinationNetwork(state, toOneStation ? LOCAL_NETWORK : GLOBAL_BROADCAST_NETWORK),
        dadr,
        ...(deviceInstance !== null && { deviceInstance }),
        hopCount: DEFAULT_HOP_COUNT,
    };
}

export const BuildDestinationPickerEnvelope = (
    state: DestinationPickerState,
    options: DestinationPickerOptions,
): RequestEnvelope => ({
    destination: BuildDestinationPickerDestination(state, options),
    npdu: CreateDefaultNpdu(),
    meta: { requestId: '', reference: '', origin: 'user', priority: 0 },
});
