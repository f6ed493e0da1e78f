import type { ChildProcess } from 'node:child_process';
import type { Transport } from './Endpoint';

/** What may wait for a process that does not read. */
const WAITING_CHARACTERS = 128 * 1024 * 1024;

/** Texts between the main process and a forked one; the same at both ends. */
export function processTransport(peer: Pick<ChildProcess, 'connected' | 'send'>): Transport {
    let waiting = 0;
    return {
        post(text) {
            if (!peer.connected || (waiting > 0 && waiting + text.length > WAITING_CHARACTERS)) return false;
            waiting += text.length;
            peer.send(text, () => (waiting -= text.length));
            return true;
        },
    };
}
