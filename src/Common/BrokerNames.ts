/**
 * The name of every message channel between the processes, and of every task action of the client window.
 * Saved test sequences hold the actions' values: a value, once shipped, stays.
 */

/** What a queued task can ask of the client window. */
const taskActions = {
    // Discovery and property access
    EVENT_BACNET_CLIENT_SEND_WHO_IS: 'bacnetClient:SendWhoIs',
    EVENT_BACNET_CLIENT_DISCOVER_DEVICES: 'bacnetClient:DiscoverDevices',
    EVENT_BACNET_CLIENT_DISCOVER_OBJECTS: 'bacnetClient:DiscoverObjects',
    EVENT_BACNET_CLIENT_CLEAR_DISCOVERY_CACHE: 'bacnetClient:ClearDiscoveryCache',
    EVENT_BACNET_CLIENT_SEND_READ_PROPERTY: 'bacnetClient:SendReadProperty',
    EVENT_BACNET_CLIENT_SEND_READ_PROPERTY_MULTIPLE: 'bacnetClient:SendReadPropertyMultiple',
    EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY: 'bacnetClient:SendWriteProperty',
    EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_MULTIPLE: 'bacnetClient:SendWritePropertyMultiple',
    EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_CONSTRUCTED: 'bacnetClient:SendWritePropertyConstructed',
    EVENT_BACNET_CLIENT_SEND_READ_PROPERTY_ASYNC: 'bacnetClient:SendReadPropertyAsync',
    EVENT_BACNET_CLIENT_SEND_READ_PROPERTY_SINGLE_ASYNC: 'bacnetClient:SendReadPropertySingleAsync',
    EVENT_BACNET_CLIENT_SEND_READ_PROPERTY_MULTIPLE_ASYNC: 'bacnetClient:SendReadPropertyMultipleAsync',
    EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_ASYNC: 'bacnetClient:SendWritePropertyAsync',
    EVENT_BACNET_CLIENT_SEND_READ_RANGE: 'bacnetClient:SendReadRange',
    EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_POSITION: 'bacnetClient:SendReadRangeWithPosition',
    EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_SEQUENCE_NUMBER: 'bacnetClient:SendReadRangeWithSequenceNumber',
    EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_TIME: 'bacnetClient:SendReadRangeWithTime',
    EVENT_BACNET_CLIENT_SEND_WHO_HAS_WITH_OBJECT_IDENTIFIER: 'bacnetClient:SendWhoHasWithObjectIdentifier',
    EVENT_BACNET_CLIENT_SEND_WHO_HAS_WITH_OBJECT_NAME: 'bacnetClient:SendWhoHasWithObjectName',
    EVENT_BACNET_CLIENT_SEND_I_AM: 'bacnetClient:SendIAm',
    EVENT_BACNET_CLIENT_SEND_I_HAVE: 'bacnetClient:SendIHave',
    EVENT_BACNET_CLIENT_SEND_WHO_AM_I: 'bacnetClient:SendWhoAmI',
    EVENT_BACNET_CLIENT_SEND_YOU_ARE: 'bacnetClient:SendYouAre',

    // COV, alarms, events, objects, lists, files and groups
    EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV: 'bacnetClient:SendSubscribeCOV',
    EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV: 'bacnetClient:SendCancelSubscribeCOV',
    EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY: 'bacnetClient:SendSubscribeCOVProperty',
    EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV_PROPERTY: 'bacnetClient:SendCancelSubscribeCOVProperty',
    EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY_MULTIPLE: 'bacnetClient:SendSubscribeCOVPropertyMultiple',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_COV_NOTIFICATION: 'bacnetClient:SendConfirmedCOVNotification',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_COV_NOTIFICATION: 'bacnetClient:SendUnconfirmedCOVNotification',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_COV_NOTIFICATION_MULTIPLE: 'bacnetClient:SendConfirmedCOVNotificationMultiple',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_COV_NOTIFICATION_MULTIPLE: 'bacnetClient:SendUnconfirmedCOVNotificationMultiple',
    EVENT_BACNET_CLIENT_SEND_UNSUBSCRIBED_UNCONFIRMED_COV_NOTIFICATION: 'bacnetClient:SendUnsubscribedUnconfirmedCOVNotification',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_EVENT_NOTIFICATION: 'bacnetClient:SendConfirmedEventNotification',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_EVENT_NOTIFICATION: 'bacnetClient:SendUnconfirmedEventNotification',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_AUDIT_NOTIFICATION: 'bacnetClient:SendConfirmedAuditNotification',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_AUDIT_NOTIFICATION: 'bacnetClient:SendUnconfirmedAuditNotification',
    EVENT_BACNET_CLIENT_SEND_ACKNOWLEDGE_ALARM: 'bacnetClient:SendAcknowledgeAlarm',
    EVENT_BACNET_CLIENT_SEND_GET_ALARM_SUMMARY: 'bacnetClient:SendGetAlarmSummary',
    EVENT_BACNET_CLIENT_SEND_GET_ENROLLMENT_SUMMARY: 'bacnetClient:SendGetEnrollmentSummary',
    EVENT_BACNET_CLIENT_SEND_GET_EVENT_INFORMATION: 'bacnetClient:SendGetEventInformation',
    EVENT_BACNET_CLIENT_SEND_LIFE_SAFETY_OPERATION: 'bacnetClient:SendLifeSafetyOperation',
    EVENT_BACNET_CLIENT_SEND_AUDIT_LOG_QUERY: 'bacnetClient:SendAuditLogQuery',
    EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_TYPE: 'bacnetClient:SendCreateObjectByType',
    EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_IDENTIFIER: 'bacnetClient:SendCreateObjectByIdentifier',
    EVENT_BACNET_CLIENT_SEND_DELETE_OBJECT: 'bacnetClient:SendDeleteObject',
    EVENT_BACNET_CLIENT_SEND_ADD_LIST_ELEMENT: 'bacnetClient:SendAddListElement',
    EVENT_BACNET_CLIENT_SEND_REMOVE_LIST_ELEMENT: 'bacnetClient:SendRemoveListElement',
    EVENT_BACNET_CLIENT_SEND_WRITE_GROUP: 'bacnetClient:SendWriteGroup',
    EVENT_BACNET_CLIENT_SEND_ATOMIC_READ_FILE: 'bacnetClient:SendAtomicReadFile',
    EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE: 'bacnetClient:SendAtomicWriteFile',

    // Device management
    EVENT_BACNET_CLIENT_SEND_TIME_SYNCHRONIZATION: 'bacnetClient:SendTimeSynchronization',
    EVENT_BACNET_CLIENT_SEND_UTC_TIME_SYNCHRONIZATION: 'bacnetClient:SendUTCTimeSynchronization',
    EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE: 'bacnetClient:SendReinitializeDevice',
    EVENT_BACNET_CLIENT_SEND_DEVICE_COMMUNICATION_CONTROL: 'bacnetClient:SendDeviceCommunicationControl',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_TEXT_MESSAGE: 'bacnetClient:SendConfirmedTextMessage',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_TEXT_MESSAGE: 'bacnetClient:SendUnconfirmedTextMessage',
    EVENT_BACNET_CLIENT_SEND_CONFIRMED_PRIVATE_TRANSFER: 'bacnetClient:SendConfirmedPrivateTransfer',
    EVENT_BACNET_CLIENT_SEND_UNCONFIRMED_PRIVATE_TRANSFER: 'bacnetClient:SendUnconfirmedPrivateTransfer',

    // Raw sends and the network layer
    EVENT_BACNET_CLIENT_SEND_RAW_CONFIRMED_REQUEST: 'bacnetClient:SendRawConfirmedRequest',
    EVENT_BACNET_CLIENT_SEND_RAW_UNCONFIRMED_REQUEST: 'bacnetClient:SendRawUnconfirmedRequest',
    EVENT_BACNET_CLIENT_SEND_RAW_NETWORK_MESSAGE: 'bacnetClient:SendRawNetworkMessage',
    EVENT_BACNET_CLIENT_SEND_WHO_IS_ROUTER_TO_NETWORK: 'bacnetClient:SendWhoIsRouterToNetwork',
    EVENT_BACNET_CLIENT_SEND_I_AM_ROUTER_TO_NETWORK: 'bacnetClient:SendIAmRouterToNetwork',
    EVENT_BACNET_CLIENT_SEND_I_COULD_BE_ROUTER_TO_NETWORK: 'bacnetClient:SendICouldBeRouterToNetwork',
    EVENT_BACNET_CLIENT_SEND_REJECT_MESSAGE_TO_NETWORK: 'bacnetClient:SendRejectMessageToNetwork',
    EVENT_BACNET_CLIENT_SEND_ROUTER_BUSY_TO_NETWORK: 'bacnetClient:SendRouterBusyToNetwork',
    EVENT_BACNET_CLIENT_SEND_ROUTER_AVAILABLE_TO_NETWORK: 'bacnetClient:SendRouterAvailableToNetwork',
    EVENT_BACNET_CLIENT_SEND_INITIALIZE_ROUTING_TABLE: 'bacnetClient:SendInitializeRoutingTable',
    EVENT_BACNET_CLIENT_SEND_INITIALIZE_ROUTING_TABLE_QUERY: 'bacnetClient:SendInitializeRoutingTableQuery',
    EVENT_BACNET_CLIENT_SEND_ESTABLISH_CONNECTION_TO_NETWORK: 'bacnetClient:SendEstablishConnectionToNetwork',
    EVENT_BACNET_CLIENT_SEND_DISCONNECT_CONNECTION_TO_NETWORK: 'bacnetClient:SendDisconnectConnectionToNetwork',
    EVENT_BACNET_CLIENT_SEND_WHAT_IS_NETWORK_NUMBER: 'bacnetClient:SendWhatIsNetworkNumber',
    EVENT_BACNET_CLIENT_SEND_NETWORK_NUMBER_IS: 'bacnetClient:SendNetworkNumberIs',

    // BBMD messages and our own BBMD tables
    EVENT_BACNET_CLIENT_SEND_REGISTER_FOREIGN_DEVICE: 'bacnetClient:SendRegisterForeignDevice',
    EVENT_BACNET_CLIENT_SEND_READ_BROADCAST_DISTRIBUTION_TABLE: 'bacnetClient:SendReadBroadcastDistributionTable',
    EVENT_BACNET_CLIENT_SEND_WRITE_BROADCAST_DISTRIBUTION_TABLE: 'bacnetClient:SendWriteBroadcastDistributionTable',
    EVENT_BACNET_CLIENT_SEND_READ_FOREIGN_DEVICE_TABLE: 'bacnetClient:SendReadForeignDeviceTable',
    EVENT_BACNET_CLIENT_SEND_DELETE_FOREIGN_DEVICE_TABLE_ENTRY: 'bacnetClient:SendDeleteForeignDeviceTableEntry',
    EVENT_BACNET_CLIENT_SET_BBMD: 'bacnetClient:SetBBMD',
    EVENT_BACNET_CLIENT_CLEAR_BROADCAST_DISTRIBUTION_TABLE: 'bacnetClient:ClearBroadcastDistributionTable',
    EVENT_BACNET_CLIENT_CLEAR_FOREIGN_DEVICE_TABLE: 'bacnetClient:ClearForeignDeviceTable',
    EVENT_BACNET_CLIENT_GET_BROADCAST_DISTRIBUTION_TABLE_ENTRY: 'bacnetClient:GetBroadcastDistributionTableEntry',
    EVENT_BACNET_CLIENT_GET_FOREIGN_DEVICE_TABLE_ENTRY: 'bacnetClient:GetForeignDeviceTableEntry',
    EVENT_BACNET_CLIENT_ADD_BROADCAST_DISTRIBUTION_TABLE_ENTRY: 'bacnetClient:AddBroadcastDistributionTableEntry',
    EVENT_BACNET_CLIENT_DELETE_BROADCAST_DISTRIBUTION_TABLE_ENTRY: 'bacnetClient:DeleteBroadcastDistributionTableEntry',
    EVENT_BACNET_CLIENT_DELETE_FOREIGN_DEVICE_TABLE_ENTRY: 'bacnetClient:DeleteForeignDeviceTableEntry',

    // Settings of the hosted devices
    EVENT_BACNET_CLIENT_SET_OBJECT_TYPE_SUPPORTED: 'bacnetClient:SetObjectTypeSupported',
    EVENT_BACNET_CLIENT_UPDATE_DEVICE_INSTANCE: 'bacnetClient:UpdateDeviceInstance',
    EVENT_BACNET_CLIENT_SET_MAX_ACTIVE_COV_SUBSCRIPTIONS: 'bacnetClient:SetMaxActiveCOVSubscriptions',
    EVENT_BACNET_CLIENT_SET_PROPERTY_SUBSCRIBABLE: 'bacnetClient:SetPropertySubscribable',
    EVENT_BACNET_CLIENT_SET_PROPERTY_BY_OBJECT_TYPE_SUBSCRIBABLE: 'bacnetClient:SetPropertyByObjectTypeSubscribable',

    // Procedures
    EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE: 'bacnetClient:StartBackupRestoreProcedure',
    EVENT_BACNET_CLIENT_CANCEL_BACKUP_RESTORE_PROCEDURE: 'bacnetClient:CancelBackupRestoreProcedure',
    EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD: 'bacnetClient:StartFileDownload',
    EVENT_BACNET_CLIENT_CANCEL_FILE_DOWNLOAD: 'bacnetClient:CancelFileDownload',
    EVENT_BACNET_CLIENT_START_FILE_UPLOAD: 'bacnetClient:StartFileUpload',
    EVENT_BACNET_CLIENT_CANCEL_FILE_UPLOAD: 'bacnetClient:CancelFileUpload',
    EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE: 'bacnetClient:StartSCCertificateProcedure',
    EVENT_BACNET_CLIENT_PROVIDE_SC_CERTIFICATE_SIGNATURE: 'bacnetClient:ProvideSCCertificateSignature',
    EVENT_BACNET_CLIENT_CANCEL_SC_CERTIFICATE_PROCEDURE: 'bacnetClient:CancelSCCertificateProcedure',
} as const;

