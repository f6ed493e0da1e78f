import { Session } from 'node:inspector';
import { inspect, types } from 'node:util';

type Collection = unknown[] | Map<unknown, unknown> | Set<unknown>;

/** In elements of all collections. */
const TOLERANCE = 100;

const sizeOf = (collection: Collection) => (Array.isArray(collection) ? collection.length : collection.size);

/** Every array, Map and Set of this process that is still held, whoever holds it. What nobody holds is collected first. */
function collections(): Collection[] {
    const session = new Session();
    session.connect();
    const ask = <Answer>(method: string, parameters: object): Answer => {
        let answer: unknown;
        session.post(method, parameters, (error, result) => {
            if (error) throw error;
            answer = result;
        });
        return answer as Answer;
    };
    const found: Collection[] = [];
    const place = globalThis as { takeCollections?: (all: Collection[]) => void };
    place.takeCollections = all => {
        for (const one of all) if (Array.isArray(one) || types.isMap(one) || types.isSet(one)) found.push(one); // not their prototypes
    };
    for (const expression of ['Array.prototype', 'Map.prototype', 'Set.prototype']) {
        const { result } = ask<{ result: { objectId: string } }>('Runtime.evaluate', { expression });
        const { objects } = ask<{ objects: { objectId: string } }>('Runtime.queryObjects', {
            prototypeObjectId: result.objectId,
        });
        const functionDeclaration = 'function () { takeCollections(this); }';
        ask('Runtime.callFunctionOn', { functionDeclaration, objectId: objects.objectId });
    }
    session.disconnect();
    delete place.takeCollections;
    return found.filter(collection => collection !== found);
}

/**
 * Notes what the process holds now. The function that comes back tells which collections are larger since, if all of them
 * together hold more: a list may be replaced at each change, or hand its elements on to another.
 */
export function NoteHoldings(): () => string[] {
    const sizes = new WeakMap<Collection, number>();
    let total = 0;
    for (const collection of collections()) {
        sizes.set(collection, sizeOf(collection));
        total += sizeOf(collection);
    }
    return () => {
        const now = collections().map(collection => ({ collection, from: sizes.get(collection) ?? 0, to: sizeOf(collection) }));
        if (now.reduce((all, { to }) => all + to, -total) <= TOLERANCE) return [];
        return now
            .toSorted((a, b) => b.to - b.from - (a.to - a.from))
            .slice(0, 5)
            .map(({ collection, from, to }) => {
                const newest = inspect([...collection].at(-1), { depth: 1, breakLength: Infinity }).slice(0, 300);
                return `${collection.constructor.name} grown from ${from} to ${to}, the last is ${newest}`;
            });
    };
}
