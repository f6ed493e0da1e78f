/*
 * Finds which request a received packet answers, publishes the two together, and then lets
 * procedures, subscriptions, read results and discovery learn from them. Decode is the entry: it
 * takes the sender's key from the packet, has requestOf look the request up, publishes and counts,
 * and runs four hand-offs in a fixed order. One of these, dispatch, chooses by packet type between
 * ReadResults and FailedReplies, which work on one shared ReadResults. A packet that answers
 * nothing of ours is still published, but a repeated reply stops before that.
 */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { PropertyResultsOf, RoutedNetworksOf, ServiceOf, type BACnetJSONPacket } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { TimeStampOf } from '../contracts';
import { WithMaskedPassword } from '../requests/maskPassword';
import { dumpError } from '../requests/Refusals';
import { IsBulkTask } from '../../Common/ActionClassification';
import { BuildComplexAckCorrelationSummary, BuildComplexAckPayloadHash, logger, summarizePacketForLog } from './DecodeLog';
import { FailedReplies } from './FailedReplies';
import type { InboundContext } from './InboundContext';
import { HostedNotifications } from './HostedNotifications';
import type { LinkFrame } from './IncompleteAnswers';
import { IsIncompleteAnswer } from './IncompleteAnswers';
import type { PacketType } from './PacketFacts';
import { ConnectionOf, ExtractNetworkKeyFromBACnetJSONPacket, GetOriginalInvokeId, GetPacketType, IAmOf } from './PacketFacts';
import { ReadResults } from './ReadResults';
import { RouterRejectionOf } from './RouterRejection';

/**
 * Compared with what ServiceOf gives and also with the serviceChoice from GetPacketType, so the
 * spelling has to suit both.
 */
const COV_NOTIFICATIONS = ['confirmedCovNotification', 'unconfirmedCovNotification'];
/** What peers ask of us every day, and the stack answers. */
const USUAL_REQUESTS = ['readProperty', 'readPropertyMultiple', 'reinitializeDevice'];

/** The action in place of a request's: the packet answers what a hosted device has sent by itself, or nothing at all. */
const NONE_OF_OURS = 'unknown';

/** Matches each packet that has an NPDU to its request, publishes it, and hands it to those who learn from it. */
export class BACnetPacketDecode {
    readonly failedReplies: FailedReplies;
    /**
     * requestOf asks it before it logs a reply without a request as an error.
     */
    readonly notifications = new HostedNotifications();
    private readonly readResults: ReadResults;
    /** Its sender is asked for twice. */
    private latest?: { packet: BACnetJSONPacket; sender: string | false };

    constructor(private readonly context: InboundContext) {
        // Built first, because FailedReplies takes the same instance and marks properties as
        // unavailable through it.
        this.readResults = new ReadResults(context);
        this.failedReplies = new FailedReplies(context, this.readResults);
    }

    /** One of those that come by the thousand: in a scan, for background reads, and by subscriptions overnight. */
    IsBulk(packet: BACnetJSONPacket): boolean {
        const { scanLog, inFlight } = this.context;
        const invokeId = GetOriginalInvokeId(packet);
        // Without an invoke ID there is no request to look up, so the packet itself decides: an
        // I-Am counts only while a scan runs, a COV notification at any time.
        if (invokeId === null)
            return (
                (scanLog.isScanning && IAmOf(packet) !== undefined) ||
                COV_NOTIFICATIONS.includes(ServiceOf(packet.BACnetPacket) ?? '')
            );
        const sender = this.senderOf(packet);
        // With no request in flight, IsBulkTask gets an empty task in place of undefined.
        return sender !== false && IsBulkTask(inFlight.peek(sender, invokeId) ?? {});
    }

