/*
 * Opens, watches, reopens and closes the sockets for the adapter that the network parameters name.
 * connect checks the parameters, resolves the adapter to an address, binds, and then starts a
 * watch on that one address or, when there is none, on all adapters. The watch and the socket's
 * failure handler share the decision on a failure: where the address is merely away the connection
 * is kept for reopening, otherwise it is lost. The old watch is ended before the sockets are
 * touched, so that it can't act on them halfway.
 */
import { GetAdapterByName } from '../../../Common/Host/GetAdapters';
import { loggerObj } from '../../../Common/Host/Logger';
import { appPaths } from '../../../Common/Host/Paths';
import { LIMITED_BROADCAST_ADDRESS } from '../../../Common/Ipv4';
import { DEFAULT_IP_PORT } from '../../../Common/NetworkKey';
import type { NetworkParameters } from '../../../Common/Tasks';
import { isRecord, messageOf } from '../../../Common/Unknown';
import { MAX_UDP_PORT } from '../../requests/Connections';
import { BacnetIpPortInUse } from '../errors/NetworkErrors';
import type { AdapterReports } from '../types/NetworkAdapterContract';
import { resolveBinding, resolveBroadcastReceiveAddresses, type ResolvedBinding } from './AdapterResolver';
import { WatchAdapter, WatchAllAdapters, type AdapterWatch } from './AdapterWatch';
import { addressOf, ANY_ADDRESS, isLinkLocal, isLoopback, SubnetsByAdapter } from './LocalAddresses';
import type { CSimpleUDP } from './SimpleUDP';
import { SourceAddressTowards } from './Sockets';

const logger = loggerObj.child({ label: 'BacnetIpAdapter' });

export const hostAdapters = { getAdapter: (name: string) => GetAdapterByName(name), subnets: SubnetsByAdapter };

function checked(block: NetworkParameters): { port: number; adapter: string } {
    if (!isRecord(block)) throw new Error('Network parameters are missing.');
    if (block.udp_port == null) logger.warn(`BACnetIP: udp_port is missing. Using default ${DEFAULT_IP_PORT}`);
    // Writes the default port into the caller's own block, so that whoever reads the block later
    // sees the port in use.
    const { udp_port: port, adapter } = Object.assign(block, { udp_port: block.udp_port ?? DEFAULT_IP_PORT });
    // The port has to be a number already: the text "47808" is refused, and so are 0, 47808.5 and
    // 70000.
    if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > MAX_UDP_PORT)
        throw new Error('Network Adapter udp_port must be an integer between 1 and 65535.');
    if (typeof adapter !== 'string' || adapter.trim() === '') throw new Error('Network Adapter is missing.');
    return { port, adapter: adapter.trim() };
}

/**
 * A binding without bindAddress means all adapters, so its message names no adapter. The first
 * error stays reachable as the cause.
 */
function enrichConnectionError(error: unknown, { adapterName, bindAddress }: ResolvedBinding): Error {
    const adapter = bindAddress ? `selected network adapter [${adapterName}]` : '[any] network adapter';
    return new Error(`When trying to connect to the ${adapter} an error occurred. Please try again.\n${messageOf(error)}`, {
        cause: error,
    });
}

/** Brings the sockets of BACnet/IP up and down. */
export class BacnetIpAdapter {
    /** The address that peers see as our source; bound to all interfaces, the one that our broadcasts leave from. */
    ownAddress?: string;
    /**
     * Undefined while there is no connection, which callers read as not cut off.
     */
    watch?: AdapterWatch;

    constructor(
        private readonly udp: CSimpleUDP,
        private readonly reports: () => AdapterReports | undefined,
        private readonly host = hostAdapters,
    ) {
        // Where the address has gone, its socket may fail: it is opened anew when that is back.
        udp.failed = reason => {
            // Asked to look before isCutOff is read, as the socket may fail sooner than the watch
            // would notice the absence.
            this.watch?.look();
            // A socket on all adapters has no single address to wait for, so its failure ends the
            // connection. A socket on one address is given up only while the adapter isn't cut
            // off.
            if (udp.local?.address === ANY_ADDRESS || !this.watch?.isCutOff()) this.lose(reason);
        };
    }

    /** Fails with a sentence for the user. Writes the adapter's name and address into the block, for the Network Port. */
    async connect(block: NetworkParameters): Promise<true> {
        try {
            // The await is needed: a promise returned without it would reject past this catch, and
            // the old connection would stay up.
            return await this.open(block);
        } catch (error) {
            // Peers must not reach us by the last connection.
            await this.disconnect();
            throw error;
        }
    }

    async disconnect(): Promise<void> {
        // First the watch, as it could otherwise reopen the sockets that are being closed.
        await this.endWatch();
        await this.udp.Disconnect();
    }

