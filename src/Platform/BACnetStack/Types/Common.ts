/*
 * Holds the small datatypes from which the larger ones are built: times, addresses, references and
 * commands. Some members have context tags and are told apart by number; others have none and are
 * told apart by datatype or order alone. The later definitions use the earlier ones, so their
 * order in the module matters.
 */
import { choice, named, optional, sequence, shownAs } from '../Codec/Constructed';
import {
    characterString,
    date,
    enumeration,
    nothing,
    objectIdentifier,
    octetString,
    real,
    time,
    unsigned,
} from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';

export const propertyIdentifier = enumeration('BACnetPropertyIdentifier');

/**
 * Without context tags: the date has to come first, then the time.
 */
export const dateTime = named('DateTime', sequence({ date, time }));

/**
 * The tag alone tells which form was sent; a dateTime has its two values nested inside tag 2.
 */
export const timeStamp = named(
    'TimeStamp',
    choice({
        time: tagged(0, time),
        sequenceNumber: tagged(1, unsigned),
        dateTime: tagged(2, dateTime),
    }),
);

export const address = named('Address', sequence({ networkNumber: unsigned, macAddress: octetString }));

export const recipient = named('Recipient', choice({ device: tagged(0, objectIdentifier), address: tagged(1, address) }));

export const recipientProcess = named(
    'RecipientProcess',
    sequence({ recipient: tagged(0, recipient), processIdentifier: tagged(1, unsigned) }),
);

/**
 * Both members are plain enumerations, so only the order tells class from code. Unlike its
 * neighbours it is not wrapped in named.
 */
export const error = sequence({ errorClass: enumeration('BACnetErrorClass'), errorCode: enumeration('BACnetErrorCode') });

/**
 * The tags are one lower than for the same members below, where the object takes 0.
 */
export const propertyReference = named(
    'PropertyReference',
    sequence({ propertyIdentifier: tagged(0, propertyIdentifier), propertyArrayIndex: optional(tagged(1, unsigned)) }),
);

/**
 * A plain record and not yet a type, so that it can be spread into the two references that start
 * with these members.
 */
const referencedProperty = {
    objectIdentifier: tagged(0, objectIdentifier),
    propertyIdentifier: tagged(1, propertyIdentifier),
    propertyArrayIndex: optional(tagged(2, unsigned)),
};

export const objectPropertyReference = named('ObjectPropertyReference', sequence(referencedProperty));

/**
 * The device comes last here, under tag 3, and keeps the tags before it the same as without a
 * device.
 */
export const deviceObjectPropertyReference = named(
    'DeviceObjectPropertyReference',
    sequence({ ...referencedProperty, deviceIdentifier: optional(tagged(3, objectIdentifier)) }),
);

/**
 * Here the device comes first, so a reference without one starts with tag 1.
 */
export const deviceObjectReference = named(
    'DeviceObjectReference',
    sequence({ deviceIdentifier: optional(tagged(0, objectIdentifier)), objectIdentifier: tagged(1, objectIdentifier) }),
);

/** Its tree has no name of its own: an ObjectPropertyReference, or nothing. */
export const setpointReference = sequence({
    setpointReference: optional(shownAs('ObjectPropertyReference', tagged(0, objectPropertyReference))),
});

export const valueSource = named(
    'ValueSource',
    choice({
        none: tagged(0, nothing),
        object: tagged(1, deviceObjectReference),
        address: tagged(2, address),
    }),
);

/**
 * The inner tags 0 to 2 name the kind of host and lie inside the outer tag 0; the outer tag 1 is
 * the port.
 */
export const hostNPort = named(
    'HostNPort',
    sequence({
        host: tagged(
            0,
            choice({
                none: tagged(0, nothing),
                ipAddress: tagged(1, octetString),
                name: tagged(2, characterString),
            }),
        ),
        port: tagged(1, unsigned),
    }),
);

export const xyColor = named('xyColor', sequence({ xCoordinate: real, yCoordinate: real }));

/**
 * Only the operation is required, and the type does not check which members suit it. An operation
 * with just a fade time is sent as tags 0 and 4.
 */
export const lightingCommand = named(
    'LightingCommand',
    sequence({
        operation: tagged(0, enumeration('BACnetLightingOperation')),
        targetLevel: optional(tagged(1, real)),
        rampRate: optional(tagged(2, real)),
        stepIncrement: optional(tagged(3, real)),
        fadeTime: optional(tagged(4, unsigned)),
        priority: optional(tagged(5, unsigned)),
    }),
);

/**
 * Looks like the lighting command but is numbered otherwise: fadeTime has tag 3 here and 4 there,
 * and rampRate and stepIncrement are unsigned instead of real.
 */
export const colorCommand = named(
    'ColorCommand',
    sequence({
        operation: tagged(0, enumeration('BACnetColorOperation')),
        targetColor: optional(tagged(1, xyColor)),
        targetColorTemperature: optional(tagged(2, unsigned)),
        fadeTime: optional(tagged(3, unsigned)),
        rampRate: optional(tagged(4, unsigned)),
        stepIncrement: optional(tagged(5, unsigned)),
    }),
);
