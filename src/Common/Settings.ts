/** What the user chooses, as "settings.json" holds it; the store that reads and writes the file is the host's. */

import { isRecord } from './Unknown';

export type NotificationKind = 'bacnetTimeout' | 'bacnetReject' | 'bacnetAbort' | 'bacnetError';

export interface DeviceSettings {
    starred?: boolean;
    /** Set when the device is read one property at a time. */
    readMode?: 'readProperty';
    /** Set while its signing request waits for a certificate. */
    awaitsCertificate?: boolean;
}

export interface BACnetIPSettings {
    enabled: boolean;
    /** By name, or "unbound". */
    adapter: string;
    udp_port: number;
    recordWiresharkLog: boolean;
}

export interface BACnetMSTPSettings {
    enabled: boolean;
    port: string;
    baudRate: number;
    MSTPAddress: number;
    maxMaster: number;
    recordWiresharkLog: boolean;
}

export interface BACnetSCSettings {
    enabled: boolean;
    /** The configuration file that the block was filled from. */
    configFilePath: string;
    adapter: string;
    primaryHub: string;
    secondaryHub: string;
    deviceUuid: string;
    caCertificateFile: string;
    clientCertificateFile: string;
    clientPrivateKeyFile: string;
    /** In memory only, as typed in this run. */
    clientPrivateKeyPassword: string;
    validateHubCertificate: boolean;
    acceptHubWithoutHello: boolean;
    acceptPeerWithoutHello: boolean;
    recordWiresharkLog: boolean;
}

/** Times are in seconds. Users edit the file: a single value of another type stays as it is, so check what you can't trust. */
export interface SettingsRecord {
    /** Program versions whose changelog the user has seen. */
    acknowledgementsDismissed: string[];
    pollingRate: number;
    apduTimeout: number;
    discoveryTimeout: number;
    deviceHealthPollIntervalSec: number;
    /** 1 to 10000. */
    activityLogMaxRecordCount: number;
    discoverAtLaunch: boolean;
    showNotificationWindowOnError: boolean;
    silencedNotificationKinds: NotificationKind[];
    /** By network type, ":" and device instance, such as "IP:17800"; where that isn't known, by the key of its address. */
    devices: Record<string, DeviceSettings>;
    /** `enabled` marks the transport in use; when several have it, the first in this order counts. */
    network: { BACnetIP: BACnetIPSettings; BACnetMSTP: BACnetMSTPSettings; BACnetSC: BACnetSCSettings };
    /** Age from which a value is shown as old; absent or 0: 300. */
    dataAgeLimit?: number;
    /** Of the device tree's pane, in pixels; absent until the user has moved the divider. */
    treeWidth?: number;
}

/** The order of the keys is that of a new file. */
export const DEFAULTS: Readonly<SettingsRecord> = {
    acknowledgementsDismissed: [],
    pollingRate: 3,
    apduTimeout: 3,
    discoveryTimeout: 3,
    deviceHealthPollIntervalSec: 60,
    activityLogMaxRecordCount: 100,
    discoverAtLaunch: false,
    showNotificationWindowOnError: true,
    silencedNotificationKinds: [],
    devices: {},
    network: {
        BACnetIP: { enabled: true, adapter: '', udp_port: 47808, recordWiresharkLog: false },
        BACnetMSTP: { enabled: false, port: '', baudRate: 38400, MSTPAddress: 1, maxMaster: 127, recordWiresharkLog: false },
        BACnetSC: {
            enabled: false,
            configFilePath: '',
            adapter: '',
            primaryHub: '',
            secondaryHub: '',
            deviceUuid: '',
            caCertificateFile: '',
            clientCertificateFile: '',
            clientPrivateKeyFile: '',
            clientPrivateKeyPassword: '',
            validateHubCertificate: true,
            acceptHubWithoutHello: false,
            acceptPeerWithoutHello: false,
            recordWiresharkLog: false,
        },
    },
};

function fill(own: unknown, defaults: unknown): unknown {
    if (Array.isArray(defaults) && !Array.isArray(own)) return structuredClone(defaults);
    if (!isRecord(defaults)) return own;
    if (!isRecord(own)) return structuredClone(defaults); // everybody reads into a block without asking
    return Object.fromEntries([
        ...Object.entries(own).map(([key, value]) => [key, Object.hasOwn(defaults, key) ? fill(value, defaults[key]) : value]),
        ...Object.entries(structuredClone(defaults)).filter(([key]) => !Object.hasOwn(own, key)),
    ]) as unknown;
}

/** The file's record with what it lacks taken from the defaults, to any depth; a block or list of another kind gives way to them. */
export function MergeSettings(file: unknown, defaults: Readonly<SettingsRecord> = DEFAULTS): SettingsRecord {
    return fill(file, defaults) as SettingsRecord;
}

/** False when a block or list in the file gave way to the defaults. */
export function IsWhollyTaken(own: unknown, merged: unknown): boolean {
    if (typeof own !== 'object' || own === null || Object.keys(own).length === 0) return true;
    if (Array.isArray(own)) return Array.isArray(merged);
    return isRecord(merged) && Object.entries(own).every(([key, value]) => IsWhollyTaken(value, merged[key]));
}

/** The password of the BACnet/SC client's private key: never in the file, never in the log, wherever a record holds it. */
const PRIVATE_KEY_PASSWORD = 'clientPrivateKeyPassword';

/**
 * Settings are JSON, and a page may hand in its reactive record, which `structuredClone` refuses. A missing record gives an
 * empty one: a line for the log must not fail.
 */
const copyWith = <T>(record: T, change: (key: string, value: unknown) => unknown) =>
    JSON.parse(JSON.stringify(record ?? {}), change) as T;

export const SanitizeSettingsForPersistence = <T>(record: T): T =>
    copyWith(record, (key, value) => (key === PRIVATE_KEY_PASSWORD ? undefined : value));

/** For settings, one transport's block or a connect request; commands to devices carry passwords of their own. */
export const SanitizeSettingsForLogging = <T>(record: T): T =>
    copyWith(record, (key, value) => {
        if (key !== PRIVATE_KEY_PASSWORD && key !== 'password') return value;
        return value ? '[REDACTED]' : '';
    });

/** Empties the password where a file holds one; creates no key, or every load would rewrite the file. */
export const ClearSensitiveSettingsForRuntime = <T>(record: T): T =>
    copyWith(record, (key, value) => (key === PRIVATE_KEY_PASSWORD ? '' : value));

/** Gives the installation its BACnet/SC device UUID when it has none; true when it did. */
export function EnsureBacnetScDeviceUuid(record: SettingsRecord): boolean {
    const block = record.network.BACnetSC;
    if (String(block.deviceUuid ?? '').trim() !== '') return false;
    block.deviceUuid = crypto.randomUUID();
    return true;
}
