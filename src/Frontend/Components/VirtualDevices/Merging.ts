/** What the user has changed in a form, laid over what peers have changed meanwhile. */
import { isRecord } from '../../../Common/Unknown';

/** The order of the keys says nothing: the client keeps one of its own. */
export function IsEqual(one: unknown, other: unknown): boolean {
    if (Array.isArray(one) && Array.isArray(other))
        return one.length === other.length && one.every((entry, index) => IsEqual(entry, other[index]));
    if (!isRecord(one) || !isRecord(other)) return one === other;
    return Object.keys({ ...one, ...other }).every(key => IsEqual(one[key], other[key]));
}

/** Lists by their entries, all else whole. Where a peer has changed the same as the user, the user's holds. */
export function Merged<T>(before: T, mine: T, latest: T): T {
    if (IsEqual(before, mine)) return latest;
    if (IsEqual(before, latest)) return mine;
    const lists = [before, mine, latest].filter(Array.isArray) as unknown[][];
    return lists.length === 3 ? (mergedList(...(lists as [unknown[], unknown[], unknown[]])) as T) : mine;
}

export function MergedFields<T extends object>(before: T, mine: T, latest: T): T {
    const merged = { ...latest, ...mine };
    for (const key of Object.keys(merged) as (keyof T)[]) merged[key] = Merged(before[key], mine[key], latest[key]);
    return merged;
}

/** For lists whose entries mean something by their places, as priorities and weekdays do. */
export const MergedByPlace = <T>(before: readonly T[], mine: readonly T[], latest: readonly T[]): T[] =>
    mine.map((entry, index) => Merged(before[index]!, entry, latest[index]!));

function mergedList(before: unknown[], mine: unknown[], latest: unknown[]): unknown[] {
    const isAsLong = mine.length === before.length && latest.length === before.length;
    if (isAsLong && !before.some(isRecord)) return MergedByPlace(before, mine, latest);
    const [ours, theirs] = [changesOf(before, mine), changesOf(before, latest)];
    const merged: unknown[] = [];
    for (let place = 0; place <= before.length; place++) {
        const { kept: own, added } = ours[place]!;
        const { kept: other, added: others } = theirs[place]!;
        merged.push(...others.filter(each => !added.some(one => IsEqual(one, each))), ...added);
        // An entry that a peer has taken out stays only if the user has worked on it.
        const isKept = own.length > 0 && (other.length > 0 || !IsEqual(own[0], before[place]));
        if (isKept) merged.push(Merged(before[place], own[0], other.length > 0 ? other[0] : before[place]));
    }
    return merged;
}

/** At the place of an entry before: what has come in front of it, and what it is now, which is nothing once it was taken out. */
interface PlaceChange {
    added: unknown[];
    kept: unknown[];
}

/** What stands between two entries that have stayed counts as changed in its order; the rest of it was added, or taken out. */
function changesOf(before: readonly unknown[], after: readonly unknown[]): PlaceChange[] {
    const places: PlaceChange[] = [];
    let next = 0;
    for (let place = 0; place <= before.length; place++) {
        const isEnd = place === before.length;
        const found = isEnd ? after.length : after.findIndex((entry, at) => at >= next && IsEqual(entry, before[place]));
        if (found < 0) continue;
        const between = after.slice(next, found);
        while (places.length < place) places.push({ added: [], kept: between.splice(0, 1) });
        places.push({ added: between, kept: isEnd ? [] : [before[place]] });
        next = found + 1;
    }
    return places;
}
