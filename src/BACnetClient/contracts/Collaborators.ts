import type { BACnetJSONPacket, PacketNode } from '../../Common/Packet';
import type { BrindorState, TrendLogSelfTestResult } from '../../Common/Records/BrindorState';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { NetworkConnectParameters } from '../../Common/Records/Network';
import type { RequestData, TimeoutNotice } from '../../Common/Records/Replies';
import type { ConnectionReports } from './OwnDevice';
import type { NetworkParameters, SendOutcome, Task, TaskMeta } from '../../Common/Tasks';

/** The collaborators that the runtime and the inbound decoding call. What is called for a packet runs inside the stack's callback. */

export interface DatabaseDiagnostics {
    objectTypeCount: number;
    objectInstanceCount: number;
    objectPropertyCount: number;
    largestObjectTypeByInstances: string;
    largestObjectTypeInstanceCount: number;
}

/** The device that the program itself is. */
export interface OwnDevice {
    /** Loads the configuration and adds the device to the stack. The link callbacks are registered by then. */
    StartDB(): Promise<void> | void;
    /** Hooks the configuration requests to the messenger, after `StartDB`. */
    Register(): void;
    BuildState(): BrindorState | null;
    /** Writes a pending save at once. */
    Flush(): { state: string; error?: string | null };
    GetLocalDeviceInstances(): number[];
    /** Gives a hosted device another instance for this run: nothing is saved or announced. */
    Renumber(instance: number, newInstance: number): boolean;
    GetDatabaseDiagnostics(): DatabaseDiagnostics | undefined;
    /** The network that our own device routes, while any device is on it. */
    VirtualNetwork(): number | null;
    /** Each frame that has arrived, before the stack gets it, and each that the stack sends. */
    NoteReceivedPacket(packet: BACnetJSONPacket): void;
    NoteSentPacket(packet: BACnetJSONPacket | undefined): void;
    ReportIAm(instance: number, networkKey: string, vendor?: number, hubNode?: string): void;
    /** Somebody says that he leads to these networks. */
    ReportRouter(networks: readonly number[], networkKey: string): void;
    /** The link may lead to another network by now. */
    NoteMove(): void;
}

export interface ConnectionManager extends Pick<ConnectionReports, 'GetConnectionState'> {
    /** Hooks the connect, disconnect and test requests to the messenger. */
    registerNetworkConnectCallback(): void;
    /** What a network needs before its link connects; logs what fails. */
    PrepareNetwork(name: string, parameters: NetworkParameters): Promise<void>;
    disconnectAllNetworks(): Promise<unknown>;
    /** What the connection in use was asked for with, without secrets; undefined until the first connect is asked for. */
    GetRequestInUse(): NetworkConnectParameters | undefined;
    /** Says again how each network stands, to a page that is loaded anew. */
    TellStates(): void;
    /** The link may lead to another network by now, though it was never closed: it counts as a new connection. */
    BeginSession(): void;
}

