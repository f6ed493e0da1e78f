/** Takes back what was to happen; does nothing once it has. */
export type Cancel = () => void;

interface Entry {
    readonly at: number;
    /** What is due at the same moment runs in the order in which it was asked for. */
    readonly order: number;
    readonly run: () => void;
    /** Its index in the heap; -1 once it has left it. */
    position: number;
}

const isSooner = (one: Entry, other: Entry) => one.at < other.at || (one.at === other.at && one.order < other.order);

/** What the hosted devices do later, the next first: a heap, so that looking for it costs one comparison. */
export class Due {
    private readonly heap: Entry[] = [];
    private count = 0;

    constructor(private readonly elapsed: () => number) {}

    /** In seconds that have passed; what lies in the past runs with the next tick. */
    at(elapsedSeconds: number, run: () => void): Cancel {
        const entry = { at: elapsedSeconds, order: this.count++, run, position: this.heap.length };
        this.heap.push(entry);
        this.rise(entry);
        return () => this.remove(entry);
    }

    in(seconds: number, run: () => void): Cancel {
        return this.at(this.elapsed() + seconds, run);
    }

    /** Runs one thing, if one is due. */
    tick(): boolean {
        const next = this.heap[0];
        if (!next || next.at > this.elapsed()) return false;
        this.remove(next);
        next.run();
        return true;
    }

    private remove(entry: Entry): void {
        const { position } = entry;
        if (position < 0) return;
        entry.position = -1;
        const last = this.heap.pop()!;
        if (last === entry) return;
        this.put(last, position);
        this.rise(last);
        this.sink(last);
    }

    private put(entry: Entry, position: number): void {
        this.heap[position] = entry;
        entry.position = position;
    }

    private rise(entry: Entry): void {
        while (entry.position > 0) {
            const parent = this.heap[(entry.position - 1) >> 1]!;
            if (!isSooner(entry, parent)) return;
            this.swap(entry, parent);
        }
    }

    private sink(entry: Entry): void {
        for (;;) {
            const left = this.heap[2 * entry.position + 1];
            const right = this.heap[2 * entry.position + 2];
            const child = left && right && isSooner(right, left) ? right : left;
            if (!child || !isSooner(child, entry)) return;
            this.swap(child, entry);
        }
    }

    private swap(one: Entry, other: Entry): void {
        const { position } = one;
        this.put(one, other.position);
        this.put(other, position);
    }
}
