/*
 * Condenses one BACnet/SC frame into a line for the log: function, control flags, message id,
 * length and a hex preview. An empty frame, or one too short for the header, gets a reduced form.
 */
import { NETWORK_TYPE_SC_ENUMERATION } from '../../../Common/NetworkKey';
import { withoutPassword } from '../../../Platform/BACnetStack';
import { BufferToHexString } from '../../requests/Octets';

const SC_FRAME_HEX_PREVIEW_BYTES = 64;
const HEADER_LENGTH = 4;

/**
 * The position is the function code, so the order must stay: 6 gives ConnectRequest, and 13 is
 * past the end.
 */
const BACNET_SC_BVLC_FUNCTION_NAMES =
    'BVLCResult EncapsulatedNPDU AddressResolution AddressResolutionAck Advertisement AdvertisementSolicitation ConnectRequest ConnectAccept DisconnectRequest DisconnectAck HeartbeatRequest HeartbeatAck ProprietaryMessage'.split(
        ' ',
    );

export const bvlcFunctionName = (code: number): string | undefined => BACNET_SC_BVLC_FUNCTION_NAMES[code];

/** For the log: never with a device's password. */
export function summarizeBacnetScFrame(frame: Uint8Array): string {
    if (frame.length === 0) return 'empty';
    if (frame.length < HEADER_LENGTH) return `length=${frame.length} hex=${BufferToHexString(frame)}`;
    const [code = 0, flags = 0, high = 0, low = 0] = frame;
    const hex = (octet: number) => `0x${octet.toString(16).padStart(2, '0')}`;
    // The whole frame goes through withoutPassword first; only its result is cut to the preview.
    const shown = BufferToHexString(withoutPassword(NETWORK_TYPE_SC_ENUMERATION, frame).subarray(0, SC_FRAME_HEX_PREVIEW_BYTES));
    // The message id is big-endian: octets 0x01 0x02 give 1 * 256 + 2 = 258.
    return `function=${bvlcFunctionName(code) ?? 'Unknown'} (${hex(code)}) controlFlags=${hex(flags)} messageId=${high * 256 + low} length=${frame.length} hex=${shown}${frame.length > SC_FRAME_HEX_PREVIEW_BYTES ? '...' : ''}`;
}
