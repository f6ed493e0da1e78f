import { objectProperties } from '../../../../Enumerations/Lookup';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import type { Hosting } from '../Hosting';
import type { Held } from '../Properties/Held';
import { addObject, removeObject, type HostedDevice, type HostedObject } from './Device';
import { properties, unlistedProperties } from './PropertyNumbers';

const nothingHeld: Held = new Map();

/** Lists a property, or no longer. What Property_List leaves out is always served. */
export function enableProperty({ enabled }: HostedObject, property: number, isEnabled: boolean): boolean {
    if (unlistedProperties.includes(property)) return isEnabled;
    const affected = property === properties.priorityArray ? [property, properties.currentCommandPriority] : [property];
    for (const each of affected) {
        if (isEnabled) enabled.add(each);
        else enabled.delete(each);
    }
    return true;
}

/** An object with the properties that the standard requires of its type. */
export function createObject(
    device: HostedDevice,
    identifier: ObjectIdentifier,
    hosting: Hosting,
    held?: Held,
    more: readonly number[] = [],
): HostedObject {
    const type = hosting.heldTypes.get(identifier.type);
    const object: HostedObject = {
        device,
        identifier,
        enabled: new Set(),
        writable: new Set(),
        subscribable: new Set(),
        held: held ?? type?.held(hosting) ?? nothingHeld,
        endings: [],
    };
    for (const [property, { Conformance }] of objectProperties(identifier.type) ?? []) {
        if (Conformance !== 'O') enableProperty(object, property, true);
    }
    for (const property of [...more, ...(type?.more ?? [])]) enableProperty(object, property, true);
    type?.begin(object, hosting);
    addObject(object);
    hosting.changes.appeared(object);
    return object;
}

/** Removes the object with all that hangs on it. */
export function discardObject(object: HostedObject, { changes, notifications, subscriptions }: Hosting): void {
    removeObject(object);
    changes.gone(object);
    subscriptions.forget(object);
    object.reporting?.stop();
    notifications.forget(object);
    for (const end of object.endings.splice(0)) end();
}
