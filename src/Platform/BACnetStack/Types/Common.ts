import { bitString, characterString, date, enumerated, objectIdentifier, octetString, time, unsigned } from '../Codec/Primitives';
import { choice, optional, sequence, tagged } from '../Codec/Type';

export const dateTime = sequence({ date, time });

export const timeStamp = choice({
    time: tagged(0, time),
    sequenceNumber: tagged(1, unsigned),
    dateTime: tagged(2, dateTime),
});

export const address = sequence({ networkNumber: unsigned, macAddress: octetString });

export const recipient = choice({ device: tagged(0, objectIdentifier), address: tagged(1, address) });

export const error = sequence({ errorClass: enumerated, errorCode: enumerated });

export const propertyReference = sequence({
    propertyIdentifier: tagged(0, enumerated),
    propertyArrayIndex: optional(tagged(1, unsigned)),
});

export const objectPropertyReference = sequence({
    objectIdentifier: tagged(0, objectIdentifier),
    propertyIdentifier: tagged(1, enumerated),
    propertyArrayIndex: optional(tagged(2, unsigned)),
});

export const statusFlags = bitString;
export const text = characterString;
