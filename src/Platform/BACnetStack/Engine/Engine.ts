/*
 * Takes at most one frame per tick from the links, reads it down to its APDU or network message
 * and passes that to the hosted devices, the client, the responder or the router. Nothing here
 * runs by itself: the owner calls `tick`, in which receiving, timers and requests still being
 * shared out take turns. What the parts send leaves through the common `Outgoing` or straight
 * through the links. `attach` puts the hosted devices in place; the parts hold closures that look
 * these up at each use, so they see a later `attach` too. Routes learned from traffic are common
 * to the sending and the routing side and are dropped when the network is left.
 */
import { CertificateProcedures } from '../Certificates/Procedures';
import { Writer } from '../Codec/Writer';
import type { ApduHeader } from '../Frame/Apdu';
import { writeBvll, type BvllContent, type BvllFunction, type ReceivedBvll } from '../Frame/Bvll';
import { readFrame, type NetworkType, type ReceivedFrame } from '../Frame/Frame';
import type { Layout } from '../Frame/Layout';
import { networkMessages, type NetworkMessageContent, type NetworkMessageName } from '../Frame/NetworkMessages';
import { GLOBAL_BROADCAST, type NetworkAddress } from '../Frame/Npdu';
import { isForAll } from '../Frame/SecureConnect';
import { connectionName } from './AddressGroups';
import { Bbmd } from './Bbmd';
import { Client } from './Client';
import type { Address, HostedValues, LinkPort, Outbox, RequestServer, Transport, UnconfirmedHeader, Withdraw } from './Contracts';
import { ForeignRegistration } from './ForeignRegistration';
import { HubConnector } from './HubConnector';
import { Links, type DeliveredFrame } from './Links';
import { Outgoing, sent } from './Outgoing';
import { Responder } from './Responder';
import { Router } from './Router';
import { peerKey, Routes } from './Routes';

const networkTypes: Record<LinkPort, NetworkType> = { 56: 0, 58: 1, 57: 2 };
const none: Uint8Array = new Uint8Array();
/**
 * One received frame adds at most one entry to `shared`, and `receive` takes nothing at this
 * count, so the list can't grow past it.
 */
const MOST_SHARED = 64;

/** While no device is hosted, requests of peers stay without an answer. */
const noRequests: RequestServer = {
    nodeAt: () => undefined,
    answer: () => undefined,
    // An exhausted iterator: `dispatch` sees `done` at the first `next()` and puts nothing into
    // `shared`.
    take: () => [].values(),
    ignores: () => true,
    tick: () => false,
    leaveNetwork: () => {},
};
const noValues: HostedValues = { iAm: () => undefined, value: () => undefined, ipBroadcast: () => undefined };

/** Moves frames between the links, the hosted devices and the system's sends. */
export class Engine implements Outbox, Transport {
    /**
     * Fields are initialised from top to bottom. Those handed over as values, such as `links`,
     * `routes`, `bbmd`, `registration` and `outgoing`, must stand above the parts that take them;
     * only what is read inside a closure may come later.
     */
    readonly links = new Links();
    readonly log: Transport['log'] = (text, level) => this.links.log(text, level);
    hosted = noValues;
    private requests = noRequests;
    private readonly routes = new Routes();
    readonly bbmd = new Bbmd(this.links, () => this.hosted.ipNode?.());
    private readonly registration = new ForeignRegistration({
        elapsed: () => this.links.elapsed(),
        // An acknowledged registration ends as `linkChanged` once this no longer equals the
        // address it was made with, so losing the IP node ends it as well.
        ownAddress: () => this.hosted.ipNode?.()?.address ?? none,
        isOwnAddress: address => this.links.isOwnAddress(address),
        // The result matters: false marks the renewal as cut off, and an expiry is then put down
        // to the link and not to a silent BBMD. This goes past `sendBvll`, because the
        // registration notes its own renewals.
        register: (bbmd, timeToLive) => this.links.send(56, writeBvll('registerForeignDevice', { timeToLive }), bbmd, false),
        distribute: (bbmd, npdu) => this.links.send(56, writeBvll('distributeBroadcastToNetwork', {}, npdu), bbmd, false),
        lapsed: (bbmd, why) => this.links.registrationLapsed(bbmd, why),
        missed: bbmd => this.links.broadcastsMissed(bbmd),
    });
    private readonly routed = (peer?: Address) => this.hosted.routedNetworks?.(peer) ?? [];
    private readonly outgoing = new Outgoing(
        this.links,
        this.routes,
        () => this.hosted.ipBroadcast(),
        this.registration,
        this.bbmd,
        network => this.routed().includes(network),
        (node, to) => this.requests.nodeAt(node, to) !== undefined,
    );
    readonly hubConnector = new HubConnector({
        elapsed: () => this.links.elapsed(),
        nextMessageId: () => this.outgoing.nextMessageId(),
        send: (hub, frame) => this.links.send(57, frame, hub, false),
        initiate: hub => this.links.initiateWebSocket(hub),
        disconnect: hub => this.links.disconnectWebSocket(hub),
        accepted: () => this.routes.forget(57),
        log: text => this.log(text, 'info'),
    });
    private readonly router = new Router(this.outgoing, this.routes, this.routed);
    /** The device at the links' own addresses. */
    private readonly linkNode = () => this.requests.nodeAt(undefined);
    private readonly client = new Client(this.outgoing, this.linkNode, () => this.links.elapsed());
    readonly procedures = new CertificateProcedures(this, this.links, this.linkNode);
    private readonly responder = new Responder(this.outgoing, this.links, () => this.requests);
    /** Requests that more devices still have to carry out, the oldest first. */
    private readonly shared: { key: string; taking: Iterator<unknown> }[] = [];
    private ticking = false;
    /** What the next tick looks at first, so that a flood of frames holds up no timer. */
    private turn = 0;
    /**
     * Each entry answers whether it did anything, and the first true ends the tick. One that
     * returned true while idle would keep `tick` from ever reporting that there is no work.
     */
    private readonly work = [
        () => this.receive(),
        () => this.carryOn(),
        () => this.client.tick(),
        () => this.requests.tick(),
        () => this.registration.tick(),
        () => this.hubConnector.tick(),
        () => this.procedures.tick(),
    ];

