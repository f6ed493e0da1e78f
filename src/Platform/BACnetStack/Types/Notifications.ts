/*
 * Composes the two kinds of notification, about events and about audited operations. Both are flat
 * sequences whose members carry consecutive context tags from 0 on, so an optional member that is
 * left out shows as a gap in the numbers. Types that concern the object or property in question
 * come from Subject, the values from Events and Values. There is no state of its own here.
 */
import { named, optional, sequence } from '../Codec/Constructed';
import { boolean, characterString, enumeration, objectIdentifier, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { error, recipient, timeStamp } from './Common';
import { eventValues } from './Events';
import { auditedOperation, subjectIndex, subjectObject, subjectProperty } from './Subject';
import { propertyValue } from './Values';

// Both are sent as messages and kept in logs.

const eventState = enumeration('BACnetEventState');

/**
 * Not wrapped in named, unlike the audit notification, so a user of this type gives it its place.
 * The state before the event may be missing, the state after it may not. With messageText left
 * out, the tags run 6, 8 and the later members keep their numbers.
 */
export const eventNotification = sequence({
    processIdentifier: tagged(0, unsigned),
    initiatingDeviceIdentifier: tagged(1, objectIdentifier),
    eventObjectIdentifier: tagged(2, subjectObject),
    timestamp: tagged(3, timeStamp),
    notificationClass: tagged(4, unsigned),
    priority: tagged(5, unsigned),
    eventType: tagged(6, enumeration('BACnetEventType')),
    messageText: optional(tagged(7, characterString)),
    notifyType: tagged(8, enumeration('BACnetNotifyType')),
    ackRequired: optional(tagged(9, boolean)),
    fromState: optional(tagged(10, eventState)),
    toState: tagged(11, eventState),
    eventValues: optional(tagged(12, eventValues)),
});

/**
 * Just the source device and the operation are required; all the other members may be missing. The
 * target's object, property and array index use the subject types, whereas the source object is a
 * plain identifier.
 */
export const auditNotification = named(
    'AuditNotification',
    sequence({
        sourceTimestamp: optional(tagged(0, timeStamp)),
        targetTimestamp: optional(tagged(1, timeStamp)),
        sourceDevice: tagged(2, recipient),
        sourceObject: optional(tagged(3, objectIdentifier)),
        auditOperation: tagged(4, auditedOperation),
        sourceComment: optional(tagged(5, characterString)),
        targetComment: optional(tagged(6, characterString)),
        invokeId: optional(tagged(7, unsigned)),
        sourceUserId: optional(tagged(8, unsigned)),
        sourceUserRole: optional(tagged(9, unsigned)),
        targetDevice: optional(tagged(10, recipient)),
        targetObject: optional(tagged(11, subjectObject)),
        targetProperty: optional(
            tagged(
                12,
                sequence({
                    propertyIdentifier: tagged(0, subjectProperty),
                    propertyArrayIndex: optional(tagged(1, subjectIndex)),
                }),
            ),
        ),
        targetPriority: optional(tagged(13, unsigned)),
        targetValue: optional(tagged(14, propertyValue)),
        currentValue: optional(tagged(15, propertyValue)),
        result: optional(tagged(16, error)),
    }),
);
