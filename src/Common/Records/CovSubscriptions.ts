/** The COV subscriptions that the program has made, as the client window lists them. */

import type { FlagOrText, TaskParameters } from '../Tasks';

/** The `_meta.reference` of a subscribe that renews. */
export const RENEW_REFERENCE = 'cov-renew';

export type CovSubscriptionStatus = 'sent' | 'active' | 'refused' | 'noReply' | 'expired' | 'cancelling';

export interface CovSubscription {
    id: string;
    /** SubscribeCOV or SubscribeCOVProperty. */
    kind: 'object' | 'property';
    networkKey: string;
    subscriberProcessIdentifier: number;
    monitoredObjectType: number;
    monitoredObjectInstance: number;
    monitoredPropertyIdentifier: number | null;
    propertyArrayIndex: number | null;
    covIncrement: number | null;
    issueConfirmedNotifications: boolean;
    /** In seconds; 0 is without end. */
    lifetime: number;
    status: CovSubscriptionStatus;
    /** A sentence about the latest event. */
    detail: string;
    /** ISO 8601. */
    acknowledgedAt: string | null;
    /** Milliseconds since 1970; null while never acknowledged, and without a lifetime. */
    expiresAt: number | null;
    autoRenew: boolean;
    /** A renewal is out and unanswered. */
    renewing: boolean;
    renewals: number;
    notifications: number;
    lastNotificationAt: string | null;
    /** In seconds, as the latest notification gave it. */
    lastTimeRemaining: number | null;
    /** Of the latest subscribe, without `_meta`: renewals and the cancellation are made from them. */
    parameters: TaskParameters;
}

/** No command is answered: the page sees its effect in the next list. */
export type CovSubscriptionsCommand =
    | { command: 'list' | 'cancelAll' }
    | { command: 'renew' | 'cancel' | 'forget'; id: string }
    | { command: 'autoRenew'; id: string; autoRenew: FlagOrText };

/**
 * Whether the device may hold it, so that it is worth cancelling. "noReply" counts: it may be the acknowledgement that was
 * lost. So does "expired" with auto-renew on, since a renewal may have arrived.
 */
export const IsLiveCovSubscription = ({ status, autoRenew }: Pick<CovSubscription, 'status' | 'autoRenew'>): boolean =>
    status === 'sent' || status === 'active' || status === 'noReply' || (status === 'expired' && autoRenew);
