import { DecodeError } from '../Codec/DecodeError';
import { Reader } from '../Codec/Reader';
import { readApduHeader, type ApduHeader } from './Apdu';
import { readBvll, type ReceivedBvll } from './Bvll';
import { readNpduHeader, type ReceivedNpduHeader } from './Npdu';
import { readScMessage, type ReceivedScMessage } from './SecureConnect';

/** The links by their network type: BACnet/IP 0, MS/TP 1, BACnet/SC 2. */
export type NetworkType = 0 | 1 | 2;

/** A received frame as far as its headers can be read. */
export interface ReceivedFrame {
    bvll?: ReceivedBvll;
    sc?: ReceivedScMessage;
    npdu?: ReceivedNpduHeader;
    /** Where the APDU begins in the frame. */
    apduOffset?: number;
    apdu?: ApduHeader;
    /** Stands behind the last header: at the service's parameters or at the content of a network-layer message. */
    body?: Reader;
}

/** Undefined when not even the first header can be read. */
export function readFrame(networkType: NetworkType, octets: Uint8Array): ReceivedFrame | undefined {
    const frame: ReceivedFrame = {};
    let reader: Reader | undefined;
    try {
        if (networkType === 0) {
            frame.bvll = readBvll(octets);
            reader = frame.bvll.npdu;
        } else if (networkType === 2) {
            frame.sc = readScMessage(octets);
            reader = frame.sc.npdu;
        } else if (networkType === 1) {
            reader = new Reader(octets);
        }
        if (reader) {
            frame.npdu = readNpduHeader(reader);
            if (frame.npdu.messageType === undefined) {
                frame.apduOffset = reader.offset;
                frame.apdu = readApduHeader(reader);
            }
            frame.body = reader;
        }
    } catch (error) {
        if (!(error instanceof DecodeError)) throw error;
    }
    return frame.bvll || frame.sc || frame.npdu ? frame : undefined;
}
