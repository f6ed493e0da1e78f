/*
 * Describes what a notification reports about an event, how the event algorithms are set up, and
 * how the fault algorithms are. The first two are choices in which a kind of event has the same
 * tag number on both sides, such as 5 for outOfRange, though the members inside are numbered
 * differently. Small helpers build the shapes that recur for several number types. A new kind of
 * event therefore needs its entry in both choices under one number, unless it exists on one side
 * only, as complexEventType, changeOfReliability and none do.
 */
import { choice, listOf, named, optional, sequence } from '../Codec/Constructed';
import {
    bitString,
    characterString,
    double,
    enumeration,
    nothing,
    objectIdentifier,
    octetString,
    real,
    signed,
    unsigned,
} from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { Type } from '../Codec/Type';
import { dateTime, deviceObjectPropertyReference, deviceObjectReference, timeStamp } from './Common';
import { propertyAndValue } from './Properties';
import { propertyStates } from './PropertyStates';
import { subjectIndex, subjectObject, subjectProperty } from './Subject';
import { anyValue, likePresentValue, manyValues, oneValue, propertyValue } from './Values';

/**
 * Shared by the reported states and the lists of states to watch for, so that both sides read the
 * same enumeration. The fault parameters use it too.
 */
const lifeSafetyState = enumeration('BACnetLifeSafetyState');
const lifeSafetyMode = enumeration('BACnetLifeSafetyMode');
const accessEvent = enumeration('BACnetAccessEvent');
const timerState = enumeration('BACnetTimerState');
/**
 * The tag is included, since the status flags stand second in nearly every sequence of
 * eventValues. Where another member takes tag 1, as newMode does in changeOfLifeSafety, the flags
 * are written out with their own number instead.
 */
const flags = tagged(1, bitString);
/**
 * Used without a fixed datatype for the command, its feedback and the present value, as these
 * depend on the object that raised the event.
 */
const watchedValue = likePresentValue(anyValue);

/**
 * The value is kept as bare octets; nothing here checks that they fit formatType or formatClass.
 * Access control objects use the same type for their credentials.
 */
export const authenticationFactor = named(
    'AuthenticationFactor',
    sequence({
        formatType: tagged(0, enumeration('BACnetAuthenticationFactorType')),
        formatClass: tagged(1, unsigned),
        value: tagged(2, octetString),
    }),
);

/**
 * Serves as an element among the parameters of an extended event. The device is required and comes
 * first under tag 0, unlike in the references, where it is optional. Object, property and index
 * use the subject types instead of the plain identifiers, so these three should not be swapped for
 * the shared reference members.
 */
const deviceObjectPropertyValue = sequence({
    deviceIdentifier: tagged(0, objectIdentifier),
    objectIdentifier: tagged(1, subjectObject),
    propertyIdentifier: tagged(2, subjectProperty),
    propertyArrayIndex: optional(tagged(3, subjectIndex)),
    value: tagged(4, propertyValue),
});

/** An alarm limit that was passed: all numbers of one datatype, of the deadband perhaps another. */
const outOfRange = (limit: Type<number>, deadband = limit) =>
    sequence({
        exceedingValue: tagged(0, limit),
        statusFlags: flags,
        deadband: tagged(2, deadband),
        exceededLimit: tagged(3, limit),
    });