    attach({ requests, hosted }: { requests: RequestServer; hosted: HostedValues }): void {
        this.requests = requests;
        this.hosted = hosted;
    }

    now(): number {
        return this.links.now();
    }

    elapsed(): number {
        return this.links.elapsed();
    }

    ownAddress(port: LinkPort): Uint8Array | undefined {
        return this.links.ownAddress(port);
    }

    isForMany(port: LinkPort, network: number, mac: Uint8Array): boolean {
        // `every` holds for an empty array, so an empty address counts as a broadcast, as does the
        // single octet 255. Of a longer address the first four octets decide, whatever follows
        // them.
        const isBroadcast = mac.subarray(0, 4).every(octet => octet === 255);
        return isBroadcast || (port === 56 && network === 0 && this.links.isBroadcastAddress(mac));
    }

    locate(port: LinkPort, network: number, mac: Uint8Array): Address {
        const isForMany = mac.length === 0 || network === GLOBAL_BROADCAST;
        // Behind the hub of BACnet/SC nodes differ by their addresses alone.
        const hub = port === 57 ? (this.links.ownAddress(port) ?? none) : undefined;
        const place = { port, connection: hub ?? none, network, address: isForMany ? none : mac, broadcast: isForMany };
        if (isForMany || hub) return place;
        // On the link itself the address is where the frame goes, so it moves to `connection` and
        // `address` stays empty. `namesOneNode` relies on this form.
        if (network === 0) return { ...place, connection: mac, address: none };
        // It may have been learned before our own network was announced.
        const router = this.routed().includes(network) ? undefined : this.routes.find(port, network);
        // Without a known router the frame has to reach all on the link, while `address` still
        // names the node. For network 7 and address [12], a known router gives its connection and
        // no broadcast; otherwise `connection` stays empty and `broadcast` is true. Our own routed
        // networks take the second way.
        return router ? { ...place, connection: router.connection } : { ...place, broadcast: true };
    }

    /** The links stay up, but may lead to another network by now. */
    noteMove(): void {
        // The registration itself is kept; the next success that the BBMD returns for it clears
        // the doubt.
        this.registration.isInDoubt = true;
    }

    /** Other nodes may have the same addresses on the next one: nothing that was begun or learned on the last goes on. */
    leaveNetwork(): void {
        this.routes.forgetAll();
        this.noteMove();
        this.procedures.leaveNetwork();
        this.requests.leaveNetwork();
    }