/** Owns the discovery run, and queues the reads that follow from what the network has answered. */
export interface DiscoveryScheduler {
    observeRun(meta: TaskMeta | undefined): void;
    startOrResetRun(meta: TaskMeta | undefined): void;
    isCancelled(discoveryRunId: string): boolean;
    /** Cancels the run that is named, else the active one. */
    clear(discoveryRunId?: string): void;
    handleIAm(networkKey: string): void;
    resolveIAmBootstrapPropertyRequest(deviceNetworkKey: string, propertyIdentifier: number): void;
    /** `answered` is the meta of the request that brought the value. */
    handleObjectListCountResponse(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number;
    /** Every read that has ended for good: an Object_List is read on, index by index. */
    handleReadEnded(requestData: RequestData, isAnswered: boolean): void;
    /** For an index that the device doesn't have. Answers what the user is to be told, if he hasn't been. */
    handleEndOfObjectList(requestData: RequestData): string | undefined;
    /** The queue has been emptied. */
    handleQueueCleared(): void;
    handlePropertyListResponse(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number;
    /** `given` are the properties that the answer names. */
    handleAnswerToAll(objectNetworkKey: string, given: readonly number[], answered: TaskMeta): void;
    /** Any value that has come, whatever was asked for. */
    handleValue(objectNetworkKey: string, answered: TaskMeta): void;
    /** How many smaller reads take the place of the refused one; with none the user is told of the refusal. */
    handleSegmentationNotSupportedAbort(requestData: RequestData, meta: TaskMeta | undefined): number;
    /** The same for a read that has stayed without an answer. */
    handleSilence(requestData: RequestData): number;
    /** `hasRequests` says whether a run still has some waiting or outstanding; a scan asks twice a second. */
    diagnostics(hasRequests?: (runId: string) => boolean): DiscoverySchedulerDiagnostics;
}

/** A value read from the network, or one sentence why there is none. */
export type PresentValueReading = { value: number } | { problem: string };

/** Backup, restore and file transfers: their steps wait for replies by `_meta.procedureReplyId`. */
export interface Procedures {
    /** Every packet, with its request unmasked; also the Abort by which our own stack gave up on a reply. */
    DeliverPacket(requestData: RequestData, packet: BACnetJSONPacket): unknown;
    /** `explanation` where it wasn't the device that kept silent. */
    DeliverTimeout(task: Task, outcome: TimeoutNotice['outcome'], explanation?: string): unknown;
    DeliverNotSent(procedureReplyId: string, reason?: string): unknown;
    StartFileDownload(task: Task): SendOutcome;
    IsFileDownloadRunning(): boolean;
    CancelFileDownload(): SendOutcome;
    StartFileUpload(task: Task): SendOutcome;
    IsFileUploadRunning(): boolean;
    CancelFileUpload(): SendOutcome;
    StartBackupRestore(task: Task): SendOutcome;
    IsBackupRestoreRunning(): boolean;
    CancelBackupRestore(): SendOutcome;
    /** Ends once the device has been taken out of its mode, or after that time. */
    CancelBackupRestoreForShutdown(waitMs?: number): Promise<unknown>;
    RegisterScCertificateCallbacks(): void;
    StartScCertificateProcedure(task: Task): SendOutcome;
    ProvideScCertificateSignature(task: Task): SendOutcome;
    CancelScCertificateProcedure(task: Task): SendOutcome;
    CancelScCertificateProceduresForShutdown(): Promise<unknown>;
    /** Reads a log of one of our own devices as any client would. */
    RunTrendLogSelfTest(
        networkKey: string,
        target: { objectType: number; objectInstance: number },
    ): Promise<TrendLogSelfTestResult>;
    ReadPresentValue(source: { networkKey: string; objectType: string; objectInstance: number }): Promise<PresentValueReading>;
    /** Of the named networks, or of all. */
    CancelProceduresForNetworkChange(networkNames?: string[]): Promise<unknown>;
    /** From now on nothing of a backup, restore or transfer goes out: the link leads to another network, or nowhere. */
    LeaveNetwork(): void;
    /** We may be on another network: what changes a device ends as by a cancel, of which the device hears nothing. */
    EndChanges(why: string): void;
}

/** The COV subscriptions that we have made. It hears of every task and packet, and picks its own. */
export interface CovSubscriptionList {
    RegisterCovSubscriptionsControl(): void;
    RecordCovTaskOutcome(task: Task, outcome: SendOutcome): void;
    RecordCovReply(requestData: RequestData, packet: BACnetJSONPacket): void;
    RecordCovNotification(packet: BACnetJSONPacket, networkKey: string): void;
    RecordCovTimeout(task: Task): void;
    /** Whatever the station of this key has said, and what it answers by that. */
    NoteHeard(networkKey: string, request?: RequestData): void;
    /** Whatever a station has left unanswered for so long. */
    NoteUnanswered(request: RequestData, ageSeconds: number): void;
    HasLiveCovSubscriptions(): boolean;
    CancelCovSubscriptionsForShutdown(): Promise<unknown>;
    CancelCovSubscriptionsForNetworkChange(networkNames?: string[]): Promise<unknown>;
    /** We may be on another network: no subscription is taken to be held there, or renewed by itself any more. */
    NoteMove(why: string): void;
}

export interface Collaborators {
    ownDevice: OwnDevice;
    connections: ConnectionManager;
    discovery: DiscoveryScheduler;
    procedures: Procedures;
    covSubscriptions: CovSubscriptionList;
}
