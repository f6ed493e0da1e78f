import { objectProperties, propertyRecord } from '../../../../Enumerations/Lookup';
import { DecodeError } from '../../Codec/DecodeError';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import type { readAccessResult } from '../../Types/Properties';
import type { HostedObject } from '../Devices';
import { findObject } from '../Devices';
import { heldProperty } from '../Held';
import { properties } from '../PropertyNumbers';
import { hasProperty } from '../Reading';
import { atPart, errorCodes, Refusal, TooLong } from '../Refusal';
import { confirmed, requireObject, type ConfirmedService, type Hosting } from './Service';

const { readProperty, readPropertyMultiple, writeProperty, writePropertyMultiple, addListElement, removeListElement } =
    confirmedServices;

type ReadResult = ValueOf<typeof readAccessResult>['listOfResults'][number];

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

function readOne(
    hosting: Hosting,
    object: HostedObject | undefined,
    reference: { propertyIdentifier: number; propertyArrayIndex?: number | undefined },
    room: number,
): ReadResult {
    const { propertyIdentifier, propertyArrayIndex } = reference;
    try {
        if (!object) throw new Refusal(errorCodes.unknownObject);
        const propertyValue = hosting.reader.read(object, propertyIdentifier, propertyArrayIndex, room);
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

/** A request names at least one object, and of each at least one property (clauses 15.7 and 15.10). */
function requireProperties(byObject: readonly (readonly unknown[])[]): void {
    if (byObject.length === 0 || byObject.some(list => list.length === 0)) {
        throw new DecodeError('missingRequiredParameter', 'The request names no property.');
    }
}

export const propertyServices: ConfirmedService[] = [
    confirmed(readProperty, 12, (request, { device, room }, { reader }) => {
        const object = requireObject(device, request.objectIdentifier);
        const { propertyIdentifier, propertyArrayIndex } = request;
        return {
            objectIdentifier: object.identifier,
            propertyIdentifier,
            propertyArrayIndex,
            propertyValue: reader.read(object, propertyIdentifier, propertyArrayIndex, room),
        };
    }),

    confirmed(readPropertyMultiple, 14, (specifications, { device, room }, hosting) => {
        requireProperties(specifications.map(each => each.listOfPropertyReferences));
        let left = room;
        const spend = (octets: number) => {
            left -= octets;
            if (left < 0) throw new TooLong();
        };
        return specifications.map(({ objectIdentifier, listOfPropertyReferences }) => {
            spend(OBJECT_OVERHEAD);
            const object = findObject(device, objectIdentifier);
            const references = listOfPropertyReferences.flatMap(reference => {
                const group = object && propertiesOfGroup(object, reference.propertyIdentifier);
                return group ? group.map(propertyIdentifier => ({ propertyIdentifier })) : [reference];
            });
            const listOfResults = references.map(reference => {
                const result = readOne(hosting, object, reference, left);
                spend(RESULT_OVERHEAD + ('propertyValue' in result.result ? result.result.propertyValue.length : 0));
                return result;
            });
            return { objectIdentifier: nameOf(object, objectIdentifier), listOfResults };
        });
    }),

    confirmed(writeProperty, 15, ({ objectIdentifier, propertyValue, ...place }, { device }, { writer }) => {
        writer.write(requireObject(device, objectIdentifier), { ...place, value: propertyValue });
    }),

    /** In order, up to the first refusal: what came before it stays written (clause 15.10). */
    confirmed(
        writePropertyMultiple,
        16,
        (specifications, { device }, { writer }) => {
            requireProperties(specifications.map(each => each.listOfProperties));
            for (const { objectIdentifier, listOfProperties } of specifications) {
                for (const write of listOfProperties) {
                    const { propertyIdentifier, propertyArrayIndex } = write;
                    atPart({ objectIdentifier, propertyIdentifier, propertyArrayIndex }, () =>
                        writer.write(requireObject(device, objectIdentifier), write),
                    );
                }
            }
        },
        (error, { objectIdentifier, propertyIdentifier, propertyArrayIndex }) => ({
            error,
            firstFailedWriteAttempt: {
                objectIdentifier: objectIdentifier!,
                propertyIdentifier: propertyIdentifier!,
                propertyArrayIndex,
            },
        }),
    ),

    ...(
        [
            [addListElement, 'add'],
            [removeListElement, 'remove'],
        ] as const
    ).map(([message, edit]) =>
        confirmed(
            message,
            message.choice,
            ({ objectIdentifier, propertyIdentifier, propertyArrayIndex, listOfElements }, { device }) => {
                const object = requireObject(device, objectIdentifier);
                if (!hasProperty(object, propertyIdentifier)) throw new Refusal(errorCodes.unknownProperty);
                const { type } = object.identifier;
                if (!propertyRecord(type, propertyIdentifier)?.IsList) throw new Refusal(errorCodes.propertyIsNotAList);
                if (propertyArrayIndex !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
                const change = heldProperty(object, propertyIdentifier)?.[edit];
                if (!change || !object.writable.has(propertyIdentifier)) throw new Refusal(errorCodes.writeAccessDenied);
                change(object, propertyIdentifier, listOfElements);
            },
            (error, { element = 0 }) => ({ error, firstFailedElementNumber: element }),
        ),
    ),
];
