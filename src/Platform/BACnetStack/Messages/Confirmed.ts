/*
 * Defines the parameters of the confirmed services as one table from service name to choice
 * number, request, optional ack and error. The types are built at load: primitives are wrapped in
 * tags and gathered into sequences, choices and lists, and pieces that services have in common
 * stand as constants ahead of the table. Bodies.ts indexes the table by choice, so of two entries
 * with the same number only the later would be found. It also derives tree members from the keys,
 * as ReadPropertyAck from readProperty, and shows an error entry as plain Error when it is the
 * shared error object itself.
 */
import { asMember, choice, inline, listOf, named, optional, sequence } from '../Codec/Constructed';
import {
    bitString,
    boolean,
    characterString,
    enumeration,
    objectIdentifier,
    octetString,
    password,
    real,
    signed,
    unsigned,
} from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { Type } from '../Codec/Type';
import { address, dateTime, error, propertyIdentifier, propertyReference, recipientProcess, timeStamp } from '../Types/Common';
import { auditLogRecord } from '../Types/Logs';
import { eventNotification } from '../Types/Notifications';
import {
    covSubscriptionSpecification,
    propertyAndValue,
    readAccessResult,
    readAccessSpecification,
    writeAccessSpecification,
} from '../Types/Properties';
import { subjectIndex, subjectObject, subjectProperty, subjectType } from '../Types/Subject';
import { anyValue, listOfElements, propertyValue } from '../Types/Values';
import * as errors from './Errors';
import { auditNotifications, covNotification, covNotificationMultiple, privateTransfer, textMessage } from './Unconfirmed';

/**
 * The reference to one property, spread into the requests and acks that start with it. It takes up
 * tags 0 to 2, so whatever a service adds begins at 3: in writeProperty the value is 3 and the
 * priority 4. An absent index leaves its number unused; a readProperty ack without one carries
 * tags 0, 1 and 3, and the jump shows that no index was given. Renumbering a member here changes
 * readProperty, writeProperty, readRange and both list services at once.
 */
const property = {
    objectIdentifier: tagged(0, subjectObject),
    propertyIdentifier: tagged(1, subjectProperty),
    propertyArrayIndex: optional(tagged(2, subjectIndex)),
};

/**
 * One request type serves addListElement and removeListElement, which differ only by their choice,
 * 8 or 9. With an index the elements concern the list in that array element, without one the
 * property itself. The errors.changeList that these services name is a separate type for the
 * failing answer, which createObject uses as well.
 */
const changeList = sequence({ ...property, listOfElements: tagged(3, listOfElements) });

/**
 * The opening members of subscribeCov and subscribeCovProperty. They occupy tags 0 to 3, which is
 * why the latter goes on with 4 and 5. subscribeCovPropertyMultiple can't spread them: it names no
 * single object at this level, so its issueConfirmedNotifications moves from 2 to 1 and its
 * lifetime from 3 to 2. A request that leaves out both optional members cancels the subscription,
 * so filling in a default for either would change its meaning.
 */
const subscription = {
    subscriberProcessIdentifier: tagged(0, unsigned),
    monitoredObjectIdentifier: tagged(1, objectIdentifier),
    issueConfirmedNotifications: optional(tagged(2, boolean)),
    lifetime: optional(tagged(3, unsigned)),
};

/** Where to read a list from, and how many items forward or back. */
const itemsFrom = <F extends Record<string, Type<unknown>>>(number: number, start: F) =>
    tagged(number, inline(sequence({ ...start, count: signed })));

/**
 * Tagged in acknowledgeAlarm and the event summary, untagged in the alarm and enrollment
 * summaries. The enrollment summary takes it by shorthand, so the name of this constant is also
 * the key of that member, and renaming it renames the field.
 */
const eventState = enumeration('BACnetEventState');
/**
 * In the enrollment summary this stands directly before eventState, and neither has a context tag
 * there. Only their order tells them apart: the values 4 and 2 read as event type 4 and event
 * state 2. The request's filter has tag 3 instead, because it and the optional filters around it
 * may be absent.
 */
const eventType = enumeration('BACnetEventType');

