import type { BACnetJSONPacket } from '../../Common/Packet';
import { DestinationOf, ErrorOf, TextOf } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { TimeStampOf } from '../contracts';
import { OBJECT_LIST_INDEX_PHASE } from '../discovery/ObjectListWalks';
import { TaskForLog, WithMaskedPassword } from '../requests/maskPassword';
import { logger, truncateForLog } from './DecodeLog';
import type { InboundContext } from './InboundContext';
import { ConnectionOf, IsServerAbort } from './PacketFacts';
import type { ReadResults } from './ReadResults';
import {
    BuildWritePropertyMultipleFailureBreakdown,
    ExtractFirstFailedWriteAttempt,
    UsesArrayIndex,
} from '../../Common/WriteFailures';

const OWN_ABORT_EXPLANATION =
    "This Brindor couldn't decode the device's reply, so its BACnet stack aborted it. The device may have sent a vendor-proprietary property the stack can't read yet.";

/** With these reasons a device may be saying that the answer is too large for it. */
const refusals = {
    ProcessAbortPDU: { field: 'abortReason', tooLarge: ['segmentationNotSupported', 'bufferOverflow', 'apduTooLong'] },
    ProcessRejectPDU: { field: 'rejectReason', tooLarge: ['bufferOverflow', 'other'] },
};

const BUSY = ['busy', 'deviceBusy'];
const OUT_OF_RESOURCES = ['outOfResources', 'abortOutOfResources', 'outOfMemory'];

/**
 * Whether the device has too much to do, so that forty reads in place of one would only make it worse. Short of resources it may
 * be for the size of an answer alone: that is believed once the short Property_List fails in the same way.
 */
function isOverloaded(reason = '', { parameters }: RequestData): boolean {
    return BUSY.includes(reason) || (OUT_OF_RESOURCES.includes(reason) && parameters?._meta?.objectRead === 'property-list');
}

const codeOf = ({ BACnetPacket }: BACnetJSONPacket) => TextOf(ErrorOf(BACnetPacket), 'ErrorCode');

/** The request with the fate of each of its elements, where the Error tells it. */
function withWriteResults(packet: BACnetJSONPacket, networkKey: string, request: RequestData): RequestData {
    const { parameters } = request;
    if (!parameters?._meta?.writePropertyMultiple) return request;
    const pointer = ExtractFirstFailedWriteAttempt(packet);
    const writeResults = pointer && BuildWritePropertyMultipleFailureBreakdown(parameters.properties, pointer);
    if (!writeResults) {
        logger.warn(
            `ProcessErrorPDU: WritePropertyMultiple Error could not be attributed to a specific property (firstFailedWriteAttempt missing or did not match the batch) -- surfacing as an opaque batch failure. networkKey=${networkKey}`,
        );
        return request;
    }
    const breakdown = JSON.stringify(writeResults, ['index', 'status']);
    logger.error(`ProcessErrorPDU: WritePropertyMultiple partial failure. networkKey=${networkKey}, breakdown=${breakdown}`);
    return { ...request, parameters: { ...parameters, _meta: { ...parameters._meta, writeResults } } };
}

/** The user is told of an Error, an Abort or a Reject, unless smaller reads can take the place of the refused one. */
export class FailedReplies {
    constructor(
        private readonly context: InboundContext,
        private readonly readResults: ReadResults,
    ) {}

    ProcessErrorPDU(packet: BACnetJSONPacket, networkKey: string, request: RequestData): void {
        if (request.parameters?._meta?.discoveryPhase === OBJECT_LIST_INDEX_PHASE && codeOf(packet) === 'invalidArrayIndex') {
            const explanation = this.context.discovery.handleEndOfObjectList(request);
            if (explanation) this.EmitConfirmedRequestErrorNotification(packet, networkKey, request, explanation);
            return;
        }
        const service = packet.BACnetPacket.ErrorPDU?._errorChoice;
        const shown = service === 'writePropertyMultiple' ? withWriteResults(packet, networkKey, request) : request;
        if (!this.isReadAnotherWay(packet, request)) this.EmitConfirmedRequestErrorNotification(packet, networkKey, shown);

        const read = service === 'readProperty' && request.parameters?.properties?.[0];
        if (!read || UsesArrayIndex(read)) return;
        const object = { type: Number(read.objectType), instance: Number(read.objectInstance) };
        this.readResults.MarkDiscoveryPropertyUnavailable(
            networkKey,
            object,
            Number(read.propertyIdentifier),
            ErrorOf(packet.BACnetPacket),
        );
    }

