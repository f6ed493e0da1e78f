/*
 * Holds received datagrams in order of arrival, within a limit on their number and one on their
 * octets. push adds at the end and drops from the front until both limits hold, and pop hands out
 * the oldest. Both keep queueBytes in step with the array, and stats shows it together with the
 * totals of what was dropped.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { ReceiveBufferStats } from '../types/NetworkAdapterContract';

const logger = loggerObj.child({ label: 'SimpleUDP' });

export interface Datagram {
    octets: Uint8Array;
    /** "address:port". */
    source: string;
}

function resolvePositiveIntegerEnv(name: string, fallback: number): number {
    // Rounded down before the test, so "2.7" gives 2, while "0.5", "0", a word or a missing
    // variable gives the fallback.
    const value = Math.floor(Number(process.env[name]));
    return Number.isFinite(value) && value > 0 ? value : fallback;
}

/** Datagrams wait here for the stack. When it falls behind, the oldest go: they have been asked for again by then. */
export class ReceiveQueue {
    private readonly maxRecvBufferMessages = resolvePositiveIntegerEnv('BACNET_IP_MAX_RECV_BUFFER_MESSAGES', 5000);
    private readonly maxRecvBufferBytes = resolvePositiveIntegerEnv('BACNET_IP_MAX_RECV_BUFFER_BYTES', 64 * 1024 * 1024);
    private readonly recvOverflowLogIntervalMs = resolvePositiveIntegerEnv('BACNET_IP_RECV_OVERFLOW_LOG_INTERVAL_MS', 60_000);
    private datagrams: Datagram[] = [];
    private counts = { queueBytes: 0, droppedMessages: 0, droppedBytes: 0 };
    /**
     * Lets the first overflow be logged at once, also after a clear.
     */
    private lastRecvOverflowLogAtMs = -Infinity;

    constructor() {
        const { maxRecvBufferMessages, maxRecvBufferBytes } = this;
        logger.info(`UDP receive buffer limits enabled: ${JSON.stringify({ maxRecvBufferMessages, maxRecvBufferBytes })}`);
    }

    get stats(): ReceiveBufferStats {
        const { datagrams, counts, maxRecvBufferMessages, maxRecvBufferBytes } = this;
        return {
            queueLength: datagrams.length,
            ...counts,
            maxQueueMessages: maxRecvBufferMessages,
            maxQueueBytes: maxRecvBufferBytes,
        };
    }

    push(datagram: Datagram): void {
        const { datagrams, counts } = this;
        const droppedBefore = counts.droppedMessages;
        datagrams.push(datagram);
        counts.queueBytes += datagram.octets.length;
        // The new datagram is already in, so one that alone exceeds the byte limit empties the
        // queue and goes too. The loop ends at the latest there, with 0 octets left.
        while (datagrams.length > this.maxRecvBufferMessages || counts.queueBytes > this.maxRecvBufferBytes) {
            counts.droppedMessages++;
            // pop lowers queueBytes itself, so only the dropped totals are counted here.
            counts.droppedBytes += this.pop()?.octets.length ?? 0;
        }
        if (
            counts.droppedMessages === droppedBefore ||
            Date.now() - this.lastRecvOverflowLogAtMs < this.recvOverflowLogIntervalMs
        )
            return;
        this.lastRecvOverflowLogAtMs = Date.now();
        logger.warn(`UDP receive buffer overflow. Oldest packets dropped. ${JSON.stringify(this.stats)}`);
    }

    pop(): Datagram | undefined {
        const datagram = this.datagrams.shift();
        // On an empty queue nothing is subtracted.
        this.counts.queueBytes -= datagram?.octets.length ?? 0;
        return datagram;
    }

    clear(): void {
        this.datagrams = [];
        // The dropped totals start again as well, so they cover the time since the last clear.
        this.counts = { queueBytes: 0, droppedMessages: 0, droppedBytes: 0 };
        this.lastRecvOverflowLogAtMs = -Infinity;
    }
}
