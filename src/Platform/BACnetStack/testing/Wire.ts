import type { LinkPort } from '../Engine/Contracts';
import { readFrame } from '../Frame/Frame';
import { GLOBAL_BROADCAST } from '../Frame/Npdu';
import { isForAll, readScMessage, writeScMessage } from '../Frame/SecureConnect';

/** What the wire needs of a protocol layer: the whole stack has these functions, an engine alone too. */
export interface Joined {
    RegisterCallbackSendMessage(callback: unknown): boolean;
    RegisterCallbackRecvMessage(callback: unknown): boolean;
    RegisterCallbackSystemTime(callback: unknown): boolean;
    RegisterCallbackDebugLog(callback: unknown): boolean;
    RegisterCallbackOwnAddress?(callback: unknown): boolean;
    Tick(): boolean;
}

/** How likely each fault meets a frame, 0 to 1. */
export interface Faults {
    lost?: number;
    doubled?: number;
    reordered?: number;
    cut?: number;
}

export interface WireFrame {
    port: LinkPort;
    octets: Buffer;
    source: Buffer;
    destination: Buffer;
    /** Virtual time in seconds. */
    at: number;
}

/** One layer on the wire, with all that it has sent and received. */
export interface Node {
    stack: Joined;
    address: Buffer;
    sent: WireFrame[];
    received: WireFrame[];
    log: string[];
    /** The link takes nothing while this is set. */
    isDown: boolean;
    /** Once set, the node gets back what it sends to itself and its own global broadcasts, as behind the system's links. */
    virtualNetwork?: number;
}

const networkTypes = { 56: 0, 57: 2, 58: 1 } as const;
const nowhere = new Uint8Array();
const LATENCY = 0.002;
const LONGEST_STEP = 0.25;
/** So long a frame can be held back; others overtake it. */
const HELD_BACK = 0.5;
export const HUB = Buffer.from('wss://hub.test/');

/**
 * Joins protocol layers in memory. Faults follow from the seed, and time passes only in `run`. An address with 6 octets is a
 * node of BACnet/IP, or of BACnet/SC when the port says so; one octet is a node of MS/TP.
 */
export class Wire {
    time = 1_750_000_000;
    private readonly nodes: (Node & { port: LinkPort; waiting: WireFrame[] })[] = [];
    private state: number;

    constructor(
        seed = 1,
        public faults: Faults = {},
    ) {
        this.state = seed;
    }

    join(stack: Joined, address: Uint8Array, port: LinkPort = address.length === 1 ? 58 : 56): Node {
        const node = {
            stack,
            port,
            address: Buffer.from(address),
            sent: [],
            received: [],
            waiting: [],
            log: [],
            isDown: false,
        } as (typeof this.nodes)[number];
        this.nodes.push(node);
        stack.RegisterCallbackSendMessage(
            (frame: Buffer, length: number, connection: Buffer, connectionLength: number, to: LinkPort, broadcast: boolean) => {
                if (node.isDown || to !== port) return 0;
                const sent = {
                    port,
                    octets: Buffer.from(frame.subarray(0, length)),
                    source: node.address,
                    destination: Buffer.from(connection.subarray(0, connectionLength)),
                    at: this.time,
                };
                node.sent.push(sent);
                const looped = node.virtualNetwork !== undefined && throughLoop(node, sent, broadcast);
                if (looped) node.waiting.push(looped.frame);
                if (!looped || looped.isCopy) this.carry(node, sent, broadcast);
                return length;
            },
        );
        stack.RegisterCallbackRecvMessage(
            (
                frame: Buffer,
                _size: number,
                source: Buffer,
                sourceLength: Buffer,
                destination: Buffer,
                destinationLength: Buffer,
                _connectionSize: number,
                portArea: Buffer,
            ) => {
                const next = node.waiting.findIndex(({ at }) => at <= this.time);
                if (next < 0) return 0;
                const [arrived] = node.waiting.splice(next, 1) as [WireFrame];
                node.received.push(arrived);
                sourceLength[0] = arrived.source.copy(source);
                destinationLength[0] = port === 58 ? arrived.destination.copy(destination) : 0;
                portArea.writeUInt32LE(port);
                return arrived.octets.copy(frame);
            },
        );
        stack.RegisterCallbackOwnAddress?.(() => (node.isDown ? null : port === 57 ? HUB : node.address));
        stack.RegisterCallbackSystemTime(() => this.time);
        stack.RegisterCallbackDebugLog((text: string) => node.log.push(text));
        return node;
    }

