import type { ValueOf } from '../../Codec/Type';
import type { deviceObjectPropertyReference } from '../../Types/Common';
import { HIGHEST_INSTANCE } from '../../Codec/Primitives';
import type { Hosting } from '../Hosting';
import { DEVICE, findObject, isObjectIdentifier, isWhole, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { Refusal } from '../Model/Refusal';
import { hasProperty } from './Reading';

const HIGHEST_PROPERTY = 4194303;
const HIGHEST_INDEX = 2 ** 32 - 2;

// How the layer's own objects read and command others. A reference is looked up at each use: its object may come later.

/** A property on the same device; one that names a device names its own, or the wildcard. */
export type Reference = ValueOf<typeof deviceObjectPropertyReference>;

/** What a reference begins as: it names no object. */
export const uninitialized: Reference = {
    objectIdentifier: { type: 0, instance: HIGHEST_INSTANCE },
    propertyIdentifier: properties.presentValue,
};

/** Object type, instance and property, then whether it has an array index, and the index. */
export type ReferenceArguments = [type: number, instance: number, property: number, useIndex: boolean, index: number];

/** A reference of the system's calls, to an object that may come later; undefined when it can't name any. */
export function referenceOf([type, instance, property, useIndex, index]: ReferenceArguments): Reference | undefined {
    if (!isObjectIdentifier(type, instance) || !isWhole(property, HIGHEST_PROPERTY)) return undefined;
    if (useIndex && !isWhole(index, HIGHEST_INDEX)) return undefined;
    return {
        objectIdentifier: { type, instance },
        propertyIdentifier: property,
        propertyArrayIndex: useIndex ? index : undefined,
    };
}

function isOwn({ deviceIdentifier }: Reference, device: HostedDevice): boolean {
    return (
        deviceIdentifier === undefined ||
        (deviceIdentifier.type === DEVICE && [device.instance, HIGHEST_INSTANCE].includes(deviceIdentifier.instance))
    );
}

export function referenced(device: HostedDevice, reference: Reference): HostedObject | undefined {
    return isOwn(reference, device) ? findObject(device, reference.objectIdentifier) : undefined;
}

/** The value as on the wire; undefined while it isn't there. */
export function readReference(device: HostedDevice, reference: Reference, { reader }: Hosting): Uint8Array | undefined {
    const object = referenced(device, reference);
    return object && reader.find(object, reference.propertyIdentifier, reference.propertyArrayIndex);
}

/** Writes at the priority, also what peers may not. False while the property isn't there or when it refuses the value. */
export function writeReference(
    device: HostedDevice,
    reference: Reference,
    value: Uint8Array,
    priority: number,
    { writer }: Hosting,
): boolean {
    const object = referenced(device, reference);
    const { propertyIdentifier, propertyArrayIndex } = reference;
    if (!object || !hasProperty(object, propertyIdentifier)) return false;
    try {
        writer.writeValue(object, { propertyIdentifier, propertyArrayIndex, value, priority });
        return true;
    } catch (error) {
        if (error instanceof Refusal) return false;
        throw error;
    }
}
