/*
 * Turns the octets of one frame into a tree with a member for each protocol layer found.
 * `readFrame` splits the frame into headers and the bounds of the body, from which the network and
 * link nodes are made. For the application layer `showApdu` makes a node from the header, and
 * `showBody` then adds the body to that same node.
 */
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

// Pages decode too: nothing that this needs may call for Node.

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

/**
 * The kinds of APDU whose body is shown, with the part of the service that describes it; other
 * kinds end with their header.
 */
const parts = { confirmedRequest: 'request', unconfirmedRequest: 'request', complexAck: 'ack', error: 'error' } as const;

function showApdu(apdu: ApduHeader, { body }: ReceivedFrame, octets: Uint8Array): TreeNode {
    // Acks and errors answer confirmed requests, so their service numbers count among the
    // confirmed ones.
    const isConfirmed = apdu.kind !== 'unconfirmedRequest';
    const pdu = showApduHeader(apdu, 'service' in apdu ? serviceName(isConfirmed, apdu.service) : '');
    // The parameters of a segment begin and end anywhere.
    if (!body || !(apdu.kind in parts) || ('segment' in apdu && apdu.segment)) return pdu;
    const { kind, service } = apdu as Extract<ApduHeader, { kind: keyof typeof parts }>;
    // The bounds of the body are places in the whole frame, so the reader gets all octets.
    showBody(isConfirmed, service, parts[kind], new TreeReader(octets, body.offset, body.end, findPropertyType), pdu);
    return pdu;
}
