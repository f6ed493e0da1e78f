import { PROPERTY } from '../Enumerations/Identifiers';
import { enumerationName, objectProperties } from '../Enumerations/Lookup';
import type { NumberOrText } from './Tasks';

/** The lists and arrays that BACnet/SC adds to the Network Port object. */
const SC_LIST_OR_ARRAY_PROPERTIES = new Set<number>([
    PROPERTY.SC_DIRECT_CONNECT_ACCEPT_URIS,
    PROPERTY.SC_DIRECT_CONNECT_CONNECTION_STATUS,
    PROPERTY.SC_FAILED_CONNECTION_REQUESTS,
    PROPERTY.SC_HUB_FUNCTION_ACCEPT_URIS,
    PROPERTY.SC_HUB_FUNCTION_CONNECTION_STATUS,
]);

const propertiesOf = (objectType: NumberOrText) => objectProperties(Number.parseInt(String(objectType)));

/** False only when the standard says that the type has no such property: what is proprietary or newer is taken to exist. */
export function ObjectTypeDefinesProperty(objectType: NumberOrText, propertyIdentifier: NumberOrText): boolean {
    const property = Number(propertyIdentifier);
    if (enumerationName('BACnetPropertyIdentifier', property) === undefined) return true;
    return propertiesOf(objectType)?.has(property) ?? true;
}

export function IsListOrArrayProperty(objectType: NumberOrText, propertyIdentifier: NumberOrText): boolean {
    const property = Number(propertyIdentifier);
    const record = propertiesOf(objectType)?.get(property);
    return SC_LIST_OR_ARRAY_PROPERTIES.has(property) || Boolean(record?.IsList || record?.IsArray);
}
