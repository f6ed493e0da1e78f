/*
 * Lets peers create and delete objects, keeping the device's own collection in step with what the
 * system holds. The system's consent is asked through a callback before anything is added or
 * removed here. A creation that fails while the initial values are written is undone on both
 * sides, so no half-made object stays behind.
 */
import { HIGHEST_INSTANCE, type ObjectIdentifier } from '../../Codec/Primitives';
import { confirmedServices } from '../../Messages/Services';
import { createObject as addObject, discardObject } from '../Model/Creation';
import { DEVICE, findObject, requireObject, type HostedDevice } from '../Model/Device';
import { atPart, errorCodes, notSupported, Refusal } from '../Model/Refusal';
import { confirmed, type ConfirmedService } from './Service';

const { createObject, deleteObject } = confirmedServices;

/** More objects than any peer can need; what the network fills has an end. */
const MOST_OBJECTS = 50000;

/**
 * Gaps are filled first: with instances 0, 1 and 3 taken, the result is 2. The search ends because
 * the number of objects is limited before it's called.
 */
function lowestFreeInstance(device: HostedDevice, type: number): number {
    let instance = 0;
    while (findObject(device, { type, instance })) instance++;
    return instance;
}

export const objectServices: ConfirmedService[] = [
    confirmed(
        createObject,
        10,
        ({ objectSpecifier, listOfInitialValues = [] }, { device }, hosting) => {
            const { callbacks, writer } = hosting;
            if (!callbacks.has('CreateObject')) throw notSupported();
            // A bare type leaves the instance open, to be chosen below; a full identifier fixes
            // both.
            const wanted: Partial<ObjectIdentifier> =
                'objectType' in objectSpecifier ? { type: objectSpecifier.objectType } : objectSpecifier.objectIdentifier;
            const type = wanted.type!;
            if (!device.creatable.has(type)) throw new Refusal(errorCodes.dynamicCreationNotSupported);
            if (device.objects.size >= MOST_OBJECTS) throw new Refusal(errorCodes.noSpaceForObject);
            const identifier = { type, instance: wanted.instance ?? lowestFreeInstance(device, type) };
            // The highest instance is refused as no real object may bear it: BACnet keeps it to
            // mean an unspecified one.
            if (identifier.instance === HIGHEST_INSTANCE) throw new Refusal(errorCodes.parameterOutOfRange);
            if (findObject(device, identifier)) throw new Refusal(errorCodes.objectIdentifierAlreadyExists);

            const place = [device.instance, type, identifier.instance];
            // Asked after all checks and before the object is added, so a no from the system
            // leaves nothing to undo.
            if (callbacks.call('CreateObject', ...place) !== true) throw new Refusal(errorCodes.dynamicCreationNotSupported);
            const object = addObject(device, identifier, hosting);
            try {
                // Elements count from 1: if the third value is refused, the error names element 3,
                // which the error reply below gives as the first that failed. Failures before this
                // point carry no element and report 0.
                listOfInitialValues.forEach((value, at) => atPart({ element: at + 1 }, () => writer.writeValue(object, value)));
            } catch (refusal) {
                // The system agreed to the object earlier, so it's told of the removal too. The
                // refusal is then thrown on, to reach the peer with its element number.
                discardObject(object, hosting);
                callbacks.call('DeleteObject', ...place);
                throw refusal;
            }
            return identifier;
        },
        (error, { element = 0 }) => ({ error, firstFailedElementNumber: element }),
    ),

    confirmed(deleteObject, 11, ({ objectIdentifier }, { device }, hosting) => {
        const { callbacks } = hosting;
        if (!callbacks.has('DeleteObject')) throw notSupported();
        const object = requireObject(device, objectIdentifier);
        const { type, instance } = object.identifier;
        // The device object is ruled out first, so the system is never asked to delete it.
        if (type === DEVICE || callbacks.call('DeleteObject', device.instance, type, instance) !== true) {
            throw new Refusal(errorCodes.objectDeletionNotPermitted);
        }
        discardObject(object, hosting);
    }),
];
