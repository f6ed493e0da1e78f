/*
 * Connects the BACnet stack to the data links by registering the functions that the stack calls to
 * send, to receive and to ask about addresses and time. A frame going out is decoded and logged
 * once, then looped back or handed to its link's adapter, and a confirmed request is noted under
 * its invoke id. A frame coming in is taken from the loopback queue first, otherwise from the
 * adapters in turn, and goes through the message processor before the stack has it. Both
 * directions share one packet decoder, so what a send has noted is there when the reply comes.
 */
import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import type { NetworkTypeNumber } from '../../Common/NetworkKey';
import { ServiceOf, type BACnetJSONPacket } from '../../Common/Packet';
import type { Lapse } from '../../Platform/BACnetStack';
import { BACnetConstants, TimeStampOf } from '../contracts';
import { NetworkTypeToPortInstance, PortInstanceToNetworkType } from '../networking/core/NetworkPortInstances';
import { NotifyLapsedRegistration, NotifyMissedBroadcasts } from '../networking/errors/ConnectionNotices';
import { ConnectionBufferToConnectionString } from '../requests/Connections';
import { BACnetPacketDecode } from './BACnetPacketDecode';
import type { InboundContext } from './InboundContext';
import { MessageProcessor, RawBytesOf } from './MessageProcessor';
import { ConnectionOf, DestinationNetworkKeyOf, GetPacketType, StampNetworkTypeOnPacket } from './PacketFacts';

const logger = loggerObj.child({ label: 'BACnetCallbacks' });

const { NETWORK_TYPE_BACNET_MSTP, BACNET_DEBUG_LOG_TYPE_ERROR } = BACnetConstants;
/**
 * In octets. A shorter outbound frame is neither decoded nor logged, but it is still sent.
 */
const SHORTEST_FRAME = 4;
/** Annex AB.2.5: what goes to other nodes. */
const ENCAPSULATED_NPDU = 1;

/** By these messages a BACnet/SC link comes about. */
const isForTheHub = (networkType: NetworkTypeNumber, [bvlcFunction]: Uint8Array) =>
    networkType === BACnetConstants.NETWORK_TYPE_BACNET_SC && bvlcFunction !== ENCAPSULATED_NPDU;

/**
 * Where the stack meets the links: every frame in either direction passes here, and is recorded on its way. Nothing that is
 * thrown may reach the stack.
 */
class LinkCallbacks {
    private readonly packets: BACnetPacketDecode;
    private readonly processor: MessageProcessor;
    /**
     * Port instances already complained about, so that a stack which keeps sending to one fills no
     * log.
     */
    private readonly unknownPorts = new Set<number>();

    constructor(private readonly context: InboundContext) {
        this.packets = new BACnetPacketDecode(context);
        // The processor gets the same decoder that the send path uses: notifications noted on
        // sending must be found when their answers arrive.
        this.processor = new MessageProcessor(context, this.packets);
    }

    /** Answers the octets sent. */
    CallbackSendMessage(
        message: Uint8Array,
        length: number,
        connection: Uint8Array,
        connectionLength: number,
        port: number,
        broadcast: boolean,
    ): number {
        // `frame` and `destination` below are views of the stack's arrays, not copies, so a later
        // write to those arrays shows through them.
        const { registry, loopback, messenger, ownDevice } = this.context;
        const frame = message.subarray(0, length);
        const destination = connection.subarray(0, connectionLength);
        const networkType = this.networkTypeOf(port);
        const adapter = networkType === undefined ? undefined : registry.getNetworkAdapterByType(networkType);
        // The devices behind ours have alarms to send at any time.
        if (networkType === undefined || !adapter) return 0;
        // A link that is down takes nothing, except on BACnet/SC the messages that bring it up.
        // There a first octet of 1 is held back, while 6 goes through to the adapter.
        if (!adapter.IsConnected() && !isForTheHub(networkType, frame)) return 0;

        // Recorded before the send, so the log also has a frame that the adapter then fails to
        // take. Frames turned away above are not recorded.
        const decoded = this.RecordOutboundActivityLogMessage(frame, destination, networkType, broadcast);
        Attempt(() => ownDevice.NoteSentPacket(decoded), logger.error, 'CallbackSendMessage: NoteSentPacket threw: ');
        const decision = Attempt(
            () => loopback.OnSend(frame, destination, networkType, broadcast, decoded),
            logger.error,
            'CallbackSendMessage: LocalLoopback.OnSend threw: ',
        );
        // Wrapped in a function so that it runs only if the frame is not looped back. A looped
        // frame counts as sent in full, although no adapter has seen it.
        const send = () => adapter.SendMessage(message, length, connection, connectionLength, networkType, broadcast);
        const sent =
            decision === 'loopback'
                ? length
                : Attempt(send, logger.error, `CallbackSendMessage: adapter SendMessage threw for networkType=${networkType}: `);
        // The stack reads 0 as nothing sent. A frame that went out but could not be decoded still
        // reports its octets, yet it enters no statistics and is not noted under an invoke id.
        if (!sent || !decoded) return sent ?? 0;

        const { type } = GetPacketType(decoded);
        if (type !== 'unknown') messenger.StatsIncrement(['BACnetService', type, 'Sent']);
        // MS/TP passes a token, so a frame given to that link may have to wait for its turn. A
        // looped frame does not go on the wire and so has nothing to wait for.
        this.forgetEarlierUse(decoded, networkType === NETWORK_TYPE_BACNET_MSTP && decision !== 'loopback');
        return sent;
    }

