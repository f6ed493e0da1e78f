import { findApplicationValue } from '../../Codec/ApplicationValue';
import { bitString } from '../../Codec/Primitives';
import { decode, type ValueOf } from '../../Codec/Type';
import type { logRecord } from '../../Types/Logs';
import type { Hosting } from '../Hosting';
import type { HostedDevice } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { referenced, type Reference } from '../Properties/References';
import type { Told } from '../Subscriptions/Subscriptions';

/** What a log keeps of a property at one moment. */
export type Sample = Omit<ValueOf<typeof logRecord>, 'timestamp'>;
type Datum = Sample['logDatum'];

/** Longer values are noted as a failure: a record has to fit a short APDU too, and the area in which the system copies its datum. */
const LONGEST_VALUE = 250;

/** The choices for primitive datatypes, by their application tag number; all others are kept as they came. */
const choices: Readonly<Record<number, string>> = {
    0: 'nullValue',
    1: 'booleanValue',
    2: 'unsignedValue',
    3: 'signedValue',
    4: 'realValue',
    8: 'bitstringValue',
    9: 'enumeratedValue',
};

function datumOf(octets: Uint8Array): Datum {
    const known = findApplicationValue(octets);
    const choice = known && choices[known.datatype];
    return choice ? ({ [choice]: known.value } as Datum) : { anyValue: octets };
}

/** What a peer gets that can't read the property. */
interface Failure {
    error: Refusal['error'];
}

/** The value with the object's Status_Flags, both as on the wire. */
export function look(device: HostedDevice, reference: Reference, { reader }: Hosting): Told | Failure {
    const { propertyIdentifier, propertyArrayIndex } = reference;
    try {
        const object = referenced(device, reference);
        if (!object) throw new Refusal(errorCodes.unknownObject);
        const value = reader.read(object, propertyIdentifier, propertyArrayIndex, LONGEST_VALUE);
        return { value, statusFlags: reader.find(object, properties.statusFlags) };
    } catch (error) {
        if (error instanceof TooLong) return Refusal.ofProperty(errorCodes.valueTooLong);
        if (error instanceof Refusal) return error;
        throw error;
    }
}

export function sampleOf(seen: Told | Failure): Sample {
    if ('error' in seen) return { logDatum: { failure: seen.error } };
    const { value, statusFlags } = seen;
    return { logDatum: datumOf(value), statusFlags: statusFlags && decode(bitString, statusFlags) };
}
