/*
 * Binds one main UDP socket and one more socket per broadcast address, and puts what they all hear
 * into a single queue, calling frameWaiting for each datagram. Connect has to bind the main socket
 * first, because ListenForBroadcasts and send take their local end from it. The field that holds
 * that socket is also the sign of being connected, and late errors and late binds are checked
 * against it. What is received, and what has been sent without an error, also goes to the capture
 * while that is enabled.
 */
import type { Socket } from 'node:dgram';
import { loggerObj } from '../../../Common/Host/Logger';
import { messageOf } from '../../../Common/Unknown';
import { WaitAtMost } from '../../../Common/WaitAtMost';
import type { AdapterReports } from '../types/NetworkAdapterContract';
import type { PcapSessionRecorder } from '../core/PcapSessionRecorder';
import { ANY_ADDRESS, GetLocalIPv4Addresses } from './LocalAddresses';
import { ReceiveQueue } from './ReceiveQueue';
import { ReceiveReport, type UdpSocketReceiveStats } from './ReceiveReport';
import { BindSocket, CloseSocket } from './Sockets';
import { buildUdpPacket, type UdpEnd } from './UdpPacket';

const logger = loggerObj.child({ label: 'SimpleUDP' });

/** A thousand devices answer a Who-Is at once; the usual 200 KB lose most of them while this process is busy. */
const RECEIVE_BUFFER_BYTES = 4 * 1024 * 1024;
/**
 * Covers the sockets and the capture together; after that Disconnect returns although they may
 * still be closing.
 */
const CLOSE_LIMIT_MS = 5000;

/** The sockets of BACnet/IP: one that sends and receives, and those that only hear broadcasts. All feed one queue. */
export class CSimpleUDP {
    readonly queue = new ReceiveQueue();
    readonly report = new ReceiveReport();
    private udpServer?: { socket: Socket; local: UdpEnd };
    /** By their address. */
    private readonly broadcastReceivers = new Map<string, Socket>();
    /** Told of a failure of the main socket, with a sentence for the user. */
    failed = (reason: string): void => this.Lose(reason);

    constructor(
        readonly pcapRecorder: PcapSessionRecorder,
        private readonly reports: Pick<AdapterReports, 'frameWaiting' | 'linkLost'>,
        private readonly bind = BindSocket,
    ) {}

    /** Where the main socket is bound; undefined while it isn't. */
    get local(): UdpEnd | undefined {
        return this.udpServer?.local;
    }

    GetBroadcastReceiverAddresses(): string[] {
        // A copy, so that the loops here may remove receivers while they go through it.
        return [...this.broadcastReceivers.keys()];
    }

    /** On all interfaces without an address. Only a failure of the main socket fails it. */
    async Connect(port: number, address: string | null, broadcastAddresses: readonly string[] = []): Promise<void> {
        // The old sockets go first, as they may hold the very port that is asked for now.
        await this.closeSockets();
        this.report.clear();
        const socket = await this.bind(port, address).catch((error: unknown) => {
            logger.error(`Socket error during connect: ${messageOf(error)}`);
            throw error;
        });
        const local = { address: address ?? ANY_ADDRESS, port };
        // Set before the receivers are opened: they take the port from it, and a receiver that
        // finds it missing closes itself again.
        this.udpServer = { socket, local };
        this.listen(socket, local, 'unicast');
        // Without this the system refuses to send to a broadcast address.
        socket.setBroadcast(true);
        socket.on('error', error => {
            logger.error(`UDP.Server error: ${error.message}\n${error.stack}`);
            // An error of a socket that was closed or replaced in the meantime is logged but
            // doesn't end the present connection.
            if (this.udpServer?.socket === socket)
                this.failed(`The BACnet/IP socket has failed (${error.message}): connect again.`);
        });
        await this.ListenForBroadcasts(broadcastAddresses);
    }

    /** Opens the receivers that are missing and closes those that are no longer wanted. */
    async ListenForBroadcasts(wanted: readonly string[]): Promise<void> {
        const { local } = this;
        if (!local) return;
        for (const address of this.GetBroadcastReceiverAddresses())
            if (!wanted.includes(address)) await this.CloseBroadcastReceiver(address);
        // With receivers on A and B, and B and C wanted, A has been closed above, B stays
        // untouched and C is bound here.
        for (const address of wanted)
            if (!this.broadcastReceivers.has(address)) await this.BindBroadcastReceiver(address, local.port);

        const { platform } = process;
        // Read again after the binds, since some may have failed.
        const broadcastListening = this.GetBroadcastReceiverAddresses();
        const unicast = `${local.address}:${local.port}`;
        const sockets = { platform, unicast, broadcastRequested: wanted, broadcastListening, localIPv4: GetLocalIPv4Addresses() };
        logger.info(`UDP sockets open: ${JSON.stringify(sockets)}`);
        // Some receivers missing is not enough for this warning: each failed bind has logged its
        // own.
        if (wanted.length === 0 || broadcastListening.length > 0) return;
        logger.warn(
            `UDP socket is bound to ${local.address} on ${platform} with no broadcast receive socket. Broadcast messages such as I-Am will not be received; discovery may find no devices.`,
        );
    }

