/*
 * Turns the three services for change-of-value subscriptions into calls of
 * `subscriptions.subscribe` and `subscriptions.cancel`. Each handler first decides whether the
 * request cancels. If so, it names what is to end; otherwise it builds the watches and hands them
 * to the local `subscribe`, which checks lifetime and room before anything is registered. Both
 * ways make their key with `keyOf`, and the two keys must agree for a cancellation to find its
 * subscription.
 */
import type { ObjectIdentifier } from '../../Codec/Primitives';
import { DecodeError } from '../../Codec/DecodeError';
import { peerKey } from '../../Engine/Routes';
import { confirmedServices } from '../../Messages/Services';
import type { Hosting } from '../Hosting';
import { findObject, isSubscribable, requireObject, type HostedDevice } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { atPart, errorClasses, errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { hasProperty, type PropertyReader } from '../Properties/Reading';
import { watchKey, type Subscription, type Watch } from '../Subscriptions/Subscriptions';
import { confirmed, type Call, type ConfirmedService } from './Service';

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
    // Given neither field the request cancels, and given only a lifetime it is malformed. An
    // explicit false for confirmed notifications still subscribes.
    if (issueConfirmedNotifications === undefined && lifetime !== undefined) {
        throw new DecodeError('missingRequiredParameter', 'The subscription does not say how to notify.');
    }
    return issueConfirmedNotifications === undefined;
}

function keyOf(kind: Subscription['kind'], { subscriberProcessIdentifier }: Terms, watches: readonly Watch[], { from }: Call) {
    // The kind is part of the key, so one process can subscribe to an object and to its property
    // side by side. For `multiple` the watches are left out: one subscription covers them all, and
    // a later request may name only some of them.
    return [kind, peerKey(from), subscriberProcessIdentifier, kind === 'multiple' ? '' : watches.map(watchKey).join()].join('/');
}

/** Always succeeds: the subscriptions of an object that is gone have ended with it. Nothing named means all of it. */
function cancel(
    kind: Subscription['kind'],
    request: Terms,
    named: [ObjectIdentifier, Reference][],
    call: Call,
    { subscriptions }: Hosting,
) {
    // References to objects that no longer exist simply drop out.
    const watches = named.flatMap(([identifier, { propertyIdentifier: property, propertyArrayIndex: index }]): Watch[] => {
        const object = findObject(call.device, identifier);
        return object ? [{ object, property, index, increment: undefined, isTimestamped: false }] : [];
    });
    // Looks at `named` and not at `watches`: if all the named objects are gone, the list is empty,
    // and passing undefined then would cancel everything the peer has under this key.
    subscriptions.cancel(call.device, keyOf(kind, request, watches, call), named.length > 0 ? watches : undefined);
}

function subscribe(
    kind: Subscription['kind'],
    request: Terms,
    watches: readonly Watch[],
    call: Call,
    { reader, subscriptions, transport }: Hosting,
): void {
    const { subscriberProcessIdentifier: processIdentifier, issueConfirmedNotifications = false, lifetime = 0 } = request;
    const { device, from, room: longest } = call;
    const key = keyOf(kind, request, watches, call);
    // Only a request for multiple properties can get here without a watch, when its lists are
    // empty.
    if (watches.length === 0) throw new DecodeError('missingRequiredParameter', 'The subscription names no property.');
    if (lifetime > device.maxLifetime) throw new Refusal(errorCodes.parameterOutOfRange);
    // What is left for the value itself. With 480 octets in all, that is 438 for an object or a
    // property and 426 for `multiple`.
    const room = longest - overheads[kind];
    // Every watch is tried before the subscription is made, so one value that is too long stops
    // the whole request.
    for (const watch of watches) requireRoom(watch, room, reader);
    // A lifetime of 0, or none, means no end. Otherwise the end is a point on the transport's own
    // clock: 300 at an elapsed 1000 gives 1300.
    const ends = lifetime > 0 ? transport.elapsed() + lifetime : undefined;
    subscriptions.subscribe(
        {
            kind,
            device,
            key,
            subscriber: from,
            peer: peerKey(from),
            processIdentifier,
            isConfirmed: issueConfirmedNotifications,
            room,
            ends,
        },
        watches,
    );
}

interface Reference {
    propertyIdentifier: number;
    propertyArrayIndex?: number | undefined;
}

