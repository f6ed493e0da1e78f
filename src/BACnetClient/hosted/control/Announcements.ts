/** The I-Ams by which the Brindor device makes itself known unasked. */
import { BrokerNames } from '../../../Common/BrokerNames';
import { loggerObj } from '../../../Common/Host/Logger';
import { NETWORK_TYPE_MSTP, NETWORK_TYPE_SC, networkKeyDecoder } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../../Common/Networks';
import type { ConnectionState } from '../../../Common/Records/Network';
import type { Task } from '../../../Common/Tasks';

const log = loggerObj.child({ label: 'BrindorControl' });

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

/** Announces once for each connect: a reconnect reports no transport in between. */
export function CreateConnectAnnouncer(queue: (task: Task) => void, brindorInstance: () => number | null) {
    let lastSeen: ConnectionState['activeTransport'] = null;
    return ({ activeTransport }: ConnectionState): void => {
        if (activeTransport === lastSeen) return;
        lastSeen = activeTransport;
        const instance = brindorInstance();
        if (!activeTransport || instance === null) return;
        const task = IAmTask(activeTransport, instance, 'brindor-connected-i-am');
        log.info(
            `Announcing the Brindor's device ${instance} on ${activeTransport} (${task.parameters.networkKey}) now that it is connected.`,
        );
        queue(task);
    };
}
