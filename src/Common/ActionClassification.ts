/*
 * Sorts task actions by what they do on the network and answers scheduling questions from that.
 * The kinds table is the source: classifications and changes are both built from it once, at load,
 * under the prefixed action names that tasks carry. The predicates at the end, from IsScanTask on,
 * ignore the action and judge a task by its _meta alone. A new action needs a row in kinds and, if
 * it is unconfirmed or starts a local procedure, a decision whether it belongs in questions or
 * changingProcedures.
 */
import type { TaskAction } from './BrokerNames';
import { TASK_PRIORITY } from './TaskPriorities';
import { IsBackgroundOrigin, type Task, type TaskKind, type TaskOrigin } from './Tasks';

/**
 * The same object is handed out for every task with that action, so a caller must not modify it.
 */
export interface ActionClassification {
    kind: TaskKind;
    /** Whether the action sends confirmed requests, of which a station takes only a few at a time. */
    consumesConfirmedSlot: boolean;
    /** For tasks that name no origin. */
    defaultOrigin: TaskOrigin;
}

const ACTION_PREFIX = 'bacnetClient:';
/**
 * Cuts the prefix off at type level. TaskAction is no type parameter here, so the check covers the
 * union as a whole: a single action without the prefix would turn ActionName into never, and the
 * tables below would lose their checking.
 */
type ActionName = TaskAction extends `${typeof ACTION_PREFIX}${infer Name}` ? Name : never;

/**
 * The Record type makes the compiler demand a kind for each action name. The wording of a kind
 * matters too: the 'confirmed-' start is what marks an action as taking a slot at its station.
 */
