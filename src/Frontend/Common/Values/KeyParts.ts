const DEVICE_PART = /^(?:\/[^/]*){5}/;

/** An object key without its object, any other key as it is. Checks nothing: it is for keys that come by the thousand. */
export const DeviceNetworkKey = (networkKey: string): string => DEVICE_PART.exec(networkKey)?.[0] ?? networkKey;

/** Whether the key is `parent` or lies below it: device 12 is not below device 1. */
export const IsKeyWithin = (networkKey: string, parent: string): boolean =>
    networkKey.startsWith(parent) && (parent.endsWith('/') || [undefined, '/'].includes(networkKey[parent.length]));
