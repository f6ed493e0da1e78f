/*
 * Carries a played site's BACnet/IP frames over an MS/TP bus. On the way out the link header is
 * cut off and the bare NPDU queued at the station that was opened for the sender's address; what a
 * station receives gets a new header before it goes to the receiver. Broadcasts take another path,
 * through a plug that hears the bus itself.
 */
import { writeBvll } from '../../src/Platform/BACnetStack/Frame/Bvll';
import { BROADCAST, frameTypes, HEADER_LENGTH } from '../../src/Platform/MSTPThread/Frame';
import type { Outlet, Receiver, Wire } from '../site/Wire';
import type { Bus } from './Bus';
import { PlayedManager, type ManagerTraits } from './PlayedManager';
import { PlayedStation } from './PlayedStation';

const BVLL_HEADER_LENGTH = 4;
const EXPECTING_REPLY = 0x04;
/** From here on a station is a subordinate. */
const FIRST_SUBORDINATE = 128;

/** Puts a played site on an MS/TP bus. Its addresses are the MAC addresses as text. */
export class BusWire implements Wire {
    readonly broadcast = String(BROADCAST);
    readonly stations: PlayedStation[] = [];

    constructor(
        private readonly bus: Bus,
        private readonly macs: readonly number[],
        private readonly traits: ManagerTraits = {},
    ) {}

    addressOf = (station: number) => String(this.macs[station]);

    async open(address: string, receive: Receiver): Promise<Outlet> {
        const mac = Number(address);
        const traits: ManagerTraits = {
            ...this.traits,
            // Stands behind the spread, so that it wins over a `receive` among the shared traits.
            receive: (npdu, from) => receive(writeBvll('originalUnicastNPDU', {}, npdu), String(from)),
        };
        const station = new (mac < FIRST_SUBORDINATE ? PlayedManager : PlayedStation)(this.bus, mac, traits);
        this.stations.push(station);
        return {
            send(frame, to) {
                const npdu = frame.subarray(BVLL_HEADER_LENGTH);
                // The second octet of an NPDU is its control octet, where this bit is kept.
                station.queue({ npdu, to: Number(to), expectsReply: (npdu[1]! & EXPECTING_REPLY) !== 0 });
            },
            close: () => station.pullOut(),
        };
    }

    async hearBroadcasts(receive: Receiver): Promise<Pick<Outlet, 'close'>> {
        const hear = (octets: Uint8Array) => {
            const [, , type, to, from] = octets;
            // The bus hands this plug each sending whole, so the positions hold. A garbled
            // broadcast drops out here too: its 255 arrives as 213.
            if (type !== frameTypes.dataNotExpectingReply || to !== BROADCAST) return;
            receive(writeBvll('originalBroadcastNPDU', {}, octets.subarray(HEADER_LENGTH, -2)), String(from));
        };
        return { close: this.bus.plug('site', { hear }) };
    }
}
