/*
 * Holds a set of played devices, puts them on a wire and hands incoming datagrams to the stations
 * they sit on. Construction places the devices; `open` then listens for broadcasts and gives each
 * station an address and an outlet. From there `hear` records a foreign frame, parses it and
 * passes it to one station or, for a broadcast, to each of them. The handlers merged from the
 * service files are shared by the stations, and `close` ends timers and outlets together.
 */
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { PlayedDevice, type Asked, type DeviceDescription } from './PlayedDevice';
import type { ServiceName, SiteService } from './Service';
import { Station } from './Station';
import type { Outlet, Wire } from './Wire';

const services = Object.values(
    import.meta.glob<SiteService>(['./services/*.ts', '!**/*.test.ts'], { eager: true, import: 'default' }),
);
/**
 * Where two service files handle the same name, the one loaded later wins. A service without this
 * part gives undefined, which `Object.assign` skips.
 */
const merged = <Part extends keyof SiteService>(part: Part) =>
    Object.assign({}, ...services.map(service => service[part])) as NonNullable<SiteService[Part]>;

/** A benchmark may poll for an hour: beyond this many the older half of a record goes. */
const MAX_RECORDED = 200_000;

function record<Entry>(list: Entry[], entry: Entry): void {
    // Entry 200,001 pushes out the oldest 100,000 and leaves 100,001. The list is cut in place, so
    // that whoever holds it sees the same array.
    if (list.push(entry) > MAX_RECORDED) list.splice(0, MAX_RECORDED / 2);
}

export interface HeardFrame {
    from: string;
    to: string;
    octets: Uint8Array;
}

/** Played BACnet/IP devices. They live in the test's own process, whatever wire they are on: look at them and change them. */
export class Site {
    readonly devices: PlayedDevice[] = [];
    /** Every datagram of others that reached the site, whether a device took it or not. */
    readonly heard: HeardFrame[] = [];
    readonly handlers = {
        application: { ...merged('confirmed'), ...merged('unconfirmed') },
        network: merged('network'),
        link: merged('link'),
    };
    wire?: Wire;
    private readonly stations: Station[] = [];
    /**
     * The stations' own addresses, by which `hear` drops what the site itself has sent.
     */
    private readonly addresses = new Set<string>();
    private readonly requests: Asked[] = [];
    private readonly timers = new Set<NodeJS.Timeout>();
    private broadcasts?: Pick<Outlet, 'close'>;

    constructor(descriptions: DeviceDescription[] = []) {
        const isRouted = (description: DeviceDescription) => Number(description.network !== undefined);
        // Devices without a network go first, so that a router and its routes exist before a
        // device behind it looks for them. The sort is stable and otherwise keeps the given order.
        for (const description of descriptions.toSorted((a, b) => isRouted(a) - isRouted(b))) this.place(description);
    }

    async open(wire: Wire): Promise<this> {
        // Set before listening starts, since `hear` drops frames and `plugIn` opens nothing while
        // there is no wire.
        this.wire = wire;
        this.broadcasts = await wire.hearBroadcasts((frame, from) => this.hear(frame, from));
        await this.plugIn();
        return this;
    }

    /** A device that comes later. It says nothing until it is asked, or told to `announce`. */
    async add(description: DeviceDescription): Promise<PlayedDevice> {
        // Before `open` this only places the device, and `open` plugs it in later. On a wire, just
        // stations without an outlet are opened.
        const device = this.place(description);
        await this.plugIn();
        return device;
    }

    device(instance: number): PlayedDevice {
        const found = this.devices.find(device => device.instance === instance);
        if (!found) throw new Error(`The site has no device ${instance}.`);
        return found;
    }

    /** Two devices get each other's address. */
    exchange(...instances: [number, number]): void {
        const [one, other] = instances.map(instance => this.device(instance)) as [PlayedDevice, PlayedDevice];
        // Both ends of the link must change, `device.station` and `station.device`. The routed
        // networks stay with their station.
        [one.station, other.station] = [other.station, one.station];
        for (const device of [one, other]) device.station.device = device;
    }

