/** The records that requests travel in, from a window through the queue to the client window's actions and back. */

import type { Outcome } from './Outcomes';
import type { WriteResult } from './Records/Replies';
import type { TaskAction } from './TaskActions';

/** A number, or its decimal text: form fields arrive as typed. */
export type NumberOrText = number | string;
export type FlagOrText = boolean | string;

export interface PropertyElement {
    objectType: NumberOrText;
    objectInstance: NumberOrText;
    propertyIdentifier: NumberOrText;
    usePropertyArrayIndex?: FlagOrText;
    propertyArrayIndex?: NumberOrText;
    /** Writes add their value fields. */
    [field: string]: unknown;
}

export type TaskKind =
    'confirmed-read' | 'confirmed-write' | 'confirmed-control' | 'planner' | 'unconfirmed' | 'local-maintenance';

/** Of reads that repeat by themselves, for as long as the program runs. */
const BACKGROUND_ORIGINS = ['monitor', 'deviceHealthPoller', 'auto-refresh', 'remoteFollowSource'] as const;

/** What a task was sent for. Logging and notices go by it. */
export type TaskOrigin =
    | (typeof BACKGROUND_ORIGINS)[number]
    | 'user'
    | 'system'
    | 'startup'
    | 'discovery'
    | 'decode-follow-up'
    | 'deviceHealthPoller-refresh'
    | 'backup-restore'
    | 'self-test'
    /** Of an action that no table names. */
    | 'unknown';

export const IsBackgroundOrigin = (origin: string | undefined): boolean =>
    BACKGROUND_ORIGINS.some(background => background === origin);

export interface TaskMeta {
    reference?: string;
    /** The lower is served sooner; 100 when absent. */
    priority?: NumberOrText;
    origin?: TaskOrigin;
    kind?: TaskKind;
    /** The scan that wants it. */
    discoveryRunId?: string;
    /** Other scans that want the same; '' stands for somebody outside any. */
    alsoFor?: string[];
    discoveryPhase?: string;
    /** Asks for a CommandResult and is copied into replies. */
    requestId?: string;
    /** The `sessionId` of the connection that a change was asked for on. It goes out on no other. */
    sessionId?: number;
    /** This request's own reply timeout; counts when above 0. */
    timeoutMs?: number;
    /** Resends left after a timeout. */
    retryCount?: NumberOrText;
    procedureReplyId?: string;
    backendNotes?: unknown;
    /** The rest of a task whose first request has gone out and was reported: only a failure is news to its owner. */
    isContinuation?: boolean;
    /**
     * Which step this is of reading a whole object. Smaller reads take the place of a refused one; a standard property is only
     * a guess, and the Error that the object lacks it is no news.
     */
    objectRead?: 'all' | 'object-list' | 'property-list' | 'standard-property';
    writePropertyMultiple?: unknown;
    writeResults?: WriteResult[];
}

export const WHO_IS_PHASE = 'who-is';

/** The read by which a scan asks an address who is there, beside its Who-Is: the answer counts as an I-Am. */
export const IsIdentityRead = ({ discoveryPhase }: TaskMeta = {}): boolean => discoveryPhase === WHO_IS_PHASE;

/** Of the short reads that take the place of a long one to which no answer came. */
export const SILENCE_PHASE = 'silence-fallback';

/** All the scans that want a task; '' stands for somebody outside any. */
export const RunsOf = ({ discoveryRunId = '', alsoFor = [] }: TaskMeta = {}): string[] => [discoveryRunId, ...alsoFor];

/** The fields of a task that these want, as `RunsOf` names them. */
export function ForRuns(runs: readonly string[]): Pick<TaskMeta, 'discoveryRunId' | 'alsoFor'> {
    const [first, ...others] = new Set(runs);
    return { discoveryRunId: first || undefined, alsoFor: others.length > 0 ? others : undefined };
}

export interface TaskParameters {
    networkKey: string;
    properties?: PropertyElement[];
    _meta?: TaskMeta;
    password?: string;
    [field: string]: unknown;
}

