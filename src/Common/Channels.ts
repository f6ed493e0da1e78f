/*
 * Declares the messages between the processes as one typed table. Each row takes two calls: the
 * first, to `sent` or `asked`, stores the name, senders, receivers and any twin as real values,
 * while the second takes only type arguments and so fixes the payload and answer for the compiler
 * alone. Nothing here checks a payload at run time. The queued rows stand in a table of their own,
 * from which `QueuedMessage` is derived, and are then spread into `CHANNELS`, where one row
 * carries that very type. The table has to be built in that order.
 */
import { asked, sent, type RowsOf } from './ChannelRow';
import { LOG_FORWARD_CHANNEL } from './LogLine';
import type { MapPart } from './PropertyMapParts';
import type {
    CloudPushOutcome,
    CloudPushState,
    FeedbackOutcome,
    FileQuestion,
    GenerateReportsResult,
    ReferenceTopic,
    ShownReferenceTopic,
    UpdateCheckResult,
} from './Records/MainProcess';
import type { RunningProcedure } from './ProcedureWords';
import type { CloseQuestion } from './Records/CloseQuestion';
import type { MonitorListData, MonitorListRecord, MovedKeys } from './Records/MonitorList';
import type { CovSubscription, CovSubscriptionsCommand } from './Records/CovSubscriptions';
import type { AnyProgressMessage, ProcedureProgressMessage } from './Records/Procedures';
import type { ScCertificateProgressMessage } from './Records/ScCertificates';
import type { DialogRequest } from './Records/Dialogs';
import type { BrindorState, SetIdentityRequest, VirtualDeviceRequest } from './Records/BrindorState';
import type {
    NetworkConnectedPayload,
    NetworkConnectRequest,
    NetworkDisconnectRequest,
    NetworkStatePayload,
} from './Records/Network';
import type { BACnetInfo } from './Records/BACnetInfo';
import type { BacnetScDiagnostics } from './Records/BacnetSc';
import type { DiscoveryProgress, QueueDiagnosticsSnapshot } from './Records/Discovery';
import type { ActivityLogMessage, BACnetErrorNotice, PublishedReply, RepliesApplied } from './Records/Replies';
import type { NotificationRecord } from './Records/Notifications';
import type { CommandResult, ConfirmedRequestsUpdate, QueueDiagnostics, Task } from './Tasks';

/**
 * Shared by the clear request from the main window and the mirror clear that the client window
 * sends to the main process, so a change here affects both. `undefined` and `{}` are both valid
 * and both name no run; a receiver has to allow for the missing object before it reads
 * `discoveryRunId`.
 */
type QueueClear = { discoveryRunId?: string } | undefined;
/**
 * Either one string or a list of strings, as in `'a'` or `['a', 'b']`, so a receiver has to tell
 * the two forms apart. Reading, setting, incrementing and the batched update all take this type,
 * but `frontend:SetBACnetStats` declares its key as a plain string: a list can't be passed on
 * there as it is. For `stats:Get` the key may also be left out, as may the whole payload.
 */
type StatisticKey = string | readonly string[];
/**
 * Used twice on the way back: the client window reports it to the main process with
 * `broker:MSTPResetObservedMacsResult`, and the main process answers `mstp:ResetObservedMacs` with
 * it. As both steps share the type, the result can be handed on unchanged. `message` is optional
 * whatever `success` says, so a failure may come without a text.
 */
type ResetResult = { success: boolean; message?: string };

