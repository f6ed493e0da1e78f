import { bvllResults, writeBvll, type Bvll } from '../Frame/Bvll';
import { isSame } from '../Codec/Octets';
import { broadcastOf, isSameHost } from './BipAddress';
import type { IpNode } from './Contracts';
import type { Links } from './Links';

export interface ForeignDevice {
    address: Uint8Array;
    timeToLive: number;
    /** In the seconds of `Links.elapsed`. */
    endsAt: number;
}

const nowhere = new Uint8Array();
/** Of each table: more don't fit the answer to a read. */
const MOST_ENTRIES = 149;
/** Annex J.5.2.3. */
const GRACE_SECONDS = 30;

/**
 * The BACnet/IP port as a BBMD (Annex J.4.5), once it has been made one. Until then it refuses what is asked of a BBMD, so
 * that the asker needn't wait.
 */
export class Bbmd {
    /** The broadcast distribution table; our own entry may be in it. */
    peers: IpNode[] = [];
    private registered: ForeignDevice[] = [];
    private isEnabled = false;

    constructor(
        private readonly links: Links,
        private readonly ipNode: () => IpNode | undefined,
    ) {}

    /** Without an address of its own a BBMD can't tell its own frames, and would pass them round for ever. */
    enable(): boolean {
        if (!this.ipNode()) return false;
        return (this.isEnabled = true);
    }

    /** A peer that is there already gets the new mask. */
    addPeer(peer: IpNode): boolean {
        return put(this.peers, peer);
    }

    foreignDevices(): ForeignDevice[] {
        const now = this.links.elapsed();
        return (this.registered = this.registered.filter(({ endsAt }) => endsAt > now));
    }

    secondsLeft({ endsAt }: ForeignDevice): number {
        return Math.max(0, Math.min(0xffff, Math.ceil(endsAt - this.links.elapsed())));
    }

    dropForeignDevices(isDropped: (device: ForeignDevice, index: number) => boolean): boolean {
        const before = this.foreignDevices();
        this.registered = before.filter((device, index) => !isDropped(device, index));
        return this.registered.length < before.length;
    }

    passOnOwnBroadcast(npdu: Uint8Array): void {
        const own = this.own();
        if (own) this.forward(own, own.address, npdu, { toPeers: true, toSubnet: false });
    }

    /** Answers whether the NPDU that the message carries is for this node too. */
    receive(from: Uint8Array, message: Bvll, npdu: Uint8Array): boolean {
        const own = this.own();
        const isEcho = own !== undefined && isSame(from, own.address);
        switch (message.function) {
            case 'originalUnicastNPDU':
                return true;
            case 'originalBroadcastNPDU':
                if (own && !isEcho) this.forward(own, from, npdu, { toPeers: true, toSubnet: false });
                return true;
            case 'forwardedNPDU':
                if (own && !isEcho && this.isPeer(from)) {
                    const toSubnet = !this.hasReachedSubnet(own, from);
                    this.forward(own, message.content.originatingAddress, npdu, { toPeers: false, toSubnet });
                }
                return !isEcho;
            case 'distributeBroadcastToNetwork':
                // The copy for ourselves of what our BBMD distributes.
                if (isSame(from, this.links.ownAddress(56) ?? nowhere)) return true;
                if (own && this.foreignDevices().some(({ address }) => isSame(address, from))) {
                    this.forward(own, from, npdu, { toPeers: true, toSubnet: true });
                    return true;
                }
                break;
        }
        const answer = (own && this.carryOut(from, message)) ?? refusal(message);
        if (answer) this.links.send(56, answer, from, false);
        return false;
    }

    private isPeer(node: Uint8Array): boolean {
        return this.peers.some(({ address }) => isSame(address, node));
    }

    private own(): IpNode | undefined {
        return this.isEnabled ? this.ipNode() : undefined;
    }

    /** Undefined for what is refused. Since protocol revision 17 that includes every write of the table (Annex J.4.4.2). */
    private carryOut(from: Uint8Array, message: Bvll): Uint8Array | undefined {
        const successIf = (isDone: boolean) => (isDone ? writeBvll('result', { result: bvllResults.success }) : undefined);
        switch (message.function) {
            case 'readBroadcastDistributionTable': {
                const entries = Buffer.concat(this.peers.flatMap(({ address, mask }) => [address, mask]));
                return writeBvll('readBroadcastDistributionTableAck', { entries });
            }
            case 'readForeignDeviceTable': {
                const entries = Buffer.concat(this.foreignDevices().flatMap(device => [device.address, this.timesOf(device)]));
                return writeBvll('readForeignDeviceTableAck', { entries });
            }
            case 'registerForeignDevice': {
                const { timeToLive } = message.content;
                const endsAt = this.links.elapsed() + timeToLive + GRACE_SECONDS;
                return successIf(put(this.foreignDevices(), { address: from, timeToLive, endsAt }));
            }
            case 'deleteForeignDeviceTableEntry':
                return successIf(this.dropForeignDevices(({ address }) => isSame(address, message.content.foreignDeviceAddress)));
            default:
                return undefined;
        }
    }

    private timesOf(device: ForeignDevice): Uint8Array {
        const times = Buffer.alloc(4);
        times.writeUInt16BE(this.secondsLeft(device), times.writeUInt16BE(device.timeToLive));
        return times;
    }

    /**
     * By a directed broadcast, as our own entry tells the peers to send; or from a peer on our subnet, with which we would
     * otherwise repeat each other's repetitions.
     */
    private hasReachedSubnet(own: IpNode, peer: Uint8Array): boolean {
        const entry = this.peers.find(({ address }) => isSame(address, own.address));
        const isDirected = entry?.mask.some(octet => octet !== 0xff) ?? false;
        return isDirected || isSameHost(broadcastOf(peer, own.mask), broadcastOf(own.address, own.mask));
    }

    /** The foreign devices always get it, but for the one that it comes from. */
    private forward(
        own: IpNode,
        originatingAddress: Uint8Array,
        npdu: Uint8Array,
        ways: { toPeers: boolean; toSubnet: boolean },
    ): void {
        const frame = writeBvll('forwardedNPDU', { originatingAddress }, npdu);
        if (ways.toSubnet) this.links.send(56, frame, broadcastOf(own.address, own.mask), true);
        const others = ({ address }: { address: Uint8Array }) =>
            !isSame(address, own.address) && !isSame(address, originatingAddress);
        const peers = ways.toPeers ? this.peers.filter(others).map(({ address, mask }) => broadcastOf(address, mask)) : [];
        // One that is a peer too would hand it back.
        const foreign = this.foreignDevices().filter(device => others(device) && !this.isPeer(device.address));
        for (const address of [...peers, ...foreign.map(device => device.address)]) this.links.send(56, frame, address, false);
    }
}

/** In the place of the entry with its address, else at the end. False when the table is full. */
function put<Entry extends { address: Uint8Array }>(table: Entry[], entry: Entry): boolean {
    const at = table.findIndex(({ address }) => isSame(address, entry.address));
    if (at < 0 && table.length >= MOST_ENTRIES) return false;
    table[at < 0 ? table.length : at] = entry;
    return true;
}

/** Undefined for a message that asks nothing. */
function refusal(message: Bvll): Uint8Array | undefined {
    const result = (bvllResults as Record<string, number | undefined>)[message.function];
    return result === undefined ? undefined : writeBvll('result', { result });
}
