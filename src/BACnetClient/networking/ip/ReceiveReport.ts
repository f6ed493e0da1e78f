/*
 * Counts received datagrams by socket and by sender, so that the log can tell why a scan found
 * nothing. RecordSocketReceive feeds two separate records: the statistics by socket, which
 * LogReceiveReportAfter compares at two moments, and the set of senders that CountFromOthers
 * empties at each call. clear starts both anew.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { Logger } from '../../../Common/Logger';
import { GetLocalIPv4Addresses } from './LocalAddresses';

/**
 * Bounds the memory on a network with many senders. Beyond it new addresses are left out, but
 * their packets still count in the totals of the socket.
 */
const MAX_TRACKED_SOURCES = 256;

export interface UdpSocketReceiveStats {
    /** The socket's "address:port". */
    local: string;
    role: 'unicast' | 'broadcast';
    packets: number;
    bytes: number;
    /** Datagrams by the sender's address. */
    sources: Map<string, number>;
}

const notes = {
    onlyOwn:
        "Only this computer's own packets came back (the Brindor's own broadcasts, and its virtual devices, which answer from this computer's address), so the receive path works; no other device answered, or its answers were blocked before reaching this computer.",
    nothing: "Not even this computer's own broadcast came back, so broadcasts are not reaching the Brindor's sockets.",
    windows: "Check the Windows firewall and that the devices are on the selected adapter's subnet.",
    others: "Check the firewall (for example 'sudo ufw status verbose' and iptables/nftables rules, including any added by Docker), that the devices are on the selected adapter's subnet, and capture with 'sudo tcpdump -ni <adapter> udp port <BACnet port>' during a scan.",
};

/** Answers in the log what a scan that finds nothing can't: did any reply reach this computer, and on which socket? */
export class ReceiveReport {
    /**
     * By the socket's "address:port". clear puts a new map here and leaves the old one as it is,
     * because a report that is still waiting holds on to it.
     */
    private socketReceiveStats = new Map<string, UdpSocketReceiveStats>();
    /** Since `CountFromOthers` was called last. */
    private readonly heard = new Set<string>();
    private fromOthers = 0;

    constructor(private readonly logger: Logger = loggerObj.child({ label: 'SimpleUDP' })) {}

    RecordSocketReceive(local: string, role: UdpSocketReceiveStats['role'], sourceAddress: string, bytes: number): void {
        let stats = this.socketReceiveStats.get(local);
        if (!stats) this.socketReceiveStats.set(local, (stats = { local, role, packets: 0, bytes: 0, sources: new Map() }));
        stats.packets++;
        stats.bytes += bytes;
        const count = stats.sources.get(sourceAddress);
        // A sender that is already listed goes on counting when the list is full. Only new ones
        // are turned away.
        if (count || stats.sources.size < MAX_TRACKED_SOURCES) stats.sources.set(sourceAddress, (count ?? 0) + 1);
        if (this.heard.size < MAX_TRACKED_SOURCES) this.heard.add(sourceAddress);
    }

    /** Grows with each call before which others were heard, however many were heard before them. */
    CountFromOthers(isOwn: (address: string) => boolean): number {
        for (const source of this.heard) if (!isOwn(source)) this.fromOthers++;
        this.heard.clear();
        return this.fromOthers;
    }

    clear(): void {
        this.socketReceiveStats = new Map();
        this.heard.clear();
        this.fromOthers = 0;
    }

    LogReceiveSocketStats(reason: string): void {
        // JSON.stringify writes a Map as {}, so the senders are turned into a plain object first.
        const entries = [...this.socketReceiveStats.values()].map(stats => ({
            ...stats,
            sources: Object.fromEntries(stats.sources),
        }));
        this.logger.info(`UDP receive stats (${reason}): ${JSON.stringify(entries)}`);
    }

    LogReceiveReportAfter(label: string, delayMs: number): void {
        // A connect meanwhile starts other counts: these stay the ones to compare.
        const counted = this.socketReceiveStats;
        // A deep copy, nested maps included, as the live counts go on growing in place.
        const before = structuredClone(counted);
        // unref keeps a waiting report from holding the process open.
        setTimeout(() => this.report(label, delayMs, before, counted), delayMs).unref();
    }

    private report(label: string, delayMs: number, before: typeof this.socketReceiveStats, now: typeof before): void {
        const perSocket: Record<string, Pick<UdpSocketReceiveStats, 'role' | 'packets'>> = {};
        const packetsBySource: Record<string, number> = {};
        for (const { local, role, packets, sources } of now.values()) {
            // 55 packets now and 40 before give 15. A socket that wasn't there before counts from
            // 0.
            perSocket[local] = { role, packets: packets - (before.get(local)?.packets ?? 0) };
            for (const [source, count] of sources) {
                const added = count - (before.get(local)?.sources.get(source) ?? 0);
                // Added up over the sockets, as one sender may be heard on several. Senders that
                // were silent in the meantime are left out.
                if (added > 0) packetsBySource[source] = (packetsBySource[source] ?? 0) + added;
            }
        }
        // Read when the report is made, so an address that the computer gained during the wait
        // counts as its own.
        const own = new Set(GetLocalIPv4Addresses());
        const fromOtherDevices = Object.keys(packetsBySource).filter(source => !own.has(source));
        const fromThisComputer = Object.keys(packetsBySource).filter(source => own.has(source));
        const { platform } = process;
        const report = JSON.stringify({ platform, perSocket, fromOtherDevices, fromThisComputer, packetsBySource });
        this.logger.info(`${label} receive report after ${delayMs}ms: ${report}`);
        if (fromOtherDevices.length > 0) return;
        // Own packets show that receiving works, so the finding then points at the other devices.
        // Without them not even our own broadcast came back.
        const finding = fromThisComputer.length > 0 ? notes.onlyOwn : notes.nothing;
        this.logger.warn(
            `${label}: no packets from any other device in ${delayMs}ms. ${finding} ${platform === 'win32' ? notes.windows : notes.others}`,
        );
    }
}
