import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { NETWORKS } from '../../../Common/Networks';
import { BodyOf, DestinationOf, Member, PduOf, ServiceOf, SourceOf, type BACnetPacket } from '../../../Common/Packet';
import type { ActivityLogMessage } from '../../../Common/Records/Replies';
import type { TaskParameters } from '../../../Common/Tasks';
import { isRecord } from '../../../Common/Unknown';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { MaskPasswords } from '../Commands/MaskPasswords';
import { FormatObjectId } from '../Wording/ActivityLogSummary';
import { Join, textOf } from '../Wording/Words';
import { BuildActivityLogInfo, ExtractDeviceIdFromPacket, ExtractObjectIdFromPacket, GetPduInfo, PacketOf } from './PacketInfo';

/** What the commands window has queued. */
export interface LoggedRequest {
    action: string;
    parameters?: Partial<TaskParameters>;
}

export interface LoggedMessage extends ActivityLogMessage {
    /** How often it came, or was sent, within a moment; absent for once. */
    times?: number;
}

/** One row of the activity log. A field without a value is empty. */
export interface ActivityLogEntry {
    id: number;
    timestamp: string;
    direction: ActivityLogMessage['direction'];
    connectionString: string;
    deviceId: string;
    objectId: string;
    /** Sent frames have none. */
    networkKey: string;
    /** Whom the frame came from or went to, as a key that ends with the address. */
    stationKey: string;
    /** In the same form, whose objects it names: of a request that we received, and of our reply, those of a device of our own. */
    subjectKey: string;
    networkType: string;
    invokeId: string;
    /** A sent frame gets it from its reply. */
    requestId: string;
    rawBytes: string;
    packetType: string;
    service: string;
    info: string;
    /** Stands in for an empty `info`. */
    summary: string;
    raw: LoggedMessage | LoggedRequest;
}

/** Undefined for a request of the commands window. */
export const MessageOf = ({ raw }: ActivityLogEntry): LoggedMessage | undefined => ('payload' in raw ? raw : undefined);

/** Such as "Came 3 times"; empty for once. */
export function TimesOf(entry: ActivityLogEntry): string {
    const times = MessageOf(entry)?.times;
    return times ? `${entry.direction === 'inbound' ? 'Came' : 'Sent'} ${times} times` : '';
}

export const InfoOf = (entry: ActivityLogEntry): string => Join([TimesOf(entry), entry.info || entry.summary], ': ');

export function NumericNetworkTypeToLabel(type: unknown): string {
    const text = textOf(type);
    return text && (NETWORKS[Number(text)]?.type ?? text.toUpperCase());
}

export function ExtractNetworkKeyFields(networkKey = '') {
    const { physicalLayer, connectionString, deviceInstance, objectType, objectInstance } =
        networkKeyDecoder.GetNetworkObject(networkKey);
    return {
        networkKey,
        networkType: physicalLayer || '',
        connectionString: connectionString || '',
        deviceId: deviceInstance === false ? '' : String(deviceInstance),
        objectId: objectType === false || objectInstance === false ? '' : FormatObjectId(objectType, objectInstance),
    };
}

function ExtractObjectIdFromParameters(parameters: Partial<TaskParameters>): string {
    const element: unknown = parameters.properties?.[0] ?? parameters.property;
    const field = (name: string) => textOf((isRecord(element) ? element[name] : undefined) ?? parameters[name]);
    const named = [
        [field('objectType'), field('objectInstance')],
        [field('monitoredObjectType'), field('monitoredObjectInstance')],
        [field('eventObjectType'), field('eventObjectInstance')],
        [String(OBJECT_TYPE.FILE), field('fileInstance')],
    ].find(([type, instance]) => type && instance);
    return named ? FormatObjectId(named[0]!, named[1]!) : '';
}

export const GetActionLabel = (action: string): string => /[^:]+$/.exec(action)?.[0] ?? (action || 'Unknown');

/** A notification speaks of its sender, any other confirmed request of whoever gets it. */
function speaksOfUs(packet: BACnetPacket, isSent: boolean): boolean {
    const isNotification = !!Member(BodyOf(packet)?.node, 'InitiatingDeviceIdentifier');
    switch (PduOf(packet)?.name) {
        case undefined:
            return false;
        case 'UnconfirmedRequestPDU':
            return isSent && isNotification;
        case 'ConfirmedRequestPDU':
            return isSent === isNotification;
        default:
            return isSent;
    }
}

/** `ownConnection` is where our own devices are; without one they have that of the frame, as at a hub. */
export function EntryOfMessage(id: number, message: ActivityLogMessage, ownConnection = ''): ActivityLogEntry {
    const { payload } = message;
    const packet = PacketOf(payload);
    const isSent = message.direction === 'outbound';
    const key = ExtractNetworkKeyFields(message.networkKey);
    const { apdu, invokeId } = GetPduInfo(packet);
    const info = BuildActivityLogInfo(packet);
    const connectionString = message.connectionString || textOf(packet.ConnectionString) || key.connectionString;
    const networkType = key.networkType || NumericNetworkTypeToLabel(message.networkType ?? packet._networkType);
    const [theirs, ours] = isSent ? [DestinationOf(packet), SourceOf(packet)] : [SourceOf(packet), DestinationOf(packet)];
    const keyOf = (connection: string, station: typeof ours) =>
        networkKeyDecoder.UpdateNetworkKey('', networkType, connection, station?.network, station?.address) || '';
    const stationKey = keyOf(connectionString, theirs);
    return {
        id,
        timestamp: message.timeStamp || new Date().toISOString(),
        direction: isSent ? 'outbound' : 'inbound',
        connectionString,
        deviceId: key.deviceId || ExtractDeviceIdFromPacket(payload),
        // A Simple-ACK or an Error doesn't name the object that was asked for.
        objectId:
            ExtractObjectIdFromPacket(payload) ||
            ExtractObjectIdFromParameters(message.requestData?.parameters ?? {}) ||
            key.objectId,
        networkKey: key.networkKey,
        stationKey,
        subjectKey: speaksOfUs(packet, isSent) ? keyOf(ownConnection || connectionString, ours) : stationKey,
        networkType,
        invokeId,
        requestId: message.requestId ?? '',
        rawBytes: message.rawBytes ?? '',
        packetType: apdu,
        service: ServiceOf(packet) ?? '',
        info,
        summary: info,
        raw: message,
    };
}

export function EntryOfRequest(id: number, request: LoggedRequest): ActivityLogEntry {
    // A copy: the form that it came from goes on changing.
    const raw = MaskPasswords(request);
    const { parameters = {} } = raw;
    const key = ExtractNetworkKeyFields(parameters.networkKey);
    const label = GetActionLabel(raw.action);
    return {
        ...key,
        id,
        timestamp: new Date().toISOString(),
        direction: 'outbound',
        connectionString: textOf(parameters.connectionString) || key.connectionString,
        deviceId: textOf(parameters.deviceID ?? parameters.deviceId) || key.deviceId,
        objectId: ExtractObjectIdFromParameters(parameters) || key.objectId,
        stationKey: '',
        subjectKey: '',
        invokeId: '',
        requestId: parameters._meta?.requestId ?? '',
        rawBytes: '',
        packetType: 'Request',
        service: label,
        info: '',
        summary: label,
        raw,
    };
}
