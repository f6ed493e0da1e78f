/** How many parts a network key has when it is split at every "/", the empty one in front included. */
export const NETWORK_KEY_LENGTHS = {
    DEVICE_PATH_LENGTH: 6,
    /** A key with fewer parts names no object. */
    OBJECT_PATH_LENGTH: 7,
    PROPERTY_PATH_LENGTH: 8,
} as const;

const DEVICE_PART = /^(?:\/[^/]*){5}/;

/** An object key without its object, any other key as it is. Checks nothing: it is for keys that come by the thousand. */
export const DeviceNetworkKey = (networkKey: string): string => DEVICE_PART.exec(networkKey)?.[0] ?? networkKey;

/** Whether the key is `parent` or lies below it: device 12 is not below device 1. */
export const IsKeyWithin = (networkKey: string, parent: string): boolean =>
    networkKey.startsWith(parent) && (parent.endsWith('/') || [undefined, '/'].includes(networkKey[parent.length]));
