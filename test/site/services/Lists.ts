/*
 * Adds elements to list properties and removes them, comparing encoded elements octet by octet.
 * Both services split the request's octets into elements, work out the whole new list and set it
 * once.
 */
import type { SiteService } from '../Service';
import { Refusal } from '../Values';

// Elements are the same only if all their octets are.
const isIn = (list: Uint8Array[], element: Uint8Array) => list.some(other => Buffer.compare(other, element) === 0);

export default {
    confirmed: {
        addListElement(device, { objectIdentifier, propertyIdentifier, listOfElements }) {
            const object = device.object(objectIdentifier);
            const held = object.elements(propertyIdentifier);
            const added = object.split(propertyIdentifier, listOfElements).filter(element => !isIn(held, element));
            object.set(propertyIdentifier, [...held, ...added]);
        },
        removeListElement(device, { objectIdentifier, propertyIdentifier, listOfElements }) {
            const object = device.object(objectIdentifier);
            const held = object.elements(propertyIdentifier);
            const removed = object.split(propertyIdentifier, listOfElements);
            // Counts from 1, and 0 means that all were found: if A is held and A, B are to go, B
            // gives 2. The check comes before the change, so a refused request removes nothing.
            const firstFailedElementNumber = removed.findIndex(element => !isIn(held, element)) + 1;
            if (firstFailedElementNumber > 0)
                throw new Refusal('services', 'list-element-not-found', { firstFailedElementNumber });
            object.set(
                propertyIdentifier,
                held.filter(element => !isIn(removed, element)),
            );
        },
    },
} satisfies SiteService;
