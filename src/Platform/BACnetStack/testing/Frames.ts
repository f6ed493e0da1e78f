/*
 * Builds BACnet frames out of typed messages and brings the decoded tree into forms that are easy
 * to compare. Data runs from messageFrame or propertyFrame through frameWith, which wraps the
 * encoded parameters in an APDU, an NPDU and the link's own envelope. On the way back treeOf
 * decodes such a frame, outline flattens its tree to one line and leavesOf gathers its primitive
 * values. The network type travels with the octets, so that treeOf reads the same envelope that
 * frameWith wrote.
 */
import { encodeApplicationValue, type ApplicationValue } from '../Codec/ApplicationValue';
import { encode, type Type } from '../Codec/Type';
import { Writer } from '../Codec/Writer';
import { decodeFrame } from '../DecodeFrame';
import { writeApduHeader, type ApduHeader } from '../Frame/Apdu';
import { writeBvll } from '../Frame/Bvll';
import type { NetworkType } from '../Frame/Frame';
import { writeNpduHeader } from '../Frame/Npdu';
import { writeScMessage } from '../Frame/SecureConnect';
import { confirmedServices, unconfirmedServices } from '../Messages/Services';
import type { MessageCase } from './MessageCases';
import type { PropertyCase } from './PropertyCases';
import type { JudgedFrame } from './Tshark';

/** A node of the decoded tree. */
export type Tree = Record<string, unknown>;
/** A node that holds a primitive value. */
export type Leaf = Record<string, string | undefined>;

/** The tagged octets of a value of any primitive datatype. */
export const any = (datatype: ApplicationValue['datatype'], value: unknown) =>
    encodeApplicationValue({ datatype, value } as ApplicationValue);

/** A frame that carries a service's parameters, as a device on the link would send it. */
export function frameWith(header: ApduHeader, body: Uint8Array, networkType: NetworkType = 0): JudgedFrame {
    const writer = new Writer();
    // Of the header kinds, only a confirmed request announces that a reply is expected; acks,
    // errors and unconfirmed requests do not.
    writeNpduHeader(writer, { expectingReply: header.kind === 'confirmedRequest', priority: 0 });
    writeApduHeader(writer, header);
    writer.take(body);
    const npdu = writer.finish();
    // Type 1 gets the bare NPDU, type 2 a Secure Connect message, and 0, the default, falls
    // through to the BVLL.
    if (networkType === 1) return { networkType, octets: npdu };
    if (networkType === 2) return { networkType, octets: writeScMessage('EncapsulatedNPDU', {}, { messageId: 1 }, npdu) };
    return { networkType, octets: writeBvll('originalUnicastNPDU', {}, npdu) };
}

const INVOKE_ID = 7;

/** The frame of one message. */
export function messageFrame(
    { service, part, value }: Pick<MessageCase, 'service' | 'part' | 'value'>,
    networkType?: NetworkType,
): JudgedFrame {
    // The choice number goes into the header, the rest are the types by part. They are optional
    // here because a service need not have all three.
    const { choice, ...types }: { choice: number } & Partial<Record<MessageCase['part'], Type<unknown>>> = {
        ...confirmedServices,
        ...unconfirmedServices,
    }[service];
    // All three headers are built, but only the one for the part is used. Whether a request is
    // confirmed depends on the table that holds the service's name.
    const headers: Record<MessageCase['part'], ApduHeader> = {
        request:
            service in unconfirmedServices
                ? { kind: 'unconfirmedRequest', service: choice }
                : {
                      kind: 'confirmedRequest',
                      service: choice,
                      invokeId: INVOKE_ID,
                      segmentedResponseAccepted: true,
                      maxSegments: 5,
                      maxApdu: 5,
                  },
        ack: { kind: 'complexAck', service: choice, invokeId: INVOKE_ID },
        error: { kind: 'error', service: choice, invokeId: INVOKE_ID },
    };
    return frameWith(headers[part], encode(types[part]!, value), networkType);
}

/** The ReadProperty-ACK that brings a property's value. */
export function propertyFrame({ objectType, property, arrayIndex, octets }: PropertyCase): JudgedFrame {
    // The object type goes along because the decoder needs it to find the property's datatype. The
    // octets are tagged already and go in as they are.
    const value = {
        objectIdentifier: { type: objectType, instance: 1 },
        propertyIdentifier: property,
        propertyArrayIndex: arrayIndex,
        propertyValue: octets,
    };
    return messageFrame({ service: 'readProperty', part: 'ack', value });
}

/** What our decoder shows of a frame. */
export function treeOf({ networkType, octets }: JudgedFrame): Tree {
    const tree = decodeFrame(octets, networkType);
    if (!tree) throw new Error('The frame can not be read.');
    return tree.BACnetPacket;
}

/** The tree in one line: each leaf as its text, without context tags. */
export function outline(tree: unknown): string {
    // JSON.stringify calls this for the whole tree first and then for what it returned, so context
    // tags vanish at every level. A leaf without text becomes empty: a Null value ends up as Null:
    // with nothing behind it.
    const shorten = (_name: string, node: unknown): unknown => {
        if (typeof node !== 'object' || node === null || Array.isArray(node)) return node;
        const { _context, ...rest } = node as Tree;
        return '_datatype' in rest ? (rest._text ?? '') : rest;
    };
    // Quotes inside a text were escaped before, so their backslashes stay: Zone "4" comes out as
    // Zone \4\.
    return JSON.stringify(tree, shorten).replaceAll('"', '');
}

/** All leaves below a node. */
export function leavesOf(node: unknown): Leaf[] {
    if (typeof node !== 'object' || node === null) return [];
    // A leaf ends the descent, so its own fields are not searched. Arrays are walked like objects,
    // which keeps repeated values in order.
    return '_datatype' in node ? [node as Leaf] : Object.values(node).flatMap(leavesOf);
}