    /** Never fails. It waits for the capture too: at the shutdown the process ends right after it. */
    async Disconnect(): Promise<void> {
        if (this.udpServer) this.report.LogReceiveSocketStats('Disconnect');
        this.queue.clear();
        // Both start at once. closeSockets drops udpServer before its first wait, so send already
        // refuses from here on.
        const closed = Promise.all([this.closeSockets(), this.pcapRecorder.close()]);
        // Promise.all ends in an array, which is truthy whatever it holds; that tells a finished
        // close from the undefined of a timeout.
        if (!(await WaitAtMost(closed, CLOSE_LIMIT_MS, undefined))) logger.warn('Disconnect timeout, forcing cleanup');
    }

    /** The link can't go on; the reason is for the user. */
    Lose(reason: string): void {
        // Not awaited: the main socket is already given up when linkLost is called, though it may
        // still be closing.
        void this.Disconnect();
        this.reports.linkLost(reason);
    }

    /** The socket keeps the octets until it calls back. */
    send(octets: Uint8Array, to: UdpEnd, onFailure: (error: Error) => void, onSent?: () => void): void {
        if (!this.udpServer) return onFailure(new Error('UDP server not initialized'));
        // Taken now, because the connection may be gone by the time the callback runs.
        const { socket, local } = this.udpServer;
        socket.send(octets, to.port, to.address, error => {
            // A datagram that failed to leave gets neither into the capture nor to onSent.
            if (error) return onFailure(error);
            this.capture(local, to, octets);
            onSent?.();
        });
    }

    private capture(from: UdpEnd, to: UdpEnd, octets: Uint8Array): void {
        // Nothing is copied while the recorder is off. An end that isn't IPv4 gives undefined, and
        // the datagram is left out.
        const packet = this.pcapRecorder.enabled && buildUdpPacket(from, to, octets);
        if (packet) this.pcapRecorder.recordPacket(packet);
    }

    private listen(socket: Socket, local: UdpEnd, role: UdpSocketReceiveStats['role']): void {
        const name = `${local.address}:${local.port}`;
        try {
            // Needs a socket that is already bound. If the system refuses the size, receiving goes
            // on with the one it has.
            socket.setRecvBufferSize(RECEIVE_BUFFER_BYTES);
        } catch (error) {
            logger.debug(`The system keeps its own receive buffer for ${name}: ${messageOf(error)}`);
        }
        socket.on('message', (octets, remote) => {
            const source = `${remote.address}:${remote.port}`;
            this.capture(remote, local, octets);
            this.report.RecordSocketReceive(name, role, remote.address, octets.length);
            if (role === 'broadcast')
                logger.silly(`Broadcast on ${name} from ${source}, ${octets.length} octets: ${octets.toString('hex', 0, 12)}`);
            // Pushed before the call below, so that whoever reacts at once finds the frame in the
            // queue.
            this.queue.push({ octets, source });
            this.reports.frameWaiting();
        });
    }

    private async BindBroadcastReceiver(address: string, port: number): Promise<void> {
        try {
            // Each program that listens gets a broadcast.
            const socket = await this.bind(port, address, { reuseAddr: true });
            // closeSockets knows only the receivers in the map, so one added after it ran would
            // stay open.
            if (!this.udpServer) return await CloseSocket(socket); // disconnected meanwhile
            this.broadcastReceivers.set(address, socket);
            this.listen(socket, { address, port }, 'broadcast');
            socket.on('error', error => {
                logger.error(`Broadcast receiver ${address}:${port} error: ${error.message}`);
                // Only this receiver goes, the others work on. The comparison keeps a late error
                // of an old socket from closing its successor on the same address.
                if (this.broadcastReceivers.get(address) === socket) void this.CloseBroadcastReceiver(address);
            });
            logger.info(`Listening for broadcasts on ${address}:${port}`);
        } catch (error) {
            logger.warn(
                `Could not listen for broadcasts on ${address}:${port}. Broadcast replies such as I-Am sent to this address will not be received, so discovery may find no devices. Choose the "unbound" adapter to work around this. Error: ${messageOf(error)}`,
            );
        }
    }

    private async CloseBroadcastReceiver(address: string): Promise<void> {
        const socket = this.broadcastReceivers.get(address);
        // Removed before the wait, so that a second call for this address finds nothing to close.
        this.broadcastReceivers.delete(address);
        if (socket) await CloseSocket(socket);
    }

    private async closeSockets(): Promise<void> {
        const main = this.udpServer?.socket;
        this.udpServer = undefined;
        await Promise.all([
            main && CloseSocket(main),
            ...this.GetBroadcastReceiverAddresses().map(address => this.CloseBroadcastReceiver(address)),
        ]);
    }
}
