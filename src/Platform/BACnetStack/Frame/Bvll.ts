/*
 * Writes, reads and shows the frames of the BACnet/IP link, all driven by one table of layouts in
 * which a function's position is its number. A frame is a type octet, the function, a length that
 * counts the whole frame, the function's content and, for four functions, an NPDU. Reading keeps
 * whatever it could make out: an unknown function or unreadable content leaves the message
 * undefined instead of throwing, while a wrong type octet throws.
 */
import { DecodeError } from '../Codec/DecodeError';
import { Reader } from '../Codec/Reader';
import type { TreeNode } from '../Codec/Type';
import { Writer } from '../Codec/Writer';
import { layout, nameOf, octets, unsigned, unshown, type Field, type Layout } from './Layout';

const TYPE = 0x81;
/**
 * Type, function and two octets of length, which the length itself includes.
 */
const HEADER_LENGTH = 4;

/** Names of the result codes in steps of 0x10. */
const results = [
    'SuccessfulCompletion',
    'WriteBroadcastDistributionTableNak',
    'ReadBroadcastDistributionTableNak',
    'RegisterForeignDeviceNak',
    'ReadForeignDeviceTableNak',
    'DeleteForeignDeviceTableEntryNak',
    'DistributeBroadcastToNetworkNak',
];

/** The codes of a BVLC-Result (Annex J.2.1.1): success, and the NAK for each request. */
export const bvllResults = {
    success: 0x00,
    writeBroadcastDistributionTable: 0x10,
    readBroadcastDistributionTable: 0x20,
    registerForeignDevice: 0x30,
    readForeignDeviceTable: 0x40,
    deleteForeignDeviceTableEntry: 0x50,
    distributeBroadcastToNetwork: 0x60,
} as const;

const result: Field<number> = {
    ...unsigned(2),
    // Whole steps of 0x10 hit a name: 0x30 / 0x10 is 3, 'RegisterForeignDeviceNak'. A code such as
    // 0x35 gives a fraction, which is no index, and falls through to nameOf.
    show: code => ({
        _code: `0x${code.toString(16).toUpperCase().padStart(4, '0')}`,
        _text: results[code / 0x10] ?? nameOf([], code),
    }),
};

const originatingAddress: Field<Uint8Array> = {
    ...octets(6),
    // Four octets of IP address, then the port with its high octet first: ba c0 is 186 * 256 + 192
    // = 47808.
    show: address => ({ _text: `${address.subarray(0, 4).join('.')}:${address[4]! * 256 + address[5]!}` }),
};

const nothing = layout({});
const table = layout({ entries: unshown(octets()) });

/** The messages of the BACnet/IP link (Annex J.2) in the order of their function numbers. */
const bvllMessages = {
    result: layout({ result }),
    writeBroadcastDistributionTable: table,
    readBroadcastDistributionTable: nothing,
    readBroadcastDistributionTableAck: table,
    forwardedNPDU: layout({ originatingAddress }),
    registerForeignDevice: layout({ timeToLive: unsigned(2) }),
    readForeignDeviceTable: nothing,
    readForeignDeviceTableAck: table,
    deleteForeignDeviceTableEntry: layout({ foreignDeviceAddress: octets(6) }),
    distributeBroadcastToNetwork: nothing,
    originalUnicastNPDU: nothing,
    originalBroadcastNPDU: nothing,
    securedBVLL: table,
} as const;

export type BvllFunction = keyof typeof bvllMessages;
export type BvllContent<F extends BvllFunction> = (typeof bvllMessages)[F] extends Layout<infer T> ? T : never;

/**
 * Object.keys keeps the order in which the members are written, so this list maps numbers to
 * names. A member inserted in the middle would renumber all behind it.
 */
const functions = Object.keys(bvllMessages) as BvllFunction[];
/**
 * Only behind these does readBvll hand out an NPDU.
 */
const carriers: readonly BvllFunction[] = [
    'forwardedNPDU',
    'distributeBroadcastToNetwork',
    'originalUnicastNPDU',
    'originalBroadcastNPDU',
];

/**
 * Pairs each function with its own content, so that a check of `function` narrows the type of
 * `content`.
 */
export type Bvll = {
    [F in BvllFunction]: { function: F; content: BvllContent<F> };
}[BvllFunction];

/** The whole frame. */
export function writeBvll<F extends BvllFunction>(name: F, content: BvllContent<F>, npdu?: Uint8Array): Uint8Array {
    // The content goes into a writer of its own, because the header in front needs its length: two
    // octets of timeToLive make 4 + 2 = 6.
    const body = new Writer();
    (bvllMessages[name] as Layout<unknown>).write(body, content);
    if (npdu) body.take(npdu);
    const writer = new Writer();
    writer.u8(TYPE);
    writer.u8(functions.indexOf(name));
    writer.u16(HEADER_LENGTH + body.length);
    writer.take(body.finish());
    return writer.finish();
}

export interface ReceivedBvll {
    /** Undefined for a function without a name, or with content that can't be read. */
    message?: Bvll;
    /**
     * Kept as received, so that a function without a name can still be shown.
     */
    functionNumber: number;
    /** Stands at the NPDU, when there is one. */
    npdu?: Reader;
    /** All of it, however far `npdu` has been read. */
    npduOctets?: Uint8Array;
    /** The frame is shorter than it says. */
    cut: boolean;
}

export function readBvll(frame: Uint8Array): ReceivedBvll {
    const header = new Reader(frame);
    if (header.u8() !== TYPE) throw new DecodeError('other', 'No BACnet/IP frame.');
    const functionNumber = header.u8();
    const length = header.u16();
    const reader = new Reader(frame, HEADER_LENGTH, length);
    // A wrong length is only noted, and reading goes on: 22 announced with 20 received is cut, and
    // so is any length below 4.
    const received: ReceivedBvll = { functionNumber, cut: length > frame.length || length < HEADER_LENGTH };
    const name = functions[functionNumber];
    if (!name) return received;
    try {
        // If this throws, message, npdu and npduOctets all stay unset.
        received.message = { function: name, content: (bvllMessages[name] as Layout<unknown>).read(reader) } as Bvll;
        if (carriers.includes(name)) {
            received.npdu = reader;
            // A view into the frame, not a copy. It is taken before the caller moves the reader
            // on, and leaves out octets behind the announced length.
            received.npduOctets = frame.subarray(reader.offset, length);
        }
    } catch (error) {
        // Only errors of decoding are swallowed; others go on to the caller.
        if (!(error instanceof DecodeError)) throw error;
    }
    return received;
}

/** The `BVLL` member. */
export function showBvll({ functionNumber, message }: ReceivedBvll): TreeNode {
    // Without a message this is undefined, and spreading it below adds nothing.
    const content = message && (bvllMessages[message.function] as Layout<unknown>).show(message.content);
    return { _function: nameOf(functions, functionNumber), ...content };
}