/**
 * One element of the getEventInformation ack. Tags 0 to 6 tell the outer members apart, but the
 * three timestamps under tag 3 and the three priorities under tag 6 have no number of their own,
 * so position gives them meaning: off-normal, fault, normal. Priorities 100, 50, 200 thus mean 50
 * for a change to fault. While moreEvents is true, a client sends the objectIdentifier of the last
 * summary as lastReceivedObjectIdentifier to get the following ones.
 */
const eventSummary = named(
    'EventSummary',
    sequence({
        objectIdentifier: tagged(0, objectIdentifier),
        eventState: tagged(1, eventState),
        acknowledgedTransitions: tagged(2, bitString),
        eventTimestamps: tagged(
            3,
            inline(
                sequence({
                    eventTimestampToOffNormal: timeStamp,
                    eventTimestampToFault: timeStamp,
                    eventTimestampToNormal: timeStamp,
                }),
            ),
        ),
        notifyType: tagged(4, enumeration('BACnetNotifyType')),
        eventEnable: tagged(5, bitString),
        eventPriorities: tagged(
            6,
            inline(
                sequence({
                    eventPriorityToOffNormal: unsigned,
                    eventPriorityToFault: unsigned,
                    eventPriorityToNormal: unsigned,
                }),
            ),
        ),
    }),
);

/**
 * Tag 0 belongs to this constant because it marks the stream branch of accessMethod, against tag 1
 * for records, in the atomicReadFile ack and the atomicWriteFile request. The read request builds
 * its own branch, since it asks for a number of octets and carries no data. The start is signed: a
 * write may give -1 to append to the file.
 */
const fileStream = tagged(0, sequence({ fileStartPosition: signed, fileData: octetString }));
/**
 * The number of records travels as a member of its own just before this list, returnedRecordCount
 * in the read ack and recordCount in the write request. Both are ordinary values that the sender
 * fills in, so three records need a 3 set beside them.
 */
const fileRecords = listOf(octetString, { uncounted: true });

/**
 * Closes both forms of auditLogQuery, under tag 7 by target and tag 4 by source, because the
 * target form has three more members before it. It is required in each, so every query has to name
 * a value. The same number can mean different things in the two forms: tag 3 is the target's
 * property but the source's operations, so the outer tag 0 or 1 decides how to read the rest.
 */
const successFilter = enumeration('BACnetSuccessFilter');
/**
 * An element of the auditLogQuery ack. The sequence number beside each log record tells a client
 * where an answer stopped: while noMoreItems is false, records ending at 120 lead to a next query
 * with startAtSequenceNumber 121.
 */
const auditRecord = named('Record', sequence({ sequenceNumber: tagged(0, unsigned), logRecord: tagged(1, auditLogRecord) }));