/** BACnetNotificationParameters. */
export const eventValues = choice({
    changeOfBitstring: tagged(0, sequence({ referencedBitstring: tagged(0, bitString), statusFlags: flags })),
    changeOfState: tagged(1, sequence({ newState: tagged(0, propertyStates), statusFlags: flags })),
    changeOfValue: tagged(
        2,
        sequence({
            newValue: tagged(0, choice({ changedBits: tagged(0, bitString), changedValue: tagged(1, real) })),
            statusFlags: flags,
        }),
    ),
    commandFailure: tagged(
        3,
        sequence({ commandValue: tagged(0, watchedValue), statusFlags: flags, feedbackValue: tagged(2, watchedValue) }),
    ),
    floatingLimit: tagged(
        4,
        sequence({
            referenceValue: tagged(0, real),
            statusFlags: flags,
            setpointValue: tagged(2, real),
            errorLimit: tagged(3, real),
        }),
    ),
    outOfRange: tagged(5, outOfRange(real)),
    complexEventType: tagged(6, listOf(propertyAndValue, { uncounted: true })),
    changeOfLifeSafety: tagged(
        8,
        sequence({
            newState: tagged(0, lifeSafetyState),
            newMode: tagged(1, lifeSafetyMode),
            statusFlags: tagged(2, bitString),
            operationExpected: tagged(3, enumeration('BACnetLifeSafetyOperation')),
        }),
    ),
    extended: tagged(
        9,
        sequence({
            vendorId: tagged(0, unsigned),
            extendedEventType: tagged(1, unsigned),
            parameters: tagged(2, manyValues({ PropertyValue: tagged(0, deviceObjectPropertyValue) })),
        }),
    ),
    bufferReady: tagged(
        10,
        sequence({
            bufferProperty: tagged(0, deviceObjectPropertyReference),
            previousNotification: tagged(1, unsigned),
            currentNotification: tagged(2, unsigned),
        }),
    ),
    unsignedRange: tagged(
        11,
        sequence({ exceedingValue: tagged(0, unsigned), statusFlags: flags, exceededLimit: tagged(2, unsigned) }),
    ),
    accessEvent: tagged(
        13,
        sequence({
            accessEvent: tagged(0, accessEvent),
            statusFlags: flags,
            accessEventTag: tagged(2, unsigned),
            accessEventTime: tagged(3, timeStamp),
            accessCredential: tagged(4, deviceObjectReference),
            authenticationFactor: optional(tagged(5, authenticationFactor)),
        }),
    ),
    doubleOutOfRange: tagged(14, outOfRange(double)),
    signedOutOfRange: tagged(15, outOfRange(signed, unsigned)),
    unsignedOutOfRange: tagged(16, outOfRange(unsigned)),
    changeOfCharacterstring: tagged(
        17,
        sequence({
            changedValue: tagged(0, characterString),
            statusFlags: flags,
            alarmValue: tagged(2, characterString),
        }),
    ),
    changeOfStatusFlags: tagged(
        18,
        sequence({ presentValue: optional(tagged(0, watchedValue)), referencedFlags: tagged(1, bitString) }),
    ),
    changeOfReliability: tagged(
        19,
        sequence({
            reliability: tagged(0, enumeration('BACnetReliability')),
            statusFlags: flags,
            propertyValues: tagged(2, listOf(propertyAndValue)),
        }),
    ),
    changeOfDiscreteValue: tagged(
        21,
        sequence({ newValue: tagged(0, likePresentValue(oneValue({ DateTime: tagged(0, dateTime) }))), statusFlags: flags }),
    ),
    changeOfTimer: tagged(
        22,
        sequence({
            newState: tagged(0, timerState),
            statusFlags: flags,
            updateTime: tagged(2, dateTime),
            lastStateChange: optional(tagged(3, enumeration('BACnetTimerTransition'))),
            initialTimeout: optional(tagged(4, unsigned)),
            expirationTime: optional(tagged(5, dateTime)),
        }),
    ),
});

/**
 * Carries its tag 0 with it, so the members that follow it start at 1. The kinds without a delay,
 * such as bufferReady and accessEvent, use tag 0 for something else.
 */
const timeDelay = tagged(0, unsigned);
/**
 * The deadband has the datatype of the limits unless another is given. Signed limits need that:
 * with limits of -40 and 10 and a deadband of 2, the limits can be negative while the deadband, a
 * width, is unsigned. The tags are not those of a notification, which has its deadband under 2 and
 * not 3.
 */
const limits = (limit: Type<number>, deadband = limit) =>
    sequence({
        timeDelay,
        lowLimit: tagged(1, limit),
        highLimit: tagged(2, limit),
        deadband: tagged(3, deadband),
    });
/**
 * Shared by the extended event and the extended fault. Tag 0 holds a reference to a property here,
 * whereas in a notification the same tag holds the property with its value.
 */
const extendedParameters = manyValues({ DeviceObjectPropertyReference: tagged(0, deviceObjectPropertyReference) });

/**
 * Each kind carries what its algorithm needs to decide, not what it found: changeOfState lists the
 * states to look for, while the notification carries the one new state. The tag numbers have gaps,
 * at 6, 7, 12 and 19, so a number cannot be derived from the position in the list. A kind with
 * nothing to set beyond the delay, such as changeOfDiscreteValue, is still a sequence with that
 * one member, and none is a bare tag 20.
 */
