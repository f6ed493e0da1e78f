/** The I-Ams by which the Brindor device makes itself known unasked. */
import { BrokerNames } from '../../../Common/BrokerNames';
import { NETWORK_TYPE_MSTP, NETWORK_TYPE_SC, networkKeyDecoder } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../Common/Networks';
import type { ConnectionState } from '../../../Common/Records/Network';
import type { Task } from '../../../Common/Tasks';

const MSTP_BROADCAST_MAC = '255';

export function IdentityAnnouncementNetworkKey(transport: ConnectionState['activeTransport'], hub = ''): string {
    const { UpdateNetworkKey } = networkKeyDecoder;
    if (transport === 'BACnetMSTP') return UpdateNetworkKey('', NETWORK_TYPE_MSTP, MSTP_BROADCAST_MAC, '0') || '/MSTP/255/0';
    if (transport === 'BACnetSC') return UpdateNetworkKey('', NETWORK_TYPE_SC, hub || EXISTING_SC_CONNECTION, '0') || '/SC/hub/0';
    return '/IP/0.0.0.0/0';
}

export function IAmTask(transport: ConnectionState['activeTransport'], deviceInstance: number, reference: string): Task {
    return {
        action: BrokerNames.EVENT_BACNET_CLIENT_SEND_I_AM,
        parameters: {
            networkKey: IdentityAnnouncementNetworkKey(transport),
            broadcast: true,
            deviceInstance,
            _meta: { priority: 100, reference, origin: 'system' },
        },
    };
}
