import { listOf } from '../Codec/Constructed';
import { unsigned } from '../Codec/Primitives';
import { encode, type Type } from '../Codec/Type';
import { eventNotificationSubscription } from '../Types/Objects';
import { readAccessSpecification } from '../Types/Properties';
import { device, flag, made, object, octets, property, record, refuse, u16, u32, whole, type Argument } from './Arguments';

// What AddListElement and RemoveListElement take as lists, one shape for each kind of list property.

/** A list whose elements go into the list property as `type`. */
function elements<Element, T>(
    type: Type<T>,
    valueOf: (element: Element) => T,
): Argument<[elements: readonly Element[]], { listOfElements: Uint8Array }> {
    return {
        count: 1,
        read: list =>
            Array.isArray(list) ? { listOfElements: encode(listOf(type), Array.from(list, valueOf)) } : refuse(list, 'a list'),
    };
}

/** A list of records. */
function records<Element extends object, T>(type: Type<T>, valueOf: (element: Element) => T) {
    return elements(type, (element: Element) =>
        typeof element === 'object' && element !== null ? valueOf(element) : refuse(element, 'a record'),
    );
}

export interface ReadAccessSpecificationElement {
    objectType: number;
    objectInstance: number;
    propertyIdentifier: number;
    usePropertyArrayIndex: boolean;
    propertyArrayIndex: number;
}

export type EventNotificationSubscriptionElement = {
    processIdentifier: number;
    issueConfirmedNotifications: boolean;
    /** Minutes. */
    timeRemaining: number;
} & ({ recipientDeviceInstance: number } | { recipientNetworkNumber: number; recipientMacAddress: Uint8Array });

const propertyOfObject = made([object('object'), ...property], ({ object, ...reference }) => ({
    objectIdentifier: object,
    listOfPropertyReferences: [reference],
}));
const subscription = made(
    [u32('processIdentifier'), flag('issueConfirmedNotifications'), whole(1, 0xffffffff)('timeRemaining')],
    values => values,
);
const deviceRecipient = record('recipient', [device('device')]);
const addressRecipient = record('recipient', [record('address', [u16('networkNumber'), octets('macAddress', 0, 7)])]);

export const unsignedElements = elements(unsigned, (value: number) => u32('value').read(value).value);
export const specificationElements = records(readAccessSpecification, (element: ReadAccessSpecificationElement) =>
    propertyOfObject.read(
        element.objectType,
        element.objectInstance,
        element.propertyIdentifier,
        element.usePropertyArrayIndex,
        element.propertyArrayIndex,
    ),
);
export const subscriptionElements = records(eventNotificationSubscription, (element: EventNotificationSubscriptionElement) => ({
    ...subscription.read(element.processIdentifier, element.issueConfirmedNotifications, element.timeRemaining),
    ...('recipientDeviceInstance' in element
        ? deviceRecipient.read(element.recipientDeviceInstance)
        : addressRecipient.read(
              element.recipientNetworkNumber,
              element.recipientMacAddress,
              element.recipientMacAddress?.length,
          )),
}));
