import { BOUNDS } from '../../../Common/taskParameters';
import { Addressed, AddressedOrBroadcast, ConfirmedAction, SILENT_SENDS_NOTHING, UnconfirmedAction } from '../frame';
import { ParseCovNotification, ParseCovNotificationMultiple } from './covNotificationParameters';

export const SendConfirmedCOVNotification = ConfirmedAction('SendConfirmedCOVNotification', {
    read: ParseCovNotification,
    testTool: 'Sending a ConfirmedCOVNotification',
    send: (stack, values, to, invokeId) => stack.SendConfirmedCOVNotification(invokeId, ...values, ...Addressed(to)),
});

export const SendUnconfirmedCOVNotification = UnconfirmedAction('SendUnconfirmedCOVNotification', {
    read: ParseCovNotification,
    testTool: 'Sending an UnconfirmedCOVNotification',
    send: (stack, values, to, broadcast) =>
        stack.SendUnconfirmedCOVNotification(...values, ...AddressedOrBroadcast(to, broadcast)),
});

export const SendConfirmedCOVNotificationMultiple = ConfirmedAction('SendConfirmedCOVNotificationMultiple', {
    read: ParseCovNotificationMultiple,
    testTool: 'Sending a ConfirmedCOVNotificationMultiple',
    send: (stack, values, to, invokeId) => stack.SendConfirmedCOVNotificationMultiple(invokeId, ...values, ...Addressed(to)),
});

export const SendUnconfirmedCOVNotificationMultiple = UnconfirmedAction('SendUnconfirmedCOVNotificationMultiple', {
    read: ParseCovNotificationMultiple,
    testTool: 'Sending an UnconfirmedCOVNotificationMultiple',
    send: (stack, values, to, broadcast) =>
        stack.SendUnconfirmedCOVNotificationMultiple(...values, ...AddressedOrBroadcast(to, broadcast)),
});

/** The stack's entry for a whole property: no array index in use, the property, an index of 0. */
function propertyEntry(propertyIdentifier: number): Uint8Array {
    const entry = Buffer.alloc(9);
    entry.writeUInt32LE(propertyIdentifier, 1);
    return entry;
}

/** Reports the value that a hosted object really has. Nobody has subscribed, so process and time remaining are 0 (clause 13.7). */
export const SendUnsubscribedUnconfirmedCOVNotification = UnconfirmedAction('SendUnsubscribedUnconfirmedCOVNotification', {
    read: fields => {
        fields.requireKey();
        fields.require(
            ['initiatingDeviceInstance', 'monitoredObjectType', 'monitoredObjectInstance', 'propertyIdentifier'],
            'Missing required UnsubscribedUnconfirmedCOVNotification parameters.',
        );
        return {
            device: fields.number('initiatingDeviceInstance', BOUNDS.instance),
            object: fields.object('monitoredObjectType', 'monitoredObjectInstance'),
            entry: propertyEntry(fields.number('propertyIdentifier', BOUNDS.property)),
        };
    },
    send: (stack, { device, object, entry }, to, broadcast) =>
        stack.SendUnsubscribedUnconfirmedCOVNotification(device, 0, ...object, 0, entry, 1, ...Addressed(to), broadcast),
    failure:
        "SendUnsubscribedUnconfirmedCOVNotification failed. The notification comes from the Brindor's own simulated device: " +
        `Device Instance must be that device, and the object and property must exist in it. ${SILENT_SENDS_NOTHING}`,
});
