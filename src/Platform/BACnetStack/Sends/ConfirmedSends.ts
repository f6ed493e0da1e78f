import { EncodeError } from '../Codec/DecodeError';
import { HIGHEST_OBJECT_TYPE } from '../Codec/Primitives';
import { confirmedServices } from '../Messages/Services';
import {
    A6,
    A6Uncounted,
    always,
    characterSet,
    dateTime,
    device,
    f32,
    flag,
    i16,
    i32,
    id1,
    made,
    object,
    octets,
    property,
    record,
    text,
    textIfAny,
    time,
    timeStamp,
    u16,
    u32,
    u8,
    when,
    whole,
} from './Arguments';
import { byObject, countedElements, packedElements, priorityOf, propertyOf, propertyValues } from './Elements';
import * as groups from './Groups';
import { specificationElements, subscriptionElements, unsignedElements } from './ListElements';
import { covReference, readElement, valueElement, writeElement } from './Packed';
import { asNumber, asRecord, confirmed, confirmedMessage, request } from './Send';
import { writtenValue } from './Values';

type Read = ReturnType<typeof readElement.read>;
type Write = ReturnType<typeof writeElement.read>;
const elementObject = ({ objectType, objectInstance }: Read) => ({ type: objectType, instance: objectInstance });

/** The element of a service that takes just one. */
function single<T>(service: 'readProperty' | 'writeProperty', choice: number, elements: readonly T[]): T {
    const [element] = elements;
    if (choice === confirmedServices[service].choice && element && elements.length === 1) return element;
    throw new EncodeError(`Service ${choice} does not take ${elements.length} elements.`);
}

function readRequest(choice: number, elements: readonly Read[]) {
    if (choice === confirmedServices.readPropertyMultiple.choice && elements.length > 0) {
        const entries = byObject(elements, elementObject, propertyOf);
        return confirmedMessage(
            'readPropertyMultiple',
            entries.map(({ object, items }) => ({ objectIdentifier: object, listOfPropertyReferences: items })),
        );
    }
    const element = single('readProperty', choice, elements);
    return confirmedMessage('readProperty', { objectIdentifier: elementObject(element), ...propertyOf(element) });
}

function writeRequest(choice: number, elements: readonly Write[]) {
    const valueOf = ({ datatype, value }: Write) => writtenValue(datatype, value);
    if (choice === confirmedServices.writePropertyMultiple.choice && elements.length > 0) {
        const entries = byObject(elements, elementObject, element => ({
            ...propertyOf(element),
            value: valueOf(element),
            priority: priorityOf(element.priority),
        }));
        return confirmedMessage(
            'writePropertyMultiple',
            entries.map(({ object, items }) => ({ objectIdentifier: object, listOfProperties: items })),
        );
    }
    const element = single('writeProperty', choice, elements);
    return confirmedMessage('writeProperty', {
        objectIdentifier: elementObject(element),
        ...propertyOf(element),
        propertyValue: valueOf(element),
        priority: priorityOf(element.priority),
    });
}

const changedList = [id1, object('objectIdentifier'), u32('propertyIdentifier')] as const;

const readRange = [id1, object('objectIdentifier'), ...property] as const;
const itemCount = i16('count');

const covSubscriber = [id1, u32('subscriberProcessIdentifier'), object('monitoredObjectIdentifier')] as const;
const monitoredProperty = record('monitoredPropertyIdentifier', property);

const alarm = [u32('acknowledgeProcessIdentifier'), object('eventObjectIdentifier'), u16('eventStateAcknowledged')] as const;
const acknowledger = [text('acknowledgmentSource', 0, 255), characterSet] as const;

const FILE = 10;
const file = made([u32('instance')], ({ instance }) => ({ fileIdentifier: { type: FILE, instance } }));

