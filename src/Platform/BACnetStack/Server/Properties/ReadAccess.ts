import { objectProperties } from '../../../../Enumerations/Lookup';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import type { readAccessResult, readAccessSpecification } from '../../Types/Properties';
import { findObject, type HostedDevice, type HostedObject } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import type { PropertyReader } from './Reading';

export type ReadSpecification = ValueOf<typeof readAccessSpecification>;
type ReadAccessResult = ValueOf<typeof readAccessResult>;
type Reference = ReadSpecification['listOfPropertyReferences'][number];
type ReadResult = ReadAccessResult['listOfResults'][number];

/** Property_List leaves them out, ALL and REQUIRED name them (clause 15.7). */
const identification = [properties.objectIdentifier, properties.objectName, properties.objectType];

function isRequired({ identifier }: HostedObject, property: number): boolean {
    return (objectProperties(identifier.type)?.get(property)?.Conformance ?? 'O') !== 'O';
}

/** What the three group names stand for; undefined for a property's own number. */
function propertiesOfGroup(object: HostedObject, group: number): number[] | undefined {
    const enabled = [...object.enabled];
    if (group === properties.all) return [...identification, ...enabled];
    if (group === properties.required) return [...identification, ...enabled.filter(property => isRequired(object, property))];
    if (group === properties.optional) return enabled.filter(property => !isRequired(object, property));
    return undefined;
}

/** Tags and numbers around each value and each object of a ReadPropertyMultiple-ACK, at least. */
const RESULT_OVERHEAD = 4;
const OBJECT_OVERHEAD = 7;

function readOne(reader: PropertyReader, object: HostedObject | undefined, reference: Reference, room: number): ReadResult {
    const { propertyIdentifier, propertyArrayIndex } = reference;
    try {
        if (!object) throw new Refusal(errorCodes.unknownObject);
        const propertyValue = reader.read(object, propertyIdentifier, propertyArrayIndex, room);
        return { propertyIdentifier, propertyArrayIndex, result: { propertyValue } };
    } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return { propertyIdentifier, propertyArrayIndex, result: { propertyAccessError: error.error } };
    }
}

/** The object as it is called, also when it was asked for by the wildcard instance. */
function nameOf(object: HostedObject | undefined, asked: ObjectIdentifier): ObjectIdentifier {
    return object?.identifier ?? asked;
}

/** The properties that a reference names, each by its own number. */
export function namedProperties(object: HostedObject | undefined, reference: Reference): Reference[] {
    const group = object && propertiesOfGroup(object, reference.propertyIdentifier);
    return group ? group.map(propertyIdentifier => ({ propertyIdentifier })) : [reference];
}

/** What a ReadPropertyMultiple reads; throws TooLong once the answer has outgrown the room. */
export function readAccess(
    specifications: readonly ReadSpecification[],
    device: HostedDevice,
    reader: PropertyReader,
    room: number,
): ReadAccessResult[] {
    let left = room;
    const spend = (octets: number) => {
        left -= octets;
        if (left < 0) throw new TooLong();
    };
    return specifications.map(({ objectIdentifier, listOfPropertyReferences }) => {
        spend(OBJECT_OVERHEAD);
        const object = findObject(device, objectIdentifier);
        const references = listOfPropertyReferences.flatMap(reference => namedProperties(object, reference));
        const listOfResults = references.map(reference => {
            const result = readOne(reader, object, reference, left);
            spend(RESULT_OVERHEAD + ('propertyValue' in result.result ? result.result.propertyValue.length : 0));
            return result;
        });
        return { objectIdentifier: nameOf(object, objectIdentifier), listOfResults };
    });
}