    ProcessAbortPDU(packet: BACnetJSONPacket, networkKey: string, request: RequestData): void {
        this.takeRefusal('ProcessAbortPDU', packet.BACnetPacket.AbortPDU?._abortReason, packet, networkKey, request);
    }

    ProcessRejectPDU(packet: BACnetJSONPacket, networkKey: string, request: RequestData): void {
        this.takeRefusal('ProcessRejectPDU', packet.BACnetPacket.RejectPDU?._rejectReason, packet, networkKey, request);
    }

    /** Our own stack has given up on a reply: its request ends now, not at its timeout. Answers how many reads replace it. */
    ProcessOwnAbort(packet: BACnetJSONPacket): number {
        const { inFlight, messenger, procedures, covSubscriptions, discovery, clock } = this.context;
        const abort = packet.BACnetPacket.AbortPDU;
        const invokeId = abort?._originalInvokeId;
        const connection = ConnectionOf(packet);
        if (IsServerAbort(abort) || invokeId === undefined || !connection) return 0;
        const request = inFlight.takeByConnection(connection, invokeId, DestinationOf(packet.BACnetPacket));
        if (!request) {
            logger.debug(`ProcessOwnAbort: no pending request for invoke ID ${invokeId} at ${connection}; not ours.`);
            return 0;
        }
        const { networkKey, _meta } = request.parameters;
        logger.warn(
            `This Brindor's BACnet stack aborted the reply to its request (invoke ID ${invokeId}, ${networkKey}, reason ${abort?._abortReason ?? ''}): the reply couldn't be decoded. Request: ${truncateForLog(TaskForLog(request))}`,
        );
        const queued = this.readInParts(request);
        if (queued > 0) logger.info(`ProcessOwnAbort: read again one property at a time (${queued} fallback read(s) queued).`);
        else this.EmitConfirmedRequestErrorNotification(packet, networkKey, request, OWN_ABORT_EXPLANATION);

        // Neither a reply nor a timeout will end their wait.
        if (_meta?.requestId) {
            const { action } = request;
            messenger.CommandResult({
                requestId: _meta.requestId,
                ok: false,
                outcome: 'unreadable',
                reason: OWN_ABORT_EXPLANATION,
                action,
                timeStamp: TimeStampOf(clock),
            });
        }
        discovery.handleReadEnded(request, false);
        procedures.DeliverPacket(request, packet);
        covSubscriptions.RecordCovReply(request, packet);
        return queued;
    }

    /** Answers how many smaller reads take the place of this one. */
    readInParts(request: RequestData): number {
        return this.context.discovery.handleSegmentationNotSupportedAbort(request, request.parameters?._meta);
    }

    private takeRefusal(
        operation: keyof typeof refusals,
        reason: string | undefined,
        packet: BACnetJSONPacket,
        networkKey: string,
        request: RequestData,
    ): void {
        const { field, tooLarge } = refusals[operation];
        // However else a device refuses a step of reading a whole object, it may still answer the smaller ones.
        if (tooLarge.includes(reason ?? '') || (request.parameters?._meta?.objectRead && !isOverloaded(reason, request))) {
            const queued = this.readInParts(request);
            if (queued > 0)
                return logger.debug(`${operation}: Segmentation fallback queued (${queued}) - suppressing user notification.`);
            logger.debug(`${operation}: No segmentation fallback queued. requestData=${TaskForLog(request)}`);
        } else logger.debug(`${operation}: No fallback for ${field}=${reason}`);
        this.EmitConfirmedRequestErrorNotification(packet, networkKey, request);
    }

    /** Whether the reading of a whole object goes on regardless of this Error. */
    private isReadAnotherWay(packet: BACnetJSONPacket, request: RequestData): boolean {
        const step = request.parameters?._meta?.objectRead;
        const code = codeOf(packet);
        if (!step || code === 'unknownObject' || isOverloaded(code, request)) return false;
        return this.readInParts(request) > 0 || (step === 'standard-property' && code === 'unknownProperty');
    }

    private EmitConfirmedRequestErrorNotification(
        payload: BACnetJSONPacket,
        networkKey: string,
        request: RequestData,
        explanation?: string,
    ): void {
        const { messenger, clock } = this.context;
        messenger.SendBACnetError({
            payload,
            requestData: WithMaskedPassword(request),
            networkKey,
            explanation,
            timeStamp: TimeStampOf(clock),
        });
    }
}