    /** One unit of work; false when there was none. */
    tick(): boolean {
        // A unit of work may lead back here; the inner call does nothing, so units never run
        // inside one another.
        if (this.ticking) return false;
        this.ticking = true;
        try {
            for (let count = 0; count < this.work.length; count++) {
                const work = this.work[this.turn]!;
                // Moved on before the work runs, so that a unit that throws isn't first again. If
                // `receive` at 0 did something, the next tick starts with `carryOn` at 1; after a
                // full idle round the turn is back where it was.
                this.turn = (this.turn + 1) % this.work.length;
                if (work()) return true;
            }
            return false;
        } catch (error) {
            this.log(`A tick failed: ${error instanceof Error ? error.stack : String(error)}`, 'error');
            return true;
        } finally {
            this.ticking = false;
        }
    }

    sendConfirmed(to: Address, service: number, body: Uint8Array): number | undefined {
        return namesOneNode(to) ? this.client.send(to, service, body) : undefined;
    }

    startConfirmed(...[to, service, body, { sender }, done]: Parameters<Transport['startConfirmed']>): Withdraw | undefined {
        return namesOneNode(to) ? this.client.start(to, service, body, sender, done) : undefined;
    }

    sendUnconfirmed(to: Address, service: number, body: Uint8Array, { sender, network }: UnconfirmedHeader = {}): boolean {
        // `source` stands after the spread and so replaces one given in `network`, even with
        // undefined.
        const header = { ...network, source: sender?.behind };
        return sent(() => this.outgoing.sendApdu(to, { kind: 'unconfirmedRequest', service }, body, header, network && Infinity));
    }

    sendNetworkMessage<N extends NetworkMessageName>(to: Address, name: N, content: NetworkMessageContent<N>): boolean {
        return sent(() => {
            const writer = new Writer();
            (networkMessages[name] as Layout<unknown>).write(writer, content);
            return this.sendRawNetworkMessage(to, networkMessages[name].type, undefined, writer.finish());
        });
    }

    sendRawNetworkMessage(to: Address, messageType: number, vendor: number | undefined, data: Uint8Array): boolean {
        const expectingReply = messageType === networkMessages.initializeRoutingTable.type;
        return sent(() => this.outgoing.sendNpdu(to, { expectingReply, messageType, vendor }, data));
    }

    sendBvll<F extends BvllFunction>(connection: Uint8Array, name: F, content: BvllContent<F>): boolean {
        const isSent = sent(() => this.links.send(56, writeBvll(name, content), connection, false));
        // Told only of what the link took: otherwise a later result from that BBMD could pass for
        // the answer to a request that never left.
        if (isSent) this.registration.sent(connection, name, content);
        return isSent;
    }

    /**
     * The next device's turn with a request that reaches several. Frames are received in between: what the devices send may
     * come back to us, and the link keeps only so much of it.
     */
    private carryOn(): boolean {
        const [first] = this.shared;
        // The entry stays first until its iterator is exhausted, so requests are finished in the
        // order they came. The pass that merely finds the end counts as work too.
        if (first?.taking.next().done) this.shared.shift();
        return first !== undefined;
    }

    /** In a storm the same request comes again and again: what the others do for one that still waits, they do for this one too. */
    private share(taking: Iterator<unknown>, key: string): void {
        // The first entry is left out of the comparison because its devices may already have had
        // their turn. With A and B queued, another B is dropped, but another A is appended.
        if (!this.shared.slice(1).some(waiting => waiting.key === key)) this.shared.push({ key, taking });
    }

    private receive(): boolean {
        // The link keeps what we don't take yet.
        if (this.shared.length >= MOST_SHARED) return false;
        const delivered = this.links.receive();
        if (!delivered) return false;
        const frame = readFrame(networkTypes[delivered.port], delivered.octets);
        if (frame?.bvll && !this.takeBvll(delivered.source, frame.bvll)) return true;
        // Comes before the checks below, which end the way of a frame without an NPDU; the
        // connector has to see those too.
        if (frame?.sc) this.hubConnector.receive(delivered.source, frame.sc);
        const sender = frame && linkSender(delivered, frame);
        if (!sender || !frame.npdu || !frame.body) return true;
        const { source, destination, messageType, hopCount = 0 } = frame.npdu;
        // `sender` is the router on our link, `from` the node behind it. The connection stays that
        // of the router, so an answer finds its way back through it.
        const from = source ? { ...sender, network: source.network, address: new Uint8Array(source.address) } : sender;
        if (source) {
            // Such a source names no single remote node. It is dropped before `learn`, so that no
            // route is stored for it.
            if (source.address.length === 0 || source.network === 0 || source.network === GLOBAL_BROADCAST) return true;
            this.router.learn(sender, source.network);
        }
        const isForAll = destination?.network === GLOBAL_BROADCAST;
        const isBroadcast = isForAll || isLinkBroadcast(delivered, frame);
        // A router takes one hop off, and what has none left goes no further (clause 6.2.3).
        const goesOn = hopCount > 1;
        // For network 7 with a hop count of 1 the frame ends here silently. With 2 it goes on if
        // `leadsTo` agrees; if not, the sender of a unicast APDU is told, but not that of a
        // broadcast or a network message.
        if (destination && !isForAll && !(goesOn && this.router.leadsTo(destination.network, from))) {
            if (goesOn && frame.apdu && !isBroadcast) this.router.refuse(from, destination.network);
            return true;
        }
        const body = frame.body.rest();
        // A global broadcast on its last hop is still handled, but without its destination, as if
        // it were meant for our link alone.
        if (frame.apdu) this.dispatch(from, goesOn ? destination : undefined, frame.apdu, body, isBroadcast);
        else if (!destination || isForAll) this.router.take(from, sender, messageType, body);
        return true;
    }

