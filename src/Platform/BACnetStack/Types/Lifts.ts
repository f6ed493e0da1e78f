/*
 * Composes four lift data types from the codec's building blocks: assigned landing calls, the
 * status of one landing call, the doors at the landings and a list of called floors. They are
 * plain constants that hold no state, and two small member types are shared between them.
 */
import { choice, inline, listOf, named, optional, sequence } from '../Codec/Constructed';
import { characterString, enumeration, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';

/**
 * Used in three sequences, under tag 0 in each, so a new tag here would change three encodings at
 * once.
 */
const floorNumber = tagged(0, unsigned);
const direction = enumeration('BACnetLiftCarDirection');

export const assignedLandingCalls = named(
    'AssignedLandingCalls',
    sequence({
        landingCalls: tagged(
            0,
            listOf(sequence({ floorNumber, direction: tagged(1, direction) }), { element: 'LandingCall', uncounted: true }),
        ),
    }),
);

/**
 * The choice and the sequence share one run of tags: 0 is the floor, 1 or 2 selects direction or
 * destination, and 3 is the optional text.
 */
export const landingCallStatus = named(
    'LandingCallStatus',
    sequence({
        floorNumber,
        command: inline(choice({ direction: tagged(1, direction), destination: tagged(2, unsigned) })),
        floorText: optional(tagged(3, characterString)),
    }),
);

export const landingDoorStatus = named(
    'LandingDoorStatus',
    sequence({
        landingDoors: tagged(
            0,
            listOf(sequence({ floorNumber, doorStatus: tagged(1, enumeration('BACnetDoorStatus')) }), {
                element: 'LandingDoor',
                uncounted: true,
            }),
        ),
    }),
);

export const liftCarCallList = named(
    'LiftCarCallList',
    sequence({ floorNumbers: tagged(0, listOf(unsigned, { uncounted: true })) }),
);
