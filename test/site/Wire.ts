import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';

/** Addresses are "ip:port". */
export type Receiver = (frame: Uint8Array, from: string) => void;

export interface Outlet {
    send(frame: Uint8Array, to: string): void;
    close(): void;
}

/** What a site's stations are plugged into. */
export interface Wire {
    readonly broadcast: string;
    /** The address of the site's n-th station, counted from 0. */
    addressOf(station: number): string;
    open(address: string, receive: Receiver): Promise<Outlet>;
    hearBroadcasts(receive: Receiver): Promise<Pick<Outlet, 'close'>>;
}

export const BACNET_PORT = 47808;
const STATIONS_PER_BLOCK = 250;
/** The subnet of the wire in memory and of the namespaces: 10.47.0.0/16, with the stations from 10.47.16.1 on. */
export const SUBNET = { prefix: '10.47', broadcast: '10.47.255.255', stations: '10.47.16.0/20' };
export const LIMITED_BROADCAST = '255.255.255.255';

export const stationAddress = (prefix: string, station: number, port: number) =>
    `${prefix}.${16 + Math.floor(station / STATIONS_PER_BLOCK)}.${1 + (station % STATIONS_PER_BLOCK)}:${port}`;

export function splitAddress(address: string): [host: string, port: number] {
    const colon = address.indexOf(':');
    return [address.slice(0, colon), Number(address.slice(colon + 1))];
}

/** No sockets and no timers: a frame arrives once its sender has returned, so it serves tests in virtual time. */
export class MemoryWire implements Wire {
    readonly broadcast = `${SUBNET.broadcast}:${BACNET_PORT}`;
    private readonly receivers = new Map<string, Set<Receiver>>();

    addressOf = (station: number) => stationAddress(SUBNET.prefix, station, BACNET_PORT);
    open = async (address: string, receive: Receiver) => this.plug([address], receive);
    hearBroadcasts = async (receive: Receiver) => this.plug([this.broadcast], receive);

    /** A computer on the wire. Like a real one it hears broadcasts, its own too. */
    join(receive: Receiver, address = `${SUBNET.prefix}.0.2:${BACNET_PORT}`): Outlet {
        return this.plug([address, this.broadcast], receive);
    }

    private plug(addresses: [string, ...string[]], receive: Receiver): Outlet {
        for (const address of addresses) this.receivers.set(address, (this.receivers.get(address) ?? new Set()).add(receive));
        return {
            send: (frame, to) => {
                const copy = Uint8Array.from(frame);
                const address = to.replace(LIMITED_BROADCAST, SUBNET.broadcast);
                void Promise.resolve().then(() => this.receivers.get(address)?.forEach(hear => hear(copy, addresses[0])));
            },
            close: () => addresses.forEach(address => this.receivers.get(address)?.delete(receive)),
        };
    }
}

export interface UdpPlace {
    /** The first two octets of the stations' addresses. */
    prefix: string;
    port: number;
    /** The subnet's own comes first. */
    broadcasts: [string, ...string[]];
    bind(host: string, port: number): Promise<Socket>;
}

/** Real sockets, one for each station. */
export class UdpWire implements Wire {
    readonly broadcast: string;

    constructor(private readonly place: UdpPlace) {
        this.broadcast = `${place.broadcasts[0]}:${place.port}`;
    }

    /** On 127.0.0.0/8, with a port that was free: runs side by side don't hear each other. */
    static async onLoopback(): Promise<UdpWire> {
        const bind = async (host: string, port: number) => {
            const socket = createSocket({ type: 'udp4', reuseAddr: port !== 0 }).bind(port, host);
            await once(socket, 'listening');
            return socket;
        };
        const probe = await bind('127.0.0.1', 0);
        const { port } = probe.address();
        probe.close();
        return new UdpWire({ prefix: '127.47', port, broadcasts: ['127.255.255.255'], bind });
    }

    addressOf = (station: number) => stationAddress(this.place.prefix, station, this.place.port);

    async open(address: string, receive: Receiver): Promise<Outlet> {
        const socket = await this.place.bind(...splitAddress(address));
        let isOpen = true;
        socket.setBroadcast(true);
        socket.setRecvBufferSize(1 << 20);
        socket.on('message', (frame, from) => receive(frame, `${from.address}:${from.port}`));
        socket.on('error', () => undefined); // a frame that can't be sent is lost, as with a pulled cable
        return {
            send(frame, to) {
                const [host, port] = splitAddress(to);
                if (isOpen) socket.send(frame, port, host);
            },
            close() {
                if (isOpen) socket.close();
                isOpen = false;
            },
        };
    }

    async hearBroadcasts(receive: Receiver): Promise<Pick<Outlet, 'close'>> {
        const { broadcasts, port } = this.place;
        const outlets = await Promise.all(broadcasts.map(host => this.open(`${host}:${port}`, receive)));
        return { close: () => outlets.forEach(outlet => outlet.close()) };
    }
}
