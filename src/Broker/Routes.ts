/*
 * Maps the channel a message arrives on to the channel it leaves on, so that forwarding is a table
 * lookup and needs no branch per message. In CLIENT_ROUTES and FRONTEND_ROUTES the destination is
 * the same for the whole table, so an entry is just the outgoing name. MONITOR_LIST_RELAYS serves
 * both directions, so its entries also name their target windows. A channel without an entry gives
 * undefined at run time, whatever the Record type suggests. The discovery progress request keeps
 * its name on the way through; the other client routes change theirs.
 */
import { BrokerNames } from '../Common/BrokerNames';
import type { BrokerWindows } from './Types';

/** What the other windows ask of the client window: by the channel it comes on, the one it goes on with. */
export const CLIENT_ROUTES: Record<string, string> = {
    [BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH]: BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH,
    [BrokerNames.EVENT_BROKER_BACNET_QUEUE_CLEAR]: BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR,
    [BrokerNames.EVENT_BROKER_GET_BACNET_INFO]: BrokerNames.EVENT_BACNET_CLIENT_GET_BACNET_INFO,
    [BrokerNames.EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET]: BrokerNames.EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET,
    [BrokerNames.EVENT_BROKER_NETWORK_CONNECT]: BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECT,
    [BrokerNames.EVENT_BROKER_NETWORK_DISCONNECT]: BrokerNames.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT,
    [BrokerNames.EVENT_BROKER_BACNET_SC_TEST_CONNECTION]: BrokerNames.EVENT_BACNET_CLIENT_BACNET_SC_TEST_CONNECTION,
    [BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_GET]: BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET,
    [BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY]: BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY,
    [BrokerNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE]: BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE,
    [BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL]: BrokerNames.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL,
};

/** What the client window tells the main window. */
export const FRONTEND_ROUTES: Record<string, string> = {
    [BrokerNames.EVENT_BROKER_RECEIVED_PACKET_AS_JSON]: BrokerNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON,
    [BrokerNames.EVENT_BROKER_ACTIVITY_LOG_MESSAGE]: BrokerNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE,
    [BrokerNames.EVENT_BROKER_COMMAND_RESULT]: BrokerNames.EVENT_FRONTEND_COMMAND_RESULT,
    [BrokerNames.EVENT_BROKER_CONFIRMED_REQUESTS_UPDATE]: BrokerNames.EVENT_FRONTEND_CONFIRMED_REQUESTS_UPDATE,
    [BrokerNames.EVENT_BROKER_SEND_BACNET_ERROR]: BrokerNames.EVENT_FRONTEND_SEND_BACNET_ERROR,
    [BrokerNames.EVENT_BROKER_PROCEDURE_PROGRESS]: BrokerNames.EVENT_FRONTEND_PROCEDURE_PROGRESS,
    [BrokerNames.EVENT_BROKER_SC_CERTIFICATE_PROGRESS]: BrokerNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS,
    [BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS]: BrokerNames.EVENT_FRONTEND_COV_SUBSCRIPTIONS,
    [BrokerNames.EVENT_BROKER_BRINDOR_CONFIG_STATE]: BrokerNames.EVENT_BRINDOR_CONFIG_STATE,
    [BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED]: BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECTED,
    [BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED]: BrokerNames.EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED,
    [BrokerNames.EVENT_BROKER_BACNET_SC_DIAGNOSTICS]: BrokerNames.EVENT_BACNET_SC_DIAGNOSTICS,
};

/**
 * Needed because this table has no single destination. A clear request, for instance, goes to both
 * the main window and the monitor list, while a refresh goes to the main window alone.
 */
interface Relay {
    /**
     * May equal the key: the headers, remove, settings and navigate messages go on under the name
     * they came with.
     */
    sentAs: string;
    /**
     * Names of fields in BrokerWindows, not the windows themselves. These fields are optional, so
     * looking one up can give undefined when that window isn't there. With keyof, the compiler
     * rejects a misspelled name.
     */
    to: readonly (keyof BrokerWindows)[];
}

/** What the main window and the monitor list tell each other. */
export const MONITOR_LIST_RELAYS: Record<string, Relay> = {
    [BrokerNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_UPDATE_DATA,
        to: ['monitorListWindow'],
    },
    [BrokerNames.EVENT_MONITOR_LIST_UPDATE_HEADERS]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_UPDATE_HEADERS,
        to: ['monitorListWindow'],
    },
    [BrokerNames.EVENT_BROKER_MONITOR_LIST_CLEAR]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_CLEAR,
        to: ['frontend', 'monitorListWindow'],
    },
    [BrokerNames.EVENT_BROKER_MONITOR_LIST_REFRESH]: { sentAs: BrokerNames.EVENT_MONITOR_LIST_REFRESH, to: ['frontend'] },
    [BrokerNames.EVENT_MONITOR_LIST_REMOVE_ITEM]: { sentAs: BrokerNames.EVENT_MONITOR_LIST_REMOVE_ITEM, to: ['frontend'] },
    [BrokerNames.EVENT_MONITOR_LIST_UPDATE_SETTINGS]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_UPDATE_SETTINGS,
        to: ['frontend'],
    },
    [BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT,
        to: ['frontend'],
    },
    [BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE]: {
        sentAs: BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE,
        to: ['frontend'],
    },
};
