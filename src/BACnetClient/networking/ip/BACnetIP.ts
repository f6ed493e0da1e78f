/*
 * Carries BACnet/IP frames between the stack and the UDP sockets. The stack hands frames to
 * SendMessage and polls RecvMessage for those that wait in the receive queue. CSimpleUDP holds the
 * sockets, the queue and the capture, while BacnetIpAdapter opens and closes the sockets and keeps
 * the watch that tells whether the adapter is cut off. What becomes of a broadcast is kept in two
 * places: a promise that BroadcastProblem awaits, and the notes by subnet in Subnets.
 */
import { ListAdapters } from '../../../Common/Host/GetAdapters';
import { loggerObj } from '../../../Common/Host/Logger';
import { DEFAULT_IP_PORT, NETWORK_TYPE_IP_ENUMERATION as IP } from '../../../Common/NetworkKey';
import type { AdapterMap } from '../../../Common/Records/Adapters';
import type { NetworkParameters } from '../../../Common/Tasks';
import { isRecord, messageOf } from '../../../Common/Unknown';
import { WaitAtMost } from '../../../Common/WaitAtMost';
import { readFrame } from '../../../Platform/BACnetStack';
import type { Messenger } from '../../contracts';
import type { NetworkPorts } from '../../contracts/OwnDevice';
import {
    ConnectionBufferToConnectionString,
    ConnectionStringToConnectionBuffer,
    GetConnectionBuffer,
    MAX_UDP_PORT,
} from '../../requests/Connections';
import { linkTypes } from '../core/PcapFormat';
import { PcapSessionRecorder } from '../core/PcapSessionRecorder';
import { NotifyEndedCapture } from '../errors/ConnectionNotices';
import type { AdapterReports, InterfaceBACnetNetworkLayer, ReceiveBufferStats } from '../types/NetworkAdapterContract';
import { BacnetIpAdapter, type hostAdapters } from './BacnetIpAdapter';
import { ANY_ADDRESS, GetLocalBroadcastAddresses, GetLocalIPv4Addresses } from './LocalAddresses';
import { CSimpleUDP } from './SimpleUDP';
import type { BindSocket } from './Sockets';
import { Subnets } from './Subnets';
import type { UdpEnd } from './UdpPacket';

const logger = loggerObj.child({ label: 'BACnetIP' });

const CONNECTION_STRING_IP_LENGTH = 6;
/** The BVLC function by which a BBMD gets our broadcasts (Annex J.2.10), and the result with which it refuses one. */
const DISTRIBUTE_BROADCAST_TO_NETWORK = 9;
const DISTRIBUTION_REFUSED = Buffer.from('810000060060', 'hex');
const WHO_IS = 8;
/** A busy site must not fill the disk. */
const MAX_CAPTURE_FILE_BYTES = 512 * 1024 * 1024;
/** A socket that is closed meanwhile never tells whether it has sent. */
const SEND_LIMIT_MS = 1000;
const NO_WAY_OUT =
    'Broadcasts find no way out of this computer. Choose a network adapter in place of "unbound" on the Connect page.';

const NOBODY_ELSE =
    "Broadcasts reach nobody, as this computer is alone in its adapter's subnet: send Who-Is to a device's address, or register with a BBMD as a foreign device.";

export interface BACnetIPParts {
    messenger: Pick<Messenger, 'StatsSet' | 'StatsIncrement' | 'SendBACnetMessageQueue'>;
    ports: Pick<NetworkPorts, 'IpPort'>;
    host?: typeof hostAdapters;
    bind?: typeof BindSocket;
}

/** Inside the stack's callbacks a failure is a line in the log and the answer 0. */
function nothing(reason: string): 0 {
    logger.error(reason);
    // The literal type 0 lets endOf and broadcastEnd return this in place of an end, so that
    // SendMessage needs only one test for both.
    return 0;
}

