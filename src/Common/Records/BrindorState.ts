/** What the main window knows of the program's own BACnet side, and the requests that change it. */
import type { ConnectionState } from './Network';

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
}

export type DeviceRole = 'brindor' | 'virtual';

export interface HostedDeviceSummary {
    instance: number;
    role: DeviceRole;
    name: string;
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
    objectTypeValue: number;
    objectInstance: number;
    name: string;
    description: string;
    commandable: boolean;
    /** Relinquish_Default for a commandable object. */
    presentValue: unknown;
    activePriority: number | null;
    effectiveValue: unknown;
    units?: number;
    numberOfStates?: number;
    kind: string;
    writable: boolean;
    properties: Record<string, unknown>;
    writableProperties: string[];
    simulation?: unknown;
    followSources?: unknown;
    intrinsic?: unknown;
    intrinsicAlgorithm?: string;
    structure?: unknown;
}

export interface VirtualDeviceSummary {
    id: string;
    instance: number;
    name: string;
    enabled: boolean;
    template: string;
    status: 'running' | 'stopped' | 'restart-required';
    hasPassword: boolean;
    /** Oldest first. */
    serviceEvents: ServiceEvent[];
    /** 0 while the device follows the computer's clock. */
    clockOffsetMs: number;
    clockOffsetText: string;
    objects: VirtualObjectSummary[];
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
    result?: unknown;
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
    instanceCheck?: unknown;
    objectTypes?: Record<string, unknown>;
    preview?: unknown[];
    remoteSources?: unknown[];
}

export interface BrindorState extends ConnectionState {
    /** No instance until the user has chosen one. */
    brindor: { instance: number | null; name: string };
    firstRun: boolean;
    saveStatus: SaveStatus;
    /** The Brindor device first, then by instance. */
    hostedDevices: HostedDeviceSummary[];
    simulation: SimulationSummary;
    templates: { key: string; label: string; description: string }[];
    creatableObjectTypes: { objectType: string; label: string; kind: string; group: string }[];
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

export interface VirtualDeviceRequest {
    action: string;
    requestId?: string;
    [field: string]: unknown;
}
