import { networkKeyDecoder } from '../../Common/NetworkKey';
import { NETWORKS } from '../../Common/Networks';
import type { BACnetJSONPacket, Pdu, PduName } from '../../Common/Packet';
import { DestinationOf, Member, PduOf, ServiceOf, SourceOf } from '../../Common/Packet';
import type { StationAddress } from '../requests/BACnetConfirmRequestCatch';
import { logger, truncateForLog } from './DecodeLog';

/** Who has sent a decoded packet, whom it is for, and what it answers. */

export function NormalizePacketNetworkType(value: unknown): string | false {
    if (typeof value === 'string') return value.trim() !== '' && value;
    return (typeof value === 'number' && NETWORKS[value]?.type) || false;
}

export function StampNetworkTypeOnPacket({ BACnetPacket: body }: BACnetJSONPacket, networkType: number): boolean {
    if (body._networkType != null && body._networkType !== '') return false;
    body._networkType = networkType;
    return true;
}

export function ConnectionOf({ BACnetPacket: { ConnectionString } }: BACnetJSONPacket): string {
    return typeof ConnectionString === 'string' ? ConnectionString : '';
}

function networkKeyOf(packet: BACnetJSONPacket, station?: StationAddress, deviceInstance?: string): string | false {
    const { _networkType } = packet.BACnetPacket;
    const type = NormalizePacketNetworkType(_networkType);
    if (type)
        return networkKeyDecoder.UpdateNetworkKey(
            '',
            type,
            ConnectionOf(packet),
            station?.network,
            station?.address,
            deviceInstance,
        );
    logger.error(`Could not extract network key. Unsupported network type: ${truncateForLog(_networkType)}`);
    return false;
}

export const IAmOf = (packet: BACnetJSONPacket) => Member(packet.BACnetPacket.UnconfirmedRequestPDU, 'IAmRequest');

/** The sender's key; only an I-Am names its device. */
export function ExtractNetworkKeyFromBACnetJSONPacket(packet: BACnetJSONPacket): string | false {
    return networkKeyOf(packet, SourceOf(packet.BACnetPacket), Member(IAmOf(packet), 'IAmDeviceIdentifier')?._objectInstance);
}

/** The key of the station that a packet of ours goes to. */
export const DestinationNetworkKeyOf = (packet: BACnetJSONPacket) => networkKeyOf(packet, DestinationOf(packet.BACnetPacket));

/** Clause 20.1.9. Only a server's Abort can end a request of ours. */
export function IsServerAbort(abortPdu: Pdu | undefined): boolean {
    return /^(?:true|1)$/i.test(String(abortPdu?._server));
}

/** Null for all but replies. The invoke id of a client's Abort is of that client's numbering. */
export function GetOriginalInvokeId({ BACnetPacket: body }: BACnetJSONPacket): string | null {
    const abort = IsServerAbort(body.AbortPDU) ? body.AbortPDU : undefined;
    return (body.RejectPDU ?? body.ErrorPDU ?? abort ?? body.ComplexAckPDU ?? body.SimpleAckPDU)?._originalInvokeId ?? null;
}

/** The statistics count by these. */
const packetTypes = {
    UnconfirmedRequestPDU: 'unconfirmedRequestPDU',
    ConfirmedRequestPDU: 'confirmedRequestPDU',
    ComplexAckPDU: 'complexACKPDU',
    SimpleAckPDU: 'simpleACKPDU',
    ErrorPDU: 'errorPDU',
    AbortPDU: 'abortPDU',
    RejectPDU: 'rejectPDU',
    SegmentAckPDU: 'unknown',
} as const satisfies Record<PduName, string>;

export interface PacketType {
    type: (typeof packetTypes)[PduName];
    serviceChoice: string;
}

export function GetPacketType({ BACnetPacket: body }: BACnetJSONPacket): PacketType {
    const name = PduOf(body)?.name;
    const type = name ? packetTypes[name] : 'unknown';
    const isFailure = type === 'errorPDU' || type === 'abortPDU' || type === 'rejectPDU';
    return { type, serviceChoice: isFailure ? type : (ServiceOf(body) ?? '') };
}