/** The BACnet/IP data link (Annex J): each frame is one datagram. */
export class CBACnetIP implements InterfaceBACnetNetworkLayer<AdapterMap> {
    private readonly udp: CSimpleUDP;
    private readonly ipAdapter: BacnetIpAdapter;
    /**
     * Undefined until ReportTo is called. An event before that is dropped by the optional calls.
     */
    private reports?: AdapterReports;
    /** Why the last broadcast reaches nobody, which its socket tells a moment later. */
    private broadcastProblem = Promise.resolve('');
    private readonly subnets: Subnets;

    constructor(private readonly parts: BACnetIPParts) {
        const recorder = new PcapSessionRecorder(linkTypes.rawIp, {
            onFailure: error => NotifyEndedCapture(parts.messenger, error),
            maxFileBytes: MAX_CAPTURE_FILE_BYTES,
        });
        // These read this.reports at each event, so ReportTo may come after the construction and
        // may replace an earlier receiver.
        const reports = {
            frameWaiting: () => this.reports?.frameWaiting(),
            linkLost: (reason: string) => this.reports?.linkLost(reason),
        };
        this.udp = new CSimpleUDP(recorder, reports, parts.bind);
        this.subnets = new Subnets(parts.host?.subnets);
        this.ipAdapter = new BacnetIpAdapter(this.udp, () => this.reports, parts.host);
    }

    ReportTo = (reports: AdapterReports) => void (this.reports = reports);
    /** Bound to all adapters the link is up without any: our own devices are on it. */
    IsConnected = () => this.udp.local !== undefined && (this.isBoundToAll() || !this.ipAdapter.watch?.isCutOff());
    GetGap = () => this.ipAdapter.watch?.gap();
    LookForReturn = () => this.ipAdapter.watch?.lookForReturn();
    IsRecording = () => this.udp.pcapRecorder.enabled;
    Connect = (parameters: NetworkParameters) => this.ipAdapter.connect(parameters);
    Disconnect = () => this.ipAdapter.disconnect();
    GetAdapters = () => ListAdapters();
    DescribeConnectionString = (octets: Uint8Array) => ConnectionBufferToConnectionString(IP, octets);
    getReceiveBufferStats = (): ReceiveBufferStats => this.udp.queue.stats;
    LogReceiveReportAfter = (label: string, delayMs: number) => this.udp.report.LogReceiveReportAfter(label, delayMs);

    GetOwnConnectionString(): Uint8Array | null {
        const { local } = this.udp;
        return (local && GetConnectionBuffer(IP, `${this.ipAdapter.ownAddress ?? local.address}:${local.port}`)) || null;
    }

    /**
     * Bound to all adapters, each local IPv4 address with our port counts as ours. Without a
     * socket the comparison is with "undefined:undefined", which matches no address.
     */
    IsOwnConnectionString(octets: Uint8Array): boolean {
        const { local } = this.udp;
        const hosts = local?.address === ANY_ADDRESS ? GetLocalIPv4Addresses() : [local?.address];
        return hosts.some(host => `${host}:${local?.port}` === this.DescribeConnectionString(octets));
    }

    GetOwnHosts(): string[] {
        const { local } = this.udp;
        return this.isBoundToAll() ? [ANY_ADDRESS, ...GetLocalIPv4Addresses()] : local ? [local.address] : [];
    }

    /** Bound to all adapters, a broadcast goes by the default route, which closed networks lack. */
    async BroadcastProblem(): Promise<string> {
        // SendMessage puts a new promise here for each broadcast, so call this after the send that
        // you want to know about. A send that stays silent for SEND_LIMIT_MS counts as one without
        // a problem.
        const problem = await WaitAtMost(this.broadcastProblem, SEND_LIMIT_MS, '');
        // With loopback addresses alone there is no network that a broadcast could miss, so the
        // problem is kept back.
        const hasAdapter = GetLocalIPv4Addresses().some(address => !address.startsWith('127.'));
        return hasAdapter ? problem : '';
    }

    IsAlone = (): boolean => this.isBoundToAll() && !this.subnets.HasAny();