const kinds: Record<ActionName, TaskKind> = {
    SendReadProperty: 'confirmed-read',
    SendReadPropertyMultiple: 'confirmed-read',
    SendReadPropertyAsync: 'confirmed-read',
    SendReadPropertySingleAsync: 'confirmed-read',
    SendReadPropertyMultipleAsync: 'confirmed-read',
    SendReadRange: 'confirmed-read',
    SendReadRangeWithPosition: 'confirmed-read',
    SendReadRangeWithSequenceNumber: 'confirmed-read',
    SendReadRangeWithTime: 'confirmed-read',
    SendGetAlarmSummary: 'confirmed-read',
    SendGetEnrollmentSummary: 'confirmed-read',
    SendGetEventInformation: 'confirmed-read',
    SendAuditLogQuery: 'confirmed-read',
    SendAtomicReadFile: 'confirmed-read',

    SendWriteProperty: 'confirmed-write',
    SendWritePropertyMultiple: 'confirmed-write',
    SendWritePropertyAsync: 'confirmed-write',
    SendWritePropertyConstructed: 'confirmed-write',
    SendAtomicWriteFile: 'confirmed-write',
    SendAddListElement: 'confirmed-write',
    SendRemoveListElement: 'confirmed-write',
    SendCreateObjectByType: 'confirmed-write',
    SendCreateObjectByIdentifier: 'confirmed-write',
    SendDeleteObject: 'confirmed-write',

    SendSubscribeCOV: 'confirmed-control',
    SendCancelSubscribeCOV: 'confirmed-control',
    SendSubscribeCOVProperty: 'confirmed-control',
    SendCancelSubscribeCOVProperty: 'confirmed-control',
    SendSubscribeCOVPropertyMultiple: 'confirmed-control',
    SendConfirmedCOVNotification: 'confirmed-control',
    SendConfirmedCOVNotificationMultiple: 'confirmed-control',
    SendConfirmedEventNotification: 'confirmed-control',
    SendConfirmedAuditNotification: 'confirmed-control',
    SendConfirmedTextMessage: 'confirmed-control',
    SendConfirmedPrivateTransfer: 'confirmed-control',
    SendAcknowledgeAlarm: 'confirmed-control',
    SendLifeSafetyOperation: 'confirmed-control',
    SendReinitializeDevice: 'confirmed-control',
    SendDeviceCommunicationControl: 'confirmed-control',
    SendRawConfirmedRequest: 'confirmed-control',

    DiscoverObjects: 'planner',

    DiscoverDevices: 'unconfirmed',
    SendWhoIs: 'unconfirmed',
    SendWhoHasWithObjectIdentifier: 'unconfirmed',
    SendWhoHasWithObjectName: 'unconfirmed',
    SendIAm: 'unconfirmed',
    SendIHave: 'unconfirmed',
    SendWhoAmI: 'unconfirmed',
    SendYouAre: 'unconfirmed',
    SendUnconfirmedCOVNotification: 'unconfirmed',
    SendUnconfirmedCOVNotificationMultiple: 'unconfirmed',
    SendUnsubscribedUnconfirmedCOVNotification: 'unconfirmed',
    SendUnconfirmedEventNotification: 'unconfirmed',
    SendUnconfirmedAuditNotification: 'unconfirmed',
    SendUnconfirmedTextMessage: 'unconfirmed',
    SendUnconfirmedPrivateTransfer: 'unconfirmed',
    SendWriteGroup: 'unconfirmed',
    SendTimeSynchronization: 'unconfirmed',
    SendUTCTimeSynchronization: 'unconfirmed',
    SendRawUnconfirmedRequest: 'unconfirmed',
    SendRawNetworkMessage: 'unconfirmed',
    SendWhoIsRouterToNetwork: 'unconfirmed',
    SendIAmRouterToNetwork: 'unconfirmed',
    SendICouldBeRouterToNetwork: 'unconfirmed',
    SendRejectMessageToNetwork: 'unconfirmed',
    SendRouterBusyToNetwork: 'unconfirmed',
    SendRouterAvailableToNetwork: 'unconfirmed',
    SendInitializeRoutingTable: 'unconfirmed',
    SendInitializeRoutingTableQuery: 'unconfirmed',
    SendEstablishConnectionToNetwork: 'unconfirmed',
    SendDisconnectConnectionToNetwork: 'unconfirmed',
    SendWhatIsNetworkNumber: 'unconfirmed',
    SendNetworkNumberIs: 'unconfirmed',
    SendRegisterForeignDevice: 'unconfirmed',
    SendReadBroadcastDistributionTable: 'unconfirmed',
    SendWriteBroadcastDistributionTable: 'unconfirmed',
    SendReadForeignDeviceTable: 'unconfirmed',
    SendDeleteForeignDeviceTableEntry: 'unconfirmed',

    ClearDiscoveryCache: 'local-maintenance',
    SetBBMD: 'local-maintenance',
    ClearBroadcastDistributionTable: 'local-maintenance',
    ClearForeignDeviceTable: 'local-maintenance',
    GetBroadcastDistributionTableEntry: 'local-maintenance',
    GetForeignDeviceTableEntry: 'local-maintenance',
    AddBroadcastDistributionTableEntry: 'local-maintenance',
    DeleteBroadcastDistributionTableEntry: 'local-maintenance',
    DeleteForeignDeviceTableEntry: 'local-maintenance',
    SetObjectTypeSupported: 'local-maintenance',
    UpdateDeviceInstance: 'local-maintenance',
    SetMaxActiveCOVSubscriptions: 'local-maintenance',
    SetPropertySubscribable: 'local-maintenance',
    SetPropertyByObjectTypeSubscribable: 'local-maintenance',
    StartBackupRestoreProcedure: 'local-maintenance',
    CancelBackupRestoreProcedure: 'local-maintenance',
    StartFileDownload: 'local-maintenance',
    CancelFileDownload: 'local-maintenance',
    StartFileUpload: 'local-maintenance',
    CancelFileUpload: 'local-maintenance',
    StartSCCertificateProcedure: 'local-maintenance',
    ProvideSCCertificateSignature: 'local-maintenance',
    CancelSCCertificateProcedure: 'local-maintenance',
};

