/*
 * Reads the buffer of a log from a hosted device, as a page with its size or as decoded records.
 * The request is built octet by octet and injected as if the peer had sent it, which lets a test
 * choose the APDU size that the peer claims to take.
 */
import { listOf } from '../../Codec/Constructed';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import { decode, encode, type Type, type ValueOf } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import type { Range } from '../Logs/Ranges';
import type { Site } from './Site';

const { readRange } = confirmedServices;
const LOG_BUFFER = 131;
const HIGHEST_APDU = 5;
/** Of BACnet/IP, without and with the header of a Complex-ACK. */
const LINK_OCTETS = 6;
/**
 * The 6 octets of the link plus 3 of the acknowledgement; the body to decode starts here.
 */
const HEADER_OCTETS = 9;

/** One page of a log as a peer reads it that takes APDUs of this code. */
export function pageOf(site: Site, objectIdentifier: ObjectIdentifier, range?: Range, maxApdu = HIGHEST_APDU) {
    const body = encode(readRange.request, { objectIdentifier, propertyIdentifier: LOG_BUFFER, range });
    const frame = Buffer.from([0x81, 0x0a, 0, 0, 1, 4, 0, maxApdu, 7, readRange.choice, ...body]);
    // The length covers the whole frame, known only now: 10 octets before a body of 12 give 22.
    frame.writeUInt16BE(frame.length, 2);
    site.wire.inject(site.device, frame, site.peer.address);
    const shown = site.after(0.1);
    // Anything else, silence included, ends the test with what was shown as the message.
    if (!shown.startsWith('ComplexAck')) throw new Error(shown);
    // Filled by the call of after above, so it has to come later than that.
    const { octets } = site.answers.at(-1)!;
    return { ...decode(readRange.ack, octets.subarray(HEADER_OCTETS)), apduLength: octets.length - LINK_OCTETS };
}

export function recordsOf<R extends Type<unknown>>(site: Site, object: ObjectIdentifier, type: R): ValueOf<R>[] {
    // Asks without a range and reads a single page, so a log too long for one answer is not
    // followed further.
    return decode(listOf(type), pageOf(site, object).itemData) as ValueOf<R>[];
}