/** One queued request. */
export interface Task {
    action: TaskAction;
    parameters: TaskParameters;
    /** When its confirmed request went out, ISO 8601. */
    timeStamp?: string;
}

/** What every action returns. */
export interface SendOutcome {
    ok: boolean;
    /** 0 to 255, only for a confirmed request that the stack accepted; the first of several. */
    invokeId?: number;
    /** A sentence for the user. */
    reason?: string;
    /** Of a failure; any other was refused before anything could leave. */
    outcome?: Extract<Outcome, 'notTaken'>;
    /** Of a broadcast that the link has taken: why it reaches nobody; empty once it has gone out. */
    problem?: Promise<string>;
}

/** The outcome of a task that carried a `requestId`: sent, failed, thrown away unsent or timed out. */
export interface CommandResult {
    requestId: string;
    /** Whether the outcome is "sent". */
    ok: boolean;
    outcome: Outcome;
    /** The task was to be checked, and nothing has gone out. */
    isCheck?: true;
    invokeId?: number;
    reason?: string;
    action: string;
    timeStamp: string;
}

/** The addressing record of one stack send; the last three are false when the network key lacks them. */
export interface BACnetStackParams {
    networkType: 0 | 1 | 2;
    connectionString: string;
    connectionStringBuffer: Uint8Array;
    destinationNetwork: number;
    destinationAddress: string;
    destinationAddressBuffer: Uint8Array;
    deviceInstance: number | false;
    objectInstance: number | false;
    objectType: number | false;
}

/** One transport's connect settings. */
export interface NetworkParameters {
    enabled?: boolean;
    adapter?: string;
    udp_port?: NumberOrText;
    recordWiresharkLog?: boolean;
    address?: string;
    port?: string;
    baudRate?: NumberOrText;
    MSTPAddress?: NumberOrText;
    maxMaster?: NumberOrText;
    [field: string]: unknown;
}

export type Counts = Record<string, number>;

/** What waits in the request queue: ready, or blocked until its connection has a free slot. */
export interface QueueDiagnostics {
    readyCount: number;
    blockedCount: number;
    totalPendingCount: number;
    readyByOrigin: Counts;
    blockedByOrigin: Counts;
    blockedByConnection: Counts;
    totalPendingByOrigin: Counts;
    readyByDiscoveryRunId: Counts;
    blockedByDiscoveryRunId: Counts;
    totalPendingByDiscoveryRunId: Counts;
    /** These two since the queue was last cleared. */
    admittedByOrigin: Counts;
    deferredByOrigin: Counts;
    unknownOriginCount: number;
    unknownOriginSamples: string[];
}

/** The confirmed requests that wait for a reply. */
export interface ConfirmedRequestDiagnostics {
    activeCount: number;
    expiredRetainedCount: number;
    consumedRetainedCount: number;
    activeByRouterNetworkKey: Counts;
    activeByOrigin: Counts;
    activeByDiscoveryRunId: Counts;
}

/** How many confirmed requests wait for a reply, for the busy marks of the device tree. */
export interface ConfirmedRequestsUpdate {
    byDeviceNetworkKey: Counts;
    byObjectNetworkKey: Counts;
}

/** The "Send as" choice: one request for each property, one for all, or what the device is known to take. */
export const SERVICE_MODES = ['auto', 'single', 'multiple'] as const;
export type ServiceMode = (typeof SERVICE_MODES)[number];

export const NO_DESTINATION = 'The request names no destination, so it was not sent.';
/** So begins the reason of one that could no longer leave. */
export const NOT_SENT = 'Not sent: ';
export const ASLEEP = 'this computer was asleep, and may be on another network by now.';
export const AWAY = 'the network was away for more than 30 seconds, and it may be another one that comes back.';
export const ON_ANOTHER_NETWORK =
    'this computer was asleep or its connection has changed, and it may be on another network by now.';
