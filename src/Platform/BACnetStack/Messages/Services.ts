import { anyValue } from '../Codec/ApplicationValue';
import { boolean, characterString, enumerated, objectIdentifier, real, unsigned } from '../Codec/Primitives';
import { choice, listOf, optional, sequence, tagged, type Type } from '../Codec/Type';
import { error, propertyReference } from '../Types/Common';

const propertyPlace = {
    objectIdentifier: tagged(0, objectIdentifier),
    propertyIdentifier: tagged(1, enumerated),
    propertyArrayIndex: optional(tagged(2, unsigned)),
};

/** BACnetPropertyValue. */
const propertyValue = sequence({
    propertyIdentifier: tagged(0, enumerated),
    propertyArrayIndex: optional(tagged(1, unsigned)),
    value: tagged(2, anyValue),
    priority: optional(tagged(3, unsigned)),
});

const readAccessSpecification = sequence({
    objectIdentifier: tagged(0, objectIdentifier),
    listOfPropertyReferences: tagged(1, listOf(propertyReference)),
});

const readResult = sequence({
    propertyIdentifier: tagged(2, enumerated),
    propertyArrayIndex: optional(tagged(3, unsigned)),
    result: choice({ propertyValue: tagged(4, anyValue), propertyAccessError: tagged(5, error) }),
});

const covNotification = sequence({
    subscriberProcessIdentifier: tagged(0, unsigned),
    initiatingDeviceIdentifier: tagged(1, objectIdentifier),
    monitoredObjectIdentifier: tagged(2, objectIdentifier),
    timeRemaining: tagged(3, unsigned),
    listOfValues: tagged(4, listOf(propertyValue)),
});

export const confirmedServices = {
    confirmedCovNotification: { choice: 1, request: covNotification, error },
    subscribeCov: {
        choice: 5,
        request: sequence({
            subscriberProcessIdentifier: tagged(0, unsigned),
            monitoredObjectIdentifier: tagged(1, objectIdentifier),
            issueConfirmedNotifications: optional(tagged(2, boolean)),
            lifetime: optional(tagged(3, unsigned)),
        }),
        error,
    },
    readProperty: {
        choice: 12,
        request: sequence(propertyPlace),
        ack: sequence({ ...propertyPlace, propertyValue: tagged(3, anyValue) }),
        error,
    },
    readPropertyMultiple: {
        choice: 14,
        request: listOf(readAccessSpecification),
        ack: listOf(sequence({ objectIdentifier: tagged(0, objectIdentifier), listOfResults: tagged(1, listOf(readResult)) })),
        error,
    },
    writeProperty: {
        choice: 15,
        request: sequence({ ...propertyPlace, propertyValue: tagged(3, anyValue), priority: optional(tagged(4, unsigned)) }),
        error,
    },
    subscribeCovProperty: {
        choice: 28,
        request: sequence({
            subscriberProcessIdentifier: tagged(0, unsigned),
            monitoredObjectIdentifier: tagged(1, objectIdentifier),
            issueConfirmedNotifications: optional(tagged(2, boolean)),
            lifetime: optional(tagged(3, unsigned)),
            monitoredPropertyIdentifier: tagged(4, propertyReference),
            covIncrement: optional(tagged(5, real)),
        }),
        error,
    },
} as const satisfies Record<string, { choice: number; request: Type<unknown>; ack?: Type<unknown>; error: Type<unknown> }>;

const range = {
    deviceInstanceRangeLowLimit: optional(tagged(0, unsigned)),
    deviceInstanceRangeHighLimit: optional(tagged(1, unsigned)),
};

export const unconfirmedServices = {
    iAm: {
        choice: 0,
        request: sequence({
            iAmDeviceIdentifier: objectIdentifier,
            maxApduLengthAccepted: unsigned,
            segmentationSupported: enumerated,
            vendorId: unsigned,
        }),
    },
    iHave: {
        choice: 1,
        request: sequence({ deviceIdentifier: objectIdentifier, objectIdentifier, objectName: characterString }),
    },
    unconfirmedCovNotification: { choice: 2, request: covNotification },
    whoHas: {
        choice: 7,
        request: sequence({
            ...range,
            object: choice({ objectIdentifier: tagged(2, objectIdentifier), objectName: tagged(3, characterString) }),
        }),
    },
    whoIs: { choice: 8, request: sequence(range) },
} as const satisfies Record<string, { choice: number; request: Type<unknown> }>;
