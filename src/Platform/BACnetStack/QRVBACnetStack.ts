import { certificateFunctions } from './Certificates/Functions';
import { DecodeAs } from './DecodeAs';
import { decodeFrame } from './DecodeFrame';
import { bbmdFunctions } from './Engine/BbmdFunctions';
import type { Outbox } from './Engine/Contracts';
import type { NetworkType } from './Frame/Frame';
import { Engine } from './Engine/Engine';
import { engineFunctions } from './Engine/Functions';
import { hubFunctions } from './Engine/HubFunctions';
import { createSends } from './Sends/index';
import { createServer } from './Server/index';

/** One protocol layer of its own: its functions, and behind them its links, open requests and hosted devices. */
export function CreateBACnetStack() {
    const engine = new Engine();
    const server = createServer(engine);
    engine.attach(server);
    return {
        ...engineFunctions(engine),
        ...bbmdFunctions(engine),
        ...hubFunctions(engine),
        ...guarded({ ...server.functions, ...certificateFunctions(engine) }, engine),
        ...createSends(engine),
        DecodeAs,
        /** Null for what can't be read at all. */
        DecodeTree: (octets: Uint8Array, networkType: NetworkType) =>
            (octets instanceof Uint8Array && decodeFrame(octets, networkType)) || null,
    };
}

export type BACnetStack = ReturnType<typeof CreateBACnetStack>;

/** The program's own. */
export const QRVBACnetStack = CreateBACnetStack();

/** No call of the system throws: what fails in it counts as refused. */
function guarded<F extends object>(functions: F, { log }: Outbox): F {
    const entries = Object.entries(functions as Record<string, (...values: unknown[]) => unknown>);
    const guards = entries.map(([name, run]) => [
        name,
        (...values: unknown[]) => {
            try {
                const result = run(...values);
                // The few that answer a record say in it whether they succeeded.
                return typeof result === 'object' && result !== null ? result : result === true;
            } catch (error) {
                log(`${name} failed: ${String(error)}`, 'error');
                return false;
            }
        },
    ]);
    return Object.fromEntries(guards) as F;
}
