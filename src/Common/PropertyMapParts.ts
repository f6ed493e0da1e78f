import type { PropertyEntry, PropertyMapRecord, PropertyNode } from './Records/Properties';

/** A site's values come to hundreds of megabytes, more than one message or one text can hold: the map travels in parts. */

const NODES_PER_PART = 1500;

type Shared = PropertyNode['PropertyIdentifier' | '_meta'];
/** A node with the places of its two shared records in their stead. */
type PackedNode = Omit<PropertyNode, 'PropertyIdentifier' | '_meta'> & { PropertyIdentifier: number; _meta?: number };

export interface MapPart {
    /** From 0. */
    index: number;
    last: boolean;
    /** What all nodes of one property have in common, a third of the whole, is sent once. */
    shared: Shared[];
    entries: [networkKey: string, nodes: Record<string, PackedNode>][];
}

/** There is always a last part, also of an empty map. */
export function* SplitIntoParts<Held>(
    entries: readonly (readonly [string, Held])[],
    entryOf: (held: Held) => Readonly<PropertyEntry>,
): Generator<MapPart> {
    for (let index = 0, next = 0; index === 0 || next < entries.length; index++) {
        const places = new Map<Shared, number>();
        const placeOf = (record: Shared) => places.get(record) ?? places.set(record, places.size).size - 1;
        const packed: MapPart['entries'] = [];
        for (let count = 0; count < NODES_PER_PART && next < entries.length; count++) {
            const [networkKey, held] = entries[next++]!;
            const nodes: Record<string, PackedNode> = {};
            for (const [property, node] of Object.entries(entryOf(held))) {
                nodes[property] = {
                    ...node,
                    PropertyIdentifier: placeOf(node.PropertyIdentifier),
                    _meta: node._meta && placeOf(node._meta),
                };
                count++;
            }
            packed.push([networkKey, nodes]);
        }
        yield { index, last: next === entries.length, shared: [...places.keys()], entries: packed };
    }
}

/** The part's entries as the map has them. Throws at what is no part. */
export function UnpackPart({ shared, entries }: MapPart): PropertyMapRecord {
    const unpack = (node: PackedNode) =>
        ({ ...node, PropertyIdentifier: shared[node.PropertyIdentifier], _meta: shared[node._meta ?? -1] }) as PropertyNode;
    return Object.fromEntries(
        entries.map(([networkKey, nodes]) => [
            networkKey,
            Object.fromEntries(Object.entries(nodes).map(([property, node]) => [property, unpack(node)])),
        ]),
    );
}
