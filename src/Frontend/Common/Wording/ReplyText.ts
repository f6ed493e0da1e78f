/*
 * Puts a device's reply into words for the results of a command. One part builds the full detail,
 * with a summary, an explanation and the decoded packet; the other gives just the name of a
 * refusal. Both tell Error, Reject and Abort apart by which PDU the packet holds.
 */
import { ErrorOf, TextOf, type BACnetJSONPacket } from '../../../Common/Packet';
import type { ActivityLogMessage } from '../../../Common/Records/Replies';
import type { TaskParameters } from '../../../Common/Tasks';
import { StartCase } from '../../../Common/TextTransforms';
import type { ReplyDetail } from '../../Components/Commands/Results/CommandResultEntry';
import { BuildActivityLogInfo } from '../Logs/PacketInfo';
import { ErrorCodeText } from './ErrorText';
import { TranslateAbortReason, TranslateError, TranslateRejectReason } from './GetErrorTranslation';

/** What an Error, a Reject or an Abort means; empty for any other reply. */
function explain({ BACnetPacket: packet }: BACnetJSONPacket, request: TaskParameters): string {
    const error = ErrorOf(packet);
    // Only an Error is explained with the request at hand, because its meaning can depend on the
    // priority that was written at.
    if (packet.ErrorPDU) return TranslateError(TextOf(error, 'ErrorClass'), TextOf(error, 'ErrorCode'), request);
    if (packet.RejectPDU) return TranslateRejectReason(packet.RejectPDU._rejectReason);
    return packet.AbortPDU ? TranslateAbortReason(packet.AbortPDU._abortReason) : '';
}

export const DescribeReply = ({ payload, rawBytes, timeStamp }: ActivityLogMessage, request: TaskParameters): ReplyDetail => ({
    summary: BuildActivityLogInfo(payload),
    explanation: explain(payload, request),
    decoded: payload,
    rawBytes,
    receivedAt: timeStamp,
});

/** What the device itself calls its reason, such as "Write Access Denied (40)". */
export function RefusalName({ BACnetPacket: packet }: BACnetJSONPacket): string {
    // An Error goes by its code and leaves out its class. Reject and Abort carry their reason as
    // text, so no number follows; any other reply gives an empty name.
    if (packet.ErrorPDU) return ErrorCodeText(ErrorOf(packet));
    return StartCase(packet.RejectPDU?._rejectReason ?? packet.AbortPDU?._abortReason ?? '');
}
