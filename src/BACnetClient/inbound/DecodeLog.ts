/*
 * Makes the log texts for inbound packets: short summaries, shortened dumps and a fingerprint that
 * tells repeated replies. The fingerprint serves both the correlation summary and the replay check
 * in requestOf, so a hash in the log can be compared with the one used there.
 */
import { hash } from 'node:crypto';
import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { BACnetJSONPacket } from '../../Common/Packet';

export const logger = loggerObj.child({ label: 'BACnetDecode' });

/**
 * Hex digits, thus the first 64 bits of the SHA-256.
 */
const COMPLEX_ACK_PAYLOAD_HASH_LENGTH = 16;

export function truncateForLog(value: unknown, maxLength = 1200): string {
    try {
        // JSON.stringify gives undefined for undefined or a function, hence the fallback to
        // String.
        const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
        // With the default, 1500 characters become the first 1200 and a note of 300 cut, so the
        // result runs a little over maxLength.
        return text.length > maxLength ? `${text.slice(0, maxLength)}...[truncated ${text.length - maxLength} chars]` : text;
    } catch {
        // Reached for a circular value or a BigInt, for instance, so that a log line can't break
        // the handling of a packet.
        return '[log-serialization-error]';
    }
}

export function summarizePacketForLog({ BACnetPacket: body }: BACnetJSONPacket, networkKey = ''): string {
    // Error, Abort and Reject aren't among these, so they show as unknown.
    const pdu = body.ComplexAckPDU ?? body.UnconfirmedRequestPDU ?? body.ConfirmedRequestPDU ?? body.SimpleAckPDU;
    return JSON.stringify({
        networkKey,
        connectionString: body.ConnectionString || '',
        sourceAddress: body.NPDU?.SourceAddress?._text ?? '',
        packetType: pdu?._serviceChoice ?? pdu?._serviceAckChoice ?? 'unknown',
    });
}

/** The same for two copies of a reply. */
export function BuildComplexAckPayloadHash(packet: BACnetJSONPacket): string {
    // Covers the whole body with its link fields: the same answer under another SC message ID
    // hashes differently.
    return hash('sha256', JSON.stringify(packet.BACnetPacket)).slice(0, COMPLEX_ACK_PAYLOAD_HASH_LENGTH);
}

/** What tells in a log whether two replies that found no request are copies of each other. */
export function BuildComplexAckCorrelationSummary(
    packet: BACnetJSONPacket,
    networkKey: string,
    originalInvokeId: string,
): string {
    const { BACnetSCEncapsulatedNPDU: sc, ConnectionString } = packet.BACnetPacket;
    const fields = {
        originalInvokeId,
        scMessageId: sc?._messageId,
        sourceVmac: sc?.OriginatingVirtualAddress,
        destinationVmac: sc?.DestinationVirtualAddress,
        connectionId: ConnectionString || networkKeyDecoder.GetConnectionString(networkKey),
        payloadHash: BuildComplexAckPayloadHash(packet),
    };
    // Each field starts with a comma, so callers append the text straight after their own.
    return Object.entries(fields)
        .map(([name, value]) => `, ${name}=${String(value || 'unknown')}`)
        .join('');
}
