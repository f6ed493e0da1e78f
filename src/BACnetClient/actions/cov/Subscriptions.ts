import { BOUNDS, MAX_FLOAT32, MAX_UINT32 } from '../../../Common/taskParameters';
import { EncodeCovReferences } from '../../encoding/listParameters';
import { Addressed, ConfirmedAction } from '../frame';
import type { TaskFields } from '../frame';

const MAX_NOTIFICATION_DELAY_SECONDS = 3600;
const OBJECT = ['monitoredObjectType', 'monitoredObjectInstance'] as const;
const OPTIONAL_UINT32 = { ...BOUNDS.uint32, optional: true };

/** The object is required: left out, it would be Analog Input 0. */
function subscribedObject(fields: TaskFields) {
    fields.requireKey();
    fields.require(OBJECT, 'Missing required parameters: monitoredObjectType or monitoredObjectInstance.');
    return [fields.number('subscriberProcessIdentifier', OPTIONAL_UINT32), ...fields.object(...OBJECT)] as const;
}

function subscribedProperty(fields: TaskFields, service: string) {
    fields.requireKey();
    fields.require(
        ['subscriberProcessIdentifier', ...OBJECT, 'monitoredPropertyIdentifier'],
        `Missing required ${service} parameters.`,
    );
    return [
        fields.number('subscriberProcessIdentifier', BOUNDS.uint32),
        ...fields.object(...OBJECT),
        fields.number('monitoredPropertyIdentifier', BOUNDS.property),
        fields.isSet('usePropertyArrayIndex'),
        fields.number('propertyArrayIndex', OPTIONAL_UINT32),
    ] as const;
}

/** The lifetime 0 has no end. */
const terms = (fields: TaskFields) =>
    [fields.isSet('issueConfirmedNotifications'), fields.number('lifetime', OPTIONAL_UINT32)] as const;

export const SendSubscribeCOV = ConfirmedAction('SendSubscribeCOV', {
    read: fields => [...subscribedObject(fields), ...terms(fields)],
    send: (stack, values, to, invokeId) => stack.SendSubscribeCOV(invokeId, ...values, ...Addressed(to)),
});

export const SendCancelSubscribeCOV = ConfirmedAction('SendCancelSubscribeCOV', {
    read: subscribedObject,
    send: (stack, values, to, invokeId) => stack.SendCancelSubscribeCOV(invokeId, ...values, ...Addressed(to)),
    failure: 'SendCancelSubscribeCOV failed',
});

export const SendSubscribeCOVProperty = ConfirmedAction('SendSubscribeCOVProperty', {
    read: fields => [
        ...subscribedProperty(fields, 'SubscribeCOVProperty'),
        fields.isSet('useCovIncrement'),
        fields.number('covIncrement', { max: MAX_FLOAT32, real: true, optional: true }),
        ...terms(fields),
    ],
    send: (stack, values, to, invokeId) => stack.SendSubscribeCOVProperty(invokeId, ...values, ...Addressed(to)),
});

export const SendCancelSubscribeCOVProperty = ConfirmedAction('SendCancelSubscribeCOVProperty', {
    read: fields => subscribedProperty(fields, 'CancelSubscribeCOVProperty'),
    send: (stack, values, to, invokeId) => stack.SendCancelSubscribeCOVProperty(invokeId, ...values, ...Addressed(to)),
});

/** Clause 13.16.1.1: a subscription has both a lifetime and a delay, a cancellation neither. */
function lifetimeAndDelay(fields: TaskFields): [boolean, number, boolean, number] {
    if (fields.flag('cancelSubscription')) return [false, 0, false, 0];
    const lifetime = fields.number('lifetime', { min: 1, max: MAX_UINT32 });
    const delay = fields.number('maxNotificationDelay', { max: MAX_NOTIFICATION_DELAY_SECONDS });
    if (delay >= lifetime) fields.invalid('maxNotificationDelay must be less than lifetime');
    return [true, lifetime, true, delay];
}

export const SendSubscribeCOVPropertyMultiple = ConfirmedAction('SendSubscribeCOVPropertyMultiple', {
    read: fields => ({
        subscription: [
            fields.number('subscriberProcessIdentifier', BOUNDS.uint32),
            fields.flag('issueConfirmedNotifications'),
            ...lifetimeAndDelay(fields),
        ] as const,
        references: fields.list('references', 'references', EncodeCovReferences),
    }),
    send: (stack, { subscription, references }, to) =>
        stack.SendSubscribeCOVPropertyMultiple(...subscription, references.buffer, references.count, ...Addressed(to)),
});
