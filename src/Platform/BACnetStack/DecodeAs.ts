import { TreeReader } from './Codec/TreeReader';
import type { TreeNode } from './Codec/Type';
import type { ApduHeader } from './Frame/Apdu';
import { showBvll } from './Frame/Bvll';
import { readFrame, type NetworkType, type ReceivedFrame } from './Frame/Frame';
import { apduMember, showApduHeader, showNpdu } from './Frame/HeaderTree';
import { showNetworkMessage } from './Frame/NetworkMessages';
import { scMember, showScMessage } from './Frame/SecureConnect';
import { serviceName, showBody } from './Messages/Bodies';
import { findPropertyType } from './Types/PropertyTypes';

/** What `DecodeAs` can write. */
export const BACnetDecodeType = { JSON: 1 } as const;

/** A reply put together from its segments is the longest frame there is. */
const LONGEST_FRAME = 65_535;

/**
 * Writes the decoded tree of a frame with its link header, as UTF-8 JSON, from the start of an area.
 * Returns its octets; 0 when the frame can't be read at all or the area is too small.
 */
export function DecodeAs(
    kind: number,
    frame: Uint8Array,
    length: number,
    area: Uint8Array,
    size: number,
    networkType: NetworkType,
): number {
    if (kind !== BACnetDecodeType.JSON || !(frame instanceof Uint8Array && area instanceof Uint8Array)) return 0;
    if (!(length >= 0 && length <= Math.min(frame.length, LONGEST_FRAME) && size >= 0 && size <= area.length)) return 0;
    const tree = decodeFrame(frame.subarray(0, length), networkType);
    const text = tree && JSON.stringify(tree);
    // No character takes less than an octet.
    if (text === undefined || text.length > size) return 0;
    // Nor more than three.
    if (text.length * 3 > size && Buffer.byteLength(text) > size) return 0;
    return Buffer.from(area.buffer, area.byteOffset, size).write(text);
}

/** The decoded tree; undefined when not even the frame's first header can be read. */
export function decodeFrame(octets: Uint8Array, networkType: NetworkType): { BACnetPacket: TreeNode } | undefined {
    const frame = readFrame(networkType, octets);
    if (!frame) return undefined;
    const { apdu, npdu, body, bvll, sc } = frame;
    const packet: TreeNode = {};
    if (apdu) packet[apduMember(apdu)] = showApdu(apdu, frame, octets);
    if (npdu) {
        const { messageType } = npdu;
        packet.NPDU = showNpdu(npdu, messageType !== undefined && body ? showNetworkMessage(messageType, body) : undefined);
    }
    if (bvll) packet.BVLL = showBvll(bvll);
    if (sc) packet[scMember(sc)] = showScMessage(sc);
    return { BACnetPacket: packet };
}

const parts = { confirmedRequest: 'request', unconfirmedRequest: 'request', complexAck: 'ack', error: 'error' } as const;

function showApdu(apdu: ApduHeader, { body }: ReceivedFrame, octets: Uint8Array): TreeNode {
    const isConfirmed = apdu.kind !== 'unconfirmedRequest';
    const pdu = showApduHeader(apdu, 'service' in apdu ? serviceName(isConfirmed, apdu.service) : '');
    // The parameters of a segment begin and end anywhere.
    if (!body || !(apdu.kind in parts) || ('segment' in apdu && apdu.segment)) return pdu;
    const { kind, service } = apdu as Extract<ApduHeader, { kind: keyof typeof parts }>;
    showBody(isConfirmed, service, parts[kind], new TreeReader(octets, body.offset, body.end, findPropertyType), pdu);
    return pdu;
}