    /** The requests that devices have taken, oldest first: all, those of one service, or of one service and device. */
    asked<Name extends ServiceName>(service?: Name, instance?: number): Asked<Name>[] {
        // A missing argument makes the entry compare with itself, which fits.
        const fits = (asked: Asked) =>
            asked.service === (service ?? asked.service) && asked.device === (instance ?? asked.device);
        return this.requests.filter(fits) as unknown as Asked<Name>[];
    }

    /** Empties `asked` and `heard`. */
    forget(): void {
        this.requests.length = this.heard.length = 0;
    }

    note(asked: Asked): void {
        record(this.requests, asked);
    }

    /** A timer that ends with the site. Answers the function that cancels it. */
    readonly after = (ms: number, run: () => void): (() => void) => {
        // The timer leaves the set before it runs, so the set holds just what is still pending for
        // `close` to clear.
        const timer = setTimeout(() => {
            this.timers.delete(timer);
            run();
        }, ms);
        this.timers.add(timer);
        return () => {
            this.timers.delete(timer);
            clearTimeout(timer);
        };
    };

    close(): void {
        // Timers go first, so that none starts new work on a closed outlet. Clearing `outlet` lets
        // a later `open` plug the station in again.
        for (const timer of this.timers) clearTimeout(timer);
        for (const station of this.stations) {
            station.outlet?.close();
            station.outlet = undefined;
        }
        this.broadcasts?.close();
        this.wire = undefined;
    }

    private place(description: DeviceDescription): PlayedDevice {
        const { network, mac, routes = [] } = description;
        // A device without a network gets a station of its own. One behind a network joins the
        // station that routes it, or founds a station that has no device of its own.
        let station = this.stations.find(({ networks }) => network !== undefined && networks.has(network));
        if (!station) this.stations.push((station = new Station(this)));
        let device: PlayedDevice;
        if (network === undefined) {
            device = station.device = new PlayedDevice(this, station, description);
            for (const routed of routes) station.networks.set(routed, []);
        } else {
            const neighbours = station.networks.get(network) ?? [];
            const place = neighbours.length + 1;
            // Without a `mac` the address follows from the place in the network: the first device
            // gets [1], the 254th [254], the 255th [0, 255] and the 300th [1, 44].
            const address = Uint8Array.from(mac ?? (place < 255 ? [place] : [place >> 8, place & 255]));
            device = new PlayedDevice(this, station, description, { network, address });
            station.networks.set(network, [...neighbours, device]);
        }
        this.devices.push(device);
        // Comes last, so that a service finds the device already listed and linked to its station.
        for (const service of services) service.setUp?.(device);
        return device;
    }

    private async plugIn(): Promise<void> {
        const { wire } = this;
        const opening = this.stations.map(async (station, index) => {
            if (!wire || station.outlet) return;
            // The index fixes the address, so stations are only appended to the list. The address
            // is noted before the outlet opens, so that frames from it are known as the site's own
            // at once.
            this.addresses.add((station.address = wire.addressOf(index)));
            station.outlet = await wire.open(station.address, (frame, from) => this.hear(frame, from, station));
        });
        await Promise.all(opening);
    }

    private hear(octets: Uint8Array, from: string, station?: Station): void {
        if (!this.wire || this.addresses.has(from)) return;
        // Recorded before parsing, so octets that cannot be read as a frame show up in `heard` as
        // well.
        record(this.heard, { from, to: station?.address ?? this.wire.broadcast, octets });
        const frame = readFrame(0, octets);
        if (!frame) return;
        const body = frame.body?.rest() ?? new Uint8Array();
        for (const hearer of station ? [station] : this.stations) hearer.hear(frame, body, from, !station);
    }
}