/** A value that no notification can carry would never be reported. */
function requireRoom({ object, property, index }: Watch, room: number, reader: PropertyReader): void {
    // Names the property that failed, which the answer for multiple properties needs for its
    // `firstFailedSubscription`.
    const part = { objectIdentifier: object.identifier, propertyIdentifier: property, propertyArrayIndex: index };
    atPart(part, () => {
        try {
            // Read only to see whether it fits; the value is dropped. An error other than
            // `TooLong`, such as a refused array index, keeps its own code.
            reader.read(object, property, index, room);
        } catch (error) {
            throw error instanceof TooLong ? new Refusal(errorCodes.covSubscriptionFailed) : error;
        }
    });
}

/** The property must be one whose changes are reported. */
function watchProperty(
    identifier: ObjectIdentifier,
    { propertyIdentifier: property, propertyArrayIndex: index }: Reference,
    { covIncrement: increment, timestamped: isTimestamped = false }: { covIncrement?: number | undefined; timestamped?: boolean },
    device: HostedDevice,
): Watch {
    // The order decides the answer: first a missing object, then a missing property, and only then
    // one that exists but isn't reported.
    const object = requireObject(device, identifier);
    if (!hasProperty(object, property)) throw new Refusal(errorCodes.unknownProperty);
    if (!isSubscribable(object, property)) throw new Refusal(errorCodes.notCovProperty);
    return { object, property, index, increment, isTimestamped };
}

export const subscriptionServices: ConfirmedService[] = [
    confirmed(subscribeCov, 5, (request, call, hosting) => {
        const presentValue = { propertyIdentifier: properties.presentValue };
        // Comes before the object is required, so that cancelling for a deleted object succeeds
        // instead of being refused.
        if (isCancellation(request))
            return cancel('object', request, [[request.monitoredObjectIdentifier, presentValue]], call, hosting);
        const object = requireObject(call.device, request.monitoredObjectIdentifier);
        if (!isSubscribable(object, properties.presentValue)) {
            // This service names an object and no property, so the refusal is given the object
            // class explicitly.
            throw new Refusal(errorCodes.optionalFunctionalityNotSupported, errorClasses.object);
        }
        // The request has no field for an increment or for time stamps, so neither is set.
        const watch = { object, property: properties.presentValue, index: undefined, increment: undefined, isTimestamped: false };
        subscribe('object', request, [watch], call, hosting);
    }),

    confirmed(subscribeCovProperty, 38, (request, call, hosting) => {
        const { monitoredObjectIdentifier, monitoredPropertyIdentifier } = request;
        if (isCancellation(request))
            return cancel('property', request, [[monitoredObjectIdentifier, monitoredPropertyIdentifier]], call, hosting);
        // The request itself serves as the source of the increment. It has no `timestamped`, which
        // therefore becomes false.
        const watch = watchProperty(monitoredObjectIdentifier, monitoredPropertyIdentifier, request, call.device);
        subscribe('property', request, [watch], call, hosting);
    }),

    /** All of it or nothing: the first property that can't be watched ends the request. */
    confirmed(
        subscribeCovPropertyMultiple,
        41,
        (request, call, hosting) => {
            // Clause 13.16: here it is the lifetime and the delay whose absence cancels.
            if ((request.lifetime ?? request.maxNotificationDelay) === undefined || isCancellation(request)) {
                // Each reference is paired with its object. If the request names none, the list is
                // empty and `cancel` ends the whole subscription.
                const named = request.listOfCovSubscriptionSpecifications.flatMap(
                    ({ monitoredObjectIdentifier, listOfCovReferences }) =>
                        listOfCovReferences.map(({ monitoredProperty }): [ObjectIdentifier, Reference] => [
                            monitoredObjectIdentifier,
                            monitoredProperty,
                        ]),
                );
                return cancel('multiple', request, named, call, hosting);
            }
            // All watches are built before `subscribe` is called, so a property that fails leaves
            // nothing registered. `atPart` ties the refusal to the reference being looked at.
            const watches = request.listOfCovSubscriptionSpecifications.flatMap(
                ({ monitoredObjectIdentifier, listOfCovReferences }) =>
                    listOfCovReferences.map(reference =>
                        atPart({ objectIdentifier: monitoredObjectIdentifier, ...reference.monitoredProperty }, () =>
                            watchProperty(monitoredObjectIdentifier, reference.monitoredProperty, reference, call.device),
                        ),
                    ),
            );
            // The error answer below can name the failed property only if the refusal carries an
            // object and a property. An error about the request as a whole, such as a lifetime
            // that is too long, is sent alone.
            subscribe('multiple', request, watches, call, hosting);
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