    /** Answers whether it carries an NPDU for us. */
    private takeBvll(from: Uint8Array, { message, npduOctets = none, cut }: ReceivedBvll): boolean {
        // A B/IP address has six octets: four of IP address and two of port.
        if (!message || cut || from.length !== 6) return false;
        if (message.function === 'result') this.registration.takeResult(from, message.content.result);
        return this.bbmd.receive(from, message, npduOctets);
    }

    private dispatch(
        from: Address,
        destination: NetworkAddress | undefined,
        apdu: ApduHeader,
        body: Uint8Array,
        isBroadcast: boolean,
    ): void {
        if (apdu.kind === 'unconfirmedRequest') {
            // The first `next()` gives the first device its turn at once; only what remains is
            // queued for `carryOn`.
            const taking = this.requests.take({ service: apdu.service, body, from }, destination);
            // `join` writes out the octets of the body as well: service 8 with body [9, 1] for
            // network 7 ends in "8,9,1,7".
            if (!taking.next().done) this.share(taking, [peerKey(from), apdu.service, body, destination?.network].join());
            return;
        }
        const node = this.requests.nodeAt(destination, from);
        // Without a destination it goes on even if no device is found: answers still reach the
        // client, with `node` undefined.
        if (destination && !node) return;
        switch (apdu.kind) {
            case 'confirmedRequest':
                // Clause 5.4.5.1: one that came to several nodes is nobody's.
                if (node && (destination || !isBroadcast)) this.responder.receive(from, node, apdu, body);
                break;
            case 'segmentAck':
                // We send no segments.
                break;
            case 'abort':
                // The flag says that the aborting side was the server, so it ends a request of
                // ours. Without it the peer gives up its own request, and our answer to that is
                // abandoned.
                if (apdu.server) this.client.receive(from, node, apdu, body);
                else if (node) this.responder.abandon(from, node, apdu.invokeId);
                break;
            default:
                this.client.receive(from, node, apdu, body);
        }
    }
}

/** The node of the link that the frame comes from; undefined when nothing could be answered to it. */
function linkSender({ port, source }: DeliveredFrame, { bvll, sc }: ReceivedFrame): Address | undefined {
    const node: Address = { port, connection: source, network: 0, address: none, broadcast: false };
    // Nodes behind a hub share one connection, so the originating address has to tell them apart;
    // without it there is no sender.
    if (sc) return sc.originating && { ...node, connection: connectionName(source), address: new Uint8Array(sc.originating) };
    if (!bvll) return source.length === 1 ? node : undefined;
    // The link's source is the BBMD that forwarded it; answers must go to the node that sent it
    // first. The length check below then covers the replaced address too.
    if (bvll.message?.function === 'forwardedNPDU') node.connection = new Uint8Array(bvll.message.content.originatingAddress);
    return node.connection.length === 6 ? node : undefined;
}

function isLinkBroadcast({ destination }: DeliveredFrame, { bvll, sc }: ReceivedFrame): boolean {
    if (sc) return isForAll(sc.destination);
    // Forwarded and distributed messages count as broadcasts too, not just an original one.
    if (bvll) return bvll.message?.function !== 'originalUnicastNPDU';
    return destination[0] === 255;
}

function namesOneNode({ port, network, address, broadcast }: Address): boolean {
    if (network === GLOBAL_BROADCAST) return false;
    // An address is enough even with `broadcast` set, which is how `locate` marks a node whose
    // router is unknown. Without one, only the connection can name the node: this holds on the
    // link itself, but not on port 57, where the connection is the hub's.
    return address.length > 0 || (network === 0 && port !== 57 && !broadcast);
}
