import { decode, encode, type Type, type ValueOf } from '../../Codec/Type';
import type { Address, Answer, Transport } from '../../Engine/Contracts';
import type { Addresses } from '../Addresses';
import type { Notifications } from '../Alarms/Notifications';
import type { Callbacks } from '../Callbacks';
import { findObject, type HostedDevice, type HostedObject } from '../Devices';
import type { ObjectIdentifier } from '../../Codec/Primitives';
import type { Changes } from '../Changes';
import type { Due } from '../Due';
import type { ChangedLists } from '../ElementLists';
import type { HeldType } from '../HeldType';
import type { OpenNotifications } from '../OpenNotifications';
import type { PropertyReader } from '../Reading';
import { errorClasses, errorCodes, Refusal, type RefusedPart } from '../Refusal';
import type { Subscriptions } from '../Subscriptions';
import type { PropertyWriter } from '../Writing';

/** What the services of all hosted devices share. */
export interface Hosting {
    readonly transport: Transport;
    readonly callbacks: Callbacks;
    readonly reader: PropertyReader;
    readonly writer: PropertyWriter;
    readonly subscriptions: Subscriptions;
    /** What happens later, of all devices. */
    readonly due: Due;
    /** Where other devices are. */
    readonly addresses: Addresses;
    readonly open: OpenNotifications;
    readonly notifications: Notifications;
    readonly changes: Changes;
    readonly changedLists: ChangedLists;
    /** The types whose objects the layer keeps, by their number. */
    readonly heldTypes: ReadonlyMap<number, HeldType>;
}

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
    return {
        choice: message.choice,
        supported,
        answer(body, call, hosting) {
            const request = decode(message.request, body) as ValueOf<S['request']>;
            try {
                const result = run(request, call, hosting);
                return message.ack ? { kind: 'complex', body: encode(message.ack, result) } : { kind: 'simple' };
            } catch (refusal) {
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
        take: (body, call, hosting) => run(decode(message.request, body) as ValueOf<S['request']>, call, hosting),
    };
}

export function requireObject(device: HostedDevice, identifier: ObjectIdentifier): HostedObject {
    const object = findObject(device, identifier);
    if (!object) throw new Refusal(errorCodes.unknownObject);
    return object;
}

/** The system hasn't said how it wants such requests to be handled. */
export function notSupported(): Refusal {
    return new Refusal(errorCodes.optionalFunctionalityNotSupported, errorClasses.services);
}
