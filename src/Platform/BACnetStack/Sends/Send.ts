import { encode, type Type, type ValueOf } from '../Codec/Type';
import type { Outbox } from '../Engine/Contracts';
import type { NetworkMessageContent, NetworkMessageName } from '../Frame/NetworkMessages';
import { confirmedServices, unconfirmedServices } from '../Messages/Services';
import { made, type Arguments, type GivenBy, type MeaningOf, type Target } from './Arguments';

/** One send: the arguments in the order in which callers pass them, and what it does with them. */
export interface Send<Given extends readonly unknown[], Result> {
    run(outbox: Outbox, ...given: Given): Result;
    /** The answer when nothing has gone out. */
    readonly refused: Result;
}

export function send<const A extends Arguments, Result>(
    parts: A,
    refused: Result,
    carryOut: (values: MeaningOf<A>, outbox: Outbox) => Result,
): Send<GivenBy<A>, Result> {
    const all = made(parts, values => ({ values }));
    return { refused, run: (outbox, ...given) => carryOut(all.read(...given).values, outbox) };
}

/** How a confirmed send tells that the request is out. */
interface Outcome<Result> {
    refused: Result;
    sent(invokeId: number, values: { invokeIdArea?: Uint8Array }): Result;
}

const intoArea: Outcome<boolean> = {
    refused: false,
    sent(invokeId, { invokeIdArea }) {
        invokeIdArea![0] = invokeId;
        return true;
    },
};
export const asNumber: Outcome<number> = { refused: -1, sent: invokeId => invokeId };
export const asRecord: Outcome<{ success: boolean; invokeId: number }> = {
    refused: { success: false, invokeId: -1 },
    sent: invokeId => ({ success: true, invokeId }),
};

interface Message {
    service: number;
    body: Uint8Array;
}

/** A confirmed request that needs more than its arguments side by side. */
export function request<const A extends Arguments, Result = boolean>(
    parts: A,
    make: (values: MeaningOf<A>) => Message,
    outcome = intoArea as Outcome<Result>,
) {
    return send(parts, outcome.refused, (values, outbox) => {
        const { service, body } = make(values);
        const { to } = values as Target;
        const invokeId = outbox.sendConfirmed(to, service, body);
        return invokeId === undefined ? outcome.refused : outcome.sent(invokeId, values as object);
    });
}

type Confirmed = typeof confirmedServices;
type Unconfirmed = typeof unconfirmedServices;

export function confirmedMessage<S extends keyof Confirmed>(service: S, value: ValueOf<Confirmed[S]['request']>): Message {
    const { choice, request } = confirmedServices[service];
    return { service: choice, body: encode(request as Type<unknown>, value) };
}

/** The arguments, as long as they make all of the message. */
type Making<Content, A extends Arguments> = MeaningOf<A> extends Content & Target ? A : never;

export function confirmed<S extends keyof Confirmed, const A extends Arguments, Result = boolean>(
    service: S,
    parts: A & Making<ValueOf<Confirmed[S]['request']>, A>,
    outcome?: Outcome<Result>,
) {
    return request(parts as A, values => confirmedMessage(service, values as ValueOf<Confirmed[S]['request']>), outcome);
}

export function unconfirmed<S extends keyof Unconfirmed, const A extends Arguments>(
    service: S,
    parts: A & Making<ValueOf<Unconfirmed[S]['request']>, A>,
) {
    const { choice, request: type } = unconfirmedServices[service];
    return send(parts as A, false, (values, outbox) =>
        outbox.sendUnconfirmed((values as Target).to, choice, encode(type as Type<unknown>, values)),
    );
}

export function networkMessage<N extends NetworkMessageName, const A extends Arguments>(
    name: N,
    parts: A & Making<NetworkMessageContent<N>, A>,
) {
    return send(parts as A, false, (values, outbox) =>
        outbox.sendNetworkMessage((values as Target).to, name, values as NetworkMessageContent<N>),
    );
}
