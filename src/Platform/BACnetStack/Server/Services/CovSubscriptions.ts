import type { ObjectIdentifier } from '../../Codec/Primitives';
import { DecodeError } from '../../Codec/DecodeError';
import { peerKey } from '../../Engine/Routes';
import { confirmedServices } from '../../Messages/Services';
import { isSubscribable } from '../Devices';
import { properties } from '../PropertyNumbers';
import { hasProperty, type PropertyReader } from '../Reading';
import { atPart, errorClasses, errorCodes, Refusal, TooLong } from '../Refusal';
import { watchKey, type Subscription, type Watch } from '../Subscriptions';
import { confirmed, requireObject, type Call, type ConfirmedService, type Hosting } from './Service';

const { subscribeCov, subscribeCovProperty, subscribeCovPropertyMultiple } = confirmedServices;

/** All that a notification has around its first value, Status_Flags included, at most. */
const overheads: Readonly<Record<Subscription['kind'], number>> = { object: 42, property: 42, multiple: 54 };

interface Terms {
    subscriberProcessIdentifier: number;
    issueConfirmedNotifications?: boolean | undefined;
    lifetime?: number | undefined;
}

/** Without both the request cancels; a lifetime alone leaves open how to notify. */
function isCancellation({ issueConfirmedNotifications, lifetime }: Terms): boolean {
    if (issueConfirmedNotifications === undefined && lifetime !== undefined) {
        throw new DecodeError('missingRequiredParameter', 'The subscription does not say how to notify.');
    }
    return issueConfirmedNotifications === undefined;
}

/** The call with the room that its notifications have for a value; after a cancellation there are none. */
function notifying(kind: Subscription['kind'], request: Terms, call: Call): Call {
    return { ...call, room: isCancellation(request) ? Infinity : call.room - overheads[kind] };
}

function change(kind: Subscription['kind'], request: Terms, watches: readonly Watch[], call: Call, hosting: Hosting): void {
    const { device, from, room } = call;
    const { subscriptions, transport } = hosting;
    const { subscriberProcessIdentifier: processIdentifier, issueConfirmedNotifications = false, lifetime = 0 } = request;
    const part = kind === 'multiple' ? '' : watches.map(watchKey).join();
    const key = [kind, peerKey(from), processIdentifier, part].join('/');
    if (isCancellation(request)) return subscriptions.cancel(device, key, watches.length > 0 ? watches : undefined);
    if (watches.length === 0) throw new DecodeError('missingRequiredParameter', 'The subscription names no property.');
    if (lifetime > device.maxLifetime) throw new Refusal(errorCodes.parameterOutOfRange);
    const ends = lifetime > 0 ? transport.elapsed() + lifetime : undefined;
    subscriptions.subscribe(
        { kind, device, key, subscriber: from, processIdentifier, isConfirmed: issueConfirmedNotifications, room, ends },
        watches,
    );
}

interface Reference {
    propertyIdentifier: number;
    propertyArrayIndex?: number | undefined;
}

/** The property must be one whose changes are reported, and its value one that a notification can carry. */
function watchProperty(
    identifier: ObjectIdentifier,
    { propertyIdentifier: property, propertyArrayIndex: index }: Reference,
    { covIncrement: increment, timestamped: isTimestamped = false }: { covIncrement?: number | undefined; timestamped?: boolean },
    { device, room }: Call,
    { reader }: Hosting,
): Watch {
    const object = requireObject(device, identifier);
    if (!hasProperty(object, property)) throw new Refusal(errorCodes.unknownProperty);
    if (!isSubscribable(object, property)) throw new Refusal(errorCodes.notCovProperty);
    return readable({ object, property, index, increment, isTimestamped }, room, reader);
}

function readable(watch: Watch, room: number, reader: PropertyReader): Watch {
    try {
        reader.read(watch.object, watch.property, watch.index, room);
        return watch;
    } catch (error) {
        throw error instanceof TooLong ? new Refusal(errorCodes.covSubscriptionFailed) : error;
    }
}

export const subscriptionServices: ConfirmedService[] = [
    confirmed(subscribeCov, 5, (request, asked, hosting) => {
        const call = notifying('object', request, asked);
        const object = requireObject(call.device, request.monitoredObjectIdentifier);
        if (!isSubscribable(object, properties.presentValue)) {
            throw new Refusal(errorCodes.optionalFunctionalityNotSupported, errorClasses.object);
        }
        const watch = { object, property: properties.presentValue, index: undefined, increment: undefined, isTimestamped: false };
        change('object', request, [readable(watch, call.room, hosting.reader)], call, hosting);
    }),

    confirmed(subscribeCovProperty, 38, (request, asked, hosting) => {
        const call = notifying('property', request, asked);
        const { monitoredObjectIdentifier, monitoredPropertyIdentifier } = request;
        const watch = watchProperty(monitoredObjectIdentifier, monitoredPropertyIdentifier, request, call, hosting);
        change('property', request, [watch], call, hosting);
    }),

    /** All of it or nothing: the first property that can't be watched ends the request. */
    confirmed(
        subscribeCovPropertyMultiple,
        41,
        (request, asked, hosting) => {
            const call = notifying('multiple', request, asked);
            const watches = request.listOfCovSubscriptionSpecifications.flatMap(
                ({ monitoredObjectIdentifier, listOfCovReferences }) =>
                    listOfCovReferences.map(reference =>
                        atPart({ objectIdentifier: monitoredObjectIdentifier, ...reference.monitoredProperty }, () =>
                            watchProperty(monitoredObjectIdentifier, reference.monitoredProperty, reference, call, hosting),
                        ),
                    ),
            );
            change('multiple', request, watches, call, hosting);
        },
        (error, { objectIdentifier, propertyIdentifier, propertyArrayIndex }) =>
            objectIdentifier && propertyIdentifier !== undefined
                ? {
                      firstFailedSubscription: {
                          monitoredObjectIdentifier: objectIdentifier,
                          monitoredPropertyReference: { propertyIdentifier, propertyArrayIndex },
                          error,
                      },
                  }
                : { error },
    ),
];