    /** Answers the octets of one frame, or 0. It is decoded before the stack gets it: replies are matched by then. */
    CallbackRecvMessage(
        message: Uint8Array,
        maxMessageLength: number,
        source: Uint8Array,
        sourceLength: Uint8Array,
        destination: Uint8Array,
        destinationLength: Uint8Array,
        maxConnectionLength: number,
        port: Uint8Array,
    ): number {
        // `deliver` is the common end of both sources. It writes the port instance as four octets,
        // lowest first, for the stack to read. A throw from the decode is only logged, and the
        // stack still gets the frame.
        const { loopback, registry } = this.context;
        const deliver = (length: number, networkType: NetworkTypeNumber, failure: string) => {
            new DataView(port.buffer, port.byteOffset).setUint32(0, NetworkTypeToPortInstance(networkType), true);
            Attempt(
                () =>
                    this.processor.DecodeRecvMessage(
                        message.subarray(0, length),
                        source.subarray(0, sourceLength[0]),
                        networkType,
                    ),
                logger.error,
                `${failure}: `,
            );
            return length;
        };

        // Looped frames go ahead of those from the links. One that is too large is already off the
        // queue, so it is lost, and the same call goes on to poll the adapters.
        const looped = loopback.Dequeue();
        if (looped && (looped.frame.length > maxMessageLength || looped.source.length > maxConnectionLength)) {
            logger.error(
                `CallbackRecvMessage: dropped a looped frame of ${looped.frame.length} octets that does not fit the stack's areas.`,
            );
        } else if (looped) {
            // Only MS/TP hands a destination to the stack. For the other links its length is set
            // to 0, which keeps an address left in the area by an earlier frame from being taken
            // for this one's.
            const to = looped.networkType === NETWORK_TYPE_BACNET_MSTP ? looped.destination : [];
            message.set(looped.frame);
            source.set(looped.source);
            destination.set(to);
            sourceLength[0] = looped.source.length;
            destinationLength[0] = to.length;
            return deliver(
                looped.frame.length,
                looped.networkType,
                'CallbackRecvMessage: DecodeRecvMessage threw for a looped frame',
            );
        }

        // The first adapter with a frame ends the call, as the stack takes one frame at a time.
        // Adapters further on are not polled until a later call.
        for (const [networkType, adapter] of registry.networkTypeCallbacks) {
            const poll = () =>
                Attempt(
                    () =>
                        adapter.RecvMessage(
                            message,
                            maxMessageLength,
                            source,
                            sourceLength,
                            destination,
                            destinationLength,
                            maxConnectionLength,
                            Uint8Array.of(networkType),
                        ),
                    logger.error,
                    `CallbackRecvMessage: adapter RecvMessage threw for networkType=${networkType}: `,
                );
            let length = poll();
            // An echo of a frame that was also looped must not reach the stack a second time. The
            // same adapter is polled again until it gives some other frame or nothing.
            while (length && loopback.TakeEcho(message.subarray(0, length), source.subarray(0, sourceLength[0]))) length = poll();
            if (length && length > 0) return deliver(length, networkType, 'CallbackRecvMessage: DecodeRecvMessage threw');
        }
        return 0;
    }

    private networkTypeOf(port: number): NetworkTypeNumber | undefined {
        const networkType = PortInstanceToNetworkType(port);
        // Undefined makes the send answer 0. The line is logged once for a port, however many
        // frames follow.
        if (networkType === undefined && !this.unknownPorts.has(port)) {
            this.unknownPorts.add(port);
            logger.error(`CallbackSendMessage: no data link has the Network Port instance ${port}; its frames are dropped.`);
        }
        return networkType;
    }