    /** A frame of nobody on the wire. */
    inject(node: Node, octets: Uint8Array, source: Uint8Array, destination: Uint8Array = new Uint8Array()): void {
        const { port, waiting } = this.nodes.find(each => each === node)!;
        waiting.push({
            port,
            octets: Buffer.from(octets),
            source: Buffer.from(source),
            destination: Buffer.from(destination),
            at: this.time,
        });
    }

    /** Lets virtual time pass, with a tick of every layer whenever there is something to do. */
    run(seconds: number): void {
        const end = this.time + seconds;
        for (;;) {
            while (this.nodes.map(({ stack }) => stack.Tick()).includes(true));
            if (this.time >= end) return;
            const arrivals = this.nodes.flatMap(({ waiting }) => waiting.map(({ at }) => at));
            this.time = Math.min(end, this.time + LONGEST_STEP, ...arrivals.filter(at => at > this.time));
        }
    }

    private carry(from: Node, frame: WireFrame, broadcast: boolean): void {
        for (const node of this.nodes) {
            if (node === from || node.port !== frame.port) continue;
            const delivered =
                node.port === 57 ? throughHub(from, node, frame) : isFor(node, frame, broadcast) ? frame : undefined;
            if (!delivered || this.happens(this.faults.lost)) continue;
            for (let copies = this.happens(this.faults.doubled) ? 2 : 1; copies > 0; copies--) {
                const octets = this.happens(this.faults.cut)
                    ? delivered.octets.subarray(0, Math.floor(this.random() * delivered.octets.length))
                    : delivered.octets;
                const at = this.time + LATENCY + (this.happens(this.faults.reordered) ? this.random() * HELD_BACK : 0);
                node.waiting.push({ ...delivered, octets, at });
            }
        }
    }

    private happens(likelihood = 0): boolean {
        return likelihood > 0 && this.random() < likelihood;
    }

    /** mulberry32 */
    random(): number {
        this.state = (this.state + 0x6d2b79f5) | 0;
        let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
        mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
        return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
    }
}

/** A broadcast stays on its subnet of 256 addresses. */
function isFor(node: Node, { source, destination }: WireFrame, broadcast: boolean): boolean {
    const isOnSubnet = node.address.length === 1 || node.address.subarray(0, 3).equals(source.subarray(0, 3));
    return ((broadcast || destination[0] === 255) && isOnSubnet) || node.address.equals(destination);
}

/** What comes back to its sender, and whether the wire carries it too. */
function throughLoop(node: Node, sent: WireFrame, broadcast: boolean): { frame: WireFrame; isCopy: boolean } | undefined {
    const { bvll, sc, npdu } = readFrame(networkTypes[sent.port], sent.octets)!;
    const network = npdu?.destination?.network;
    const isCopy = network === GLOBAL_BROADCAST && bvll?.message?.function !== 'forwardedNPDU';
    const isForUs = sc
        ? network === node.virtualNetwork || node.address.equals(sc.destination ?? nowhere)
        : !broadcast && node.address.equals(sent.destination);
    const frame = sc ? throughHub(node, node, sent) : sent;
    return frame && (isForUs || isCopy) ? { frame, isCopy } : undefined;
}

/** A hub says who has sent a frame and takes the destination away, unless it is for all. */
function throughHub(from: Node, to: Node, frame: WireFrame): WireFrame | undefined {
    const { messageId, message, destination, npdu } = readScMessage(frame.octets);
    const isBroadcast = isForAll(destination);
    if (!message || !destination || !(isBroadcast || to.address.equals(destination))) return undefined;
    const header = { messageId, originating: from.address, destination: isBroadcast ? destination : undefined };
    return {
        ...frame,
        source: HUB,
        octets: Buffer.from(writeScMessage(message.function, message.content as never, header, npdu?.rest())),
    };
}