/** The channels, under the way that their messages take. */
const channels = {
    // A window to the client window
    EVENT_BROKER_BACNET_QUEUE_PUSH: 'broker:BACnetQueuePush',
    EVENT_BROKER_BACNET_QUEUE_CLEAR: 'broker:BACnetQueueClear',
    EVENT_BROKER_GET_BACNET_INFO: 'broker:GetBACnetInfo',
    EVENT_BROKER_NETWORK_CONNECT: 'broker:NetworkConnect',
    EVENT_BROKER_NETWORK_DISCONNECT: 'broker:NetworkDisconnect',
    EVENT_BROKER_BACNET_SC_TEST_CONNECTION: 'broker:BACnetSCTestConnection',
    EVENT_BROKER_BRINDOR_CONFIG_GET: 'broker:BrindorConfigGet',
    EVENT_BROKER_BRINDOR_CONFIG_SET_IDENTITY: 'broker:BrindorConfigSetIdentity',
    EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE: 'broker:BrindorVirtualDevice',
    EVENT_BROKER_COV_SUBSCRIPTIONS_CONTROL: 'broker:CovSubscriptionsControl',

    // The client window to the main window
    EVENT_BROKER_RECEIVED_PACKET_AS_JSON: 'broker:ReceivedPacketAsJSON',
    EVENT_BROKER_ACTIVITY_LOG_MESSAGE: 'broker:ActivityLogMessage',
    EVENT_BROKER_COMMAND_RESULT: 'broker:CommandResult',
    EVENT_BROKER_CONFIRMED_REQUESTS_UPDATE: 'broker:ConfirmedRequestsUpdate',
    EVENT_BROKER_SEND_BACNET_ERROR: 'broker:SendBACnetError',
    EVENT_BROKER_PROCEDURE_PROGRESS: 'broker:ProcedureProgress',
    EVENT_BROKER_SC_CERTIFICATE_PROGRESS: 'broker:SCCertificateProgress',
    EVENT_BROKER_COV_SUBSCRIPTIONS: 'broker:CovSubscriptions',
    EVENT_BROKER_BRINDOR_CONFIG_STATE: 'broker:BrindorConfigState',
    EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED: 'broker:BACnetClientNetworkConnected',
    EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED: 'broker:BACnetClientNetworkStateChanged',
    EVENT_BROKER_BACNET_SC_DIAGNOSTICS: 'broker:BACnetSCDiagnostics',

    // Between the main window and the monitor list
    EVENT_BROKER_MONITOR_LIST_UPDATE_DATA: 'broker:MonitorListUpdateData',
    EVENT_BROKER_MONITOR_LIST_CLEAR: 'broker:MonitorListClear',
    EVENT_BROKER_MONITOR_LIST_REFRESH: 'broker:MonitorListRefresh',

    // The client window to the broker itself
    EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH: 'broker:BACnetQueueMirrorPush',
    EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE: 'broker:BACnetQueueMirrorRemove',
    EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR: 'broker:BACnetQueueMirrorClear',

    // A window asks the broker, which answers
    EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH: 'broker:AsyncBACnetQueueLength',
    EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS: 'broker:AsyncBACnetQueueDiagnostics',
    EVENT_BROKER_GET_COV_SUBSCRIPTIONS: 'broker:GetCovSubscriptions',
    EVENT_BROKER_GET_PROCEDURE_PROGRESS: 'broker:GetProcedureProgress',
    EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS: 'broker:GetSCCertificateProgress',

    // A window to the broker's paced queue of messages for the main window
    EVENT_BROKER_MESSAGE_QUEUE_PUSH: 'broker:MessageQueuePush',

    // Unused
    EVENT_BROKER_BACNET_QUEUE_POP: 'broker:BACnetQueuePop',
    EVENT_BROKER_BACNET_QUEUE_LENGTH: 'broker:BACnetQueueLength',
    EVENT_BROKER_BACNET_QUEUE_DIAGNOSTICS: 'broker:BACnetQueueDiagnostics',
    EVENT_BROKER_IS_TASK_STILL_IN_QUEUE: 'broker:IsTaskStillInQueue',
    EVENT_BROKER_GET_REFERENCE_IN_QUEUE: 'broker:GetReferenceInQueue',

    // The main process to the client window
    EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH: 'bacnetClient:BACnetQueuePush',
    EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR: 'bacnetClient:BACnetQueueClear',
    EVENT_BACNET_CLIENT_BACNET_QUEUE_GET_DIAGNOSTICS: 'bacnetClient:BACnetQueueGetDiagnostics',
    EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET: 'bacnetClient:DiscoveryProgressGet', // the main window sends it to the broker too
    EVENT_BACNET_CLIENT_GET_BACNET_INFO: 'bacnetClient:GetBACnetInfo',
    EVENT_BACNET_CLIENT_NETWORK_CONNECT: 'bacnetClient:NetworkConnect',
    EVENT_BACNET_CLIENT_NETWORK_DISCONNECT: 'bacnetClient:NetworkDisconnect',
    EVENT_BACNET_CLIENT_BACNET_SC_TEST_CONNECTION: 'bacnetClient:BACnetSCTestConnection',
    EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET: 'bacnetClient:BrindorConfigGet',
    EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY: 'bacnetClient:BrindorConfigSetIdentity',
    EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE: 'bacnetClient:BrindorVirtualDevice',
    EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL: 'bacnetClient:CovSubscriptionsControl',
    EVENT_BACNET_CLIENT_APP_CLOSING: 'bacnetClient:AppClosing',

    // The client window to the main process
    EVENT_BACNET_CLIENT_READY: 'bacnetClient:Ready',
    EVENT_BACNET_CLIENT_STARTUP_ERROR: 'bacnetClient:StartupError',
    EVENT_BACNET_CLIENT_APP_CLOSED: 'bacnetClient:AppClosed',

    // Unused
    EVENT_BACNET_CLIENT_GET_REFERENCE_IN_QUEUE: 'bacnetClient:GetReferenceInQueue',

    // The main process to the main window: what the client window sent
    EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON: 'frontend:ReceivedPacketAsJSON',
    EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE: 'frontend:ActivityLogMessage',
    EVENT_FRONTEND_COMMAND_RESULT: 'frontend:CommandResult',
    EVENT_FRONTEND_CONFIRMED_REQUESTS_UPDATE: 'frontend:ConfirmedRequestsUpdate',
    EVENT_FRONTEND_SEND_BACNET_ERROR: 'frontend:SendBACnetError',
    EVENT_FRONTEND_PROCEDURE_PROGRESS: 'frontend:ProcedureProgress',
    EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS: 'frontend:SCCertificateProgress',
    EVENT_FRONTEND_COV_SUBSCRIPTIONS: 'frontend:CovSubscriptions',

    // The main process to the main window: named in messages of the broker's paced queue
    EVENT_FRONTEND_SET_BACNET_INFO: 'frontend:SetBACnetInfo',
    EVENT_FRONTEND_BACNET_QUEUE_DIAGNOSTICS: 'frontend:BACnetQueueDiagnostics',
    EVENT_FRONTEND_DISCOVERY_PROGRESS: 'frontend:DiscoveryProgress',
    EVENT_FRONTEND_NOTIFICATION: 'frontend:Notification',
    EVENT_FRONTEND_OPEN_DIALOG: 'frontend:OpenDialog',

    // The main process to the main window: its own
    EVENT_FRONTEND_SET_BACNET_STATS: 'frontend:SetBACnetStats',
    EVENT_FRONTEND_EXPORT: 'frontend:Export',
    EVENT_FRONTEND_GENERATE_REPORTS: 'frontend:generateReports',
    EVENT_FRONTEND_CLEAR_NETWORK_TREE: 'frontend:ClearNetworkTree',
    EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK: 'frontend:ShowCloseFeedback',
    EVENT_FRONTEND_APP_CLOSING: 'frontend:AppClosing',
    EVENT_FRONTEND_PUSH_TO_CLOUD_STATE: 'frontend:PushToCloudState',

    // The main window to the main process
    EVENT_FRONTEND_APP_CLOSED: 'frontend:AppClosed',

    // Unused
    EVENT_FRONTEND_IMPORT: 'frontend:Import',
    EVENT_FRONTEND_UPDATE_DEVICES: 'frontend:UpdateDevices',

    // A window to the main process
    EVENT_MAIN_WINDOW_READY: 'main:window-ready',
    EVENT_MAIN_OPEN_WINDOW: 'main:openWindow',
    EVENT_MAIN_OPEN_WEB: 'main:OpenWeb',
    EVENT_MAIN_OPEN_DOCUMENTS: 'main:openDocuments',
    EVENT_MAIN_OPEN_DIALOG: 'main:OpenDialog',
    EVENT_MAIN_SELECT_FILE: 'main:SelectFile',
    EVENT_MAIN_SAVE_FILE: 'main:SaveFile',
    EVENT_MAIN_REVEAL_SAVED_FILE: 'main:RevealSavedFile',
    EVENT_MAIN_GENERATE_REPORTS: 'main:generateReports',
    EVENT_MAIN_EXPORT: 'main:Export',
    EVENT_MAIN_SUBMIT_FEEDBACK: 'main:SubmitFeedback',
    EVENT_MAIN_CLOSE_FEEDBACK_RESULT: 'main:CloseFeedbackResult',
    EVENT_MAIN_CHECK_FOR_UPDATES: 'main:CheckForUpdates',
    EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE: 'main:PushToCloudGetState',
    EVENT_MAIN_PUSH_TO_CLOUD_REGISTER_ANONYMOUS: 'main:PushToCloudRegisterAnonymous',
    EVENT_MAIN_PUSH_TO_CLOUD_CREATE_AUTH_SITE: 'main:PushToCloudCreateAuthSite',
    EVENT_MAIN_PUSH_TO_CLOUD_LOGIN: 'main:PushToCloudLogin',
    EVENT_MAIN_PUSH_TO_CLOUD_LOGOUT: 'main:PushToCloudLogout',
    EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE: 'main:PushToCloudSelectSite',
    EVENT_MAIN_PUSH_TO_CLOUD_REFRESH_REMOTE_SITES: 'main:PushToCloudRefreshRemoteSites',
    EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED: 'main:PushToCloudSetEnabled',
    EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY: 'main:PushToCloudToggleKey',
    EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE: 'main:PushToCloudOpenCloudSite',

    // Unused
    EVENT_MAIN_IMPORT: 'main:Import',

    // Between the main window, the main process and the monitor list
    EVENT_MONITOR_LIST_UPDATE_DATA: 'monitorList:UpdateData',
    EVENT_MONITOR_LIST_UPDATE_HEADERS: 'monitorList:UpdateHeaders',
    EVENT_MONITOR_LIST_CLEAR: 'monitorList:Clear',
    EVENT_MONITOR_LIST_REFRESH: 'monitorList:Refresh',
    EVENT_MONITOR_LIST_REMOVE_ITEM: 'monitorList:RemoveItem',
    EVENT_MONITOR_LIST_UPDATE_SETTINGS: 'monitorList:UpdateSettings',
    EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT: 'monitorList:NavigateToObject',
    EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE: 'monitorList:NavigateToDevice',
    EVENT_MONITOR_LIST_OPEN_WINDOW: 'monitorList:OpenWindow',
    EVENT_MONITOR_LIST_CLOSE_WINDOW: 'monitorList:CloseWindow',

    // Unused
    EVENT_MONITOR_LIST_ADD_ITEM: 'monitorList:AddItem',

    // The client window and the main window to the statistics store
    EVENT_STATS_GET: 'stats:Get',
    EVENT_STATS_GET_KEYS: 'stats:GetKeys',
    EVENT_STATS_SET: 'stats:Set',
    EVENT_STATS_INCREMENT: 'stats:Increment',
    EVENT_STATS_CLEAR: 'stats:Clear',

    // Between the main process and the reference guide, whose page repeats the last four
    EVENT_REFERENCE_GUIDE_OPEN: 'referenceGuide:Open',
    EVENT_REFERENCE_GUIDE_SHOW_TOPIC: 'referenceGuide:ShowTopic',
    EVENT_REFERENCE_GUIDE_READY: 'referenceGuide:Ready',
    EVENT_REFERENCE_GUIDE_FOCUS_BRINDOR: 'referenceGuide:FocusBrindor',
    EVENT_REFERENCE_GUIDE_LOG: 'referenceGuide:Log',

    // The main process to the main window: network and configuration state
    EVENT_BACNET_CLIENT_NETWORK_CONNECTED: 'BACnetClientNetworkConnected',
    EVENT_BACNET_CLIENT_NETWORK_STATE_CHANGED: 'BACnetClientNetworkStateChanged',
    EVENT_BACNET_SC_DIAGNOSTICS: 'BACnetSCDiagnostics',
    EVENT_BRINDOR_CONFIG_STATE: 'BrindorConfigState',

    // The main window asks the main process, which asks the client window and waits for its result
    EVENT_MSTP_RESET_OBSERVED_MACS: 'mstp:ResetObservedMacs',
    EVENT_BACNET_CLIENT_MSTP_RESET_OBSERVED_MACS: 'bacnetClient:MSTPResetObservedMacs',
    EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT: 'broker:MSTPResetObservedMacsResult',
} as const;

export const BrokerNames = { ...channels, ...taskActions } as const;

export type TaskAction = (typeof taskActions)[keyof typeof taskActions];
export type ChannelName = (typeof channels)[keyof typeof channels];