    Decode(packet: BACnetJSONPacket, frame: LinkFrame, rawBytes: string): void {
        const sender = this.senderOf(packet);
        if (!sender)
            return logger.error(
                `Could not extract network key from BACnet JSON packet. packet: ${summarizePacketForLog(packet)}`,
            );
        // Called once per packet: the lookup may note a repeated reply as seen, so a second call
        // could give another result.
        const request = this.requestOf(packet, sender);
        // Ahead of the return below, so that a repeated reply also counts as word from this
        // sender.
        this.context.covSubscriptions.NoteHeard(sender, request);
        if (!request) return;
        // The request's own key comes first; the sender's stands in when the request is empty, as
        // for an I-Am.
        const networkKey = request.parameters?.networkKey ?? sender;
        const packetType = GetPacketType(packet);
        // Ahead of the check for NONE_OF_OURS, so those packets are still published and counted
        // though none of the hand-offs sees them.
        this.publish(packet, networkKey, request, rawBytes);
        this.count(packetType, networkKey);
        if (request.action === NONE_OF_OURS) return;

        const { procedures, covSubscriptions, discovery } = this.context;
        // Each runs in its own try, so one that throws is logged and the next still gets the
        // packet. handleReadEnded comes last, after dispatch has had the chance to queue smaller
        // reads in place of this one; ProcessOwnAbort keeps that order too.
        const handOffs = [
            () => procedures.DeliverPacket(request, packet),
            () => covSubscriptions.RecordCovReply(request, packet),
            () => this.dispatch(packet, packetType, networkKey, request, frame),
            () => discovery.handleReadEnded(request, packetType.type === 'complexACKPDU'),
        ];
        for (const handOff of handOffs) {
            try {
                handOff();
            } catch (error) {
                logger.error(
                    `Error decoding BACnet packet. Error: ${String(error)}. packet: ${summarizePacketForLog(packet, networkKey)}`,
                );
                dumpError(error);
            }
        }
    }

    private senderOf(packet: BACnetJSONPacket): string | false {
        // Compared by identity: IsBulk followed by Decode on the same object extracts the key
        // once, and a result of false is kept as well. A packet changed in place would still get
        // its old key.
        if (this.latest?.packet !== packet) this.latest = { packet, sender: ExtractNetworkKeyFromBACnetJSONPacket(packet) };
        return this.latest.sender;
    }

    /** Undefined for the copy of a reply that has been taken already. */
    private requestOf(packet: BACnetJSONPacket, sender: string): RequestData | undefined {
        const { inFlight, ownDevice } = this.context;
        const originalInvokeId = GetOriginalInvokeId(packet);
        // An empty object rather than undefined: Decode goes on to publish and dispatch, and finds
        // neither an action nor _meta in it.
        if (originalInvokeId === null) return {};
        // A virtual device numbers its requests by itself: a request of ours may be out under the same number.
        const isToVirtualDevice = Number(packet.BACnetPacket.NPDU?.DestinationNetwork) === ownDevice.VirtualNetwork();
        const reply = { service: ServiceOf(packet.BACnetPacket), isError: packet.BACnetPacket.ErrorPDU !== undefined };
        // For a virtual device the lookup is skipped, not just ignored, so a request of ours with
        // that number stays in flight for its own reply.
        const request = !isToVirtualDevice && inFlight.get(sender, originalInvokeId, reply);
        if (request) return request;
        if (isToVirtualDevice || this.notifications.isAnswered(sender, originalInvokeId)) return { action: NONE_OF_OURS };

        const which = `networkKey=${sender}${BuildComplexAckCorrelationSummary(packet, sender, originalInvokeId)}`;
        // Looked at before the expired ones: a request that has had its reply must not be served
        // again by a copy.
        const consumed = inFlight.getRecentlyConsumed(sender, originalInvokeId);
        if (consumed) {
            const when = `after request context was already consumed. ${which}, consumedAgeSeconds=${consumed.retainedAgeSeconds}`;
            // The payload hash tells copies apart: the first replay with a given content is logged
            // at debug level, the same content again as a warning.
            const isFirstCopy = inFlight.consumeRecentlyConsumedReplay(
                sender,
                originalInvokeId,
                BuildComplexAckPayloadHash(packet),
            );
            if (isFirstCopy) logger.debug(`Ignoring ComplexAckPDU replay ${when}`);
            else logger.warn(`Ignoring duplicate ComplexAckPDU replay with the same payload hash ${when}`);
            // Decode stops on this, so the copy is neither published nor counted, and can't end a
            // read a second time.
            return undefined;
        }
        const expired = inFlight.getRecentlyExpired(sender, originalInvokeId, reply);
        if (expired) {
            logger.warn(
                `Late ComplexAckPDU arrived after the confirmed-request record expired. ${which}, expiredAgeSeconds=${expired.retainedAgeSeconds}`,
            );
            // A late reply is handled like one in time, with the full request, so its values are
            // still published and learned from.
            return expired.requestData;
        }
        logger.error(`Could not find the request for the ComplexAckPDU packet. ${which}`);
        // The action ends Decode after publishing and counting; the key and invoke ID go out with
        // the packet in place of a real request's parameters.
        return { action: NONE_OF_OURS, parameters: { networkKey: sender, originalInvokeId } };
    }

