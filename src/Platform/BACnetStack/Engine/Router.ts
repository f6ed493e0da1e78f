import { Reader } from '../Codec/Reader';
import { Writer } from '../Codec/Writer';
import { networkMessages } from '../Frame/NetworkMessages';
import type { Address } from './Contracts';
import type { Outgoing } from './Outgoing';
import type { Routes } from './Routes';

const { whoIsRouterToNetwork, iAmRouterToNetwork, rejectMessageToNetwork } = networkMessages;
/** Neither we nor any router that we know leads there (clause 6.4.4). */
const NOT_DIRECTLY_CONNECTED = 1;

/** Our part in the network layer: we lead from the links to the virtual network, and nowhere else. */
export class Router {
    constructor(
        private readonly outgoing: Outgoing,
        private readonly routes: Routes,
        private readonly networks: () => readonly number[],
    ) {}

    leadsTo(network: number): boolean {
        return this.networks().includes(network);
    }

    /** A site may have a network with the number of our virtual one: that is no way to ours. */
    learn(router: Address, network: number): void {
        if (!this.leadsTo(network)) this.routes.learn(router.port, network, router);
    }

    take(from: Address, messageType: number | undefined, content: Uint8Array): void {
        if (messageType === whoIsRouterToNetwork.type) return this.announce(from, content);
        if (messageType !== iAmRouterToNetwork.type) return;
        const numbers = new Reader(content);
        while (numbers.remaining >= 2) this.learn(from, numbers.u16());
    }

    /** Told to somebody who takes us for the way to another network. */
    refuse(to: Address, networkNumber: number): void {
        if (this.networks().length === 0) return;
        const content = new Writer();
        rejectMessageToNetwork.write(content, { rejectReason: NOT_DIRECTLY_CONNECTED, networkNumber });
        this.outgoing.sendNpdu(to, { messageType: rejectMessageToNetwork.type }, content.finish());
    }

    /** To the whole link, so that others needn't ask (clause 6.6.3.2). */
    private announce(from: Address, question: Uint8Array): void {
        const asked = question.length >= 2 ? new Reader(question).u16() : undefined;
        const networkNumbers = this.networks().filter(network => asked === undefined || network === asked);
        if (networkNumbers.length === 0) return;
        const content = new Writer();
        iAmRouterToNetwork.write(content, { networkNumbers });
        const everyone = { ...from, network: 0, address: new Uint8Array(), broadcast: true };
        this.outgoing.sendNpdu(everyone, { messageType: iAmRouterToNetwork.type }, content.finish());
    }
}