/** These also reach the main window from other windows, named in a message to the broker's queue. */
export const QUEUED_CHANNELS = {
    EVENT_FRONTEND_SET_BACNET_INFO: sent('frontend:SetBACnetInfo', ['main'], ['frontend'])<{ info: BACnetInfo }>(),
    EVENT_FRONTEND_BACNET_QUEUE_DIAGNOSTICS: sent('frontend:BACnetQueueDiagnostics', ['main'], ['frontend'])<{
        /**
         * The snapshot sits inside an object, so a receiver reads `diagnostics` first. The answer
         * to `broker:AsyncBACnetQueueDiagnostics` has another type without this wrapper, with the
         * latest discovery progress beside its other fields, so code for one doesn't fit the
         * other.
         */
        diagnostics: QueueDiagnosticsSnapshot;
    }>(),
    EVENT_FRONTEND_DISCOVERY_PROGRESS: sent('frontend:DiscoveryProgress', ['main'], ['frontend'])<{
        /**
         * Required here, unlike `latestDiscoveryProgress` in the answer to
         * `broker:AsyncBACnetQueueDiagnostics`, which has the same type but may be `null`. Code
         * that passes that value on as this message has to deal with the `null` first.
         */
        progress: DiscoveryProgress;
        /**
         * A payload field, not to be confused with the `asked` helper that builds rows.
         * `bacnetClient:DiscoveryProgressGet` takes an optional number of the same name. Since it
         * may be absent, compare it with `undefined`: a plain truth test would take 0 for a
         * missing number.
         */
        asked?: number;
    }>(),
    EVENT_FRONTEND_NOTIFICATION: sent('frontend:Notification', ['main'], ['frontend'])<{
        /**
         * This is a field of the payload, apart from the row's own name `frontend:Notification`.
         * It is a plain string, so the compiler accepts any text and a misspelt name shows only at
         * run time.
         */
        name: string;
        /**
         * On the queue this nests twice, since the payload as a whole becomes the `parameters` of
         * the queued message: `{ action: 'frontend:Notification', parameters: { name, parameters }
         * }`. A reader of the queue that unwraps only once still holds the pair, not this record.
         */
        parameters: NotificationRecord;
    }>(),
    EVENT_FRONTEND_OPEN_DIALOG: sent('frontend:OpenDialog', ['main'], ['frontend'])<DialogRequest>(),
};

/**
 * Turns a row into the message that names it on the queue. The payload type is read back from the
 * parameter of the optional `payload` function, which exists only in the type. Because `Row` is a
 * bare type parameter, a union of rows is handled one row at a time, which keeps each action with
 * its own parameters: the dialog row gives `{ action: 'frontend:OpenDialog'; parameters:
 * DialogRequest }`. Handled as a whole, the union would also let one action go with the parameters
 * of another. Whatever doesn't have the form of a row becomes `never` and drops out.
 */
type Queued<Row> = Row extends { name: infer Name; payload?: (payload: infer Payload) => void }
    ? { action: Name; parameters: Payload }
    : never;
/**
 * A union told apart by `action`, so a test on `action` also narrows `parameters`. It has to come
 * from `QUEUED_CHANNELS` and not from `CHANNELS`: the row `EVENT_BROKER_MESSAGE_QUEUE_PUSH`
 * carries this type, and the type of `CHANNELS` would then depend on itself. A row added to
 * `QUEUED_CHANNELS` becomes a member here and, through the spread, a channel as well, with no
 * further edit in these two tables.
 */
export type QueuedMessage = Queued<RowsOf<typeof QUEUED_CHANNELS>>;

/**
 * Every channel between the processes: its name, who may send on it, who gets it and under which name, and what it carries.
 * The constants of `BrokerNames`, the types of each window's `Link`, the broker's routes and the windows' rights all follow
 * from these rows.
 */
