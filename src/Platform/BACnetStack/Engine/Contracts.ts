/**
 * What the parts of the protocol layer are to each other: the engine moves frames, the hosted devices answer them, the
 * sends turn the system's calls into messages.
 */
import type { BvllContent, BvllFunction } from '../Frame/Bvll';
import type { NetworkMessageContent, NetworkMessageName } from '../Frame/NetworkMessages';
import type { NetworkAddress } from '../Frame/Npdu';

/** The Network Port instance of a link: BACnet/IP 56, BACnet/SC 57, MS/TP 58. */
export type LinkPort = 56 | 57 | 58;

/** One node, or a group of nodes when `broadcast` is set, as our frames reach it. */
export interface Address {
    port: LinkPort;
    /** Connection string of the link: the node itself, the router in front of its network, or the hub. */
    connection: Uint8Array;
    /** 0 local, 65535 global broadcast, else a remote network. */
    network: number;
    /** Address on that network, empty when there is none; on BACnet/SC with network 0 the virtual address. */
    address: Uint8Array;
    broadcast: boolean;
}

/** A B/IP address of 6 octets, and a mask of 4. */
export interface IpNode {
    address: Uint8Array;
    mask: Uint8Array;
}

/** A hosted device, as the engine sees it. */
export interface HostedNode {
    /** On the virtual network behind us, another one after a renumbering; undefined at the links' own addresses. */
    readonly behind: NetworkAddress | undefined;
    /** The segmented messages that it accepts, which its confirmed requests announce too. Undefined: none. */
    readonly segmentation: Segmentation | undefined;
}

/** A request that has arrived whole, segments put together. */
export interface IncomingRequest {
    service: number;
    /** The service's parameters as on the wire. */
    body: Uint8Array;
    from: Address;
}

export interface IncomingConfirmedRequest extends IncomingRequest {
    /** Octets of the largest answer that fits one unsegmented APDU for this asker and link, header included. */
    maxApdu: number;
}

export type Answer =
    | { kind: 'simple' }
    | { kind: 'complex'; body: Uint8Array }
    | { kind: 'error'; body: Uint8Array }
    | { kind: 'reject'; reason: number }
    | { kind: 'abort'; reason: number };

/** The hosted devices, as the engine sees them. */
export interface RequestServer<Node extends HostedNode = HostedNode> {
    /**
     * The device at the destination of a frame; undefined names the links' own addresses. Undefined also for one that is silent
     * to this peer, or, when none is named, to the network.
     */
    nodeAt(destination: NetworkAddress | undefined, peer?: Address): Node | undefined;
    /**
     * Undefined: stay silent. Rejects and Aborts are the server's own too: for a service it does not have, a request it can't
     * read, an answer longer than `maxApdu`, a fault of its own.
     */
    answer(node: Node, request: IncomingConfirmedRequest): Answer | undefined;
    /** Each step lets one of the devices that the request reaches carry it out: what they send must not come all at once. */
    take(request: IncomingRequest, destination: NetworkAddress | undefined): Iterator<unknown>;
    /** Requests of this service get no reply at all for now, not even a Segment-ACK. */
    ignores(node: Node, service: number): boolean;
    /** Everything timed; true when it did work. */
    tick(): boolean;
    /** The links lead to another network: others may have the addresses of those who were heard on the last one. */
    leaveNetwork(): void;
}

export interface Segmentation {
    maxSegments: number;
    windowSize: number;
    timeoutMs: number;
}

/** Our place behind the hub of BACnet/SC. */
export interface HubLink {
    /** Our virtual address; all zeros before the first connect. */
    readonly macAddress: Uint8Array;
    /** BACnetSCHubConnectorState: no hub, the primary, the failover hub. */
    readonly state: 0 | 1 | 2;
}

/** Gives an open request up: it is not repeated, and nobody hears of its outcome. */
export type Withdraw = () => void;

/** The engine, as the hosted devices see it. */
export interface Transport {
    /** Seconds since 1970-01-01 UTC, with a fraction. */
    now(): number;
    /** Seconds that have passed, for timers: a clock that is set back doesn't hold them up. */
    elapsed(): number;
    /** The connection string by which others reach us on the link; undefined while it is down. */
    ownAddress(port: LinkPort): Uint8Array | undefined;
    /** Whether several nodes have it: no address, the broadcast one of any link, or that of a subnet of ours. */
    isForMany(port: LinkPort, network: number, mac: Uint8Array): boolean;
    /** How the link reaches a node by its BACnet address, or without a MAC address all nodes of the network. */
    locate(port: LinkPort, network: number, mac: Uint8Array): Address;
    sendUnconfirmed(to: Address, service: number, body: Uint8Array, header: { sender: HostedNode }): boolean;
    /**
     * For what the layer starts by itself: repeated under the same invoke id until an answer has come, then given up.
     * `done` is called from a later tick, never from inside this call, and told whether it was repeated: then the answer may
     * be that to a repeat. Undefined: nothing has gone out.
     */
    startConfirmed(
        to: Address,
        service: number,
        body: Uint8Array,
        header: { sender: HostedNode },
        done: (answer: Answer | { kind: 'timeout' }, isRepeated: boolean) => void,
    ): Withdraw | undefined;
    readonly hubConnector: HubLink;
    log(text: string, level: 'error' | 'info'): void;
}

export interface UnconfirmedHeader {
    /** None: the system itself, which has the links' own addresses. */
    sender?: HostedNode | undefined;
    /** With a header of its own it is a test frame, which only the link itself limits. */
    network?: { priority: number; hopCount: number };
}

/** The engine, as the system's own sends see it. Undefined or false: nothing has gone out. */
export interface Outbox {
    /** Sent once, in one APDU; answers the invoke id, which stays open until the reply has come. */
    sendConfirmed(to: Address, service: number, body: Uint8Array): number | undefined;
    sendUnconfirmed(to: Address, service: number, body: Uint8Array, header?: UnconfirmedHeader): boolean;
    sendNetworkMessage<N extends NetworkMessageName>(to: Address, name: N, content: NetworkMessageContent<N>): boolean;
    /** Any type, its octets unseen. */
    sendRawNetworkMessage(to: Address, type: number, vendor: number | undefined, data: Uint8Array): boolean;
    /** To a BBMD; the connection string of BACnet/IP has 6 octets. */
    sendBvll<F extends BvllFunction>(connection: Uint8Array, name: F, content: BvllContent<F>): boolean;
    readonly hosted: HostedValues;
    log(text: string, level: 'error' | 'info'): void;
}

/** What our own sends need to know of the hosted devices. */
export interface HostedValues {
    node?(device: number): HostedNode | undefined;
    /** The parameters of the device's I-Am on this link; undefined when the device isn't hosted. */
    iAm(device: number, port: LinkPort): Uint8Array | undefined;
    /** A property's value as in a ReadProperty answer, without its tags 3; undefined when it isn't served. */
    value(device: number, objectType: number, instance: number, property: number, arrayIndex?: number): Uint8Array | undefined;
    /** Connection string of the BACnet/IP link's own broadcast address, from Network Port 56; undefined while that isn't known. */
    ipBroadcast(): Uint8Array | undefined;
    /** Our own address and subnet mask there; undefined while the port is bound to no one adapter. */
    ipNode?(): IpNode | undefined;
    /** The networks behind us that this peer may know of, or everybody. */
    routedNetworks?(peer?: Address): readonly number[];
}

/** What `createServer` gives back. `functions` become functions of the stack. */
export interface Server<Functions> {
    requests: RequestServer;
    hosted: HostedValues;
    functions: Functions;
}
