import { BOUNDS, MAX_UINT32 } from '../../../../Common/taskParameters';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { IsChecked, IsNumberText } from '../Conditions';
import { COMMAND_CATEGORIES } from '../Definitions';
import * as B from './Blocks';
import * as F from './Fields';
import { bothForms, Category, confirmed, unconfirmed, withoutEnvelope, type More } from './Pages';
import { SHARED } from './Shared';

const process = B.ProcessIdentifier(
    'subscriberProcessIdentifier',
    'Your own number for the subscription. Renewing or cancelling it takes the same number.',
);
const monitored = B.ObjectFields('monitoredObject');
const confirmedNotifications = (...traits: F.Trait[]) =>
    F.flag(
        'issueConfirmedNotifications',
        'Confirmed notifications',
        'The device then repeats a notification until it is acknowledged.',
        ...traits,
    );
const increment = [
    F.flag('useCovIncrement', 'Own increment', "Off: the object's own COV_Increment counts."),
    F.real('covIncrement', 'Increment', F.REAL_FROM_ZERO, F.withFlag('useCovIncrement'), 'The least change that is reported.'),
];
const subscribing = F.when(F.isNot('cancelSubscription', true));
const valueRow = B.CovNotificationValueItemFields(PROPERTY.PRESENT_VALUE, B.REAL);
const sender = [
    B.ProcessIdentifier('subscriberProcessIdentifier', F.preset(0), "That of the receiver's subscription; 0 for a broadcast."),
    F.ownDevice('initiatingDeviceInstance', 'Send as device', F.orOther(BOUNDS.instance)),
    F.number(
        'timeRemaining',
        'Time remaining (s)',
        BOUNDS.uint32,
        F.preset(0),
        'What is left of the subscription; 0 if it never ends.',
    ),
];

export const sections = F.DefineSections({
    COV_SUBSCRIPTION: [
        'Subscription',
        '',
        [
            ...monitored,
            process,
            confirmedNotifications(),
            F.number(
                'lifetime',
                'Lifetime (s)',
                BOUNDS.uint32,
                F.preset(300),
                'The device ends the subscription after this time; with 0 it never does.',
            ),
        ],
    ],
    COV_CANCEL_SUBSCRIPTION: ['Subscription', 'As it was made.', [...monitored, process]],
    COV_INCREMENT: ['Increment', '', increment],
    COV_PROPERTY_MULTIPLE: [
        'Subscription',
        '',
        [
            process,
            F.flag('cancelSubscription', 'Cancel the subscription'),
            confirmedNotifications(subscribing),
            F.number('lifetime', 'Lifetime (s)', F.range(1, MAX_UINT32), F.preset(300), subscribing),
            F.number(
                'maxNotificationDelay',
                'Longest delay (s)',
                F.range(0, 3600),
                F.preset(10),
                subscribing,
                'How long the device may gather changes before it reports them.',
            ),
            F.list('references', 'Properties', [
                ...monitored,
                F.property('propertyIdentifier', 'Property', F.preset(PROPERTY.PRESENT_VALUE)),
                ...B.ArrayIndexFields(),
                ...increment,
                F.flag('timestamped', 'With time stamps'),
            ]),
        ],
    ],
    COV_NOTIFICATION: [
        'Notification',
        '',
        [
            ...sender,
            ...monitored,
            F.list(
                'propertyValues',
                'Values',
                valueRow,
                F.preset([F.RowOf(valueRow), { propertyIdentifier: 111, dataType: 8, value: 'b0000' }]),
            ),
        ],
    ],
    COV_NOTIFICATION_MULTIPLE: [
        'Notification',
        '',
        [...sender, F.list('notifications', 'Values', [...monitored, ...valueRow], { maxItems: 256 })],
    ],
});

const presentValue: More = { defaultParameters: { propertyIdentifier: PROPERTY.PRESENT_VALUE } };
const ofProperty = [SHARED.PROPERTY_REFERENCE, SHARED.ARRAY_INDEX];
const notification: More = {
    crossFieldCheck: form =>
        IsChecked(form.broadcast) && Number(form.subscriberProcessIdentifier) !== 0
            ? 'A broadcast notification must have the process identifier 0.'
            : '',
};

export const pages = Category(COMMAND_CATEGORIES.COV, [
    confirmed(
        ['SendSubscribeCOV', 'Subscribe COV', 'SubscribeCOV'],
        "Asks a device to report whenever an object's value or status changes.",
        [sections.COV_SUBSCRIPTION],
        {
            payloadAdapter: 'covSubscription',
            reply: 'Simple-ACK, then notifications',
        },
    ),
    confirmed(
        ['SendSubscribeCOVProperty', 'Subscribe COV Property', 'SubscribeCOVProperty'],
        'Asks a device to report whenever one property changes.',
        [sections.COV_SUBSCRIPTION, ...ofProperty, sections.COV_INCREMENT],
        {
            ...presentValue,
            payloadAdapter: 'covProperty',
            reply: 'Simple-ACK, then notifications',
        },
    ),
    confirmed(
        ['SendSubscribeCOVPropertyMultiple', 'Subscribe COV Property Multiple', 'SubscribeCOVPropertyMultiple'],
        'Subscribes to several properties at once, or cancels that.',
        [sections.COV_PROPERTY_MULTIPLE],
        {
            reply: 'Simple-ACK, then notifications',
            crossFieldCheck: ({ cancelSubscription, lifetime, maxNotificationDelay }) =>
                !IsChecked(cancelSubscription) && IsNumberText(lifetime) && Number(maxNotificationDelay) >= Number(lifetime)
                    ? 'The longest delay must be shorter than the lifetime.'
                    : '',
        },
    ),
    confirmed(
        ['SendCancelSubscribeCOV', 'Cancel COV Subscription', 'SubscribeCOV'],
        'Ends a subscription to an object.',
        [sections.COV_CANCEL_SUBSCRIPTION],
        {
            payloadAdapter: 'covCancelSubscription',
        },
    ),
    confirmed(
        ['SendCancelSubscribeCOVProperty', 'Cancel COV Property Subscription', 'SubscribeCOVProperty'],
        'Ends a subscription to one property.',
        [sections.COV_CANCEL_SUBSCRIPTION, ...ofProperty],
        {
            ...presentValue,
            payloadAdapter: 'covCancelPropertySubscription',
        },
    ),
    withoutEnvelope(
        ['CovSubscriptions', 'COV Subscriptions', 'SubscribeCOV, SubscribeCOVProperty'],
        'Lists, renews and cancels the subscriptions that this Brindor holds.',
        [],
        {
            customPageComponent: 'CovSubscriptions',
            messageType: 'Confirmed, to each subscribed device',
        },
    ),
    ...bothForms(
        ['COVNotification', 'COV Notification'],
        "Reports an object's values as a subscribed device would.",
        [sections.COV_NOTIFICATION],
        notification,
    ),
    ...bothForms(
        ['COVNotificationMultiple', 'COV Notification Multiple'],
        'Reports the values of several objects in one message.',
        [sections.COV_NOTIFICATION_MULTIPLE],
        notification,
    ),
    unconfirmed(
        ['SendUnsubscribedUnconfirmedCOVNotification', 'Unsubscribed COV Notification', 'UnconfirmedCOVNotification'],
        "Sends the present value of one of this Brindor's own properties, though nobody subscribed.",
        [SHARED.DEVICE_IDENTIFIER, SHARED.OBJECT_IDENTIFIER, SHARED.PROPERTY_REFERENCE],
        {
            ...presentValue,
            payloadAdapter: 'covNotification',
            sendAsFollowsTree: true,
        },
    ),
]);
