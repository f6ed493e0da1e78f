import { writeBvll } from '../../src/Platform/BACnetStack/Frame/Bvll';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { isForAll } from '../../src/Platform/BACnetStack/Frame/SecureConnect';
import type { PlayedHub } from './PlayedHub';
import { BACNET_PORT, splitAddress, stationAddress, SUBNET, type Outlet, type Receiver, type Wire } from './Wire';

const EVERYONE = Buffer.alloc(6, 255);

/** A virtual address has as many octets as an IP address with its port: stations keep theirs. */
function virtualAddressOf(address: string): Buffer {
    const [host, port] = splitAddress(address);
    return Buffer.from([...host.split('.').map(Number), port >> 8, port & 255]);
}
const addressOf = (octets: Uint8Array) => `${octets.subarray(0, 4).join('.')}:${Buffer.from(octets).readUInt16BE(4)}`;

/** Puts a site behind hubs of BACnet/SC: its devices are at all of them, as nodes that change hubs together with us. */
export class HubWire implements Wire {
    readonly broadcast = addressOf(EVERYONE);
    private readonly stations = new Map<string, Receiver>();
    private readonly listeners = new Set<Receiver>();

    constructor(private readonly hubs: readonly PlayedHub[]) {
        for (const hub of hubs) {
            hub.pass = (npdu, from, to) => {
                const frame = writeBvll(isForAll(to) ? 'originalBroadcastNPDU' : 'originalUnicastNPDU', {}, npdu);
                const receivers = isForAll(to) ? this.listeners : [this.stations.get(addressOf(to))];
                for (const receive of receivers) receive?.(frame, addressOf(from));
            };
        }
    }

    addressOf = (station: number) => stationAddress(SUBNET.prefix, station, BACNET_PORT);

    async open(address: string, receive: Receiver): Promise<Outlet> {
        this.stations.set(address, receive);
        const from = virtualAddressOf(address);
        return {
            send: (frame, to) => {
                const npdu = readFrame(0, frame)?.bvll?.npduOctets;
                if (!npdu) return;
                if (to === this.broadcast) for (const hub of this.hubs) hub.deliver(npdu, from, EVERYONE);
                // Where it is at both for a moment, a node gets it once.
                else this.hubs.some(hub => hub.deliver(npdu, from, virtualAddressOf(to)));
            },
            close: () => this.stations.delete(address),
        };
    }

    async hearBroadcasts(receive: Receiver): Promise<Pick<Outlet, 'close'>> {
        this.listeners.add(receive);
        return { close: () => this.listeners.delete(receive) };
    }
}
