/*
 * Answers reads and writes of properties, singly or several at once. All reads go through
 * `valueOf`, where a device's traits can bend the answer for its object list. In a multiple read a
 * refused property becomes an error in its own result, whereas a multiple write stops at the first
 * refusal and names it. Errors other than a `Refusal` pass through and end the whole request.
 */
import { objectProperties } from '../../../src/Enumerations/Lookup';
import type { PlayedDevice } from '../PlayedDevice';
import type { SiteService } from '../Service';
import { Breakdown, propertyNumber, Refusal, Tagged, type ObjectIdentifier } from '../Values';

declare module '../PlayedDevice' {
    interface DeviceTraits {
        /** Gives its Object_List by index alone, and says that it has so many entries. */
        claimedObjects?: number;
        /** Answers ALL with so many properties of an object, and leaves out the others. */
        allHolds?: number;
    }
}

interface Reference {
    propertyIdentifier: number;
    propertyArrayIndex?: number | undefined;
}

/** The identifiers that stand for several properties, each with whether it takes a required one or an optional one. */
const groups = new Map<number, (isRequired: boolean) => boolean>([
    [propertyNumber('all'), () => true],
    [propertyNumber('required'), isRequired => isRequired],
    [propertyNumber('optional'), isRequired => !isRequired],
]);
/** No group holds these (clause 15.7.3.1.2). */
const readAlone = ['property-list', 'log-buffer'].map(propertyNumber);
const OBJECT_LIST = propertyNumber('object-list');

function valueOf(device: PlayedDevice, id: ObjectIdentifier, { propertyIdentifier, propertyArrayIndex }: Reference): Uint8Array {
    const { claimedObjects } = device.traits;
    // Catches both a missing index and index 0: the count is answered with the claimed number, the
    // whole list is aborted. Indexes from 1 on are read from the object as usual.
    if (claimedObjects !== undefined && propertyIdentifier === OBJECT_LIST && !propertyArrayIndex) {
        if (propertyArrayIndex === 0) return Tagged.Unsigned(claimedObjects);
        throw Breakdown.abort('segmentation-not-supported');
    }
    return device.object(id).read(propertyIdentifier, propertyArrayIndex);
}

function refusalOf(error: unknown): Refusal {
    if (error instanceof Refusal) return error;
    throw error;
}

function readResults(device: PlayedDevice, id: ObjectIdentifier, reference: Reference) {
    // Keeps a refusal within the result of its property, so the others are still answered.
    const read = (one: Reference) => {
        try {
            return { ...one, result: { propertyValue: valueOf(device, id, one) } };
        } catch (error) {
            return { ...one, result: { propertyAccessError: refusalOf(error).error } };
        }
    };
    const takes = groups.get(reference.propertyIdentifier);
    // With `refusesAll` set to 'as a property' the group identifier is read like an ordinary
    // property, and its refusal stays in its result. With another truthy value the next line
    // throws outside `read`, which refuses the whole request.
    if (!takes || device.traits.refusesAll === 'as a property') return [read(reference)];
    if (device.traits.refusesAll) throw new Refusal('property', 'unknown-property');
    const records = objectProperties(id.type);
    // A property without a record in the lookup counts as optional. The object list is left out
    // when its length is only claimed, since reading it whole would abort the entire answer.
    return device
        .object(id)
        .properties.filter(
            property =>
                !readAlone.includes(property) &&
                !(property === OBJECT_LIST && device.traits.claimedObjects !== undefined) &&
                takes((records?.get(property)?.Conformance ?? 'O') !== 'O'),
        )
        .slice(0, device.traits.allHolds)
        .map(propertyIdentifier => read({ propertyIdentifier }));
}

/** A device that is asked by the wildcard instance answers with its own. */
function ownId(device: PlayedDevice, id: ObjectIdentifier): ObjectIdentifier {
    // An unknown object keeps the identifier it was asked by.
    try {
        return device.object(id).id;
    } catch {
        return id;
    }
}

export default {
    confirmed: {
        readProperty(device, request) {
            const object = device.object(request.objectIdentifier);
            const propertyValue = valueOf(device, object.id, request);
            // The object's own identifier replaces the requested one, which may be the wildcard.
            return { ...request, objectIdentifier: object.id, propertyValue };
        },
        readPropertyMultiple: (device, specifications) =>
            specifications.map(({ objectIdentifier, listOfPropertyReferences }) => ({
                objectIdentifier: ownId(device, objectIdentifier),
                listOfResults: listOfPropertyReferences.flatMap(reference => readResults(device, objectIdentifier, reference)),
            })),
        writeProperty(device, { objectIdentifier, propertyIdentifier, propertyArrayIndex: index, propertyValue, priority }) {
            device.object(objectIdentifier).write(propertyIdentifier, propertyValue, { index, priority });
        },
        writePropertyMultiple(device, specifications) {
            // Writes take effect in order and are not undone: if the third fails, the first two
            // stay.
            for (const { objectIdentifier, listOfProperties } of specifications) {
                for (const { propertyIdentifier, propertyArrayIndex, value, priority } of listOfProperties) {
                    try {
                        device.object(objectIdentifier).write(propertyIdentifier, value, { index: propertyArrayIndex, priority });
                    } catch (error) {
                        const { errorClass, errorCode } = refusalOf(error).error;
                        const firstFailedWriteAttempt = { objectIdentifier, propertyIdentifier, propertyArrayIndex };
                        // Keeps class and code of the refusal and adds which write failed, which
                        // `write` can't know about the request.
                        throw new Refusal(errorClass, errorCode, { firstFailedWriteAttempt });
                    }
                }
            }
        },
    },
} satisfies SiteService;
