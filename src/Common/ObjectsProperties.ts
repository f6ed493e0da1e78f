import { BACnetObjectsProperties } from '../Enumerations/ObjectProperties';
import type { ObjectTypeRecord, PropertyRecord } from '../Enumerations/ObjectProperties';

export type PropertyFilter = Partial<Pick<PropertyRecord, 'Conformance' | 'IsList' | 'IsArray'>>;

/**
 * The properties of an object type; with a filter, those that meet at least one of its criteria.
 * A criterion that is absent or false selects nothing. False for a type that the standard doesn't have.
 */
export function GetPropertyIdentifierByObjectType(objectType: string, filter?: PropertyFilter): ObjectTypeRecord | false {
    const properties = Object.hasOwn(BACnetObjectsProperties, objectType) && BACnetObjectsProperties[objectType];
    if (!properties || !filter) return properties || false;
    const { Conformance, IsList, IsArray } = filter;
    return Object.fromEntries(
        Object.entries(properties).filter(
            ([, record]) => record.Conformance === Conformance || (IsList && record.IsList) || (IsArray && record.IsArray),
        ),
    );
}
