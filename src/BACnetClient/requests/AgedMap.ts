/**
 * A map that gives up its oldest key at a constant cost. A fresh iterator would first walk over the holes that all the keys
 * dropped before have left.
 */
export class AgedMap<Key, Value> extends Map<Key, Value> {
    private oldest?: Iterator<Key, undefined>;

    /** False when the map is empty. */
    dropOldest(): boolean {
        if (this.size === 0) return false;
        this.oldest ??= this.keys();
        return this.delete(this.oldest.next().value as Key);
    }
}
