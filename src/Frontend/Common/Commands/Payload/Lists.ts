import type { CommandForm } from '../Conditions';
import { BuildDirectParametersPayload } from './Direct';
import { NormalizeListRows, Without, type Form } from './Values';

/** The form holds one list for each kind of element, so that changing the kind loses no rows. */
export const LIST_ELEMENT_KEYS = {
    readAccessSpecification: 'readAccessElements',
    eventNotificationSubscription: 'subscriptionElements',
    unsigned: 'unsignedElements',
    destination: 'destinationElements',
    calendarEntry: 'calendarElements',
} as const;

export function BuildListElementPayload(form: Form): CommandForm {
    const elementShape = form.elementShape || 'readAccessSpecification';
    const key = Object.entries(LIST_ELEMENT_KEYS).find(([shape]) => shape === elementShape)?.[1];
    return {
        ...Without(BuildDirectParametersPayload(form), ...Object.values(LIST_ELEMENT_KEYS)),
        elementShape,
        elements: NormalizeListRows(key && form[key]),
    };
}