    NoteSubnets(): Uint8Array[] {
        if (!this.isBoundToAll()) return [];
        const { udpPort } = this.parts.ports.IpPort();
        // flatMap drops a host whose address can't be converted, as it yields an empty array. It
        // flattens arrays only, so each Uint8Array stays whole as one connection string.
        return this.subnets.Note(this.ipAdapter.ownAddress).flatMap(host => GetConnectionBuffer(IP, `${host}:${udpPort}`) || []);
    }

    HasAsked(peer: Uint8Array): boolean {
        const [host = ''] = String(this.DescribeConnectionString(peer)).split(':');
        // Bound to a single adapter this is true for each peer: the subnets are told apart only
        // when bound to all.
        return !this.isBoundToAll() || this.subnets.HasAsked(host, this.ipAdapter.ownAddress);
    }

    IsBroadcastHost(host: string): boolean {
        return GetLocalBroadcastAddresses().has(host);
    }

    /**
     * Answers the number of octets taken, or 0 when nothing was. While the adapter is cut off
     * nothing goes out, and GetGap decides between 0 and the full length, with which the frame
     * passes for sent. An error that the socket tells only after the return can't change the
     * answer: it reaches the log, Subnets and BroadcastProblem.
     */
    SendMessage(
        message: Uint8Array,
        length: number,
        connection: Uint8Array,
        connectionLength: number,
        _type: number,
        broadcast: boolean,
    ): number {
        if (!this.IsConnected()) return nothing('Could not send message. We are not connected to the UDP network');
        if (length === 0) return nothing('Sendmessage messageLength=0');
        const to = broadcast ? this.broadcastEnd() : this.endOf(connection.subarray(0, connectionLength));
        if (!to) return 0;
        // Else it would leave by an adapter that is back, perhaps on another network, before anybody knows.
        if (this.ipAdapter.watch?.isCutOff()) return this.GetGap() ? 0 : length;
        // The executor of a Promise runs at once, so tellProblem is the real resolver before the
        // send begins. For other frames it stays empty, and so their outcome doesn't replace that
        // of the last broadcast.
        let tellProblem = (_problem: string) => {};
        if (broadcast || message[1] === DISTRIBUTE_BROADCAST_TO_NETWORK)
            this.broadcastProblem = new Promise(resolve => (tellProblem = resolve));
        // Only a frame for the BBMD is parsed, to learn whether it asks Who-Is. Other frames are
        // spared the work.
        const apdu =
            message[1] === DISTRIBUTE_BROADCAST_TO_NETWORK ? readFrame(IP, message.subarray(0, length))?.apdu : undefined;
        const isDistributedQuestion = apdu?.kind === 'unconfirmedRequest' && apdu.service === WHO_IS;
        // The outcome of a broadcast is noted for the subnet that it leaves from, that of any
        // other frame for the address it goes to.
        const subnetHost = broadcast ? this.ipAdapter.ownAddress : to.address;
        // Serves both ways of failing: the socket's callback and an exception from send itself.
        // Only in the second case does its 0 become the answer to the stack.
        const failed = (error: unknown) => {
            this.subnets.NoteFailure(subnetHost);
            const hasNoRoute = broadcast && isRecord(error) && error.code === 'ENETUNREACH';
            tellProblem(hasNoRoute ? NO_WAY_OUT : `This computer couldn't send the broadcast: ${messageOf(error)}.`);
            // On a computer without a network our own devices alone hear a broadcast, which is no fault.
            if (hasNoRoute) return 0;
            return nothing(`CallbackSendMessage. Error: ${messageOf(error)}`);
        };
        try {
            // The stack writes its next frame into the same octets.
            this.udp.send(Buffer.from(message.subarray(0, length)), to, failed, () => {
                this.subnets.NoteSent(subnetHost);
                // Once true it stays so through later frames that are no Who-Is, until RecvMessage
                // sees a BBMD refuse.
                this.subnets.areDistributed ||= isDistributedQuestion;
                tellProblem(broadcast && to.address === this.udp.local?.address ? NOBODY_ELSE : '');
            });
        } catch (error) {
            return failed(error); // such as the port 0
        }
        // Counted when handed to the socket, so a frame that fails later is among the sent ones
        // too.
        return this.count('Sent', length);
    }

