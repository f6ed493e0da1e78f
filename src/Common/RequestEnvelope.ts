import { IsMulticast, LIMITED_BROADCAST_ADDRESS } from './Ipv4';
import { DEFAULT_IP_PORT, DESTINATION_ADDRESS_BROADCAST, networkKeyDecoder } from './NetworkKey';
import type { NetworkTypeName } from './NetworkKey';
import { MAX_DEVICE_INSTANCE } from './Records/BrindorState';
import type { NumberOrText, TaskMeta } from './Tasks';

/**
 * The defaults of a request, and whom a confirmed one can be sent to: the commands window and the client go by them. The record
 * `RequestEnvelope` is only read, by `EnvelopeToStackParams` of the client. Nothing in the program makes one: a page's destination
 * is that of `Frontend/Common/Commands/Destination.ts`.
 */

export type DestinationMode = 'device' | 'address' | 'broadcast';
export type BroadcastScope = 'local' | 'remote' | 'global';
export type EnvelopeNetworkType = NetworkTypeName;
export type InvokeIdSetting = 'auto' | number;
export type MaxApduAccepted = 50 | 128 | 206 | 480 | 1024 | 1476;
export type MaxSegmentsAccepted = 'unspecified' | 2 | 4 | 8 | 16 | 32 | 64 | 'more';
export type NpduPriority = 'normal' | 'urgent' | 'critical' | 'lifeSafety';

export interface RequestEnvelopeDevice {
    instance: number;
    networkKey: string;
}

export interface RequestEnvelopeDestination {
    mode: DestinationMode;
    /** The discovered device of device mode. */
    device?: RequestEnvelopeDevice;
    networkType: EnvelopeNetworkType;
    /** Not percent-encoded. */
    connectionString: string;
    broadcastScope?: BroadcastScope;
    dnet?: number;
    /** Hexadecimal. */
    dadr?: string;
    /** In address mode, the device behind the address when it is known. */
    deviceInstance?: number;
    hopCount: number;
}

export interface RequestEnvelopeApdu {
    invokeId: InvokeIdSetting;
    timeoutMs: number;
    retries: number;
    maxApduAccepted: MaxApduAccepted;
    maxSegmentsAccepted: MaxSegmentsAccepted;
    segmentedResponseAccepted: boolean;
}

export interface RequestEnvelopeNpdu {
    priority: NpduPriority;
    expectingReply: boolean;
}

export interface RequestEnvelopeMeta {
    requestId: string;
    origin: 'user';
    reference: string;
    priority: number;
}

export interface RequestEnvelope {
    destination: RequestEnvelopeDestination;
    /** For confirmed services only. */
    apdu?: RequestEnvelopeApdu;
    npdu: RequestEnvelopeNpdu;
    meta: RequestEnvelopeMeta;
}

type Given = NumberOrText | null | undefined;

/** The stack has no setting for it and writes 255 into every NPDU. */
export const DEFAULT_HOP_COUNT = 255;
export const GLOBAL_BROADCAST_NETWORK = DESTINATION_ADDRESS_BROADCAST;

export const BROADCAST_CONNECTION_STRINGS = {
    IP: `${LIMITED_BROADCAST_ADDRESS}:${DEFAULT_IP_PORT}`,
    MSTP: 255,
    SC: '',
} as const;

export function CreateDefaultApdu(overrides: Partial<RequestEnvelopeApdu> = {}): RequestEnvelopeApdu {
    return {
        invokeId: 'auto',
        timeoutMs: 3000,
        retries: 0,
        maxApduAccepted: 1476,
        maxSegmentsAccepted: 'unspecified',
        segmentedResponseAccepted: true,
        ...overrides,
    };
}

export function CreateDefaultNpdu(overrides: Partial<RequestEnvelopeNpdu> = {}): RequestEnvelopeNpdu {
    return { priority: 'normal', expectingReply: true, ...overrides };
}

export function OverlayObjectIdentityOnNetworkKey(
    networkKey: string,
    objectType?: Given,
    objectInstance?: Given,
): string | false {
    return networkKeyDecoder.UpdateNetworkKey(networkKey, null, null, null, null, null, objectType, objectInstance);
}

