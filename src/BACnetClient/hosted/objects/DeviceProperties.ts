/*
 * Builds the starting properties of Device objects, the Brindor's own and the virtual ones, from
 * one shared set in which name, description and model differ.
 */
import { hostname } from 'node:os';
import { PRODUCT_PAGE_URL, VENDOR_IDENTIFIER } from '../../../Common/BuildSettings';
import type { ObjectEntry } from './ObjectDatabase';

const MODEL_NAME = 'Quorvane BACnet Brindor';

/** Carries the computer's name, so that whoever meets the device on the network knows whose laptop it is. */
export function DefaultBrindorDeviceName(host: () => string = hostname): string {
    try {
        // A host called PC7 gives 'Quorvane BACnet Brindor - PC7'; an empty host name drops out
        // together with the dash.
        return [MODEL_NAME, host()].filter(Boolean).join(' - ');
    } catch {
        // The system call behind hostname can throw; the device still gets a name then.
        return MODEL_NAME;
    }
}

const deviceProperties = (name: string, description: string, model: string): ObjectEntry => ({
    'object-name': name,
    description,
    'vendor-identifier': VENDOR_IDENTIFIER,
    'model-name': model,
    'apdu-timeout': 10000,
    'number-of-apdu-retries': 3,
    'max-apdu-length-accepted': 1476,
});

export const BrindorDeviceProperties = (name: string) => deviceProperties(name, `${MODEL_NAME} ${PRODUCT_PAGE_URL}`, MODEL_NAME);

export const VirtualDeviceProperties = (name: string) =>
    deviceProperties(name, `A virtual device simulated by the ${MODEL_NAME}`, `${MODEL_NAME} virtual device`);
