import { isRecord } from '../Common/Unknown';

const keptKeys = new Set(['requestData', 'timeStamp', 'requestId', 'frame']);

/** Reduces received packets, the heaviest of all messages, to what the main window reads. */
export class ReceivedPackets {
    readonly receivedPacketSanitizerStats = { packetsSeen: 0, packetsSanitized: 0, keysDropped: 0 };

    sanitizeReceivedPacketForFrontend(packet: unknown): unknown {
        const stats = this.receivedPacketSanitizerStats;
        stats.packetsSeen++;
        if (!isRecord(packet)) return packet;
        const entries = Object.entries(packet);
        // decoded packets stand under their network keys
        const kept = entries.filter(([key]) => key.startsWith('/') || keptKeys.has(key));
        if (kept.length === entries.length) return packet;
        stats.packetsSanitized++;
        stats.keysDropped += entries.length - kept.length;
        return Object.fromEntries(kept);
    }
}
