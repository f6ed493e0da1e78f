/*
 * Carries out the confirmed requests that read properties, write them and edit their lists. Each
 * entry joins a message declaration to a function that gets the decoded request, finds the object
 * in the called device and passes the work to the reader, the writer or the held property's own
 * edit function. What a function returns becomes the acknowledgement, and a thrown Refusal becomes
 * the error answer. Requests for several properties are first checked for empty lists, before
 * anything is read or written.
 */
import { propertyRecord } from '../../../../Enumerations/Lookup';
import { DecodeError } from '../../Codec/DecodeError';
import { confirmedServices } from '../../Messages/Services';
import { requireObject } from '../Model/Device';
import { atPart, errorCodes, Refusal } from '../Model/Refusal';
import { heldProperty } from '../Properties/Held';
import { readAccess } from '../Properties/ReadAccess';
import { hasProperty } from '../Properties/Reading';
import { confirmed, type ConfirmedService } from './Service';

const { readProperty, readPropertyMultiple, writeProperty, writePropertyMultiple, addListElement, removeListElement } =
    confirmedServices;

/** A request names at least one object, and of each at least one property (clauses 15.7 and 15.10). */
function requireProperties(byObject: readonly (readonly unknown[])[]): void {
    // The first test is needed for a wholly empty request, since `some` on an empty array is
    // false. A single object with an empty list is enough to fail the second.
    if (byObject.length === 0 || byObject.some(list => list.length === 0)) {
        throw new DecodeError('missingRequiredParameter', 'The request names no property.');
    }
}

export const propertyServices: ConfirmedService[] = [
    confirmed(readProperty, 12, (request, { device, room }, { reader }) => {
        // The answer carries the identifier of the object that was found, which can differ from
        // the one asked for: a request for Network Port 4194303 may be answered as 56.
        const object = requireObject(device, request.objectIdentifier);
        const { propertyIdentifier, propertyArrayIndex } = request;
        return {
            objectIdentifier: object.identifier,
            propertyIdentifier,
            propertyArrayIndex,
            propertyValue: reader.read(object, propertyIdentifier, propertyArrayIndex, room),
        };
    }),

    confirmed(readPropertyMultiple, 14, (specifications, { device, room }, { reader }) => {
        requireProperties(specifications.map(each => each.listOfPropertyReferences));
        return readAccess(specifications, device, reader, room);
    }),

    confirmed(writeProperty, 15, ({ objectIdentifier, propertyValue, ...place }, { device }, { writer }) => {
        // Whatever the request holds beside the object and the value goes on to the writer
        // unchanged as `place`.
        writer.write(requireObject(device, objectIdentifier), { ...place, value: propertyValue });
    }),

    /** In order, up to the first refusal: what came before it stays written (clause 15.10). */
    confirmed(
        writePropertyMultiple,
        16,
        (specifications, { device }, { writer }) => {
            // Checked over the whole request before the first write, so that an empty list at its
            // end leaves nothing half written.
            requireProperties(specifications.map(each => each.listOfProperties));
            for (const { objectIdentifier, listOfProperties } of specifications) {
                for (const write of listOfProperties) {
                    const { propertyIdentifier, propertyArrayIndex } = write;
                    // The object is looked up inside the callback so that an unknown object is
                    // refused with its place in the request too. The error function below builds
                    // firstFailedWriteAttempt from that place and relies on its identifiers being
                    // set.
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
                // The order of the checks decides which error the peer sees: unknown object,
                // unknown property, not a list, index given, and last no right to write. None of
                // these refusals names an element, so firstFailedElementNumber falls back to 0.
                const object = requireObject(device, objectIdentifier);
                if (!hasProperty(object, propertyIdentifier)) throw new Refusal(errorCodes.unknownProperty);
                const { type } = object.identifier;
                if (!propertyRecord(type, propertyIdentifier)?.IsList) throw new Refusal(errorCodes.propertyIsNotAList);
                // Compared with undefined because an index of 0 must be refused as well.
                if (propertyArrayIndex !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
                const change = heldProperty(object, propertyIdentifier)?.[edit];
                // Both are needed: an edit function for this direction, and the property being
                // marked writable on this very object.
                if (!change || !object.writable.has(propertyIdentifier)) throw new Refusal(errorCodes.writeAccessDenied);
                change(object, propertyIdentifier, listOfElements);
            },
            (error, { element = 0 }) => ({ error, firstFailedElementNumber: element }),
        ),
    ),
];