export const CHANNELS = {
    // A window to the client window
    EVENT_BROKER_BACNET_QUEUE_PUSH: sent('broker:BACnetQueuePush', ['frontend', 'monitorListWindow'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH: 'bacnetClient:BACnetQueuePush',
    })<Task>(),
    EVENT_BROKER_BACNET_QUEUE_CLEAR: sent('broker:BACnetQueueClear', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR: 'bacnetClient:BACnetQueueClear',
    })<QueueClear>(),
    /** A request by its id: out of the queue, and not sent again. */
    EVENT_BROKER_BACNET_REQUEST_DROP: sent('broker:BACnetRequestDrop', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BACNET_REQUEST_DROP: 'bacnetClient:BACnetRequestDrop',
    })<string>(),
    EVENT_BROKER_GET_BACNET_INFO: sent('broker:GetBACnetInfo', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_GET_BACNET_INFO: 'bacnetClient:GetBACnetInfo',
    })(),
    EVENT_BROKER_NETWORK_CONNECT: sent('broker:NetworkConnect', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_NETWORK_CONNECT: 'bacnetClient:NetworkConnect',
    })<NetworkConnectRequest>(),
    EVENT_BROKER_NETWORK_DISCONNECT: sent('broker:NetworkDisconnect', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_NETWORK_DISCONNECT: 'bacnetClient:NetworkDisconnect',
    })<NetworkDisconnectRequest>(),
    EVENT_BROKER_BACNET_SC_TEST_CONNECTION: sent('broker:BACnetSCTestConnection', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BACNET_SC_TEST_CONNECTION: 'bacnetClient:BACnetSCTestConnection',
    })<unknown>(),
    EVENT_BROKER_BRINDOR_CONFIG_GET: sent('broker:BrindorConfigGet', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET: 'bacnetClient:BrindorConfigGet',
    })(),
    EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY: sent('broker:BrindorConfigSetIdentity', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY: 'bacnetClient:BrindorConfigSetIdentity',
    })<SetIdentityRequest>(),
    EVENT_BROKER_BRINDOR_CONFIG_RESET: sent('broker:BrindorConfigReset', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BRINDOR_CONFIG_RESET: 'bacnetClient:BrindorConfigReset',
    })(),
    EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE: sent('broker:BrindorVirtualDevice', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE: 'bacnetClient:BrindorVirtualDevice',
    })<VirtualDeviceRequest>(),
    EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL: sent('broker:CovSubscriptionsControl', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL: 'bacnetClient:CovSubscriptionsControl',
    })<CovSubscriptionsCommand>(),
    EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET: sent('bacnetClient:DiscoveryProgressGet', ['frontend'], ['bacnetClient'])<
        { asked?: number } | undefined
    >(),
    EVENT_BROKER_TIME_ZONE: sent('broker:TimeZone', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_TIME_ZONE: 'bacnetClient:TimeZone',
    })<string>(),
    EVENT_BROKER_REPLIES_APPLIED: sent('broker:RepliesApplied', ['frontend'], ['bacnetClient'], {
        EVENT_BACNET_CLIENT_REPLIES_APPLIED: 'bacnetClient:RepliesApplied',
    })<RepliesApplied>(),

    // The client window to the main window
    EVENT_BROKER_RECEIVED_PACKET_AS_JSON: sent('broker:ReceivedPacketAsJSON', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON: 'frontend:ReceivedPacketAsJSON',
    })<PublishedReply>(),
    EVENT_BROKER_ACTIVITY_LOG_MESSAGE: sent('broker:ActivityLogMessage', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE: 'frontend:ActivityLogMessage',
    })<ActivityLogMessage>(),
    EVENT_BROKER_COMMAND_RESULT: sent('broker:CommandResult', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_COMMAND_RESULT: 'frontend:CommandResult',
    })<CommandResult>(),
    EVENT_BROKER_CONFIRMED_REQUESTS_UPDATE: sent('broker:ConfirmedRequestsUpdate', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_CONFIRMED_REQUESTS_UPDATE: 'frontend:ConfirmedRequestsUpdate',
    })<ConfirmedRequestsUpdate>(),
    EVENT_BROKER_SEND_BACNET_ERROR: sent('broker:SendBACnetError', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_SEND_BACNET_ERROR: 'frontend:SendBACnetError',
    })<BACnetErrorNotice | string, { id: string; error: BACnetErrorNotice | string }>(),
    EVENT_BROKER_PROCEDURE_PROGRESS: sent('broker:ProcedureProgress', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_PROCEDURE_PROGRESS: 'frontend:ProcedureProgress',
    })<AnyProgressMessage>(),
    EVENT_BROKER_SC_CERTIFICATE_PROGRESS: sent('broker:SCCertificateProgress', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS: 'frontend:SCCertificateProgress',
    })<ScCertificateProgressMessage>(),
    EVENT_BROKER_COV_SUBSCRIPTIONS: sent('broker:CovSubscriptions', ['bacnetClient'], ['frontend'], {
        EVENT_FRONTEND_COV_SUBSCRIPTIONS: 'frontend:CovSubscriptions',
    })<CovSubscription[]>(),
    EVENT_BROKER_BRINDOR_CONFIG_STATE: sent('broker:BrindorConfigState', ['bacnetClient'], ['frontend'], {
        EVENT_BRINDOR_CONFIG_STATE: 'BrindorConfigState',
    })<BrindorState>(),
    EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED: sent('broker:BACnetClientNetworkConnected', ['bacnetClient'], ['frontend'], {
        EVENT_BACNET_CLIENT_NETWORK_CONNECTED: 'BACnetClientNetworkConnected',
    })<NetworkConnectedPayload>(),
    EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED: sent(
        'broker:BACnetClientNetworkStateChanged',
        ['bacnetClient'],
        ['frontend'],
        { EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED: 'BACnetClientNetworkStateChanged' },
    )<NetworkStatePayload>(),
    EVENT_BROKER_BACNET_SC_DIAGNOSTICS: sent('broker:BACnetSCDiagnostics', ['bacnetClient'], ['frontend'], {
        EVENT_BACNET_SC_DIAGNOSTICS: 'BACnetSCDiagnostics',
    })<BacnetScDiagnostics>(),

    // Between the main window and the monitor list
    EVENT_BROKER_MONITOR_LIST_UPDATE_DATA: sent('broker:MonitorListUpdateData', ['frontend'], ['monitorListWindow'], {
        EVENT_MONITOR_LIST_UPDATE_DATA: 'monitorList:UpdateData',
    })<MonitorListData>(),
    // new values of some objects: unlike a snapshot, it says nothing of the others
    EVENT_BROKER_MONITOR_LIST_UPDATE_VALUES: sent('broker:MonitorListUpdateValues', ['frontend'], ['monitorListWindow'], {
        EVENT_MONITOR_LIST_UPDATE_VALUES: 'monitorList:UpdateValues',
    })<MonitorListData>(),
    // all on the list, also those of other networks, which no snapshot has; comes before the snapshot that follows from it
    EVENT_MONITOR_LIST_UPDATE_KEYS: sent('monitorList:UpdateKeys', ['frontend'], ['monitorListWindow'])<readonly string[]>(),
    // comes before the snapshot that has the new keys
    EVENT_MONITOR_LIST_MOVE_KEYS: sent('monitorList:MoveKeys', ['frontend'], ['monitorListWindow'])<MovedKeys>(),
    EVENT_MONITOR_LIST_UPDATE_HEADERS: sent('monitorList:UpdateHeaders', ['frontend'], ['monitorListWindow'])<
        readonly number[]
    >(),
    EVENT_MONITOR_LIST_UPDATE_POLLING_RATE: sent('monitorList:UpdatePollingRate', ['frontend'], ['monitorListWindow'])<number>(),
    EVENT_BROKER_MONITOR_LIST_CLEAR: sent('broker:MonitorListClear', ['monitorListWindow'], ['frontend', 'monitorListWindow'], {
        EVENT_MONITOR_LIST_CLEAR: 'monitorList:Clear',
    })(),
    EVENT_BROKER_MONITOR_LIST_REFRESH: sent('broker:MonitorListRefresh', ['monitorListWindow'], ['frontend'], {
        EVENT_MONITOR_LIST_REFRESH: 'monitorList:Refresh',
    })(),
    EVENT_MONITOR_LIST_REMOVE_ITEM: sent('monitorList:RemoveItem', ['monitorListWindow'], ['frontend'])<string>(),
    EVENT_MONITOR_LIST_UPDATE_SETTINGS: sent('monitorList:UpdateSettings', ['monitorListWindow'], ['frontend'])<
        Partial<Pick<MonitorListRecord, 'pollingRate' | 'userHeadingKeys'>>
    >(),
    EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT: sent('monitorList:NavigateToObject', ['monitorListWindow'], ['frontend'])<string>(),
    EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE: sent('monitorList:NavigateToDevice', ['monitorListWindow'], ['frontend'])<string>(),
    // the main window asks for it, and hears when it has been opened
    EVENT_MONITOR_LIST_OPEN_WINDOW: sent('monitorList:OpenWindow', ['frontend', 'main'], ['main', 'frontend'])<
        { background?: boolean } | undefined
    >(),
    // the monitor list asks for it, and the main window hears of it
    EVENT_MONITOR_LIST_CLOSE_WINDOW: sent('monitorList:CloseWindow', ['monitorListWindow', 'main'], ['main', 'frontend'])(),

    // To the broker itself
    EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH: sent('broker:BACnetQueueMirrorPush', ['bacnetClient'], ['main'])<Task>(),
    EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE: sent('broker:BACnetQueueMirrorRemove', ['bacnetClient'], ['main'])<Task>(),
    EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR: sent('broker:BACnetQueueMirrorClear', ['bacnetClient'], ['main'])<QueueClear>(),
    EVENT_BROKER_MESSAGE_QUEUE_PUSH: sent('broker:MessageQueuePush', ['bacnetClient', 'frontend'], ['main'])<QueuedMessage>(),
    EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH: asked('broker:AsyncBACnetQueueLength', ['frontend'])<void, number>(),
    EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS: asked('broker:AsyncBACnetQueueDiagnostics', ['frontend'])<
        void,
        QueueDiagnostics & { latestDiscoveryProgress: DiscoveryProgress | null }
    >(),
    EVENT_BROKER_GET_COV_SUBSCRIPTIONS: asked('broker:GetCovSubscriptions', ['frontend'])<void, CovSubscription[]>(),
    EVENT_BROKER_GET_RUNNING_PROCEDURES: asked('broker:GetRunningProcedures', ['frontend'])<void, RunningProcedure[]>(),
    EVENT_BROKER_GET_PROCEDURE_PROGRESS: asked('broker:GetProcedureProgress', ['frontend'])<void, ProcedureProgressMessage[]>(),
    EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS: asked('broker:GetSCCertificateProgress', ['frontend'])<
        void,
        ScCertificateProgressMessage[]
    >(),

    // Statistics
    EVENT_STATS_GET: asked('stats:Get', ['bacnetClient', 'frontend'])<{ key?: StatisticKey } | undefined, unknown>(),
    EVENT_STATS_GET_KEYS: asked('stats:GetKeys', ['bacnetClient'])<void, string[]>(),
    EVENT_STATS_SET: asked('stats:Set', ['bacnetClient'])<{ key: StatisticKey; value: unknown }, unknown>(),
    EVENT_STATS_INCREMENT: asked('stats:Increment', ['bacnetClient'])<{ key: StatisticKey; value?: number }, number | false>(),
    EVENT_STATS_UPDATE: sent('stats:Update', ['bacnetClient'], ['main'])<{
        /**
         * Unlike `stats:Set`, which is a request for one key, this message takes many keys at once
         * and brings no answer. Both lists are required, so a sender with nothing to set passes an
         * empty one. The payload gives no order between the two lists: a key that stands in both
         * leaves open which change comes first. `value` is `unknown`, so a receiver has to check
         * it before use.
         */
        set: { key: StatisticKey; value: unknown }[];
        /**
         * The amount is required here, whereas `stats:Increment` lets it be left out, so a batch
         * has to spell out even a step of 1. Three single steps of one key can travel as one entry
         * with the value 3. The sender doesn't learn the outcome, while `stats:Increment` answers
         * with a number or `false`.
         */
        increment: { key: StatisticKey; value: number }[];
    }>(),
    EVENT_STATS_CLEAR: sent('stats:Clear', ['bacnetClient'], ['main'])(),
    EVENT_FRONTEND_SET_BACNET_STATS: sent('frontend:SetBACnetStats', ['main'], ['frontend'])<{ key: string; value: unknown }>(),

    // The main window asks the main process, which asks the client window and waits for its result
    EVENT_MSTP_RESET_OBSERVED_MACS: asked('mstp:ResetObservedMacs', ['frontend'])<void, ResetResult>(),
    EVENT_BACNET_CLIENT_MSTP_RESET_OBSERVED_MACS: sent('bacnetClient:MSTPResetObservedMacs', ['main'], ['bacnetClient'])(),
    EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT: sent(
        'broker:MSTPResetObservedMacsResult',
        ['bacnetClient'],
        ['main'],
    )<ResetResult>(),

    // Start and end
    EVENT_MAIN_WINDOW_READY: sent('main:window-ready', ['frontend', 'bacnetClient', 'monitorListWindow'], ['main'])<
        'frontend-window' | 'bacnet-client' | 'monitorList'
    >(),
    EVENT_BACNET_CLIENT_READY: sent('bacnetClient:Ready', ['bacnetClient'], ['main'])(),
    EVENT_BACNET_CLIENT_STARTUP_ERROR: sent('bacnetClient:StartupError', ['bacnetClient'], ['main'])<{
        /**
         * The one field that is required, so a receiver can show or log it even when the others
         * are absent. All four are strings: a sender that caught an `Error` has to take it apart
         * instead of sending the object.
         */
        message: string;
        /**
         * Optional, since JavaScript can throw values that aren't errors and have no stack.
         */
        stack?: string;
        error?: string;
        /**
         * Free text rather than a fixed set of words, so the compiler won't notice a misspelt
         * phase, and a receiver that compares it needs a branch for the unknown ones.
         */
        phase?: string;
    }>(),
    EVENT_BACNET_CLIENT_APP_CLOSING: sent('bacnetClient:AppClosing', ['main'], ['bacnetClient'])(),
    EVENT_BACNET_CLIENT_APP_CLOSED: sent('bacnetClient:AppClosed', ['bacnetClient'], ['main'])(),
    EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK: sent('frontend:ShowCloseFeedback', ['main'], ['frontend'])<CloseQuestion>(),
    EVENT_MAIN_CLOSE_FEEDBACK_RESULT: sent('main:CloseFeedbackResult', ['frontend'], ['main'])<{
        /**
         * The reply to `frontend:ShowCloseFeedback`. `asked` only builds requests to the main
         * process, so a question in the other direction takes two one-way rows, and the main
         * process has to listen for this message instead of awaiting an answer. The same pattern
         * serves the questions about losses and the reset of the observed MACs.
         */
        action: 'exit' | 'cancel';
        /**
         * Not tied to `action` by the type: it may be missing on an exit and present on a cancel.
         * An empty string is allowed too and differs from a missing reason.
         */
        reason?: string;
    }>(),
    // What the user would lose by the close: a sentence for each thing
    EVENT_FRONTEND_GET_LOSSES: sent('frontend:GetLosses', ['main'], ['frontend'])(),
    EVENT_MONITOR_LIST_GET_LOSSES: sent('monitorList:GetLosses', ['main'], ['monitorListWindow'])(),
    EVENT_MAIN_LOSSES: sent('main:Losses', ['frontend', 'monitorListWindow'], ['main'])<string[]>(),
    EVENT_FRONTEND_APP_CLOSING: sent('frontend:AppClosing', ['main'], ['frontend'])(),
    EVENT_FRONTEND_APP_CLOSED: sent('frontend:AppClosed', ['frontend'], ['main'])(),

    // The main process's own
    ...QUEUED_CHANNELS,
    EVENT_BACNET_CLIENT_BACNET_QUEUE_GET_DIAGNOSTICS: sent(
        'bacnetClient:BACnetQueueGetDiagnostics',
        ['main'],
        ['bacnetClient'],
    )<unknown>(),
    EVENT_FRONTEND_BACNET_CLIENT_STOPPED: sent('frontend:BACnetClientStopped', ['main'], ['frontend'])(),
    EVENT_FRONTEND_CLEAR_NETWORK_TREE: sent('frontend:ClearNetworkTree', ['main'], ['frontend'])(),
    EVENT_FRONTEND_EXPORT: sent('frontend:Export', ['main'], ['frontend'])<string>(),
    EVENT_FRONTEND_GENERATE_REPORTS: sent('frontend:generateReports', ['main'], ['frontend'])<GenerateReportsResult>(),

    // What the windows ask of the main process
    LOG_FORWARD_CHANNEL: sent(LOG_FORWARD_CHANNEL, ['frontend', 'bacnetClient', 'monitorListWindow'], ['main'])<unknown>(),
    EVENT_MAIN_OPEN_WINDOW: sent('main:openWindow', ['frontend'], ['main'])<'monitorList'>(),
    EVENT_MAIN_OPEN_WEB: sent('main:OpenWeb', ['frontend'], ['main'])<string>(),
    EVENT_MAIN_OPEN_DOCUMENTS: sent('main:openDocuments', ['frontend'], ['main'])<unknown>(),
    EVENT_MAIN_OPEN_DIALOG: sent('main:OpenDialog', ['frontend', 'monitorListWindow'], ['main'])<string>(),
    EVENT_MAIN_SELECT_FILE: asked('main:SelectFile', ['frontend'])<FileQuestion & { folder?: boolean }, string>(),
    EVENT_MAIN_SAVE_FILE: asked('main:SaveFile', ['frontend', 'monitorListWindow'])<FileQuestion, string>(),
    EVENT_MAIN_REVEAL_SAVED_FILE: asked('main:RevealSavedFile', ['frontend'])<string, void>(),
    EVENT_MAIN_GENERATE_REPORTS: asked('main:generateReports', ['frontend'])<MapPart, void>(),
    EVENT_MAIN_EXPORT: asked('main:Export', ['frontend'])<MapPart & { path: string }, void>(),
    EVENT_MAIN_SUBMIT_FEEDBACK: asked('main:SubmitFeedback', ['frontend'])<unknown, FeedbackOutcome>(),
    EVENT_MAIN_CHECK_FOR_UPDATES: asked('main:CheckForUpdates', ['frontend'])<void, UpdateCheckResult | { error: string }>(),

    // Cloud push
    EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE: asked('main:PushToCloudGetState', ['frontend', 'monitorListWindow'])<
        void,
        CloudPushState
    >(),
    EVENT_MAIN_PUSH_TO_CLOUD_REGISTER_ANONYMOUS: asked('main:PushToCloudRegisterAnonymous', ['frontend'])<
        string,
        CloudPushOutcome
    >(),
    EVENT_MAIN_PUSH_TO_CLOUD_CREATE_AUTH_SITE: asked('main:PushToCloudCreateAuthSite', ['frontend'])<string, CloudPushOutcome>(),
    EVENT_MAIN_PUSH_TO_CLOUD_LOGIN: asked('main:PushToCloudLogin', ['frontend'])<void, CloudPushOutcome>(),
    EVENT_MAIN_PUSH_TO_CLOUD_LOGOUT: asked('main:PushToCloudLogout', ['frontend'])<void, CloudPushOutcome>(),
    EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE: asked('main:PushToCloudSelectSite', ['frontend'])<string | null, CloudPushOutcome>(),
    EVENT_MAIN_PUSH_TO_CLOUD_REFRESH_REMOTE_SITES: asked('main:PushToCloudRefreshRemoteSites', ['frontend'])<
        void,
        CloudPushOutcome
    >(),
    EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED: asked('main:PushToCloudSetEnabled', ['frontend'])<boolean, CloudPushOutcome>(),
    EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY: sent('main:PushToCloudToggleKey', ['frontend', 'monitorListWindow'], ['main'])<{
        /**
         * Names the one entry that the change is about, whereas `main:PushToCloudSetEnabled`
         * carries a bare boolean and no key. As a plain string it isn't checked by the compiler,
         * so any other text passed by mistake goes through.
         */
        networkKey: string;
        /**
         * The state wanted, not an order to flip the present one, although the channel speaks of a
         * toggle: sending `true` twice asks for the same thing twice. The sender therefore has to
         * work out the new value itself. No answer comes back on this channel;
         * `frontend:PushToCloudState` is the row that carries the push state to both windows that
         * may send this.
         */
        enabled: boolean;
    }>(),
    EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE: sent(
        'main:PushToCloudOpenCloudSite',
        ['frontend', 'monitorListWindow'],
        ['main'],
    )(),
    EVENT_FRONTEND_PUSH_TO_CLOUD_STATE: sent(
        'frontend:PushToCloudState',
        ['main'],
        ['frontend', 'monitorListWindow'],
    )<CloudPushState>(),

    // Reference guide
    EVENT_REFERENCE_GUIDE_OPEN: sent('referenceGuide:Open', ['frontend'], ['main'])<ReferenceTopic | null>(),
    EVENT_REFERENCE_GUIDE_SHOW_TOPIC: sent('referenceGuide:ShowTopic', ['main'], ['referenceGuide'])<ShownReferenceTopic>(),
    EVENT_REFERENCE_GUIDE_READY: sent('referenceGuide:Ready', ['referenceGuide'], ['main'])(),
    EVENT_REFERENCE_GUIDE_FOCUS_BRINDOR: sent('referenceGuide:FocusBrindor', ['referenceGuide'], ['main'])(),
    EVENT_REFERENCE_GUIDE_LOG: sent('referenceGuide:Log', ['referenceGuide'], ['main'])<{ level: string; message: string }>(),
};
