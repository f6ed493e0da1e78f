/** The lower priority number is served first, then the earlier arrival. */
export interface Ranked {
    priority: number;
    arrival: number;
    /** Kept by the heap that holds the item. */
    place: number;
}

export const IsAhead = (one: Ranked, other: Ranked) =>
    one.priority < other.priority || (one.priority === other.priority && one.arrival < other.arrival);

/** A binary heap whose items know their place, so that any of them can leave or change its rank without a search. */
export class RankedHeap<T extends Ranked> {
    private readonly items: T[] = [];

    get first(): T | undefined {
        return this.items[0];
    }

    get size(): number {
        return this.items.length;
    }

    add(item: T): void {
        item.place = this.items.length;
        this.items.push(item);
        this.settle(item);
    }

    remove(item: T): void {
        const last = this.items.pop();
        if (!last || last === item) return;
        last.place = item.place;
        this.settle(last);
    }

    /** Brings an item to where its rank belongs. */
    settle(item: T): void {
        let place = item.place;
        for (;;) {
            const above = this.items[(place - 1) >> 1];
            if (place === 0 || !above || !IsAhead(item, above)) break;
            place = this.moveTo(place, above);
        }
        for (;;) {
            const left = this.items[2 * place + 1];
            const right = this.items[2 * place + 2];
            const below = left && right && IsAhead(right, left) ? right : left;
            if (!below || !IsAhead(below, item)) break;
            place = this.moveTo(place, below);
        }
        this.items[place] = item;
        item.place = place;
    }

    /** Answers the place that the item leaves. */
    private moveTo(place: number, item: T): number {
        const left = item.place;
        this.items[place] = item;
        item.place = place;
        return left;
    }
}
