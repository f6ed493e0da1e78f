import type { Protocol } from 'devtools-protocol';

/** What a page could ask for. Refused by the policy, the attempt is reported to the page's script. */
const features = [
    'bluetooth',
    'camera',
    'clipboard-read',
    'display-capture',
    'geolocation',
    'hid',
    'idle-detection',
    'local-fonts',
    'microphone',
    'midi',
    'payment',
    'serial',
    'storage-access',
    'usb',
    'window-management',
];

export const permissionsPolicy = (granted: readonly string[]) =>
    features
        .filter(feature => !granted.includes(feature))
        .map(feature => `${feature}=()`)
        .join(', ');

/** The protocol writes "clipboard-sanitized-write" as "clipboardSanitizedWrite". */
export const protocolPermissions = (granted: readonly string[]) =>
    granted.map(name => name.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase()) as Protocol.Browser.PermissionType);