export const eventParameter = named(
    'EventParameter',
    choice({
        changeOfBitstring: tagged(
            0,
            sequence({ timeDelay, bitmask: tagged(1, bitString), listOfBitstringValues: tagged(2, listOf(bitString)) }),
        ),
        changeOfState: tagged(1, sequence({ timeDelay, listOfValues: tagged(1, listOf(propertyStates)) })),
        changeOfValue: tagged(
            2,
            sequence({
                timeDelay,
                covCriteria: tagged(1, choice({ bitmask: tagged(0, bitString), referencedPropertyIncrement: tagged(1, real) })),
            }),
        ),
        commandFailure: tagged(3, sequence({ timeDelay, feedbackPropertyReference: tagged(1, deviceObjectPropertyReference) })),
        floatingLimit: tagged(
            4,
            sequence({
                timeDelay,
                setpointReference: tagged(1, deviceObjectPropertyReference),
                lowDiffLimit: tagged(2, real),
                highDiffLimit: tagged(3, real),
                deadband: tagged(4, real),
            }),
        ),
        outOfRange: tagged(5, limits(real)),
        changeOfLifeSafety: tagged(
            8,
            sequence({
                timeDelay,
                listOfLifeSafetyAlarmValues: tagged(1, listOf(lifeSafetyState)),
                listOfAlarmValues: tagged(2, listOf(lifeSafetyState)),
                modePropertyReference: tagged(3, deviceObjectPropertyReference),
            }),
        ),
        extended: tagged(
            9,
            sequence({
                vendorId: tagged(0, unsigned),
                extendedEventType: tagged(1, unsigned),
                parameters: tagged(2, extendedParameters),
            }),
        ),
        bufferReady: tagged(
            10,
            sequence({ notificationThreshold: tagged(0, unsigned), previousNotificationCount: tagged(1, unsigned) }),
        ),
        unsignedRange: tagged(11, sequence({ timeDelay, lowLimit: tagged(1, unsigned), highLimit: tagged(2, unsigned) })),
        accessEvent: tagged(
            13,
            sequence({
                listOfAccessEvents: tagged(0, listOf(accessEvent)),
                accessEventTimeReference: tagged(1, deviceObjectPropertyReference),
            }),
        ),
        doubleOutOfRange: tagged(14, limits(double)),
        signedOutOfRange: tagged(15, limits(signed, unsigned)),
        unsignedOutOfRange: tagged(16, limits(unsigned)),
        changeOfCharacterstring: tagged(17, sequence({ timeDelay, listOfAlarmValues: tagged(1, listOf(characterString)) })),
        changeOfStatusFlags: tagged(18, sequence({ timeDelay, selectedFlags: tagged(1, bitString) })),
        none: tagged(20, nothing),
        changeOfDiscreteValue: tagged(21, sequence({ timeDelay })),
        changeOfTimer: tagged(
            22,
            sequence({
                timeDelay,
                alarmValues: tagged(1, listOf(timerState)),
                updateTimeReference: tagged(2, deviceObjectPropertyReference),
            }),
        ),
    }),
);

/**
 * Numbered on its own, apart from the events: none is 0 here and 20 there, and extended is 2
 * instead of 9. No member is a delay, so the lists and references start at tag 0. In
 * faultOutOfRange each limit is a value that brings its own datatype, and the type does not demand
 * that both have the same one. The life safety fault has one list of states where the event has
 * two, which moves its mode reference from tag 3 to tag 1.
 */
export const faultParameter = named(
    'FaultParameter',
    choice({
        none: tagged(0, nothing),
        faultCharacterstring: tagged(1, sequence({ listOfFaultValues: tagged(0, listOf(characterString)) })),
        faultExtended: tagged(
            2,
            sequence({
                vendorId: tagged(0, unsigned),
                extendedFaultType: tagged(1, unsigned),
                parameters: tagged(2, extendedParameters),
            }),
        ),
        faultLifeSafety: tagged(
            3,
            sequence({
                listOfFaultValues: tagged(0, listOf(lifeSafetyState)),
                modePropertyReference: tagged(1, deviceObjectPropertyReference),
            }),
        ),
        faultState: tagged(4, sequence({ listOfFaultValues: tagged(0, listOf(propertyStates)) })),
        faultStatusFlags: tagged(5, sequence({ statusFlagsReference: tagged(0, deviceObjectPropertyReference) })),
        faultOutOfRange: tagged(6, sequence({ minNormalValue: tagged(0, oneValue()), maxNormalValue: tagged(1, oneValue()) })),
        faultListed: tagged(7, sequence({ faultListReference: tagged(0, deviceObjectPropertyReference) })),
    }),
);
