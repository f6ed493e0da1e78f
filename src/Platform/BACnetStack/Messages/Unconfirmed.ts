/*
 * Describes the parameters of the unconfirmed services with codecs for sequences, choices and
 * lists, and gathers them in one table that pairs each service with its choice number. Field
 * groups that recur are plain objects, spread into several sequences so that their tags and order
 * stay the same. Group writing has its own way of showing, because its tree joins two fields that
 * are separate in the message.
 */
import { choice, inline, listOf, named, optional, sequence, shownAs } from '../Codec/Constructed';
import { boolean, characterString, enumeration, objectIdentifier, octetString, time, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { TreeReader } from '../Codec/TreeReader';
import { markUnread, type TreeNode, type Type } from '../Codec/Type';
import { dateTime } from '../Types/Common';
import { auditNotification, eventNotification } from '../Types/Notifications';
import { groupChannelValue } from '../Types/Objects';
import { propertyAndValue } from '../Types/Properties';
import { subjectIndex, subjectObject, subjectProperty } from '../Types/Subject';
import { anyValue, propertyValue } from '../Types/Values';

// Messages that some confirmed services share stand here too.

export const covNotification = sequence({
    subscriberProcessIdentifier: tagged(0, unsigned),
    initiatingDeviceIdentifier: tagged(1, objectIdentifier),
    monitoredObjectIdentifier: tagged(2, subjectObject),
    timeRemaining: tagged(3, unsigned),
    listOfValues: tagged(4, listOf(propertyAndValue)),
});

/**
 * Both the array index and the time of change can be absent. The value comes after the property
 * and index that it belongs to, and those are read by the subject codecs.
 */
const covValue = named(
    'CovValue',
    sequence({
        propertyIdentifier: tagged(0, subjectProperty),
        propertyArrayIndex: optional(tagged(1, subjectIndex)),
        value: tagged(2, propertyValue),
        timeOfChange: optional(tagged(3, time)),
    }),
);

/**
 * Two levels of lists: each notification names one object and holds a list of its values. The tags
 * start again at 0 inside each level, so they don't clash with those outside.
 */
export const covNotificationMultiple = sequence({
    subscriberProcessIdentifier: tagged(0, unsigned),
    initiatingDeviceIdentifier: tagged(1, objectIdentifier),
    timeRemaining: tagged(2, unsigned),
    timestamp: optional(tagged(3, dateTime)),
    listOfCovNotifications: tagged(
        4,
        listOf(
            named(
                'CovNotification',
                sequence({ monitoredObjectIdentifier: tagged(0, subjectObject), listOfValues: tagged(1, listOf(covValue)) }),
            ),
        ),
    ),
});

/**
 * The message class is a choice inside tag 1, with tags 0 and 1 of its own. A numeric class
 * therefore has tag 0 within tag 1, and isn't confused with the source device, which has tag 0
 * outside.
 */
export const textMessage = sequence({
    textMessageSourceDevice: shownAs('ObjectIdentifier', tagged(0, objectIdentifier)),
    messageClass: optional(
        tagged(
            1,
            choice({
                numeric: shownAs('UnsignedInteger', tagged(0, unsigned)),
                character: shownAs('CharacterString', tagged(1, characterString)),
            }),
        ),
    ),
    messagePriority: tagged(2, enumeration('BACnetMessagePriority')),
    message: shownAs('CharacterString', tagged(3, characterString)),
});

/**
 * The parameters can be absent and are read as any value, since their layout depends on the vendor
 * and service number before them.
 */
export const privateTransfer = sequence({
    vendorId: tagged(0, unsigned),
    serviceNumber: tagged(1, unsigned),
    serviceParameters: optional(tagged(2, anyValue)),
});

export const auditNotifications = sequence({ notifications: tagged(0, listOf(auditNotification)) });

/**
 * Either limit is optional for the codec. Tags 0 and 1 are taken here, which is why the object in
 * whoHas goes on with 2 and 3.
 */
const range = {
    deviceInstanceRangeLowLimit: optional(tagged(0, unsigned)),
    deviceInstanceRangeHighLimit: optional(tagged(1, unsigned)),
};

/**
 * Serves local and UTC time alike: the octets have the same form, and just the choice number, 6 or
 * 9, tells which is meant.
 */
const synchronization = sequence({ dateTime });

/**
 * These fields have no context tags, so their order here is what tells the two texts apart. What
 * youAre adds has to come after them.
 */
const identity = { vendorId: unsigned, modelName: characterString, serialNumber: characterString };

/**
 * The two numbers have names of their own because show reads them one by one, while the full
 * sequence uses the same codecs.
 */
const groupNumber = tagged(0, unsigned);
const writePriority = tagged(1, unsigned);
const changes = { changeList: tagged(2, listOf(groupChannelValue)), inhibitDelay: optional(tagged(3, boolean)) };
/**
 * The part after the two numbers. It can be shown by itself once they have been read, as its tags
 * go on with 2 and 3.
 */
const shownChanges = sequence(changes);
/**
 * The spread gives everything that the sequence offers, and the show below it wins by coming
 * later. Placed before the spread, it would be overwritten.
 */
const writeGroup = {
    ...sequence({ groupNumber, writePriority, ...changes }),
    /** The tree has both numbers in one list. */
    show(reader: TreeReader, node: TreeNode) {
        // One node for each number, as both would use the same name in a shared one. Group 5 with
        // priority 8 gives a list with 5 first and 8 second.
        const numbers: TreeNode[] = [{}, {}];
        groupNumber.show(reader, numbers[0]!);
        writePriority.show(reader, numbers[1]!);
        // Set before the changes are read, so both numbers stay in the tree when a change list
        // can't be read to its end.
        node.UnsignedInteger = numbers;
        try {
            shownChanges.show(reader, node);
        } catch (error) {
            // The mark goes on the node that already holds the numbers. The error is thrown on, so
            // the caller still learns that reading stopped.
            markUnread(error, node);
            throw error;
        }
    },
};

/** Keyed by the names that the decoded tree gives the services. */
export const unconfirmedServices = {
    iAm: {
        choice: 0,
        request: sequence({
            iAmDeviceIdentifier: objectIdentifier,
            maxApduLengthAccepted: unsigned,
            segmentationSupported: enumeration('BACnetSegmentation'),
            vendorId: unsigned,
        }),
    },
    iHave: {
        choice: 1,
        request: sequence({ deviceIdentifier: objectIdentifier, objectIdentifier, objectName: characterString }),
    },
    unconfirmedCovNotification: { choice: 2, request: covNotification },
    unconfirmedEventNotification: { choice: 3, request: eventNotification },
    unconfirmedPrivateTransfer: { choice: 4, request: privateTransfer },
    unconfirmedTextMessage: { choice: 5, request: textMessage },
    timeSynchronization: { choice: 6, request: synchronization },
    whoHas: {
        choice: 7,
        request: sequence({
            ...range,
            object: inline(choice({ objectIdentifier: tagged(2, objectIdentifier), objectName: tagged(3, characterString) })),
        }),
    },
    whoIs: { choice: 8, request: sequence(range) },
    utcTimeSynchronization: { choice: 9, request: synchronization },
    writeGroup: { choice: 10, request: writeGroup },
    unconfirmedCovNotificationMultiple: { choice: 11, request: covNotificationMultiple },
    unconfirmedAuditNotification: { choice: 12, request: auditNotifications },
    whoAmI: { choice: 13, request: sequence(identity) },
    youAre: {
        choice: 14,
        request: sequence({
            ...identity,
            deviceIdentifier: optional(objectIdentifier),
            macAddress: optional(octetString),
        }),
    },
} as const satisfies Record<string, { choice: number; request: Type<unknown> }>;
