/*
 * Builds the encoded list of a device's running subscriptions. It takes the subscriptions of that
 * device, leaves out those of kind 'multiple', and encodes one element for each remaining watch,
 * with the time left as of this call.
 */
import { encode } from '../../Codec/Type';
import type { Address } from '../../Engine/Contracts';
import { covSubscription } from '../../Types/Objects';
import type { HostedDevice } from '../Model/Device';
import type { Subscriptions } from './Subscriptions';

function bacnetAddress({ network, address, connection }: Address) {
    // A subscriber whose address is empty is named by its connection instead, so the element still
    // tells whose it is.
    return { networkNumber: network, macAddress: address.length > 0 ? address : connection };
}

/** The elements of Active_COV_Subscriptions. Those of SubscribeCOVPropertyMultiple don't belong there (clause 12.11). */
export function activeSubscriptions(subscriptions: Subscriptions, device: HostedDevice): Uint8Array[] {
    return subscriptions.ofDevice(device).flatMap(subscription => {
        // An empty array vanishes in `flatMap`.
        if (subscription.kind === 'multiple') return [];
        const { subscriber, processIdentifier, isConfirmed } = subscription;
        // A subscription with two watches gives two elements that share recipient and time
        // remaining.
        return [...subscription.watches.values()].map(({ object, property, index, increment }) =>
            encode(covSubscription, {
                recipient: { recipient: { address: bacnetAddress(subscriber) }, processIdentifier },
                monitoredPropertyReference: {
                    objectIdentifier: object.identifier,
                    propertyIdentifier: property,
                    propertyArrayIndex: index,
                },
                issueConfirmedNotifications: isConfirmed,
                timeRemaining: subscriptions.timeRemaining(subscription),
                covIncrement: increment,
            }),
        );
    });
}
