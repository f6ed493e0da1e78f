/*
 * Composes the structures with which properties are named and their values carried in reads,
 * writes and COV subscriptions. The specifications and the read result share one pattern: an
 * object under tag 0, then under tag 1 a list of what is meant within that object. The object
 * precedes its properties, and a property precedes its index and value, so whoever reads a value
 * has already passed what it belongs to.
 */
import { choice, inline, listOf, named, optional, sequence } from '../Codec/Constructed';
import { boolean, real, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import { error, propertyReference } from './Common';
import { subjectIndex, subjectObject, subjectProperty } from './Subject';
import { propertyValue } from './Values';

// Properties with their values, as reads, writes and subscriptions name them.

/** BACnetPropertyValue. */
export const propertyAndValue = named(
    'PropertyValue',
    sequence({
        propertyIdentifier: tagged(0, subjectProperty),
        propertyArrayIndex: optional(tagged(1, subjectIndex)),
        value: tagged(2, propertyValue),
        priority: optional(tagged(3, unsigned)),
    }),
);

export const readAccessSpecification = named(
    'ReadAccessSpecification',
    sequence({
        objectIdentifier: tagged(0, subjectObject),
        listOfPropertyReferences: tagged(1, listOf(propertyReference)),
    }),
);

/**
 * Starts at tag 2, not 0, and goes up to 5. The last member is either a value at 4 or an error at
 * 5, so one property can fail while others in the same list succeed.
 */
const readResult = named(
    'ReadResult',
    sequence({
        propertyIdentifier: tagged(2, subjectProperty),
        propertyArrayIndex: optional(tagged(3, subjectIndex)),
        result: inline(choice({ propertyValue: tagged(4, propertyValue), propertyAccessError: tagged(5, error) })),
    }),
);

/**
 * With alwaysArray set, a result for a single property is meant to have the same form as one for
 * several.
 */
export const readAccessResult = named(
    'ReadAccessResult',
    sequence({
        objectIdentifier: tagged(0, subjectObject),
        listOfResults: tagged(1, listOf(readResult, { alwaysArray: true })),
    }),
);

/**
 * Reuses propertyAndValue, so every property to be written may carry its own array index and
 * priority.
 */
export const writeAccessSpecification = named(
    'WriteAccessSpecification',
    sequence({ objectIdentifier: tagged(0, subjectObject), listOfProperties: tagged(1, listOf(propertyAndValue)) }),
);

/**
 * Two levels of lists come together with this type's use in covMultipleSubscription: objects
 * outside, and for each object its properties. The increment is given per property and may be
 * missing.
 */
export const covSubscriptionSpecification = named(
    'CovSubscriptionSpecification',
    sequence({
        monitoredObjectIdentifier: tagged(0, subjectObject),
        listOfCovReferences: tagged(
            1,
            listOf(
                named(
                    'CovReference',
                    sequence({
                        monitoredProperty: tagged(0, propertyReference),
                        covIncrement: optional(tagged(1, real)),
                        timestamped: tagged(2, boolean),
                    }),
                ),
            ),
        ),
    }),
);
