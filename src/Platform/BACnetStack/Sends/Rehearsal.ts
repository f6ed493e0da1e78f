import type { Outbox } from '../Engine/Contracts';
import { createSends, type Sends } from './index';

/** Clauses 20.1.2 and 20.1.3, unsegmented. */
const CONFIRMED_HEADER = 4;
const UNCONFIRMED_HEADER = 2;

let apduLength: number | undefined;

const nowhere: Outbox = {
    sendConfirmed(_to, _service, body) {
        apduLength = CONFIRMED_HEADER + body.length;
        return 0;
    },
    sendUnconfirmed(_to, _service, body) {
        apduLength = UNCONFIRMED_HEADER + body.length;
        return true;
    },
    sendNetworkMessage: () => true,
    sendRawNetworkMessage: () => true,
    sendBvll: () => true,
    hosted: { iAm: () => undefined, value: () => undefined, ipBroadcast: () => undefined },
    log() {},
};
const sends = createSends(nowhere);

/**
 * Runs a send without anything going out, and answers the octets of the APDU that it made. Undefined when it made none: its
 * arguments were refused, it needs a hosted device, or it is no service request.
 */
export function rehearse(send: (sends: Sends) => unknown): number | undefined {
    apduLength = undefined;
    send(sends);
    return apduLength;
}