    /** Answers the decoded frame, which all others on its way share. One that can't be decoded is not recorded. */
    private RecordOutboundActivityLogMessage(
        frame: Uint8Array,
        destination: Uint8Array,
        networkType: NetworkTypeNumber,
        broadcast: boolean,
    ): BACnetJSONPacket | undefined {
        const { messenger, clock, stack } = this.context;
        try {
            const payload =
                frame.length < SHORTEST_FRAME ? undefined : (stack.DecodeTree(frame, networkType) as BACnetJSONPacket | null);
            if (!payload) return undefined;
            // The connection string and network type must be on the packet before `ConnectionOf`
            // below reads it, and before `forgetEarlierUse` builds the station's key from them.
            payload.BACnetPacket.ConnectionString = ConnectionBufferToConnectionString(networkType, destination);
            StampNetworkTypeOnPacket(payload, networkType);
            // Put off until this callback has returned, so that the recovery does not run while
            // the stack is still inside its own send.
            if (payload.BACnetPacket.AbortPDU) setImmediate(() => this.recoverFromOwnAbort(payload));
            messenger.ActivityLogMessage({
                direction: 'outbound',
                payload,
                connectionString: ConnectionOf(payload),
                networkType,
                rawBytes: RawBytesOf(frame, networkType),
                broadcast,
                timeStamp: TimeStampOf(clock),
            });
            return payload;
        } catch (error) {
            // A throw from the messenger ends here too. The frame is then sent as if it had not
            // been decoded.
            logger.debug(`Activity log outbound decode failed: ${String(error)}`);
            return undefined;
        }
    }

    private recoverFromOwnAbort(packet: BACnetJSONPacket): void {
        Attempt(() => this.packets.failedReplies.ProcessOwnAbort(packet), logger.warn, 'Own-abort recovery failed: ');
    }

    /** The notifications of our hosted devices take invoke ids too: their ACK must not pass for a late or repeated reply. */
    private forgetEarlierUse(packet: BACnetJSONPacket, awaitsTurn: boolean): void {
        // Only confirmed requests have this member, so other frames end here. The test is against
        // undefined, which lets an invoke id of 0 through.
        const invokeId = packet.BACnetPacket.ConfirmedRequestPDU?._invokeId;
        if (invokeId === undefined) return;
        const networkKey = DestinationNetworkKeyOf(packet);
        if (!networkKey) return;
        // Both trackers get the same station key and invoke id, since an answer is looked up by
        // that pair.
        this.context.inFlight.noteSent(networkKey, invokeId, ServiceOf(packet.BACnetPacket), awaitsTurn);
        this.packets.notifications.noteSent(packet, networkKey);
    }
}

/** Once, before any device is added to the stack. */
export function setupBACnetCallbacks(context: InboundContext): void {
    // The stack calls these as plain functions, so the two methods are bound; without that `this`
    // would be lost.
    const { stack, clock } = context;
    const callbacks = new LinkCallbacks(context);
    stack.RegisterCallbackSendMessage(callbacks.CallbackSendMessage.bind(callbacks));
    stack.RegisterCallbackRecvMessage(callbacks.CallbackRecvMessage.bind(callbacks));
    stack.RegisterCallbackRegistrationLapsed((bbmd: Uint8Array, why: Lapse) =>
        NotifyLapsedRegistration(context.messenger, bbmd, why),
    );
    stack.RegisterCallbackBroadcastsMissed((bbmd: Uint8Array) => NotifyMissedBroadcasts(context.messenger, bbmd));
    stack.RegisterCallbackIsOwnAddress((address: Uint8Array) =>
        context.registry.getNetworkAdapter('BACnetIP')?.IsOwnConnectionString?.(address),
    );
    stack.RegisterCallbackIsBroadcastAddress((address: Uint8Array) => {
        const adapter = context.registry.getNetworkAdapter('BACnetIP');
        const [host = ''] = String(adapter?.DescribeConnectionString(address)).split(':');
        return adapter?.IsBroadcastHost?.(host);
    });
    stack.RegisterCallbackOwnAddress((port: number) => {
        const networkType = PortInstanceToNetworkType(port);
        // Null for a port that has no link, undefined where the adapter is missing or cannot tell
        // its own address.
        return networkType === undefined
            ? null
            : context.registry.getNetworkAdapterByType(networkType)?.GetOwnConnectionString?.();
    });
    // Divided without rounding, so 1500 becomes 1.5.
    stack.RegisterCallbackSystemTime(() => clock.now() / 1000);
    stack.RegisterCallbackDebugLog((text: string, _length: number, type: number) =>
        logger[type === BACNET_DEBUG_LOG_TYPE_ERROR ? 'error' : 'info'](text),
    );
}