    private lose(reason: string): void {
        // Needs no await: endWatch clears this.watch before its first pause, so no watch is in
        // place when Lose runs.
        void this.endWatch();
        this.udp.Lose(reason);
    }

    /** An absence that nobody looks at any more must hold nothing up. */
    private async endWatch(): Promise<void> {
        const { watch } = this;
        // Cleared before the await, so that a second call meanwhile finds nothing to end.
        this.watch = undefined;
        await watch?.end();
    }

    private async open(block: NetworkParameters): Promise<true> {
        const { udp } = this;
        const { port, adapter } = checked(block);
        const binding = await resolveBinding(adapter, this.host.getAdapter);
        const { adapterName, bindAddress } = binding;
        const address = bindAddress ?? ANY_ADDRESS;
        Object.assign(block, { adapter: adapterName, address });
        const broadcastAddresses = resolveBroadcastReceiveAddresses(binding);
        // Kept as a function because its moment differs: at once when the socket stays, but after
        // Disconnect when it is replaced.
        const configureCapture = () =>
            udp.pcapRecorder.configure({ enabled: !!block.recordWiresharkLog, filePath: appPaths.PATH_SESSION_PCAP_FILE });

        await this.endWatch();
        // With address and port unchanged the main socket stays open, and only the capture and the
        // broadcast receivers are set anew.
        if (udp.local?.address === address && udp.local.port === port) {
            configureCapture();
            await udp.ListenForBroadcasts(broadcastAddresses);
        } else {
            await udp.Disconnect();
            const receivers = `broadcastReceiveAddresses=${JSON.stringify(broadcastAddresses)}`;
            logger.info(
                `BACnetIP bind: platform=${process.platform}, adapter=${adapterName}, address=${address}:${port}, ${receivers}`,
            );
            configureCapture();
            await udp.Connect(port, bindAddress, broadcastAddresses).catch((error: unknown) => {
                throw enrichConnectionError(error, binding);
            });
        }
        const { subnets } = this.host;
        const link = {
            gone: () => this.reports()?.answersLost(),
            moved: (mayBeElsewhere: boolean) => this.reports()?.linkMoved(mayBeElsewhere),
        };
        if (bindAddress) {
            this.ownAddress = bindAddress;
            const listener = {
                ...link,
                // One callback for both directions: with a problem the link is interrupted,
                // without one it has resumed.
                away: (problem?: string) => (problem ? this.reports()?.linkInterrupted(problem) : this.reports()?.linkResumed()),
                lost: (reason: string) => this.lose(reason),
                // Reopens with the port and addresses of this connect, whatever happens to the
                // block afterwards.
                reopen: () => this.reopen(port, bindAddress, broadcastAddresses),
            };
            this.watch = WatchAdapter(adapterName, bindAddress, listener, subnets);
            return true;
        }
        // The empty string matters: undefined would bring in the default, the ownAddress of an
        // earlier connection, and could keep a link-local address from being taken.
        await this.followAddress(port, '');
        const listener = {
            ...link,
            away: (problem?: string) => this.reports()?.turnsChanged(problem),
            // The move is reported only when followAddress is through, so that the receiver finds
            // the new ownAddress.
            changed: () => void this.followAddress(port).then(() => link.moved(false)),
            heard: (isOwn: (address: string) => boolean) => udp.report.CountFromOthers(isOwn),
        };
        this.watch = WatchAllAdapters(listener, subnets);
        return true;
    }

    /** False while the system doesn't give the address out yet. */
    private async reopen(port: number, address: string, broadcastAddresses: readonly string[]): Promise<boolean> {
        try {
            await this.udp.Connect(port, address, broadcastAddresses);
            return true;
        } catch (error) {
            // When somebody else has taken the port, the connection is lost for good. After other
            // errors the watch stays in place.
            if (error instanceof BacnetIpPortInUse) this.lose(messageOf(error));
            return false;
        }
    }

    /**
     * By it our own devices are known: it stays while the network is away, and until there is a route on the one that is back. One
     * of an adapter's own making counts only where none was `known`.
     */
    private async followAddress(port: number, known = this.ownAddress): Promise<void> {
        const found = await SourceAddressTowards(LIMITED_BROADCAST_ADDRESS, port);
        logger.info(`Bound to all interfaces. Broadcasts leave from ${found ?? 'none: there is no route'}`);
        const isPlace = (address: string) => !isLoopback(address) && (!known || isLinkLocal(known) || !isLinkLocal(address));
        // When the system doesn't tell its subnets the list is empty, and an address that is known
        // stays.
        const present = [...(this.host.subnets()?.values() ?? [])].flat().map(addressOf).filter(isPlace);
        if (found && isPlace(found)) this.ownAddress = found;
        else if (present.length > 0 && !present.includes(this.ownAddress ?? '')) this.ownAddress = undefined;
    }
}
