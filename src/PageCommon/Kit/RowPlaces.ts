import type { RowKey } from './Types';

/**
 * Numbers the elements of a list's drawn rows. A row keeps its element for as long as it is drawn, and a new row takes over that
 * of one that has gone: changing its texts costs a fraction of building it.
 */
export function CreateRowPlaces(): (drawn: readonly RowKey[]) => ReadonlyMap<RowKey, number> {
    let places = new Map<RowKey, number>();
    let made = 0;
    return drawn => {
        const stays = new Set(drawn);
        const free = [...places].flatMap(([key, place]) => (stays.has(key) ? [] : place));
        return (places = new Map(drawn.map(key => [key, places.get(key) ?? free.shift() ?? made++])));
    };
}
