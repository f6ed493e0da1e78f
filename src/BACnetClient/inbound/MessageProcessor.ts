/*
 * Turns the octets of a received frame into a decoded packet and passes it on by what it contains.
 * It first settles who really sent the frame, then holds back segments until their reply is whole,
 * decodes the result and stamps sender and network type on it. Packets with an NPDU go to the
 * packet decoder, BACnet/SC control messages are only logged, and BVLL messages go to the activity
 * log. The reassembler keeps its segments between calls, so one processor must see all frames of a
 * reply.
 */
import { loggerObj } from '../../Common/Host/Logger';
import type { NetworkTypeNumber } from '../../Common/NetworkKey';
import type { BACnetJSONPacket, Bvll } from '../../Common/Packet';
import { Member } from '../../Common/Packet';
import { withoutPassword } from '../../Platform/BACnetStack';
import { BACnetConstants, TimeStampOf } from '../contracts';
import { VERBOSE_PACKET_LOGGING } from '../diagnostics/BACnetDiagnostics';
import { ConnectionBufferToConnectionString } from '../requests/Connections';
import { BufferToHexString } from '../requests/Octets';
import type { BACnetPacketDecode } from './BACnetPacketDecode';
import { BvllTableAsDecodeTree, DecodeBvllTableAck } from './BvllTables';
import type { InboundContext } from './InboundContext';
import { ConnectionOf, StampNetworkTypeOnPacket } from './PacketFacts';
import { DecodeReadRangeRecords, ReadRangeRecordsAsDecodeTree, StackLeftItemDataUndecoded } from './ReadRangeRecords';
import { LocateApdu, SegmentedResponseReassembler } from './SegmentedResponseReassembler';

const logger = loggerObj.child({ label: 'MessageProcessor' });

/**
 * Counts characters of the text, not octets. A text of exactly 96 stays whole.
 */
const LOG_PREFIX_LENGTH = 96;
const BVLC_FUNCTION_FORWARDED_NPDU = 0x04;
const BVLC_HEADER_LENGTH = 4;
const BVLC_FORWARDED_HEADER_LENGTH = 10;

const prefixOf = (hex: string) => (hex.length > LOG_PREFIX_LENGTH ? `${hex.slice(0, LOG_PREFIX_LENGTH)}...` : hex);

/** A frame for the activity log and for log lines, never with a password. */
export const RawBytesOf = (frame: Uint8Array, networkType: NetworkTypeNumber): string =>
    BufferToHexString(withoutPassword(networkType, frame));

/** A Forwarded-NPDU is from the device that it names (Annex J.2.5), not from the BBMD that passed it on. */
function senderOf(frame: Uint8Array, source: Uint8Array, networkType: NetworkTypeNumber): Uint8Array {
    const isForwarded = networkType === BACnetConstants.NETWORK_TYPE_BACNET_IP && frame[1] === BVLC_FUNCTION_FORWARDED_NPDU;
    if (!isForwarded || frame.length < BVLC_FORWARDED_HEADER_LENGTH) return source;
    return frame.subarray(BVLC_HEADER_LENGTH, BVLC_FORWARDED_HEADER_LENGTH);
}

/**
 * Changes the packet in place. `DecodedLogRecords` is set whenever the records can be read, the
 * tree in `LogRecords` only where the stack has left the item data undecoded.
 */
export function AttachReadRangeRecords(packet: BACnetJSONPacket, frame: Uint8Array, networkType: NetworkTypeNumber): void {
    const ack = Member(packet.BACnetPacket.ComplexAckPDU, 'ReadRangeAck');
    if (!ack) return;
    // Where no APDU is found the slice is empty, and the decoder answers null as it does for
    // unreadable records.
    const decoded = DecodeReadRangeRecords(frame.subarray(LocateApdu(frame, networkType) ?? frame.length));
    if (!decoded)
        return logger.debug("ReadRange-ACK item-data left to the stack's decode (not a log buffer this decodes, or unreadable).");
    Object.assign(ack, { DecodedLogRecords: decoded });
    if (!StackLeftItemDataUndecoded(ack.ItemData)) return;
    ack.LogRecords = ReadRangeRecordsAsDecodeTree(decoded);
    const { records, recordType, objectType, objectInstance } = decoded;
    logger.debug(
        `ReadRange-ACK: decoded ${records.length} ${recordType} records for object type ${objectType}, instance ${objectInstance}.`,
    );
}

/** Sees every received frame before the stack does, and only reads it. */
export class MessageProcessor {
    private readonly reassembler = new SegmentedResponseReassembler();

    constructor(
        private readonly context: InboundContext,
        private readonly packets: BACnetPacketDecode,
    ) {}

    /** Throws only for a segmented reply that is too long. */
    DecodeRecvMessage(received: Uint8Array, linkSource: Uint8Array, networkType: NetworkTypeNumber): void {
        // Must come first: segments are collected by sender, and replies forwarded by one BBMD for
        // several devices would otherwise mix.
        const source = senderOf(received, linkSource, networkType);
        // Stands outside the `try`, so a reply that is too long reaches the caller, which logs it.
        // What is thrown further down is logged here.
        const frame = this.wholeFrame(received, source, networkType);
        if (!frame) return;
        const rawBytes = RawBytesOf(frame, networkType);
        try {
            const packet = this.context.stack.DecodeTree(frame, networkType) as BACnetJSONPacket | null;
            if (!packet) {
                return logger.error(
                    `DecodeRecvMessage. Could not decode message into JSON. MessagePrefix: ${prefixOf(rawBytes)}`,
                );
            }
            this.context.diagnostics.recordDecodedPacket(packet);
            this.context.ownDevice.NoteReceivedPacket(packet);
            // Has to be set before `take`, which leads to code that builds keys and log entries
            // from it.
            packet.BACnetPacket.ConnectionString = this.describe(source, networkType);
            StampNetworkTypeOnPacket(packet, networkType);
            this.context.scanLog.run('packets', this.packets.IsBulk(packet), () =>
                this.take(packet, frame, networkType, rawBytes),
            );
        } catch (error) {
            logger.error(`Could not convert message to JSON. Error: ${String(error)}, messagePrefix: ${prefixOf(rawBytes)}`);
        }
    }

