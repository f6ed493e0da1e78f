/** What the main window knows of the program's own BACnet side, and the requests that change it. */
import type { ConnectionState } from './Network';
import type { IntrinsicAlgorithm, IntrinsicReporting, Structure } from './ObjectStructures';
import type { ObjectTypeOffer, ValueTables } from './ObjectTypes';
import type { AlgorithmDescription, RemoteSourceStatus, Simulation } from './Simulations';
import type { CreatableGroup, CreatableValueKind } from './VirtualObjects';

/** 4194303 is the instance that BACnet reserves for an unconfigured device. */
export const MAX_DEVICE_INSTANCE = 4194302;

/** Why the value can't be a device instance, or null when it can. */
export function ValidateDeviceInstance(value: unknown): string | null {
    if (typeof value !== 'number' || !Number.isInteger(value)) return 'The device instance must be a whole number.';
    return value < 0 || value > MAX_DEVICE_INSTANCE ? `The device instance must be between 0 and ${MAX_DEVICE_INSTANCE}.` : null;
}

export type SaveState = 'saved' | 'pending' | 'failed' | 'blocked';

export interface SaveStatus {
    state: SaveState;
    /** ISO 8601 time of the last successful save. */
    savedAt?: string;
    /** Why the save failed, or why nothing is saved. */
    error?: string;
    /** While blocked: the file that the user has to fix or reset. */
    filePath?: string;
    /** Since the last save or the start. */
    hasChanges?: boolean;
}

export type DeviceRole = 'brindor' | 'virtual';

export interface HostedDeviceSummary {
    instance: number;
    role: DeviceRole;
    name: string;
    /** By which it is reached at present; absent while that isn't known. */
    networkKey?: string;
    /** These three belong to virtual devices. */
    networkNumber?: number;
    parentInstance?: number;
    id?: string;
}

/** A request that a peer sent to a virtual device. */
export interface ServiceEvent {
    time: string;
    service: string;
    detail: string;
    accepted: boolean;
    reason?: string;
}

export interface VirtualObjectSummary {
    objectType: string;
    /** Null for a type that the tables lack. */
    objectTypeValue: number | null;
    objectInstance: number;
    name: string;
    description: string;
    commandable: boolean;
    /** What the editor changes: Relinquish_Default for a commandable object. */
    presentValue: unknown;
    activePriority: number | null;
    /** What peers read. */
    effectiveValue: unknown;
    units: number | null;
    numberOfStates: number | null;
    /** How the editor takes the value; null when it can't. "other" goes through the properties. */
    kind: CreatableValueKind | 'other' | null;
    writable: boolean;
    properties: Record<string, unknown>;
    writableProperties: string[];
    simulation: Simulation | null;
    followSources: RemoteSourceStatus[];
    intrinsic: IntrinsicReporting | null;
    /** Null for a type that can't report its own alarms. */
    intrinsicAlgorithm: IntrinsicAlgorithm | null;
    structure: Structure | null;
}

export interface VirtualDeviceSummary {
    id: string;
    instance: number;
    name: string;
    enabled: boolean;
    template: string;
    /** Silent: it runs, but others on this network have its instance or the number of the virtual network. */
    status: 'running' | 'silent' | 'stopped' | 'restart-required';
    hasPassword: boolean;
    /** What peers have asked of it, oldest first. Absent when that is as the main window has it, as with the objects. */
    serviceEvents?: ServiceEvent[];
    /** 0 while the device follows the computer's clock. */
    clockOffsetMs: number;
    clockOffsetText: string;
    /** Without the Device object. Absent when they are as the main window has them; its store puts them in. */
    objects?: VirtualObjectSummary[];
}

export interface SimulationSummary {
    /** The saved number of the virtual network. */
    networkNumber: number | null;
    /** The number of the virtual network that the stack holds. */
    networkInStack: number | null;
    devices: VirtualDeviceSummary[];
}

export interface SelfTestState {
    status: 'running' | 'done';
    instance: number;
    objectInstance: number;
    startedAt: string;
    result?: TrendLogSelfTestResult;
}

/** One answer to a ReadRange. */
export interface ReadRangePage {
    referenceIndex: number;
    itemCount: number;
    firstItem: boolean;
    lastItem: boolean;
    moreItems: boolean;
}

export interface TrendLogSelfTestResult {
    /** Every record came back. */
    ok: boolean;
    objectType: number;
    objectInstance: number;
    /** As the device reports it; null when that can't be read. */
    recordCount: number | null;
    recordsRead: number;
    requests: number;
    pages: ReadRangePage[];
    /** What the last page was asked with. */
    pageSize: number;
    elapsedMs: number;
    /** One sentence, when the test has failed. */
    problem?: string;
}

/** Whether another device answers to an instance. */
export interface InstanceProbeResult {
    instance: number;
    /** Whether the question went out. */
    sent: boolean;
    /** Why it did not. */
    problem?: string;
    /** The network keys of those that answered, our own devices left out. */
    answeredBy: string[];
}

/** What the object editor builds its forms from. */
export interface ObjectTypeDescriptions {
    /** By the type's name. */
    types: Record<string, ObjectTypeOffer>;
    tables: ValueTables;
    algorithms: readonly AlgorithmDescription[];
}

export interface BrindorRequestResult {
    requestId?: string;
    ok: boolean;
    /** Of a refusal: one sentence for the user. */
    error?: string;
    instanceChanged?: boolean;
    /** A success that needs the user's attention. */
    warning?: string;
    deviceId?: string;
    restartRequired?: boolean;
    instanceCheck?: InstanceProbeResult;
    objectTypes?: ObjectTypeDescriptions;
    /** The first values of a simulation, one for each second; null where there is none. */
    preview?: (number | null)[];
    remoteSources?: RemoteSourceStatus[];
}

export interface BrindorState extends ConnectionState {
    /** No instance until the user has chosen one. */
    brindor: { instance: number | null; name: string };
    firstRun: boolean;
    saveStatus: SaveStatus;
    /** The Brindor device first, then by instance. */
    hostedDevices: HostedDeviceSummary[];
    /** Those by which others may know this computer on the connected BACnet/IP network; behind a hub its virtual address. */
    ownHosts: string[];
    simulation: SimulationSummary;
    templates: { key: string; label: string; description: string }[];
    creatableObjectTypes: { objectType: string; label: string; kind: CreatableValueKind; group: CreatableGroup }[];
    /** By the id of a virtual device. */
    selfTests: Record<string, SelfTestState>;
    /** Only in the state that answers a request. */
    lastResult?: BrindorRequestResult;
}

export interface SetIdentityRequest {
    requestId?: string;
    /** A number or decimal text; none keeps the instance. */
    instance?: number | string | null;
}

export type VirtualDeviceAction =
    | 'add'
    | 'update'
    | 'start'
    | 'stop'
    | 'remove'
    | 'resetClock'
    | 'addObject'
    | 'updateObject'
    | 'removeObject'
    | 'describeObjectTypes'
    | 'previewSimulation'
    | 'checkInstance'
    | 'selfTest'
    | 'setNetworkNumber';

/** Each action reads its own fields. Numbers may come as decimal text. */
export interface VirtualDeviceRequest {
    action: VirtualDeviceAction;
    requestId?: string;
    [field: string]: unknown;
}
