/*
 * Turns the parameters of a subscribe, renewal or cancel task into one normalised set of terms,
 * with an id that is the same for all three. CovRequestOf picks the kind and purpose from the
 * task's action, then has TermsOf read the parameters. CovList finds its entry by that id, so a
 * reply or timeout reaches the subscription its request was about.
 */
import { BrokerNames as Names } from '../../../Common/BrokerNames';
import type { CovSubscription } from '../../../Common/Records/CovSubscriptions';
import { RENEW_REFERENCE } from '../../../Common/Records/CovSubscriptions';
import type { RequestData } from '../../../Common/Records/Replies';
import { IsFiniteNumber, IsFlagSet } from '../../../Common/taskParameters';
import type { TaskParameters } from '../../../Common/Tasks';
import { GetStationKey } from '../../scheduling/Stations';

export const COV_ACTIONS = {
    object: {
        subscribe: Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV,
        cancel: Names.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV,
    },
    property: {
        subscribe: Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY,
        cancel: Names.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV_PROPERTY,
    },
} as const;
const KINDS = ['object', 'property'] as const;

/** What a subscribe asks for. */
export type CovTerms = ReturnType<typeof TermsOf>;

export interface CovRequest {
    purpose: 'subscribe' | 'renewal' | 'cancel';
    terms: CovTerms;
}

const numberOf = (value: unknown) => (IsFiniteNumber(value) ? Number(value) : null);

export function TermsOf(kind: CovSubscription['kind'], given: TaskParameters) {
    const { networkKey } = given;
    // Null for an object subscription even when a value is given, and for a property one whose
    // flag is unset.
    const ofProperty = (value: unknown, isUsed: unknown) => (kind === 'property' && IsFlagSet(isUsed) ? numberOf(value) : null);
    const process = numberOf(given.subscriberProcessIdentifier) ?? 0;
    const type = numberOf(given.monitoredObjectType) ?? 0;
    const instance = numberOf(given.monitoredObjectInstance) ?? 0;
    const property = ofProperty(given.monitoredPropertyIdentifier, true);
    const index = ofProperty(given.propertyArrayIndex, given.usePropertyArrayIndex);

    // What makes two requests one subscription for the device (clauses 13.14 and 13.15), whether or not they name its instance.
    const identity = [GetStationKey(networkKey) || networkKey, process, `${type}:${instance}`];
    // Property 85 with index 2 ends the id in "property:85[2]". Index 0 still gets its brackets,
    // so it differs from no index.
    if (kind === 'property') identity.push(`property:${property ?? 0}${index === null ? '' : `[${index}]`}`);
    // A copy, since the delete below would otherwise strip the caller's own task of its renewal
    // mark.
    const parameters = { ...given };
    delete parameters._meta;
    return {
        id: identity.join('|'),
        kind,
        networkKey,
        subscriberProcessIdentifier: process,
        monitoredObjectType: type,
        monitoredObjectInstance: instance,
        monitoredPropertyIdentifier: property,
        propertyArrayIndex: index,
        covIncrement: ofProperty(given.covIncrement, given.useCovIncrement),
        issueConfirmedNotifications: IsFlagSet(given.issueConfirmedNotifications),
        lifetime: numberOf(given.lifetime) ?? 0,
        parameters,
    };
}

/** Undefined for a task of any other action. */
export function CovRequestOf({ action, parameters }: RequestData): CovRequest | undefined {
    const kind = KINDS.find(each => action === COV_ACTIONS[each].subscribe || action === COV_ACTIONS[each].cancel);
    if (!kind || !parameters) return undefined;
    // A renewal goes out under the subscribe action, so only this reference tells them apart. It
    // must be read from the task, as the terms no longer carry it.
    const subscribing = parameters._meta?.reference === RENEW_REFERENCE ? 'renewal' : 'subscribe';
    return { purpose: action === COV_ACTIONS[kind].cancel ? 'cancel' : subscribing, terms: TermsOf(kind, parameters) };
}
