/**
 * A map that holds so many keys at most, and gives up its oldest at a constant cost. A fresh iterator would first walk over the
 * holes that all the keys dropped before have left.
 */
export class AgedMap<Key, Value> extends Map<Key, Value> {
    private oldest?: Iterator<Key, undefined>;

    constructor(private readonly most = Infinity) {
        super();
    }

    override set(key: Key, value: Value): this {
        super.set(key, value);
        if (this.size > this.most) this.dropOldest();
        return this;
    }

    /** False when the map is empty. */
    dropOldest(): boolean {
        if (this.size === 0) return false;
        this.oldest ??= this.keys();
        return this.delete(this.oldest.next().value as Key);
    }
}
