import { DecodeError } from '../Codec/DecodeError';
import { utf8TextOf } from '../Codec/CharacterSets';
import { booleanLeaf, hexText, textLeaf } from '../Codec/Leaves';
import { Reader } from '../Codec/Reader';
import { mark, type TreeNode } from '../Codec/Type';
import { Writer } from '../Codec/Writer';
import { attribute, enumeration, layout, nameOf, octets, optional, unshown, unsigned, type Field, type Layout } from './Layout';

export const VIRTUAL_ADDRESS_LENGTH = 6;

/** Whether a virtual address is the broadcast one. */
export const isForAll = (destination: Uint8Array | undefined) => destination?.every(octet => octet === 255) ?? false;

const flags = { originating: 0x08, destination: 0x04, destinationOptions: 0x02, dataOptions: 0x01 };
const option = { moreFollows: 0x80, mustUnderstand: 0x40, hasData: 0x20 };

const text: Field<Uint8Array> = { ...octets(), show: value => textLeaf({}, utf8TextOf(value), 0) };
const virtualAddress: Field<Uint8Array> = { ...octets(VIRTUAL_ADDRESS_LENGTH), show: hexText };
const flag: Field<boolean> = {
    read: reader => reader.u8() === 1,
    write: (writer, value) => writer.u8(value ? 1 : 0),
    show: value => booleanLeaf({}, value),
};

const nothing = layout({});
const sizes = { maxBvlcLengthAccepted: unsigned(2), maxNpduLengthAccepted: unsigned(2) };
const connection = layout({ virtualAddress, deviceUuid: octets(16), ...sizes });

/** The messages of the BACnet/SC link (Annex AB.2) in the order of their function numbers, which attributes name too. */
const scMessages = {
    BVLCResult: layout({
        result: layout({
            function: { ...attribute(1), show: functionText },
            code: attribute(1),
            errorHeaderMarker: optional(unshown(unsigned(1))),
            errorClass: optional(enumeration(2, 'BACnetErrorClass')),
            errorCode: optional(enumeration(2, 'BACnetErrorCode')),
            errorDetails: optional(text),
        }),
    }),
    EncapsulatedNPDU: nothing,
    AddressResolution: nothing,
    AddressResolutionAck: layout({ webSocketUris: optional(text) }),
    Advertisement: layout({
        hubConnectionStatus: enumeration(1, 'BACnetSCHubConnectorState'),
        acceptDirectConnections: flag,
        ...sizes,
    }),
    AdvertisementSolicitation: nothing,
    ConnectRequest: connection,
    ConnectAccept: connection,
    DisconnectRequest: nothing,
    DisconnectAck: nothing,
    HeartbeatRequest: nothing,
    HeartbeatAck: nothing,
    ProprietaryMessage: layout({ vendorId: unsigned(2), functionCode: unsigned(1), data: optional(octets()) }),
} as const;

export type ScFunction = keyof typeof scMessages;
export type ScContent<F extends ScFunction> = (typeof scMessages)[F] extends Layout<infer T> ? T : never;

const functions = Object.keys(scMessages) as ScFunction[];

function functionText(value: number): string {
    return nameOf(functions, value).replace(/^[A-Z](?=[a-z])/, first => first.toLowerCase());
}

export type ScMessage = {
    [F in ScFunction]: { function: F; content: ScContent<F> };
}[ScFunction];

export interface ScHeader {
    messageId: number;
    originating?: Uint8Array | undefined;
    destination?: Uint8Array | undefined;
}

/** The whole frame. */
export function writeScMessage<F extends ScFunction>(
    name: F,
    content: ScContent<F>,
    header: ScHeader,
    npdu?: Uint8Array,
): Uint8Array {
    const writer = new Writer();
    writer.u8(functions.indexOf(name));
    writer.u8((header.originating ? flags.originating : 0) | (header.destination ? flags.destination : 0));
    writer.u16(header.messageId);
    if (header.originating) virtualAddress.write(writer, header.originating);
    if (header.destination) virtualAddress.write(writer, header.destination);
    (scMessages[name] as Layout<unknown>).write(writer, content);
    if (npdu) writer.take(npdu);
    return writer.finish();
}

export interface ReceivedScMessage extends ScHeader {
    functionNumber: number;
    /** Undefined for a function that the standard doesn't know. */
    functionName: ScFunction | undefined;
    /** It ends too early. */
    isCut: boolean;
    /** Marker of a header option that we would have to know to act on the message. */
    notUnderstood?: number | undefined;
    /** Undefined when its content can't be read, or must not be. */
    message?: ScMessage;
    /** The content as far as it can be read. */
    readable?: unknown;
    /** Stands at the NPDU, when there is one. */
    npdu?: Reader;
}

export function readScMessage(frame: Uint8Array): ReceivedScMessage {
    const reader = new Reader(frame);
    const functionNumber = reader.u8();
    const functionName = functions[functionNumber];
    const bits = reader.u8();
    const received: ReceivedScMessage = { functionNumber, functionName, messageId: reader.u16(), isCut: false };
    try {
        if (bits & flags.originating) received.originating = virtualAddress.read(reader);
        if (bits & flags.destination) received.destination = virtualAddress.read(reader);
        if (bits & flags.destinationOptions) received.notUnderstood = passOptions(reader);
        // Ours to pass over: they are for those who read the content, and Secure Path says nothing to them.
        if (bits & flags.dataOptions) passOptions(reader);
        if (!functionName || received.notUnderstood !== undefined) return received;
        const { part, isWhole } = (scMessages[functionName] as Layout<unknown>).salvage(reader);
        received.readable = part;
        received.isCut = !isWhole;
        if (isWhole) received.message = { function: functionName, content: part } as ScMessage;
        if (functionName === 'EncapsulatedNPDU') received.npdu = reader;
    } catch (error) {
        if (!(error instanceof DecodeError)) throw error;
        received.isCut = true;
    }
    return received;
}

/** One list of header options (AB.2.3). We know none: answers the marker of the first that must be understood. */
function passOptions(reader: Reader): number | undefined {
    let marker: number;
    let notUnderstood: number | undefined;
    do {
        marker = reader.u8();
        if (marker & option.mustUnderstand) notUnderstood ??= marker;
        if (marker & option.hasData) reader.take(reader.u16());
    } while (marker & option.moreFollows);
    return notUnderstood;
}

/** The member of the packet that shows a message. */
export function scMember({ functionName }: ReceivedScMessage): string {
    return `BACnetSC${functionName ?? 'UnknownMessage'}`;
}

export function showScMessage({
    functionName,
    messageId,
    originating,
    destination,
    message,
    readable,
}: ReceivedScMessage): TreeNode {
    const node: TreeNode = { _messageId: String(messageId) };
    if (originating) node.OriginatingVirtualAddress = hexText(originating);
    if (destination) node.DestinationVirtualAddress = hexText(destination);
    if (functionName && readable) Object.assign(node, (scMessages[functionName] as Layout<unknown>).show(readable));
    if (!message) mark(node);
    return node;
}
