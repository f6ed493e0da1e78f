/*
 * Joins the client to a wire in memory instead of a real network. What arrives is queued and
 * announced, and the client then fetches it one frame at a time; what it sends is recorded and
 * goes out at once. Sending needs an outlet, which connecting provides, and no gap. During a gap
 * nothing leaves, yet arriving frames are still queued.
 */
import type { AdapterReports, Gap, NetworkAdapterContract } from '../../src/BACnetClient/networking/types/NetworkAdapterContract';
import { ConnectionBufferToConnectionString, GetConnectionBuffer } from '../../src/BACnetClient/requests/Connections';
import type { MemoryWire, Outlet } from '../site';

/** BACnet/IP on the wire in memory. */
export class MemoryAdapter implements NetworkAdapterContract {
    /** Every frame that the client has sent. */
    readonly sent: { frame: Uint8Array; to: string }[] = [];
    reports?: AdapterReports;
    /** While the network is away. */
    gap?: Gap;
    /** Sees every frame in both directions, as a capture does. */
    onFrame?: (frame: Uint8Array) => void;
    private readonly waiting: { frame: Uint8Array; from: string }[] = [];
    private outlet?: Outlet;

    constructor(
        private readonly wire: MemoryWire,
        private address: string,
    ) {}

    ReportTo = (reports: AdapterReports) => void (this.reports = reports);
    IsConnected = () => this.outlet !== undefined && !this.gap;
    GetGap = () => this.gap;
    LookForReturn?: () => void;
    GetOwnConnectionString = () => (this.outlet && GetConnectionBuffer(0, this.address)) || null;
    GetOwnHosts = () => [this.address.split(':')[0]!];
    IsOwnConnectionString = (octets: Uint8Array) => this.DescribeConnectionString(octets) === this.address;
    DescribeConnectionString = (octets: Uint8Array) => ConnectionBufferToConnectionString(0, octets);

    async Connect(): Promise<boolean> {
        // A second call keeps the outlet it has. Frames from our own address are dropped, so the
        // client doesn't hear its own broadcasts.
        this.outlet ??= this.wire.join((frame, from) => from !== this.address && this.receive(frame, from), this.address);
        return true;
    }

    async Disconnect(): Promise<void> {
        this.outlet?.close();
        this.outlet = undefined;
    }

    /** This computer has another address, and nobody listens at its old one. */
    async moveTo(address: string): Promise<void> {
        // The old outlet must go first, since Connect would otherwise keep it, and with it the old
        // address.
        await this.Disconnect();
        this.address = address;
        await this.Connect();
    }

    /** The network is away for as long as `passes` takes, which is told when that may be too long. */
    async lose(passes: (isLong: () => void) => Promise<unknown>): Promise<void> {
        const { reports } = this;
        this.gap = 'short';
        reports?.answersLost();
        reports?.linkInterrupted('eth0 has lost its connection.');
        await passes(() => {
            this.gap = 'long';
            reports?.linkMoved(true);
        });
        // The cast is needed because the compiler still takes the gap for 'short' and doesn't see
        // that the callback may have changed it.
        const wasLong = (this.gap as Gap) === 'long';
        // Cleared before the reports, so that whatever they set off can already send.
        this.gap = undefined;
        if (wasLong) reports?.linkMoved(true);
        reports?.linkMoved();
        reports?.linkResumed();
    }

    /** A datagram from "ip:port", where nobody needs to be. */
    receive(frame: Uint8Array, from: string): void {
        this.onFrame?.(frame);
        this.waiting.push({ frame, from });
        this.reports?.frameWaiting();
    }

    SendMessage: NetworkAdapterContract['SendMessage'] = (message, length, connection, connectionLength, _type, broadcast) => {
        const to = broadcast ? this.wire.broadcast : this.DescribeConnectionString(connection.subarray(0, connectionLength));
        if (!this.outlet || this.gap || !to) return 0;
        // A copy, because a mere view would change with the caller's buffer.
        const frame = Uint8Array.from(message.subarray(0, length));
        this.onFrame?.(frame);
        this.sent.push({ frame, to });
        this.outlet.send(frame, to);
        return length;
    };

    RecvMessage: NetworkAdapterContract['RecvMessage'] = (message, _size, source, sourceLength) => {
        const next = this.waiting.shift();
        const from = next && GetConnectionBuffer(0, next.from);
        // Zero means that nothing was received: the queue is empty, or the sender's address gave
        // no octets, in which case the frame is gone too.
        if (!from) return 0;
        message.set(next.frame);
        source.set(from);
        sourceLength[0] = from.length;
        return next.frame.length;
    };
}