    /** Nothing while a segmented reply is incomplete. */
    private wholeFrame(frame: Uint8Array, source: Uint8Array, networkType: NetworkTypeNumber): Uint8Array | undefined {
        const { clock, inFlight, scanLog } = this.context;
        // Segments are filed under the sender's octets as hex text, with elapsed time instead of
        // the time of day.
        const result = this.reassembler.Accept(frame, networkType, BufferToHexString(source), clock.elapsed());
        if (result.kind === 'not-segmented') return frame;
        // During a busy scan these lines drop to the lowest level, as a long reply writes one for
        // each segment.
        const log = scanLog.isBusy ? logger.silly : logger.debug;
        if (result.kind === 'complete') {
            log(
                `DecodeRecvMessage: segmented reply for invoke ID ${result.invokeId} complete (${result.segmentCount} segments, ${result.message.length} octets); decoding it as one ComplexACK.`,
            );
            // From here on the joined message stands for the frame, so the logged length and
            // octets are those of the whole reply.
            return result.message;
        }
        const segment = `DecodeRecvMessage: segment ${result.sequenceNumber} of invoke ID ${result.invokeId}`;
        // The timeout goes on: a device may repeat one for ever.
        if (result.kind === 'repeated') log(`${segment} came again.`);
        else {
            log(`${segment} held (${result.segmentsHeld} so far); decoding when the reply is complete.`);
            // A new segment shows that the device is still answering, so the request waits on.
            // Without this a long reply could time out halfway.
            inFlight.restartTimeout(this.describe(source, networkType) || '', result.invokeId, result.station);
        }
        return undefined;
    }

    private describe(source: Uint8Array, networkType: NetworkTypeNumber): string | false {
        // The adapter's own wording is preferred; the general conversion serves when the registry
        // has none.
        return (
            this.context.registry.describeConnectionStringByType(networkType, source) ||
            ConnectionBufferToConnectionString(networkType, source)
        );
    }

    private take(packet: BACnetJSONPacket, frame: Uint8Array, networkType: NetworkTypeNumber, rawBytes: string): void {
        const shown = VERBOSE_PACKET_LOGGING ? `message: ${rawBytes}` : `messagePrefix: ${prefixOf(rawBytes)}`;
        logger.debug(`DecodeRecvMessage. networkType[0]=${networkType}, message.length: ${frame.length}, ${shown}`);
        // Leaves out the two stamps, so the names that remain are those of the message itself.
        const { ConnectionString: _connection, _networkType, ...members } = packet.BACnetPacket;
        // Asked first because a BACnet/IP frame can have a BVLL beside its NPDU; the BVLL branch
        // is for those without one.
        if (members.NPDU) {
            // Before `Decode`, so that the records are already on the packet when it is handled.
            AttachReadRangeRecords(packet, frame, networkType);
            this.packets.Decode(packet, { octets: frame, networkType }, rawBytes);
        } else if (Object.keys(members).some(name => name.startsWith('BACnetSC'))) {
            logger.debug(
                `DecodeRecvMessage received BACnet/SC control packet without NPDU. packetKeys=${Object.keys(members).join()}`,
            );
        } else if (members.BVLL) {
            this.RecordBvllOnlyPacket(packet, members.BVLL, frame, rawBytes);
        } else {
            logger.error(
                `DecodeRecvMessage. packetAsJSON.BACnetPacket.NPDU is undefined, can not process packet. packetAsJSON: ${JSON.stringify(packet)}`,
            );
        }
    }

    private RecordBvllOnlyPacket(payload: BACnetJSONPacket, bvll: Bvll, frame: Uint8Array, rawBytes: string): void {
        const { messenger, clock } = this.context;
        const connectionString = ConnectionOf(payload);
        const table = DecodeBvllTableAck(frame);
        if (table) {
            // `bvll` is the same object as in `payload`, so the table shows up in the activity log
            // entry below.
            bvll[table.kind === 'foreignDeviceTable' ? 'ForeignDeviceTable' : 'BroadcastDistributionTable'] =
                BvllTableAsDecodeTree(table);
            logger.debug(`BVLL ${table.kind} from ${connectionString}: ${table.entries.length} entries`);
        }
        // A message without a result counts as code 0 and is no NAK. Codes are read as hex:
        // `0x0030` gives 48, which is logged as a warning.
        const { _code = '0', _text } = bvll.Result ?? {};
        if (Number.parseInt(_code, 16) !== 0) logger.warn(`BVLC-Result NAK from ${connectionString}: ${_text} (${_code})`);
        else logger.debug(`BVLL message without an NPDU from ${connectionString}: function=${bvll._function}`);
        // With no NPDU there is no routed station, so the key names network 0 and ends with an
        // empty address.
        messenger.ActivityLogMessage({
            direction: 'inbound',
            networkKey: `/IP/${connectionString}/0/`,
            payload,
            connectionString,
            networkType: BACnetConstants.NETWORK_TYPE_BACNET_IP,
            rawBytes,
            timeStamp: TimeStampOf(clock),
        });
    }
}
