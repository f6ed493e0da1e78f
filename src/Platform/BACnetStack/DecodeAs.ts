import { TreeReader } from './Codec/TreeReader';
import { join } from './Codec/Type';
import type { ApduHeader } from './Frame/Apdu';
import { showBvll } from './Frame/Bvll';
import { readFrame, type NetworkType, type ReceivedFrame } from './Frame/Frame';
import { apduMember, showApduHeader, showNpdu } from './Frame/HeaderTree';
import { showNetworkMessage } from './Frame/NetworkMessages';
import { showScMessage } from './Frame/SecureConnect';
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
    const text = decodeFrame(frame.subarray(0, length), networkType);
    // No character takes less than an octet.
    if (text === undefined || text.length > size) return 0;
    // Nor more than three.
    if (text.length * 3 > size && Buffer.byteLength(text) > size) return 0;
    return Buffer.from(area.buffer, area.byteOffset, size).write(text);
}

/** The decoded tree as JSON; undefined when not even the frame's first header can be read. */
export function decodeFrame(octets: Uint8Array, networkType: NetworkType): string | undefined {
    const frame = readFrame(networkType, octets);
    if (!frame) return undefined;
    let text = '';
    if (frame.apdu) text = `"${apduMember(frame.apdu)}":{${showApdu(frame.apdu, frame, octets)}}`;
    if (frame.npdu) {
        const { messageType } = frame.npdu;
        text = join(
            text,
            showNpdu(frame.npdu, messageType !== undefined && frame.body ? showNetworkMessage(messageType, frame.body) : ''),
        );
    }
    if (frame.bvll) text = join(text, showBvll(frame.bvll));
    if (frame.sc) text = join(text, showScMessage(frame.sc));
    return `{"BACnetPacket":{${text}}}`;
}

const parts = { confirmedRequest: 'request', unconfirmedRequest: 'request', complexAck: 'ack', error: 'error' } as const;

function showApdu(apdu: ApduHeader, { body }: ReceivedFrame, octets: Uint8Array): string {
    const isConfirmed = apdu.kind !== 'unconfirmedRequest';
    const header = showApduHeader(apdu, 'service' in apdu ? serviceName(isConfirmed, apdu.service) : '');
    // The parameters of a segment begin and end anywhere.
    if (!body || !(apdu.kind in parts) || ('segment' in apdu && apdu.segment)) return header;
    const { kind, service } = apdu as Extract<ApduHeader, { kind: keyof typeof parts }>;
    return join(
        header,
        showBody(isConfirmed, service, parts[kind], new TreeReader(octets, body.offset, body.end, findPropertyType)),
    );
}
