import {
    characterSet,
    dateTime,
    device,
    f32,
    flag,
    made,
    object,
    octets,
    record,
    text,
    timeStamp,
    u16,
    u32,
    u8,
    when,
    whole,
} from './Arguments';
import { packedElements, propertyValues } from './Elements';
import { objectValues, valueElement } from './Packed';

// Arguments that confirmed and unconfirmed sends have in common.

export const covNotification = [
    device('initiatingDeviceIdentifier'),
    u32('subscriberProcessIdentifier'),
    object('monitoredObjectIdentifier'),
    u32('timeRemaining'),
    made([packedElements('elements', valueElement)], ({ elements }) => ({ listOfValues: propertyValues(elements) })),
] as const;

export const covNotificationMultiple = [
    device('initiatingDeviceIdentifier'),
    u32('subscriberProcessIdentifier'),
    u32('timeRemaining'),
    made([packedElements('objects', objectValues)], ({ objects }) => ({
        listOfCovNotifications: objects.map(({ objectType, objectInstance, values }) => ({
            monitoredObjectIdentifier: { type: objectType, instance: objectInstance },
            listOfValues: propertyValues(values),
        })),
    })),
] as const;

const eventSource = [u32('processIdentifier'), device('initiatingDeviceIdentifier'), object('eventObjectIdentifier')] as const;
const event = [
    u32('notificationClass'),
    u8('priority'),
    u16('eventType'),
    when([text('messageText', 0, 255), characterSet]),
    whole(0, 2)('notifyType'),
    when([flag('ackRequired')]),
    when([u16('fromState')]),
    u16('toState'),
] as const;
/** 25 arguments. */
export const eventNotification = [...eventSource, record('timestamp', [dateTime]), ...event] as const;
/** 27 arguments: the form of the time stamp and a sequence number stand in front of it. */
export const eventNotificationWithForm = [...eventSource, timeStamp('timestamp'), ...event] as const;

const statusFlags = made(
    [flag('inAlarm'), flag('fault'), flag('overridden'), flag('outOfService')],
    ({ inAlarm, fault, overridden, outOfService }) => ({ statusFlags: [inAlarm, fault, overridden, outOfService] }),
);
export const changeOfState = record('eventValues', [
    record('changeOfState', [record('newState', [whole(0, 254)('tag'), u32('value')]), statusFlags]),
]);
export const outOfRange = record('eventValues', [
    record('outOfRange', [f32('exceedingValue'), f32('deadband'), f32('exceededLimit'), statusFlags]),
]);

export const auditNotification = made(
    [device('device'), dateTime, when([object('sourceObject')]), whole(0, 63)('auditOperation')],
    ({ device, dateTime, ...operation }) => ({
        notifications: [{ ...operation, sourceTimestamp: { dateTime }, sourceDevice: { device }, targetDevice: { device } }],
    }),
);

/** Both forms of the class always come; the flags choose. */
const messageClass = made(
    [flag('isUsed'), flag('isNumeric'), u32('numeric'), text('character')],
    ({ isUsed, isNumeric, numeric, character }) => ({
        messageClass: isUsed ? (isNumeric ? { numeric } : { character }) : undefined,
    }),
);
export const textMessage = [device('textMessageSourceDevice'), messageClass, u8('messagePriority'), text('message')] as const;

export const privateTransfer = [
    u16('vendorId'),
    u32('serviceNumber'),
    made([octets('parameters')], ({ parameters }) => ({
        serviceParameters: parameters.length > 0 ? parameters : undefined,
    })),
] as const;
