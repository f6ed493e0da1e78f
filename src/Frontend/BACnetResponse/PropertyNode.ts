import type { PacketNode } from '../../Common/Packet';
import type { PropertyNode } from '../../Common/Records/Properties';
import type { NumberOrText } from '../../Common/Tasks';
import { PropertyOrdering } from '../bridge';

type Given = PacketNode | null | undefined;

/** Devices choose the numbers of their proprietary properties. */
const MAX_SHARED_PROPERTIES = 10_000;

interface Shared {
    _meta: NonNullable<PropertyNode['_meta']>;
    /** By their context tag, which differs between the services. */
    identifiers: Record<string, PacketNode>;
}

/** A site has a million nodes and a few hundred properties: the nodes of one property share what they have in common. */
const shared = new Map<NumberOrText, Shared>();

function sharedBy(propertyId: NumberOrText): Shared {
    let records = shared.get(propertyId);
    if (!records) {
        const _meta = {
            weight: PropertyOrdering.GetPropertyWeight(propertyId),
            sticky: PropertyOrdering.GetPropertySticky(propertyId),
        };
        records = { _meta, identifiers: {} };
        if (shared.size < MAX_SHARED_PROPERTIES) shared.set(propertyId, records);
    }
    return records;
}

/** `lastUpdated` is given where the nodes of one reply are to share it. */
export function CreatePropertyNode(
    propertyId: NumberOrText,
    objectIdentifier: Given,
    propertyIdentifier: Given,
    propertyValue: Given,
    propertyAccessError?: Given,
    lastUpdated = new Date().toISOString(),
): PropertyNode {
    const { _meta, identifiers } = sharedBy(propertyId);
    const PropertyIdentifier = propertyIdentifier
        ? (identifiers[propertyIdentifier._context ?? ''] ??= propertyIdentifier)
        : propertyId;
    if (propertyValue && !objectIdentifier && !propertyAccessError)
        // Nearly every node of a scan: records made by spreading take more memory.
        return { PropertyIdentifier, PropertyValue: Object.assign({}, propertyValue, { lastUpdated }), _meta };
    return {
        PropertyIdentifier,
        ...(objectIdentifier && { ObjectIdentifier: objectIdentifier }),
        ...(propertyValue && { PropertyValue: { ...propertyValue, lastUpdated } }),
        ...(propertyAccessError && { PropertyAccessError: { ...propertyAccessError, lastUpdated } }),
        _meta,
    };
}
