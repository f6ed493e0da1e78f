/*
 * Answers for the properties that the layer can serve without the system, as readers that return
 * encoded octets. Each entry carries `tableFirst`, which says whether the system's own value goes
 * before it. `heldProperty` picks the entry, going from what belongs to the one object to the
 * defaults shared by all.
 */
import { enumerationName } from '../../../../Enumerations/Lookup';
import { utf8 } from '../../Codec/CharacterSets';
import { bitString, boolean, characterString, enumerated, objectIdentifier } from '../../Codec/Primitives';
import { decode, encode, type Type } from '../../Codec/Type';
import type { HeldProperty, HostedObject, PropertySource } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { inhibitReference } from './Inhibition';

/** What the layer serves by itself, by property. */
export type Held = ReadonlyMap<number, HeldProperty>;

/** Served by the layer alone. */
export function always(read: HeldProperty['read']): HeldProperty {
    return { tableFirst: false, read };
}

/** Served by the layer while the system's table holds none. */
export function otherwise(read: HeldProperty['read']): HeldProperty {
    return { tableFirst: true, read };
}

/**
 * Encodes once, when the entry is built. Each read returns the same array, so callers mustn't
 * change it.
 */
export function fixed<T>(type: Type<T>, value: T): HeldProperty['read'] {
    const octets = encode(type, value);
    return () => octets;
}

const NORMAL = 0;
const NO_FAULT = 0;

/**
 * The flags are in alarm, fault, overridden and out of service, in this order. A reliability of 7
 * on an object out of service gives false, true, false, true; a property that `source` doesn't
 * find leaves its flag false.
 */
function statusFlags(object: HostedObject, source: PropertySource): Uint8Array {
    const reliability = source.find(object, properties.reliability);
    const outOfService = source.find(object, properties.outOfService);
    return encode(bitString, [
        false,
        reliability !== undefined && decode(enumerated, reliability) !== NO_FAULT,
        false,
        outOfService !== undefined && decode(boolean, outOfService),
    ]);
}

/**
 * A type without a known name still gets a usable one: type 200, instance 3 becomes
 * `object-type-200 3`.
 */
function placeholderName({ identifier: { type, instance } }: HostedObject): Uint8Array {
    const typeName = enumerationName('BACnetObjectType', type) ?? `object-type-${type}`;
    return encode(characterString, utf8(`${typeName} ${instance}`));
}

/**
 * One map serves all objects, so readers take what differs from the object they are given.
 */
const heldByEveryObject: Held = new Map<number, HeldProperty>([
    [properties.objectIdentifier, always(({ identifier }) => encode(objectIdentifier, identifier))],
    [properties.objectType, always(({ identifier }) => encode(enumerated, identifier.type))],
    [properties.objectName, otherwise(placeholderName)],
    [properties.propertyList, always(({ enabled }) => [...enabled].map(property => encode(enumerated, property)))],
    [properties.eventAlgorithmInhibitRef, inhibitReference],
    [properties.eventState, otherwise(fixed(enumerated, NORMAL))],
    [properties.reliability, otherwise(fixed(enumerated, NO_FAULT))],
    [properties.outOfService, otherwise(fixed(boolean, false))],
    [properties.statusFlags, otherwise(statusFlags)],
]);

/**
 * The first source with an entry wins and hides the later ones.
 */
export function heldProperty(object: HostedObject, property: number): HeldProperty | undefined {
    return object.reporting?.held(property) ?? object.held.get(property) ?? heldByEveryObject.get(property);
}
