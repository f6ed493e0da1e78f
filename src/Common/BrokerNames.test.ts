/*
 * Checks every value in `BrokerNames` against a naming rule instead of against a second full list.
 * `valueOf` works out a value from the spelling of its constant, `exceptions` overrides it where
 * the two differ, and the test compares the whole object at once. A new constant whose value
 * breaks the rule fails here until it has an entry in `exceptions`.
 */
import { describe, expect, it } from 'vitest';
import { BrokerNames } from './BrokerNames';

/**
 * The order matters: `find` takes the first match and `EVENT_` begins all the other entries, so it
 * has to stay last.
 */
const families = [
    ['EVENT_BROKER_', 'broker:'],
    ['EVENT_BACNET_CLIENT_', 'bacnetClient:'],
    ['EVENT_FRONTEND_', 'frontend:'],
    ['EVENT_MAIN_', 'main:'],
    ['EVENT_MONITOR_LIST_', 'monitorList:'],
    ['EVENT_STATS_', 'stats:'],
    ['EVENT_REFERENCE_GUIDE_', 'referenceGuide:'],
    ['EVENT_MSTP_', 'mstp:'],
    ['EVENT_', ''],
] as const;

/**
 * Keyed by the upper-case form found in the constants, so `BACNET` gives `BACnet`.
 */
const abbreviations = new Map(['BACnet', 'SC', 'UTC', 'JSON', 'BBMD', 'COV', 'MSTP'].map(word => [word.toUpperCase(), word]));

/** The values that don't follow from their constant. */
const exceptions: Partial<Record<keyof typeof BrokerNames, string>> = {
    EVENT_BACNET_CLIENT_NETWORK_CONNECTED: 'BACnetClientNetworkConnected',
    EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED: 'BACnetClientNetworkStateChanged',
    EVENT_BROKER_COV_SUBSCRIPTIONS: 'broker:CovSubscriptions',
    EVENT_BROKER_GET_COV_SUBSCRIPTIONS: 'broker:GetCovSubscriptions',
    EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL: 'broker:CovSubscriptionsControl',
    EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL: 'bacnetClient:CovSubscriptionsControl',
    EVENT_FRONTEND_COV_SUBSCRIPTIONS: 'frontend:CovSubscriptions',
    EVENT_FRONTEND_GENERATE_REPORTS: 'frontend:generateReports',
    EVENT_MAIN_GENERATE_REPORTS: 'main:generateReports',
    EVENT_MAIN_OPEN_DOCUMENTS: 'main:openDocuments',
    EVENT_MAIN_OPEN_WINDOW: 'main:openWindow',
    EVENT_MAIN_WINDOW_READY: 'main:window-ready',
    LOG_FORWARD_CHANNEL: 'logging:forward-line',
};

/**
 * `EVENT_BROKER_BACNET_QUEUE_PUSH` loses `EVENT_BROKER_`, splits into BACNET, QUEUE and PUSH, and
 * becomes `broker:BACnetQueuePush`.
 */
function valueOf(constant: string): string {
    // The `!` holds only for constants that begin with `EVENT_`; `LOG_FORWARD_CHANNEL` never gets
    // here, because its exception comes first.
    const [start, prefix] = families.find(([family]) => constant.startsWith(family))!;
    const message = constant.slice(start.length).split('_');
    return prefix + message.map(word => abbreviations.get(word) ?? word[0] + word.slice(1).toLowerCase()).join('');
}

describe('BrokerNames', () => {
    it('gives every constant its own value, which peers and saved test sequences know', () => {
        const constants = Object.keys(BrokerNames) as (keyof typeof BrokerNames)[];
        expect(BrokerNames).toEqual(Object.fromEntries(constants.map(name => [name, exceptions[name] ?? valueOf(name)])));
        // A repeated value would make the set smaller than the list of constants.
        expect(new Set(Object.values(BrokerNames)).size).toBe(constants.length);
    });
});