    /**
     * Takes datagrams off the queue until one can be delivered, fills the stack's buffers from it
     * and answers its length. Those that are dropped on the way are logged, and those behind the
     * delivered one wait for the next poll.
     */
    RecvMessage(
        message: Uint8Array,
        maxMessageLength: number,
        source: Uint8Array,
        sourceLength: Uint8Array,
        _destination: Uint8Array,
        _destinationLength: Uint8Array,
        maxConnectionStringLength: number,
        networkType: Uint8Array,
    ): number {
        // The answer 0 ends the stack's polling: a datagram that is of no use must not hold up those behind it.
        for (let datagram; (datagram = this.udp.queue.pop());) {
            // After each pop, so that the gauges also show the datagrams that are dropped below.
            this.publishGauges();
            const { length } = datagram.octets;
            if (length === 0) {
                // Its length of 0 can't be returned, as the stack would take it for an empty
                // queue.
                logger.debug(`RecvMessage: empty datagram from ${datagram.source}`);
            } else if (length > maxMessageLength) {
                const lengths = `messageLength=${length}, maxMessageLength=${maxMessageLength}`;
                logger.error(`Error: Message too large to fit into buffer on Recv. Dumping message. ${lengths}`);
            } else if (
                maxConnectionStringLength < CONNECTION_STRING_IP_LENGTH ||
                !ConnectionStringToConnectionBuffer(IP, datagram.source, source)
            ) {
                logger.error(
                    `Could not convert connection string to BACnet Connection String Buffer. ConnectionString: ${datagram.source}`,
                );
            } else {
                // The refusal is noted and then delivered to the stack like any other frame.
                if (DISTRIBUTION_REFUSED.equals(datagram.octets)) this.subnets.areDistributed = false;
                sourceLength[0] = CONNECTION_STRING_IP_LENGTH;
                networkType[0] = IP;
                // set throws when the source is longer than the target, which the test against
                // maxMessageLength rules out.
                message.set(datagram.octets);
                return this.count('Recv', length);
            }
        }
        return 0;
    }

    private isBoundToAll = () => this.udp.local?.address === ANY_ADDRESS;

    private endOf(connection: Uint8Array): UdpEnd | 0 {
        const text = this.DescribeConnectionString(connection);
        if (!text) return nothing('Invalid connection string from ConnectionBufferToConnectionString');
        const [address = '', port] = text.split(':');
        return { address, port: Number(port) };
    }

    private broadcastEnd(): UdpEnd | 0 {
        const { broadcastAddress: address, udpPort } = this.parts.ports.IpPort();
        if (!address) return nothing('Could not send broadcast message. No broadcast address found.');
        // A configured port outside 1 to MAX_UDP_PORT, such as 0 or 70000, gives way to the
        // default.
        const port = udpPort >= 1 && udpPort <= MAX_UDP_PORT ? udpPort : DEFAULT_IP_PORT;
        const { local } = this.udp;
        logger.debug(
            `Broadcast to ${address}:${port} from ${local?.address}:${local?.port}, heard on [${this.udp.GetBroadcastReceiverAddresses().join(', ')}]`,
        );
        return { address, port };
    }

    /**
     * Gives the length back, so that sending and receiving can return it as their answer to the
     * stack.
     */
    private count(direction: 'Sent' | 'Recv', length: number): number {
        this.parts.messenger.StatsIncrement(['IP', 'Messages', direction]);
        this.parts.messenger.StatsIncrement(['IP', 'Bytes', direction], length);
        return length;
    }

    /** The messenger gathers them, and so sends the last figures of a burst too. */
    private publishGauges(): void {
        const { messenger } = this.parts;
        const { queueLength, queueBytes, droppedMessages, droppedBytes } = this.udp.queue.stats;
        messenger.StatsSet(['IP', 'RecvQueue'], queueLength);
        messenger.StatsSet(['IP', 'RecvQueueBytes'], queueBytes);
        messenger.StatsSet(['IP', 'RecvQueueDroppedMessages'], droppedMessages);
        messenger.StatsSet(['IP', 'RecvQueueDroppedBytes'], droppedBytes);
    }
}
