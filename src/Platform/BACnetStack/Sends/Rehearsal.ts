import { Writer } from '../Codec/Writer';
import type { Outbox } from '../Engine/Contracts';
import type { Layout } from '../Frame/Layout';
import { networkMessages } from '../Frame/NetworkMessages';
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
    sendNetworkMessage(to, name, content) {
        const writer = new Writer();
        (networkMessages[name] as Layout<unknown>).write(writer, content);
        return nowhere.sendRawNetworkMessage(to, networkMessages[name].type, undefined, writer.finish());
    },
    sendRawNetworkMessage(_to, _type, _vendor, data) {
        apduLength = data.length;
        return true;
    },
    sendBvll: () => true,
    hosted: { iAm: () => undefined, value: () => undefined, ipBroadcast: () => undefined },
    log() {},
};
const sends = createSends(nowhere);

/**
 * Runs a send without anything going out, and answers the octets of the APDU that it made, or of what a network-layer message
 * has in its place. Undefined when it made none: its arguments were refused, it needs a hosted device, or it is a BVLL message.
 */
export function rehearse(send: (sends: Sends) => unknown): number | undefined {
    apduLength = undefined;
    send(sends);
    return apduLength;
}
