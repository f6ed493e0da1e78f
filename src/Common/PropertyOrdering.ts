import type { PropertyOrder } from '../Enumerations/PropertyOrdering';
import { outsideEntries } from './BACnetEnumerations';

export const DEFAULT_WEIGHT = 10000;
export const DEFAULT_STICKY = false;

/** Property identifier as decimal text to its place in the property lists. */
export type PropertyOrderingTable = Readonly<Record<string, Partial<PropertyOrder>>>;

/** The installed table with the properties and fields that a user's file adds to it. */
export function MergePropertyOrdering(installed: PropertyOrderingTable, user: unknown): PropertyOrderingTable {
    const merged: Record<string, Partial<PropertyOrder>> = { ...installed };
    for (const [property, entry] of outsideEntries(user)) {
        const { weight, sticky } = Object.fromEntries(outsideEntries(entry));
        merged[property] = {
            ...(typeof weight === 'number' && { weight }),
            ...(typeof sticky === 'boolean' && { sticky }),
            ...merged[property],
        };
    }
    return merged;
}

/** In ascending order of their weight; nodes without one, or with weight 0, last and in the order they had. */
export function OrderPropertiesViaWeight<Node extends { _meta?: { weight?: number | null } }>(nodes: readonly Node[]): Node[] {
    const weight = (node: Node) => node._meta?.weight || Infinity;
    return nodes.toSorted((a, b) => (weight(a) === weight(b) ? 0 : weight(a) - weight(b)));
}

/** The table is loaded with the first question. */
export function CreatePropertyOrdering(load: () => PropertyOrderingTable) {
    let loaded: PropertyOrderingTable | undefined;
    const entryOf = (propertyId: number | string): Partial<PropertyOrder> | undefined => {
        loaded ??= load();
        return Object.hasOwn(loaded, propertyId) ? loaded[propertyId] : undefined;
    };
    return {
        GetPropertyWeight: (propertyId: number | string): number => entryOf(propertyId)?.weight ?? DEFAULT_WEIGHT,
        GetPropertySticky: (propertyId: number | string): boolean => entryOf(propertyId)?.sticky ?? DEFAULT_STICKY,
        OrderPropertiesViaWeight,
    };
}

export type PropertyOrdering = ReturnType<typeof CreatePropertyOrdering>;
