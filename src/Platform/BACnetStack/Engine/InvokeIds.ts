/** An id without a reply stays open so long, since late replies are still matched. */
const OPEN_SECONDS = 300;
/** Then its turn may come again: hardly a request waits longer for its reply. */
const REUSE_SECONDS = 60;
/**
 * So early where most ids are open. A silent device is asked up to ten times a second, and must not run out of them: it would
 * stay out of reach once it is back.
 */
const EARLY_REUSE_SECONDS = 25;
const MOST = 128;

interface Peer {
    next: number;
    used: number;
}

interface Entry<T> {
    since: number;
    request: T;
}

/**
 * The open requests by peer and invoke id. Ids are taken in turn for each peer, so that a late reply meets the number of
 * another request as late as possible.
 */
export class InvokeIds<T> {
    /** Both in the order of their last use: what runs out first stands first. */
    private readonly peers = new Map<string, Peer>();
    private readonly open = new Map<string, Entry<T>>();

    /** Undefined while all ids toward the peer are open, and none of them for long. */
    take(peer: string, request: T, now: number): number | undefined {
        const { next } = this.peers.get(peer) ?? { next: 0 };
        const ageOf = (id: number) => now - (this.open.get(`${peer}#${id}`)?.since ?? -Infinity);
        let id: number | undefined = next;
        if (ageOf(id) < REUSE_SECONDS) {
            const inTurn = Array.from({ length: 256 }, (_, step) => (next + step) % 256);
            const isScarce = inTurn.filter(each => ageOf(each) < Infinity).length >= MOST;
            id = inTurn.find(each => ageOf(each) >= (isScarce ? EARLY_REUSE_SECONDS : REUSE_SECONDS));
            if (id === undefined) return undefined;
        }
        this.free(peer, id);
        this.open.set(`${peer}#${id}`, { since: now, request });
        this.peers.delete(peer);
        this.peers.set(peer, { next: (id + 1) % 256, used: now });
        return id;
    }

    /** The request goes out once more under its id. */
    renew(peer: string, id: number, now: number): void {
        const entry = this.open.get(`${peer}#${id}`);
        this.free(peer, id);
        if (entry) this.open.set(`${peer}#${id}`, { ...entry, since: now });
    }

    /** Back after a request that never went out: the next one takes the id. */
    giveBack(peer: string, id: number): void {
        this.free(peer, id);
        const known = this.peers.get(peer);
        if (known) known.next = id;
    }

    find(peer: string, id: number): T | undefined {
        return this.open.get(`${peer}#${id}`)?.request;
    }

    free(peer: string, id: number): void {
        this.open.delete(`${peer}#${id}`);
    }

    /** Lets go of what has waited too long. */
    expire(now: number): void {
        for (const [key, { since }] of this.open) {
            if (now - since < OPEN_SECONDS) break;
            this.open.delete(key);
        }
        for (const [peer, { used }] of this.peers) {
            if (now - used < OPEN_SECONDS) break;
            this.peers.delete(peer);
        }
    }
}