/** The unconfirmed requests that change nothing on their receivers. */
const questions: readonly string[] = [
    'DiscoverDevices',
    'SendWhoIs',
    'SendWhoHasWithObjectIdentifier',
    'SendWhoHasWithObjectName',
    'SendIAm',
    'SendIHave',
    'SendWhoAmI',
    'SendWhoIsRouterToNetwork',
    'SendInitializeRoutingTableQuery',
    'SendWhatIsNetworkNumber',
    'SendReadBroadcastDistributionTable',
    'SendReadForeignDeviceTable',
] satisfies ActionName[];
/**
 * Local by kind, yet they count as changes to other devices, so they have to be named.
 * StartFileDownload and the cancelling actions are not listed and so count as no change. The
 * satisfies clause checks the spelling, while the string[] type lets includes take any string.
 */
const changingProcedures: readonly string[] = [
    'StartBackupRestoreProcedure',
    'StartFileUpload',
    'StartSCCertificateProcedure',
    'ProvideSCCertificateSignature',
] satisfies ActionName[];

/**
 * SendReadRange becomes 'bacnetClient:SendReadRange' with a confirmed slot and origin 'user';
 * DiscoverDevices takes no slot and gets 'discovery'. The origin test matches anywhere in the
 * name, so ClearDiscoveryCache gets 'discovery' as well.
 */
const classifications = new Map<string, ActionClassification>(
    Object.entries(kinds).map(([name, kind]) => [
        ACTION_PREFIX + name,
        {
            kind,
            consumesConfirmedSlot: kind.startsWith('confirmed-'),
            defaultOrigin: name.includes('Discover') ? 'discovery' : 'user',
        },
    ]),
);

/**
 * Stands in for any action string that has no row in kinds, so that callers get a classification
 * and never undefined.
 */
const unlisted: ActionClassification = { kind: 'local-maintenance', consumesConfirmedSlot: false, defaultOrigin: 'unknown' };

export function GetActionClassification(action: string): ActionClassification {
    return classifications.get(action) ?? unlisted;
}

/**
 * False for an unknown action, which therefore isn't held to a station's limit.
 */
export function ConsumesConfirmedRequestSlot(action: string): boolean {
    return GetActionClassification(action).consumesConfirmedSlot;
}

/**
 * The default differs by kind. An unconfirmed action counts as a change unless questions lists it,
 * so a forgotten entry errs towards holding it back; a local one counts only if changingProcedures
 * lists it. Thus SendWriteGroup and StartFileUpload are changes, SendWhoIs and SendReadRange are
 * not. An action missing from kinds is no change either.
 */
const changes = new Set<string>(
    Object.entries(kinds)
        .filter(([name, kind]) =>
            kind === 'unconfirmed'
                ? !questions.includes(name)
                : kind === 'confirmed-write' || kind === 'confirmed-control' || changingProcedures.includes(name),
        )
        .map(([name]) => ACTION_PREFIX + name),
);

/** Whether it does something to other devices. Where others have their addresses, that must not go out. */
export const IsChange = ({ action }: { action: string }): boolean => changes.has(action);

/**
 * The run id decides, whatever the action. A task without parameters or _meta is simply not part
 * of a scan.
 */
export const IsScanTask = (task: Partial<Pick<Task, 'parameters'>>): boolean => Boolean(task.parameters?._meta?.discoveryRunId);

/** What replies and announcements lead to by themselves, in a scan or without one. A busy window can let it wait. */
export const IsFollowUpTask = (task: Partial<Pick<Task, 'parameters'>>): boolean =>
    IsScanTask(task) || task.parameters?._meta?.origin === 'decode-follow-up';

/** A background read that goes before a scan's. */
export const IsPoll = ({ parameters }: Partial<Pick<Task, 'parameters'>>): boolean =>
    IsBackgroundOrigin(parameters?._meta?.origin) && Number(parameters?._meta?.priority) < TASK_PRIORITY.SCAN;

/** What comes by the thousand: a scan's tasks, and the background reads of all that it found. Their debug lines would flood the log. */
export const IsBulkTask = (task: Partial<Pick<Task, 'parameters'>>): boolean =>
    IsScanTask(task) || IsBackgroundOrigin(task.parameters?._meta?.origin);