/** Keyed by the names that the decoded tree gives the services. A service without `ack` is answered by a Simple-ACK. */
export const confirmedServices = {
    acknowledgeAlarm: {
        choice: 0,
        request: sequence({
            acknowledgeProcessIdentifier: tagged(0, unsigned),
            eventObjectIdentifier: tagged(1, objectIdentifier),
            eventStateAcknowledged: tagged(2, eventState),
            timestamp: tagged(3, timeStamp),
            acknowledgmentSource: tagged(4, characterString),
            timeOfAcknowledgment: tagged(5, timeStamp),
        }),
        error,
    },
    confirmedCovNotification: { choice: 1, request: covNotification, error },
    confirmedEventNotification: { choice: 2, request: eventNotification, error },
    getAlarmSummary: {
        choice: 3,
        request: sequence({}),
        ack: listOf(
            named('AlarmSummary', sequence({ objectIdentifier, alarmState: eventState, acknowledgedTransitions: bitString })),
            { uncounted: true },
        ),
        error,
    },
    getEnrollmentSummary: {
        choice: 4,
        request: sequence({
            acknowledgementFilter: tagged(0, enumeration('BACnetAcknowledgmentFilter')),
            enrollmentFilter: optional(tagged(1, recipientProcess)),
            eventStateFilter: optional(tagged(2, enumeration('BACnetEventStateFilter'))),
            eventTypeFilter: optional(tagged(3, eventType)),
            priorityFilter: optional(tagged(4, sequence({ minPriority: tagged(0, unsigned), maxPriority: tagged(1, unsigned) }))),
            notificationClassFilter: optional(tagged(5, unsigned)),
        }),
        ack: listOf(
            named(
                'EnrollmentSummary',
                sequence({ objectIdentifier, eventType, eventState, priority: unsigned, notificationClass: optional(unsigned) }),
            ),
            { uncounted: true },
        ),
        error,
    },
    subscribeCov: { choice: 5, request: sequence(subscription), error },
    atomicReadFile: {
        choice: 6,
        request: sequence({
            fileIdentifier: objectIdentifier,
            accessMethod: choice({
                streamAccess: tagged(0, sequence({ fileStartPosition: signed, requestedOctetCount: unsigned })),
                recordAccess: tagged(1, sequence({ fileStartRecord: signed, requestedRecordCount: unsigned })),
            }),
        }),
        ack: sequence({
            endOfFile: boolean,
            accessMethod: choice({
                streamAccess: fileStream,
                recordAccess: tagged(
                    1,
                    sequence({ fileStartRecord: signed, returnedRecordCount: unsigned, fileRecordData: fileRecords }),
                ),
            }),
        }),
        error,
    },
    atomicWriteFile: {
        choice: 7,
        request: sequence({
            fileIdentifier: objectIdentifier,
            accessMethod: choice({
                streamAccess: fileStream,
                recordAccess: tagged(
                    1,
                    sequence({ fileStartRecord: signed, recordCount: unsigned, fileRecordData: fileRecords }),
                ),
            }),
        }),
        ack: choice({ fileStartPosition: tagged(0, signed), fileStartRecord: tagged(1, signed) }),
        error,
    },
    addListElement: { choice: 8, request: changeList, error: errors.changeList },
    removeListElement: { choice: 9, request: changeList, error: errors.changeList },
    createObject: {
        choice: 10,
        request: sequence({
            objectSpecifier: tagged(
                0,
                choice({ objectType: tagged(0, subjectType), objectIdentifier: tagged(1, subjectObject) }),
            ),
            listOfInitialValues: optional(tagged(1, listOf(propertyAndValue))),
        }),
        ack: asMember('ObjectIdentifier', objectIdentifier),
        error: errors.changeList,
    },
    deleteObject: { choice: 11, request: sequence({ objectIdentifier }), error },
    readProperty: {
        choice: 12,
        request: sequence(property),
        ack: sequence({ ...property, propertyValue: tagged(3, propertyValue) }),
        error,
    },
    readPropertyMultiple: {
        choice: 14,
        request: asMember('ListOfReadAccessSpecifications', listOf(readAccessSpecification)),
        ack: asMember('ListOfReadAccessResults', listOf(readAccessResult, { alwaysArray: true })),
        error,
    },
    writeProperty: {
        choice: 15,
        request: sequence({ ...property, propertyValue: tagged(3, propertyValue), priority: optional(tagged(4, unsigned)) }),
        error,
    },
    writePropertyMultiple: {
        choice: 16,
        request: asMember('ListOfWriteAccessSpecifications', listOf(writeAccessSpecification)),
        error: errors.writePropertyMultiple,
    },
    deviceCommunicationControl: {
        choice: 17,
        request: sequence({
            timeDuration: optional(tagged(0, unsigned)),
            enableDisable: tagged(1, enumeration('BACnetEnableDisable')),
            password: optional(tagged(2, password)),
        }),
        error,
    },
    confirmedPrivateTransfer: {
        choice: 18,
        request: privateTransfer,
        ack: sequence({
            vendorId: tagged(0, unsigned),
            serviceNumber: tagged(1, unsigned),
            resultBlock: optional(tagged(2, anyValue)),
        }),
        error: errors.confirmedPrivateTransfer,
    },
    confirmedTextMessage: { choice: 19, request: textMessage, error },
    reinitializeDevice: {
        choice: 20,
        request: sequence({
            reinitializedStateOfDevice: tagged(0, enumeration('BACnetReinitializedStateOfDevice')),
            password: optional(tagged(1, password)),
        }),
        error,
    },
    vtOpen: {
        choice: 21,
        request: sequence({ vtClass: enumeration('BACnetVTClass'), localVtSessionIdentifier: unsigned }),
        ack: sequence({ remoteVtSessionIdentifier: unsigned }),
        error,
    },
    vtClose: {
        choice: 22,
        request: sequence({ listOfRemoteVtSessionIdentifiers: listOf(unsigned) }),
        error: errors.vtClose,
    },
    vtData: {
        choice: 23,
        request: sequence({ vtSessionIdentifier: unsigned, vtNewData: octetString, vtDataFlag: unsigned }),
        ack: sequence({ allNewDataAccepted: tagged(0, boolean), acceptedOctetCount: optional(tagged(1, unsigned)) }),
        error,
    },
    readRange: {
        choice: 26,
        request: sequence({
            ...property,
            range: optional(
                inline(
                    choice({
                        byPosition: itemsFrom(3, { referenceIndex: unsigned }),
                        bySequenceNumber: itemsFrom(6, { referenceSequenceNumber: unsigned }),
                        byTime: itemsFrom(7, { referenceTime: dateTime }),
                    }),
                ),
            ),
        }),
        ack: sequence({
            ...property,
            resultFlags: tagged(3, bitString),
            itemCount: tagged(4, unsigned),
            itemData: tagged(5, propertyValue),
            firstSequenceNumber: optional(tagged(6, unsigned)),
        }),
        error,
    },
    lifeSafetyOperation: {
        choice: 27,
        request: sequence({
            requestingProcessIdentifier: tagged(0, unsigned),
            requestingSource: tagged(1, characterString),
            lifeSafetyOperation: tagged(2, enumeration('BACnetLifeSafetyOperation')),
            objectIdentifier: optional(tagged(3, objectIdentifier)),
        }),
        error,
    },
    subscribeCovProperty: {
        choice: 28,
        request: sequence({
            ...subscription,
            monitoredPropertyIdentifier: tagged(4, propertyReference),
            covIncrement: optional(tagged(5, real)),
        }),
        error,
    },
    getEventInformation: {
        choice: 29,
        request: sequence({ lastReceivedObjectIdentifier: optional(tagged(0, objectIdentifier)) }),
        ack: sequence({
            eventSummaries: tagged(0, inline(listOf(eventSummary, { uncounted: true }))),
            moreEvents: tagged(1, boolean),
        }),
        error,
    },
    subscribeCovPropertyMultiple: {
        choice: 30,
        request: sequence({
            subscriberProcessIdentifier: tagged(0, unsigned),
            issueConfirmedNotifications: optional(tagged(1, boolean)),
            lifetime: optional(tagged(2, unsigned)),
            maxNotificationDelay: optional(tagged(3, unsigned)),
            listOfCovSubscriptionSpecifications: tagged(4, listOf(covSubscriptionSpecification)),
        }),
        error: errors.subscribeCovPropertyMultiple,
    },
    confirmedCovNotificationMultiple: { choice: 31, request: covNotificationMultiple, error },
    confirmedAuditNotification: { choice: 32, request: auditNotifications, error },
    auditLogQuery: {
        choice: 33,
        request: sequence({
            auditLog: tagged(0, objectIdentifier),
            queryParameters: tagged(
                1,
                choice({
                    byTarget: tagged(
                        0,
                        sequence({
                            targetDeviceIdentifier: tagged(0, objectIdentifier),
                            targetDeviceAddress: optional(tagged(1, address)),
                            targetObjectIdentifier: optional(tagged(2, objectIdentifier)),
                            targetPropertyIdentifier: optional(tagged(3, propertyIdentifier)),
                            targetArrayIndex: optional(tagged(4, unsigned)),
                            targetPriority: optional(tagged(5, unsigned)),
                            operations: optional(tagged(6, bitString)),
                            successFilter: tagged(7, successFilter),
                        }),
                    ),
                    bySource: tagged(
                        1,
                        sequence({
                            sourceDeviceIdentifier: tagged(0, objectIdentifier),
                            sourceDeviceAddress: optional(tagged(1, address)),
                            sourceObjectIdentifier: optional(tagged(2, objectIdentifier)),
                            operations: optional(tagged(3, bitString)),
                            successFilter: tagged(4, successFilter),
                        }),
                    ),
                }),
            ),
            startAtSequenceNumber: optional(tagged(2, unsigned)),
            requestedCount: tagged(3, unsigned),
        }),
        ack: sequence({
            auditLog: tagged(0, objectIdentifier),
            records: tagged(1, inline(listOf(auditRecord, { uncounted: true }))),
            noMoreItems: tagged(2, boolean),
        }),
        error,
    },
} as const satisfies Record<string, { choice: number; request: Type<unknown>; ack?: Type<unknown>; error: Type<unknown> }>;
