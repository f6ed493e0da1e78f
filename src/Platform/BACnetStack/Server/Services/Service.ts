/*
 * Turns typed functions into services that take and give octets. A confirmed service decodes the
 * request, runs its function and encodes the result as an acknowledgement, or a Refusal as an
 * error. An unconfirmed one decodes and runs, and gives nothing back. Anything thrown that is not
 * a Refusal goes on to the caller.
 */
import { decode, encode, type Type, type ValueOf } from '../../Codec/Type';
import type { Address, Answer } from '../../Engine/Contracts';
import type { Hosting } from '../Hosting';
import type { HostedDevice } from '../Model/Device';
import { Refusal, type RefusedPart } from '../Model/Refusal';

/** One request as it reaches one device. */
export interface Call {
    readonly device: HostedDevice;
    readonly from: Address;
    /** Octets that an answer may have beside its header. */
    readonly room: number;
}

export interface ConfirmedService {
    readonly choice: number;
    /** Its number in BACnetServicesSupported. */
    readonly supported: number;
    answer(body: Uint8Array, call: Call, hosting: Hosting): Answer;
}

export interface UnconfirmedService {
    readonly choice: number;
    readonly supported: number;
    /** What one device hears of it serves all. */
    readonly isShared?: boolean;
    take(body: Uint8Array, call: Call, hosting: Hosting): void;
}

/**
 * A declaration without `ack` is answered by a simple acknowledgement, and its function returns
 * nothing.
 */
interface Confirmed {
    choice: number;
    request: Type<unknown>;
    ack?: Type<unknown>;
    error: Type<unknown>;
}
type Result<S> = S extends { ack: infer A } ? ValueOf<A> : void;
type PlainError = { errorClass: number; errorCode: number };

/** Joins the message's declaration with what carries the request out. Errors that say more than class and code are made by `failure`. */
export function confirmed<S extends Confirmed>(
    message: S,
    supported: number,
    run: (request: ValueOf<S['request']>, call: Call, hosting: Hosting) => Result<S>,
    ...[failure]: PlainError extends ValueOf<S['error']> ? [] : [(error: PlainError, part: RefusedPart) => ValueOf<S['error']>]
): ConfirmedService {
    // The type of the last parameter makes `failure` compulsory exactly when a bare class and code
    // would not fit the message's error type.
    return {
        choice: message.choice,
        supported,
        answer(body, call, hosting) {
            // Stands outside the try block: octets that can't be decoded concern the caller and
            // never become an error answer here.
            const request = decode(message.request, body) as ValueOf<S['request']>;
            try {
                const result = run(request, call, hosting);
                return message.ack ? { kind: 'complex', body: encode(message.ack, result) } : { kind: 'simple' };
            } catch (refusal) {
                // A DecodeError thrown by the function itself also leaves this way, as when a
                // request names no property.
                if (!(refusal instanceof Refusal)) throw refusal;
                const { error, part } = refusal;
                return { kind: 'error', body: encode(message.error, failure ? failure(error, part) : error) };
            }
        },
    };
}

export function unconfirmed<S extends { choice: number; request: Type<unknown> }>(
    message: S,
    supported: number,
    run: (request: ValueOf<S['request']>, call: Call, hosting: Hosting) => void,
): UnconfirmedService {
    return {
        choice: message.choice,
        supported,
        // Nothing is caught here, so that even a Refusal reaches the caller.
        take: (body, call, hosting) => run(decode(message.request, body) as ValueOf<S['request']>, call, hosting),
    };
}
