import {
    DESTINATION_ADDRESS_BROADCAST,
    DESTINATION_ADDRESS_LOCAL,
    NETWORK_TYPE_IP,
    networkKeyDecoder,
} from '../../../Common/NetworkKey';
import { AddressedOrBroadcast, Refuse, UnconfirmedAction } from '../frame';
import { DeviceRangeOf } from './deviceRange';

/** A little longer than a scan waits for answers, so that late ones are counted. */
const WHO_IS_RECEIVE_REPORT_DELAY_MS = 4000;
const REMOTE_NETWORKS = { min: DESTINATION_ADDRESS_LOCAL + 1, max: DESTINATION_ADDRESS_BROADCAST - 1 };

/** One Who-Is. With `remoteNetwork` it is a broadcast on that network alone, which no network key can express. */
export const DiscoverDevices = UnconfirmedAction('DiscoverDevices', {
    read(fields) {
        const { networkKey, broadcast } = fields.given;
        if (typeof networkKey !== 'string' || !networkKeyDecoder.IsValid(networkKey)) {
            Refuse(`Invalid Network Key. networkKey: ${String(networkKey)}`);
        }
        return {
            networkKey,
            broadcast: broadcast == null || fields.isSet('broadcast'),
            range: DeviceRangeOf(fields, 'SendWhoIsWithLimits', 'ignored'),
            remoteNetwork: fields.optional('remoteNetwork', REMOTE_NETWORKS),
        };
    },
    send(stack, { broadcast, range, remoteNetwork }, to) {
        const target = remoteNetwork ? { ...to, destinationNetwork: remoteNetwork, destinationAddress: new Uint8Array() } : to;
        const address = AddressedOrBroadcast(target, broadcast);
        return range ? stack.SendWhoIsWithLimits(...range, ...address) : stack.SendWhoIs(...address);
    },
    failure: ({ range }) => (range ? 'SendWhoIsWithLimits failed.' : 'SendWhoIs failed.'),
    sent({ networkKey, broadcast, remoteNetwork }, { context }) {
        const isOnIp = networkKeyDecoder.GetNetworkType(networkKey) === NETWORK_TYPE_IP;
        const routerKey = networkKeyDecoder.GetRouterNetworkKey(networkKey);
        context.messenger.StatsIncrement([`NetworkKey:${routerKey}`, 'BACnetService', 'WhoIs', 'Sent']);
        // The answers from one remote network come through its router, and would read as nobody answering.
        const network = remoteNetwork ?? networkKeyDecoder.GetDestinationNetwork(networkKey);
        const asksOwnNetwork = network === DESTINATION_ADDRESS_LOCAL || network === DESTINATION_ADDRESS_BROADCAST;
        if (broadcast && asksOwnNetwork && isOnIp) {
            context.ipLink?.LogReceiveReportAfter?.('Who-Is', WHO_IS_RECEIVE_REPORT_DELAY_MS);
        }
    },
});