    private publish(packet: BACnetJSONPacket, networkKey: string, request: RequestData, rawBytes: string): void {
        const { messenger, diagnostics, clock } = this.context;
        const requestId = request.parameters?._meta?.requestId;
        // One object serves both diagnostics and messenger. requestId is left out altogether when
        // the request has none, rather than sent as undefined.
        const answer = {
            requestData: WithMaskedPassword(request),
            ...(requestId && { requestId }),
            timeStamp: TimeStampOf(clock),
            frame: {
                connectionString: ConnectionOf(packet),
                networkType: packet.BACnetPacket._networkType as string | number,
                rawBytes,
            },
        };
        diagnostics.recordDecodeResult([packet, answer]);
        logger.debug(() => `ReceivedPacketAsJSON: ${summarizePacketForLog(packet, networkKey)}`);
        messenger.ReceivedPacketAsJSON(networkKey as `/${string}`, packet, answer);
    }

    private count({ type }: PacketType, networkKey: string): void {
        if (type === 'unknown') return;
        // A complexACKPDU counts under BACnetService, complexACKPDU, Recv, and a second time with
        // NetworkKey: and the device's key in front. When the key yields no device, only the total
        // goes up.
        const path = ['BACnetService', type, 'Recv'];
        const device = networkKeyDecoder.GetDeviceNetworkKey(networkKey);
        this.context.messenger.StatsIncrement(path);
        if (device) this.context.messenger.StatsIncrement([`NetworkKey:${device}`, ...path]);
    }

    private dispatch(
        packet: BACnetJSONPacket,
        { type, serviceChoice }: PacketType,
        networkKey: string,
        request: RequestData,
        frame: LinkFrame,
    ): void {
        const { readResults, failedReplies } = this;
        const rejection = RouterRejectionOf(packet);
        // Router messages are settled first and return at once, because they are told by their
        // content and not by the PDU type that the switch below goes by.
        if (rejection) return this.context.inFlight.noteRejection(rejection);
        const networks = RoutedNetworksOf(packet.BACnetPacket);
        if (networks) return this.context.ownDevice.ReportRouter(networks, networkKey);
        const meta = request.parameters?._meta;
        // Ahead of the switch, since confirmed and unconfirmed notifications arrive under
        // different PDU types.
        if (COV_NOTIFICATIONS.includes(serviceChoice)) this.context.covSubscriptions.RecordCovNotification(packet, networkKey);
        switch (type) {
            case 'unconfirmedRequestPDU':
                if (serviceChoice === 'iAm') readResults.ProcessIAm(packet, networkKey);
                return;
            case 'complexACKPDU': {
                // A frame that answers no request of ours names no device, and must not cost thousands of reads.
                if (!meta) return;
                if (serviceChoice === 'readProperty') readResults.ProcessReadProperty(packet, networkKey, meta);
                if (serviceChoice === 'readPropertyMultiple') readResults.ProcessReadPropertyMultiple(packet, networkKey, meta);
                // Set where the read is a step in reading a whole object; other reads are done
                // once their values are processed.
                if (!meta.objectRead) return;
                const results = PropertyResultsOf(packet.BACnetPacket);
                // The values that did arrive have been processed above, so reading in parts adds
                // to them. Discovery hears the answer to 'all' only when it is complete, so the
                // list of properties it gets isn't cut short.
                if (IsIncompleteAnswer(meta.objectRead, results, frame)) failedReplies.readInParts(request);
                else if (meta.objectRead === 'all') {
                    const given = results.map(({ property }) => property);
                    this.context.discovery.handleAnswerToAll(networkKey, given, meta);
                }
                return;
            }
            case 'errorPDU':
                // Gets the whole request, not just its _meta: smaller reads or the notice to the
                // user are made from it.
                return failedReplies.ProcessErrorPDU(packet, networkKey, request);
            case 'abortPDU':
                // A peer has ended its own request to a hosted device.
                if (!request.action) return;
                return failedReplies.ProcessAbortPDU(packet, networkKey, request);
            case 'rejectPDU':
                return failedReplies.ProcessRejectPDU(packet, networkKey, request);
            case 'simpleACKPDU':
                // There is no result to read, and procedures and subscriptions have had the packet
                // already.
                return;
            default:
                // Requests from peers end up here too; the daily ones pass without a log line.
                if (USUAL_REQUESTS.includes(serviceChoice)) return;
                logger.debug(`Unknown packet type: ${type}. packet: ${summarizePacketForLog(packet, networkKey)}`);
        }
    }
}
