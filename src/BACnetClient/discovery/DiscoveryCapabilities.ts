/** What a device has said that it can do, and the properties that discovery works with. */

import { PROPERTY } from '../../Enumerations/Identifiers';

export const BACNET_PROPERTY_IDENTIFIER_ALL = PROPERTY.ALL;
export const BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST = PROPERTY.OBJECT_LIST;
export const BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME = PROPERTY.OBJECT_NAME;
export const BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED = PROPERTY.PROTOCOL_SERVICES_SUPPORTED;
export const BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION = PROPERTY.PROTOCOL_REVISION;
export const BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST = PROPERTY.PROPERTY_LIST;
/** ALL, OPTIONAL and REQUIRED: only a ReadPropertyMultiple may ask for them (clause 15.7). */
export const PROPERTY_GROUP_IDENTIFIERS: readonly number[] = [BACNET_PROPERTY_IDENTIFIER_ALL, 80, 105];

/** Bits of BACnetServicesSupported; 15 between them is WriteProperty. */
const BACNET_PROTOCOL_SERVICES_SUPPORTED_READ_PROPERTY_MULTIPLE = 14;
const BACNET_PROTOCOL_SERVICES_SUPPORTED_WRITE_PROPERTY_MULTIPLE = 16;

export type CapabilitySupport = 'supported' | 'unsupported' | 'unknown';
/** Users choose "readProperty" for a device whose ReadPropertyMultiple replies go wrong. */
export type DeviceReadMode = 'auto' | 'readProperty';

/** The cache holds the bit string as "b" and its digits, bit 0 first. */
function GetServiceSupportBit(protocolServicesSupported: unknown, bit: number): CapabilitySupport {
    const digit = typeof protocolServicesSupported === 'string' && protocolServicesSupported.replace(/^b/, '')[bit];
    return digit === '1' ? 'supported' : digit === '0' ? 'unsupported' : 'unknown';
}

export function GetReadPropertyMultipleSupport(protocolServicesSupported: unknown): CapabilitySupport {
    return GetServiceSupportBit(protocolServicesSupported, BACNET_PROTOCOL_SERVICES_SUPPORTED_READ_PROPERTY_MULTIPLE);
}

export function GetWritePropertyMultipleSupport(protocolServicesSupported: unknown): CapabilitySupport {
    return GetServiceSupportBit(protocolServicesSupported, BACNET_PROTOCOL_SERVICES_SUPPORTED_WRITE_PROPERTY_MULTIPLE);
}

export function ParseReadMode(value: unknown): DeviceReadMode {
    return value === 'readProperty' ? value : 'auto';
}

const notReadAlone = new Set([
    // It is read in its own way.
    BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST,
    // Only ReadRange reads it: every try would end in an Error for the user.
    PROPERTY.LOG_BUFFER,
    // These would lead back to the list for ever.
    BACNET_PROPERTY_IDENTIFIER_PROPERTY_LIST,
    ...PROPERTY_GROUP_IDENTIFIERS,
]);

export function ShouldSkipPropertyListAutoRead(propertyIdentifier: number): boolean {
    return notReadAlone.has(propertyIdentifier);
}