export function EnvelopeToNetworkKey(envelope: RequestEnvelope, objectType?: Given, objectInstance?: Given): string | false {
    const { mode, device, networkType, connectionString, broadcastScope, dnet, dadr, deviceInstance } = envelope.destination;

    if (mode === 'device' && device?.networkKey) {
        const hasObject = objectType != null && objectInstance != null;
        if (hasObject) return OverlayObjectIdentityOnNetworkKey(device.networkKey, objectType, objectInstance);
        return networkKeyDecoder.UpdateNetworkKey(device.networkKey) || device.networkKey;
    }

    const isGlobal = mode === 'broadcast' && broadcastScope === 'global';
    const key = networkKeyDecoder.UpdateNetworkKey(
        '',
        networkType,
        connectionString,
        isGlobal ? GLOBAL_BROADCAST_NETWORK : dnet,
        isGlobal ? '' : dadr,
        null,
        objectType,
        objectInstance,
    );
    const instance = ToDeviceInstance(deviceInstance);
    if (!key || instance === null || mode === 'broadcast') return key;
    return networkKeyDecoder.UpdateNetworkKey(key, null, null, null, null, instance, objectType, objectInstance);
}

/** Text is read as a decimal number; what names no single device gives null. */
export function ToDeviceInstance(value: Given): number | null {
    const text = String(value ?? '').trim();
    const instance = /^[\d.]+$/.test(text) ? Number(text) : NaN;
    return Number.isInteger(instance) && instance <= MAX_DEVICE_INSTANCE ? instance : null;
}

function GetIPConnectionPort(connectionString: string | null | undefined): number {
    const port = /:(\d+)$/.exec(connectionString ?? '')?.[1];
    return port === undefined ? DEFAULT_IP_PORT : Number(port);
}

/** A limited broadcast goes out on the adapter's own port. BACnet/SC has no broadcast connection: there it is the hub's. */
export function ResolveBroadcastConnectionString(networkType: string, connectionString?: string | null): string | number {
    if (networkType === 'IP') return `${LIMITED_BROADCAST_ADDRESS}:${GetIPConnectionPort(connectionString)}`;
    if (networkType === 'MSTP') return BROADCAST_CONNECTION_STRINGS.MSTP;
    return connectionString ?? '';
}

function readNumber(value: unknown): number | undefined {
    const text = String(value ?? '').trim();
    return text === '' || Number.isNaN(Number(text)) ? undefined : Number(text);
}

/** The reply timeout and the retries from a page's fields, to lay over a task's meta. */
export function GetConfirmedApduMeta(
    fields?: { timeoutMs?: unknown; retryCount?: unknown } | null,
): Pick<TaskMeta, 'timeoutMs' | 'retryCount'> {
    const timeoutMs = readNumber(fields?.timeoutMs);
    const retryCount = readNumber(fields?.retryCount);
    return { ...(timeoutMs !== undefined && { timeoutMs }), ...(retryCount !== undefined && { retryCount }) };
}

export const NotABroadcastAddress = (address: string): string =>
    `A confirmed request needs one device's address, not the broadcast address ${address}. Pick a device, or enter its IP address and port.`;

/** Of MS/TP; of BACnet/SC, and of BACnet/IP with any port. */
const BROADCAST_MAC = /^FF(F{6}[\dA-F]{4})?$/i;

/** Only one device can answer a confirmed request: the sentence that says why this key names more than one, else empty text. */
export function DescribeBroadcastDestination(networkKey?: string | null): string {
    const [, type, connection = '', networkText, address = ''] = (networkKey ?? '').split('/');
    const network = Number(networkText);
    const [host = ''] = connection.split(':');
    const reasons: [boolean, string][] = [
        [type === 'IP' && (host === LIMITED_BROADCAST_ADDRESS || IsMulticast(host)), NotABroadcastAddress(host)],
        [
            type === 'MSTP' && /^0*255$/.test(connection),
            "A confirmed request needs one device's MAC address, not the broadcast MAC 255. Pick a device, or enter its MAC address.",
        ],
        [
            network === GLOBAL_BROADCAST_NETWORK,
            "A confirmed request can't go to destination network 65535, the global broadcast. Use the device's network number, or 0 for the local network.",
        ],
        [
            network > 0 && BROADCAST_MAC.test(address),
            `A confirmed request needs one device's MAC address on network ${network}, not the broadcast MAC ${address.toUpperCase()}.`,
        ],
        [
            type === 'SC' && BROADCAST_MAC.test(address),
            "A confirmed request needs one device's MAC address, not the broadcast MAC FFFFFFFFFFFF. Pick a device, or enter its MAC address.",
        ],
        [
            type === 'SC' && address === '',
            "A confirmed request on BACnet/SC needs the device's MAC address as its Destination Address. Pick a device, or enter it.",
        ],
    ];
    return reasons.find(([applies]) => applies)?.[1] ?? '';
}
