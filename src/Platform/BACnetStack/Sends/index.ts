import { DecodeError, EncodeError } from '../Codec/DecodeError';
import type { Outbox } from '../Engine/Contracts';
import { bvllSends } from './BvllSends';
import { confirmedSends } from './ConfirmedSends';
import { networkSends } from './NetworkSends';
import type { Send } from './Send';
import { unconfirmedSends } from './UnconfirmedSends';

type AllSends = typeof confirmedSends & typeof unconfirmedSends & typeof networkSends & ReturnType<typeof bvllSends>;
export type Sends = {
    [N in keyof AllSends]: AllSends[N] extends Send<infer Given, infer Result> ? (...given: Given) => Result : never;
};

/** The sends of one stack as the system calls them. They never throw: what can't be sent is refused, and the log says why. */
export function createSends(outbox: Outbox): Sends {
    const sends: Record<string, Send<unknown[], unknown>> = {
        ...confirmedSends,
        ...unconfirmedSends,
        ...networkSends,
        ...bvllSends(),
    };
    const functions = Object.entries(sends).map(([name, send]) => [
        name,
        (...given: unknown[]) => {
            try {
                return send.run(outbox, ...given);
            } catch (error) {
                const isRefusal = error instanceof EncodeError || error instanceof DecodeError;
                outbox.log(`${name}: ${isRefusal ? error.message : String(error)}`, 'error');
                return send.refused;
            }
        },
    ]);
    return Object.fromEntries(functions) as Sends;
}
