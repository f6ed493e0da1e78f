import type { Outbox } from './Engine/Contracts';

/**
 * What this build doesn't do yet: the held objects, backup and restore, and BACnet/SC with its
 * certificates.
 */
const absent = [
    'SetBackupAndRestoreEnabled',
    'AddScheduleObject',
    'SetScheduleDefault',
    'AddScheduleWeeklyTimeValue',
    'SetScheduleEffectivePeriod',
    'SetSchedulePriorityForWriting',
    'AddScheduleObjectPropertyReference',
    'AddScheduleExceptionTimeValue',
    'AddNotificationClassObject',
    'AddRecipientToNotificationClass',
    'AddChannelObject',
    'AddObjectPropertyReferenceToChannel',
    'AddLifeSafetyPointObject',
    'AddLifeSafetyZoneObject',
    'SetLifeSafetyAcceptedModes',
    'SetLifeSafetyZoneMembers',
    'AddAuditLog',
    'AddGroupObject',
    'AddGroupMember',
    'AddEventLogObject',
    'AddAveragingObject',
    'AddTrendLogObject',
    'AddTrendLogMultipleObject',
    'AddLoggedObjectToTrendLogMultiple',
    'SetTrendLogTypeToCOV',
    'SetTrendLogTypeToPolled',
    'ReadTrendLogRecord',
    'InsertTrendLogRecord',
    'InsertTrendLogMultipleRecord',
    'AddEventEnrollmentObject',
    'AddEventEnrollmentObjectWithOutOfRangeAlgorithm',
    'AddEventEnrollmentObjectWithChangeOfStateAlgorithm',
    'AddEventEnrollmentObjectWithChangeOfValueAlgorithm',
    'SetEventEnrollmentAlgorithmPropertyReference',
    'SetAlarmsAndEventsForObjectEnabled',
    'SetIntrinsicFloatingLimitAlgorithm',
    'SetIntrinsicUnsignedRangeAlgorithm',
    'SetIntrinsicChangeOfValueAlgorithm',
    'SetIntrinsicChangeOfStatusFlagsAlgorithm',
    'SetIntrinsicOutOfRangeAlgorithm',
    'SetIntrinsicChangeOfStateAlgorithmBool',
    'SetIntrinsicChangeOfStateAlgorithmUnsigned',
    'RegisterCallbackPrepareBackup',
    'RegisterCallbackCompleteBackup',
    'RegisterCallbackPrepareRestore',
    'RegisterCallbackCompleteRestore',
    'SetBACnetSCUuid',
    'SetBACnetSCDirectConnectConfig',
    'SetBACnetSCCertificateFileObjects',
    'ActivateNetworkPortPendingChanges',
    'SetBACnetSCHubConnector',
    'SetBACnetSCSettings',
    'SetBACnetSCCompatibilityFlags',
    'SetBACnetSCHelloCapabilities',
    'SetBACnetSCWebSocketStatus',
    'RegisterCallbackInitiateWebsocket',
    'RegisterCallbackDisconnectWebsocket',
    'RegisterCallbackSCStartListening',
    'RegisterCallbackSCStopListening',
    'SCCertificateAddIssuer',
    'SCCertificateReplaceOperational',
    'SCCertificateRemoveIssuer',
    'SCCertificateProvideSignedCertificate',
    'SCCertificateCancel',
    'RegisterHookSCCertificateProcedure',
    'RegisterCallbackSCCertificateSignRequest',
] as const;

type Refusal<T> = (...values: unknown[]) => T;
type AbsentFunctions = Record<(typeof absent)[number], Refusal<boolean>>;

/** Callers get the failure that each function has, and the log says why. */
export function absentFunctions({ log }: Pick<Outbox, 'log'>) {
    function refusal<T>(name: string, failure: T): Refusal<T> {
        return () => {
            log(`${name} is not part of this version.`, 'info');
            return failure;
        };
    }
    const noException = { success: false, exceptionIndex: 0 };
    return {
        ...(Object.fromEntries(absent.map(name => [name, refusal(name, false)])) as AbsentFunctions),
        AddScheduleExceptionEventWithCalendarReference: refusal('AddScheduleExceptionEventWithCalendarReference', noException),
        AddScheduleExceptionEventWithCalendarEntry: refusal('AddScheduleExceptionEventWithCalendarEntry', noException),
    };
}
