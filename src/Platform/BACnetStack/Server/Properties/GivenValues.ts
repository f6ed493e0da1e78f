import { DecodeError } from '../../Codec/DecodeError';
import { decode, type Type } from '../../Codec/Type';
import { errorCodes, Refusal } from '../Model/Refusal';

/** The value of a property, which has to be of the property's datatype. */
export function readAs<T>(type: Type<T>, octets: Uint8Array): T {
    return asValue(() => decode(type, octets));
}

/** Runs what reads a property's value; octets that are none are refused. */
export function asValue<T>(read: () => T): T {
    try {
        return read();
    } catch (error) {
        if (!(error instanceof DecodeError)) throw error;
        throw new Refusal(error.code === 'parameterOutOfRange' ? errorCodes.valueOutOfRange : errorCodes.invalidDataType);
    }
}
