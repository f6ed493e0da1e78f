import { hostname } from 'node:os';
import { VENDOR_IDENTIFIER } from '../../Common/BuildSettings';
import type { ObjectEntry } from './ObjectDatabase';

const MODEL_NAME = 'Quorvane BACnet Brindor';

/** Carries the computer's name, so that whoever meets the device on the network knows whose laptop it is. */
export function DefaultBrindorDeviceName(host: () => string = hostname): string {
    try {
        return [MODEL_NAME, host()].filter(Boolean).join(' - ');
    } catch {
        return MODEL_NAME;
    }
}

export function BrindorDeviceProperties(name: string): ObjectEntry {
    return {
        'object-name': name,
        description: 'A desktop tool for commissioning and troubleshooting BACnet networks',
        'vendor-identifier': VENDOR_IDENTIFIER,
        'model-name': MODEL_NAME,
        'apdu-timeout': 10000,
        'number-of-apdu-retries': 3,
        'max-apdu-length-accepted': 1476,
    };
}
