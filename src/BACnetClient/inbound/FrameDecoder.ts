import { loggerObj } from '../../Common/Host/Logger';
import type { NetworkTypeNumber } from '../../Common/NetworkKey';
import type { BACnetJSONPacket } from '../../Common/Packet';
import { BACnetDecodeType, withoutPassword } from '../../Platform/BACnetStack';
import type { BACnetStack } from '../contracts';
import { BACnetConstants } from '../contracts';
import { BufferToHexString } from '../requests/Octets';

const logger = loggerObj.child({ label: 'MessageProcessor' });

const { JSON_BUFFER_MAX_LENGTH } = BACnetConstants;
const DECODE_RETRY_BUFFER_SIZES = [1, 4, 16].map(mebibytes => mebibytes * 1024 * 1024);
/** A shorter frame fits the usual area: a small malformed one never costs megabytes. */
const DECODE_RETRY_MIN_MESSAGE_LENGTH = 2000;

/** A frame for the activity log and for log lines, never with a password. */
export const RawBytesOf = (frame: Uint8Array, networkType: NetworkTypeNumber): string =>
    BufferToHexString(withoutPassword(networkType, frame));

/** The stack's decoder, with one area for all frames of ordinary length. */
export class FrameDecoder {
    private readonly area = Buffer.alloc(JSON_BUFFER_MAX_LENGTH);

    constructor(private readonly stack: Pick<BACnetStack, 'DecodeAs'>) {}

    /** The stack doesn't tell an unreadable frame from an area that is too small. `outBufferSize` is that of the last one tried. */
    DecodeMessageToJson(frame: Uint8Array, networkType: NetworkTypeNumber): { packet?: BACnetJSONPacket; outBufferSize: number } {
        const decodeInto = (area: Buffer) => {
            const length = this.stack.DecodeAs(BACnetDecodeType.JSON, frame, frame.length, area, area.length, networkType);
            const packet = length > 0 ? (JSON.parse(area.toString('utf8', 0, length)) as BACnetJSONPacket) : undefined;
            return { packet, outBufferSize: area.length };
        };
        let decoded = decodeInto(this.area);
        if (decoded.packet || frame.length < DECODE_RETRY_MIN_MESSAGE_LENGTH) return decoded;
        for (const size of DECODE_RETRY_BUFFER_SIZES) {
            decoded = decodeInto(Buffer.allocUnsafe(size));
            if (!decoded.packet) continue;
            logger.info(
                `DecodeRecvMessage: a ${frame.length} octet message needed a ${size} byte JSON buffer; the usual ${JSON_BUFFER_MAX_LENGTH} bytes was too small.`,
            );
            break;
        }
        return decoded;
    }
}
