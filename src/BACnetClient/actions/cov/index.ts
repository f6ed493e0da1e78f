import type { ActionTable } from '../../contracts';
import * as notifications from './Notifications';
import * as subscriptions from './Subscriptions';

export const covActions = {
    'bacnetClient:SendConfirmedCOVNotification': notifications.SendConfirmedCOVNotification,
    'bacnetClient:SendUnconfirmedCOVNotification': notifications.SendUnconfirmedCOVNotification,
    'bacnetClient:SendConfirmedCOVNotificationMultiple': notifications.SendConfirmedCOVNotificationMultiple,
    'bacnetClient:SendUnconfirmedCOVNotificationMultiple': notifications.SendUnconfirmedCOVNotificationMultiple,
    'bacnetClient:SendUnsubscribedUnconfirmedCOVNotification': notifications.SendUnsubscribedUnconfirmedCOVNotification,
    'bacnetClient:SendSubscribeCOV': subscriptions.SendSubscribeCOV,
    'bacnetClient:SendCancelSubscribeCOV': subscriptions.SendCancelSubscribeCOV,
    'bacnetClient:SendSubscribeCOVProperty': subscriptions.SendSubscribeCOVProperty,
    'bacnetClient:SendCancelSubscribeCOVProperty': subscriptions.SendCancelSubscribeCOVProperty,
    'bacnetClient:SendSubscribeCOVPropertyMultiple': subscriptions.SendSubscribeCOVPropertyMultiple,
} satisfies ActionTable;
