/** Besides the writes of constructed values: the requests that only a test-tool build of the stack carries. */
export const TEST_TOOL_PAGES: readonly string[] = `
    SendAddListElement SendAuditLogQuery SendConfirmedAuditNotification SendConfirmedCOVNotification
    SendConfirmedCOVNotificationMultiple SendConfirmedEventNotification SendConfirmedPrivateTransfer
    SendDeleteForeignDeviceTableEntry SendDisconnectConnectionToNetwork SendEstablishConnectionToNetwork SendGetAlarmSummary
    SendGetEnrollmentSummary SendICouldBeRouterToNetwork SendIHave SendInitializeRoutingTable
    SendInitializeRoutingTableQuery SendRawConfirmedRequest SendRawNetworkMessage SendRawUnconfirmedRequest
    SendRejectMessageToNetwork SendRemoveListElement SendRouterAvailableToNetwork SendRouterBusyToNetwork
    SendUnconfirmedAuditNotification SendUnconfirmedCOVNotification SendUnconfirmedCOVNotificationMultiple
    SendUnconfirmedEventNotification SendUnconfirmedPrivateTransfer SendWhatIsNetworkNumber
    SendWriteBroadcastDistributionTable`
    .trim()
    .split(/\s+/);
