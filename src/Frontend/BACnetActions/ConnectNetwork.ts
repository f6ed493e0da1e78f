/** The requests to join and to leave a network. Neither is answered: the outcome arrives in the network state store. */
import { CLIENT_STOPPED } from '../../Common/ClientStopped';
import type { KnownNetworkName, NetworkConnectParameters, NetworkName } from '../../Common/Records/Network';
import type { TaskMeta } from '../../Common/Tasks';
import { messageOf } from '../../Common/Unknown';
import { ApplicationSettings, EventNames, logger, MessageChannels } from '../bridge';
import { emitter } from '../Common/EventBus';
import { TRANSPORT_NAMES } from '../Common/NetworkSelection';
import { useCaptureStore } from '../stores/Capture';
import { useNetworkStateStore, type NetworkStateRecord } from '../stores/NetworkState';
import { useOwnDevicesStore } from '../stores/OwnDevices';

type Networks = NetworkConnectParameters | null | undefined;

interface PayloadOptions {
    /** Sent with `enabled` false. */
    disabledNetworks?: readonly KnownNetworkName[];
    /**
     * A name that stands in both lists is left out, since this one is looked at first.
     */
    omitNetworks?: readonly KnownNetworkName[];
    meta?: TaskMeta;
}

/** The caller's map is never changed. */
export function CreateNetworkConnectPayload(networks: Networks, options: PayloadOptions = {}): NetworkConnectParameters {
    // Spreading null or undefined gives no entries, so a caller without networks still gets a
    // valid payload. The priority comes last and so wins over one in `meta`.
    const payload = { ...networks, _meta: { ...options.meta, priority: 1 } };
    for (const name of TRANSPORT_NAMES) {
        // The spread above copied only the top level, and the entries are still the caller's. So
        // an entry is replaced by a changed copy, never written to. A disabled name without an
        // entry stays absent.
        if (options.omitNetworks?.includes(name)) delete payload[name];
        else if (options.disabledNetworks?.includes(name) && payload[name]) payload[name] = { ...payload[name], enabled: false };
    }
    return payload;
}

/** A plain copy, which later edits of the settings don't reach. */
export function CreateSerializableNetworkConnectPayload(networks: Networks, options?: PayloadOptions): NetworkConnectParameters {
    try {
        // The round trip through JSON also drops members that are undefined. A cycle or a BigInt
        // makes it throw.
        return JSON.parse(JSON.stringify(CreateNetworkConnectPayload(networks, options))) as NetworkConnectParameters;
    } catch (error) {
        throw new Error(`Network connect payload could not be serialized for IPC: ${messageOf(error)}`, { cause: error });
    }
}

/**
 * Marks every enabled transport as connecting before the request is sent, so that a refused send
 * can turn the same records to failed afterwards. Transports that are absent or disabled get no
 * record here.
 */
export function ConnectToNetwork(networks: Networks): void {
    const request = {
        action: 'bacnetClient:NetworkConnect',
        parameters: CreateSerializableNetworkConnectPayload(networks),
    } as const;
    // Only the log gets the sanitized form; the request itself is what is sent below.
    logger.debug(`Sending Network Connect: ${JSON.stringify(ApplicationSettings.sanitizeForLogging(request))}`);
    useCaptureStore().noteConnectRequest(request.parameters);
    emitter.emit('network:connect');
    useOwnDevicesStore().NoteConnect(request.parameters);
    const note = (outcome: Partial<NetworkStateRecord>) => {
        for (const networkName of TRANSPORT_NAMES.filter(name => request.parameters[name]?.enabled))
            useNetworkStateStore().applyStateChange({ networkName, enabled: true, ...outcome });
    };
    // The client reports only how it ends.
    note({ state: 'connecting' });
    // When the send is refused, no outcome will follow, and the transports would stand as
    // connecting for good.
    if (!MessageChannels.send(EventNames.EVENT_BROKER_NETWORK_CONNECT, request))
        note({ state: 'failed', error: { code: 'INTERNAL_ERROR', message: CLIENT_STOPPED.text } });
}

export function DisconnectNetwork(networkName?: NetworkName): void {
    // Without a name the log shows {}, because JSON leaves out undefined members.
    logger.debug(`Sending Network Disconnect: ${JSON.stringify({ networkName })}`);
    MessageChannels.send(EventNames.EVENT_BROKER_NETWORK_DISCONNECT, networkName ?? '');
}
