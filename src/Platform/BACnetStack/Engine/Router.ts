import { Reader } from '../Codec/Reader';
import { Writer } from '../Codec/Writer';
import type { Layout } from '../Frame/Layout';
import { networkMessages } from '../Frame/NetworkMessages';
import type { Address } from './Contracts';
import type { Outgoing } from './Outgoing';
import type { Routes } from './Routes';

const { whoIsRouterToNetwork, iAmRouterToNetwork, rejectMessageToNetwork, initializeRoutingTable, initializeRoutingTableAck } =
    networkMessages;
/** Neither we nor any router that we know leads there (clause 6.4.4). */
const NOT_DIRECTLY_CONNECTED = 1;

/** Our part in the network layer: we lead from the links to the virtual network, and nowhere else. */
export class Router {
    constructor(
        private readonly outgoing: Outgoing,
        private readonly routes: Routes,
        private readonly networks: (peer?: Address) => readonly number[],
    ) {}

    leadsTo(network: number, peer?: Address): boolean {
        return this.networks(peer).includes(network);
    }

    /** A site may have a network with the number of our virtual one: that is no way to ours. */
    learn(router: Address, network: number): void {
        if (!this.leadsTo(network)) this.routes.learn(router.port, network, router);
    }

    /** `link` is the node of the link that has brought the message. */
    take(from: Address, link: Address, messageType: number | undefined, content: Uint8Array): void {
        switch (messageType) {
            case whoIsRouterToNetwork.type:
                return this.announce(link, content);
            case iAmRouterToNetwork.type: {
                const numbers = new Reader(content);
                while (numbers.remaining >= 2) this.learn(link, numbers.u16());
                return;
            }
            case initializeRoutingTable.type:
                // No ports: a question. We take no other table than our own.
                if (content[0] === 0) this.showTable(from);
        }
    }

    /** Told to somebody who takes us for the way to another network. */
    refuse(to: Address, networkNumber: number): void {
        if (this.networks().length === 0) return;
        this.send(to, rejectMessageToNetwork, { rejectReason: NOT_DIRECTLY_CONNECTED, networkNumber });
    }

    private showTable(to: Address): void {
        const portMappings = this.networks(to).map(connectedNetwork => ({
            connectedNetwork,
            portId: 1,
            portInfo: new Uint8Array(),
        }));
        if (portMappings.length > 0) this.send(to, initializeRoutingTableAck, { portMappings });
    }

    /** To the whole link, so that others needn't ask (clause 6.6.3.2). */
    private announce(link: Address, question: Uint8Array): void {
        const asked = question.length >= 2 ? new Reader(question).u16() : undefined;
        const networkNumbers = this.networks().filter(network => asked === undefined || network === asked);
        if (networkNumbers.length === 0) return;
        this.send({ ...link, address: new Uint8Array(), broadcast: true }, iAmRouterToNetwork, { networkNumbers });
    }

    private send<T>(to: Address, { type, write }: Layout<T> & { type: number }, message: T): void {
        const content = new Writer();
        write(content, message);
        this.outgoing.sendNpdu(to, { messageType: type }, content.finish());
    }
}
