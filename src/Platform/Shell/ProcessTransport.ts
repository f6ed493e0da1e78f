import type { ChildProcess } from 'node:child_process';
import type { Endpoint, Transport } from './Endpoint';

/** What may wait for a process that does not read. */
const WAITING_CHARACTERS = 128 * 1024 * 1024;
/** The reader takes a batch in one go. */
const BATCH_CHARACTERS = 256 * 1024;

/**
 * Texts between the main process and a forked one; the same at both ends. What is posted in one turn of the event loop leaves
 * in one write, since a write costs more than a small message.
 */
export function processTransport(peer: Pick<ChildProcess, 'connected' | 'send'>): Transport & { flush(): void } {
    let waiting = 0;
    let batch: string[] = [];
    let gathered = 0;

    function flush(): void {
        const [texts, characters] = [batch, gathered];
        batch = [];
        gathered = 0;
        if (texts.length > 0 && peer.connected) peer.send(texts, () => (waiting -= characters));
    }

    return {
        flush,
        post(text) {
            if (!peer.connected || (waiting > 0 && waiting + text.length > WAITING_CHARACTERS)) return false;
            if (batch.push(text) === 1) setImmediate(flush);
            waiting += text.length;
            gathered += text.length;
            if (gathered >= BATCH_CHARACTERS) flush();
            return true;
        },
    };
}

/** For each message of the other process. */
export function takeBatch(endpoint: Endpoint, batch: unknown): void {
    for (const text of batch as string[]) endpoint.take(text);
}