/** Every row names the arguments in the order in which callers pass them. */
export const confirmedSends = {
    SendReadProperty: request([id1, u8('choice'), A6, packedElements('elements', readElement)], ({ choice, elements }) =>
        readRequest(choice, elements),
    ),
    SendWriteProperty: request([id1, u8('choice'), A6, packedElements('elements', writeElement)], ({ choice, elements }) =>
        writeRequest(choice, elements),
    ),
    SendReadRange: confirmed('readRange', [...readRange, A6]),
    SendReadRangeWithPosition: confirmed('readRange', [
        ...readRange,
        record('range', [record('byPosition', [u32('referenceIndex'), itemCount])]),
        A6,
    ]),
    SendReadRangeWithSequenceNumber: confirmed('readRange', [
        ...readRange,
        record('range', [record('bySequenceNumber', [u32('referenceSequenceNumber'), itemCount])]),
        A6,
    ]),
    SendReadRangeWithTime: confirmed('readRange', [
        ...readRange,
        made([dateTime, itemCount], ({ dateTime, count }) => ({ range: { byTime: { referenceTime: dateTime, count } } })),
        A6,
    ]),
    SendAddListElement: confirmed('addListElement', [...changedList, unsignedElements, A6]),
    SendRemoveListElement: confirmed('removeListElement', [...changedList, unsignedElements, A6]),
    SendAddListElementReadAccessSpecifications: confirmed('addListElement', [...changedList, specificationElements, A6]),
    SendRemoveListElementReadAccessSpecifications: confirmed('removeListElement', [...changedList, specificationElements, A6]),
    SendAddListElementEventNotificationSubscriptions: confirmed('addListElement', [...changedList, subscriptionElements, A6]),
    SendRemoveListElementEventNotificationSubscriptions: confirmed('removeListElement', [
        ...changedList,
        subscriptionElements,
        A6,
    ]),
    SendCreateObject: request(
        [
            id1,
            whole(0, HIGHEST_OBJECT_TYPE)('type'),
            whole(0, 1)('byIdentifier'),
            u32('instance'),
            A6,
            packedElements('values', valueElement),
        ],
        ({ type, byIdentifier, instance, values }) =>
            confirmedMessage('createObject', {
                objectSpecifier: byIdentifier === 1 ? { objectIdentifier: { type, instance } } : { objectType: type },
                listOfInitialValues: values.length > 0 ? propertyValues(values) : undefined,
            }),
    ),
    SendDeleteObject: confirmed('deleteObject', [id1, object('objectIdentifier'), A6]),
    SendConfirmedRequestRaw: request([id1, u8('service'), octets('body'), A6], message => message),

    SendSubscribeCOV: confirmed('subscribeCov', [...covSubscriber, flag('issueConfirmedNotifications'), u32('lifetime'), A6]),
    SendCancelSubscribeCOV: confirmed('subscribeCov', [...covSubscriber, A6]),
    SendSubscribeCOVProperty: confirmed('subscribeCovProperty', [
        ...covSubscriber,
        monitoredProperty,
        when([f32('covIncrement')]),
        flag('issueConfirmedNotifications'),
        u32('lifetime'),
        A6,
    ]),
    SendCancelSubscribeCOVProperty: confirmed('subscribeCovProperty', [...covSubscriber, monitoredProperty, A6]),
    SendSubscribeCOVPropertyMultiple: request(
        [
            u32('subscriberProcessIdentifier'),
            flag('issueConfirmedNotifications'),
            when([u32('lifetime')]),
            when([u16('maxNotificationDelay')]),
            countedElements('references', covReference),
            A6,
        ],
        ({ references, issueConfirmedNotifications, ...subscription }) => {
            const isCancellation = subscription.lifetime === undefined && subscription.maxNotificationDelay === undefined;
            const entries = byObject(
                references,
                ({ monitoredObjectType, monitoredObjectInstance }) => ({
                    type: monitoredObjectType,
                    instance: monitoredObjectInstance,
                }),
                reference => ({
                    monitoredProperty: propertyOf(reference),
                    covIncrement: reference.useCovIncrement ? reference.covIncrement : undefined,
                    timestamped: reference.timestamped,
                }),
            );
            return confirmedMessage('subscribeCovPropertyMultiple', {
                ...subscription,
                issueConfirmedNotifications: isCancellation ? undefined : issueConfirmedNotifications,
                listOfCovSubscriptionSpecifications: entries.map(({ object, items }) => ({
                    monitoredObjectIdentifier: object,
                    listOfCovReferences: items,
                })),
            });
        },
        asNumber,
    ),
    SendConfirmedCOVNotification: confirmed('confirmedCovNotification', [id1, ...groups.covNotification, A6]),
    SendConfirmedCOVNotificationMultiple: confirmed('confirmedCovNotificationMultiple', [
        id1,
        ...groups.covNotificationMultiple,
        A6,
    ]),
    SendConfirmedEventNotification: confirmed('confirmedEventNotification', [id1, ...groups.eventNotification, A6]),
    SendConfirmedEventNotificationWithEventValues: confirmed('confirmedEventNotification', [
        id1,
        ...groups.eventNotificationWithForm,
        groups.changeOfState,
        A6,
    ]),
    SendConfirmedEventNotificationWithOutOfRangeValues: confirmed('confirmedEventNotification', [
        id1,
        ...groups.eventNotificationWithForm,
        groups.outOfRange,
        A6,
    ]),
    SendConfirmedAuditNotification: confirmed('confirmedAuditNotification', [groups.auditNotification, A6Uncounted], asRecord),
    SendAcknowledgeAlarm: confirmed(
        'acknowledgeAlarm',
        [...alarm, record('timestamp', [dateTime]), ...acknowledger, record('timeOfAcknowledgment', [dateTime]), A6],
        asNumber,
    ),
    SendAcknowledgeAlarmTime: confirmed('acknowledgeAlarm', [
        id1,
        ...alarm,
        record('timestamp', [time]),
        ...acknowledger,
        timeStamp('timeOfAcknowledgment'),
        A6,
    ]),
    SendAcknowledgeAlarmUnsigned: confirmed('acknowledgeAlarm', [
        id1,
        ...alarm,
        record('timestamp', [u16('sequenceNumber')]),
        ...acknowledger,
        timeStamp('timeOfAcknowledgment'),
        A6,
    ]),
    SendGetAlarmSummary: confirmed('getAlarmSummary', [id1, A6]),
    SendGetEnrollmentSummary: confirmed('getEnrollmentSummary', [
        id1,
        u8('acknowledgementFilter'),
        when([record('enrollmentFilter', [record('recipient', [device('device')]), u32('processIdentifier')])]),
        when([u8('eventStateFilter')]),
        when([u16('eventTypeFilter')]),
        when([record('priorityFilter', [u8('minPriority'), u8('maxPriority')])]),
        when([u32('notificationClassFilter')]),
        A6,
    ]),
    SendGetEventInformation: confirmed('getEventInformation', [when([object('lastReceivedObjectIdentifier')]), A6], asNumber),
    SendLifeSafetyOperation: confirmed('lifeSafetyOperation', [
        id1,
        u32('requestingProcessIdentifier'),
        text('requestingSource', 1, 255),
        u8('lifeSafetyOperation'),
        when([object('objectIdentifier')]),
        A6,
        characterSet,
    ]),

    SendAtomicReadFile: confirmed('atomicReadFile', [
        id1,
        file,
        made([whole(0, 1)('access'), i32('start'), u32('count')], ({ access, start, count }) => ({
            accessMethod:
                access === 0
                    ? { streamAccess: { fileStartPosition: start, requestedOctetCount: count } }
                    : { recordAccess: { fileStartRecord: start, requestedRecordCount: count } },
        })),
        A6,
    ]),
    SendAtomicWriteFile: confirmed('atomicWriteFile', [
        id1,
        file,
        always(0),
        record('accessMethod', [record('streamAccess', [i32('fileStartPosition'), octets('fileData')])]),
        A6,
    ]),
    SendReinitializeDevice: confirmed('reinitializeDevice', [
        id1,
        u8('reinitializedStateOfDevice'),
        textIfAny('password'),
        A6,
        characterSet,
    ]),
    SendDeviceCommunicationControl: confirmed('deviceCommunicationControl', [
        id1,
        u8('enableDisable'),
        when([u16('timeDuration')]),
        textIfAny('password'),
        A6,
        characterSet,
    ]),
    SendConfirmedTextMessage: confirmed('confirmedTextMessage', [id1, ...groups.textMessage, A6, characterSet, characterSet]),
    SendConfirmedPrivateTransfer: confirmed('confirmedPrivateTransfer', [id1, ...groups.privateTransfer, A6]),
};
