/**
 * Keeps running message and byte counts, overall and per channel. Each payload is measured once,
 * as UTF-8 JSON, and that size goes into both sums.
 */
interface Totals {
    messages: number;
    bytes: number;
}

function sizeOf(payload: unknown): number {
    try {
        return Buffer.byteLength(JSON.stringify(payload ?? {}));
    } catch {
        // What JSON can't write, such as a cycle, still counts as a message, with no bytes.
        return 0;
    }
}

/** How many messages the broker has carried, and which channel weighs most. */
export class PayloadStats {
    readonly all: Totals = { messages: 0, bytes: 0 };
    private readonly byEvent = new Map<string, Totals>();

    recordIpcPayload(channel: string, payload: unknown): void {
        let totals = this.byEvent.get(channel);
        if (!totals) this.byEvent.set(channel, (totals = { messages: 0, bytes: 0 }));
        const bytes = sizeOf(payload);
        for (const sum of [this.all, totals]) {
            sum.messages++;
            sum.bytes += bytes;
        }
    }

    getTopIpcPayloadEvent(): { topEvent: string; topBytes: number } {
        let top = { topEvent: '', topBytes: 0 };
        // On a tie the channel recorded first stays.
        for (const [topEvent, { bytes }] of this.byEvent) if (bytes > top.topBytes) top = { topEvent, topBytes: bytes };
        return top;
    }
}
