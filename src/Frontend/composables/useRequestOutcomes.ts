/*
 * Passes request outcomes to one listener from two event streams: command results, and the BACnet
 * error replies that devices send. Results go through nearly untouched, while an error reply that
 * carries a request id is turned into a failed result with the outcome 'refused'. Its reason joins
 * two parts: why the device refused, and which properties of a write of several values were
 * refused or already written. The listener can therefore be called twice for one request id, first
 * with a success and later with the refusal.
 */
import { ErrorOf } from '../../Common/Packet';
import type { FailedReplyNotice } from '../../Common/Records/Replies';
import type { CommandResult, PropertyElement } from '../../Common/Tasks';
import { StartCase } from '../../Common/TextTransforms';
import { useChannel } from '../../PageCommon/useChannel';
import { EventNames, MessageChannels } from '../bridge';
import { IsRefusedEnlarging } from '../Common/Commands/Enlarging';
import { ExplainFailure } from '../Common/Wording/BACnetFailureDetails';
import { ErrorCodeText } from '../Common/Wording/ErrorText';
import { GetFormattedPropertyName, ObjectTypeTitle } from '../Common/Wording/PropertyNames';
import { Preview } from '../Common/Wording/Words';
import { SizeOfWrite } from '../stores/SentWrites';

function refusalName({ payload: { BACnetPacket: packet } }: FailedReplyNotice): string {
    // Reject and abort are tested first: `ErrorOf` is asked only for a packet that holds neither.
    if (packet.RejectPDU) return `The device rejected it: ${StartCase(packet.RejectPDU._rejectReason ?? '')}.`;
    if (packet.AbortPDU) return `The device aborted it: ${StartCase(packet.AbortPDU._abortReason ?? '')}.`;
    return `The device refused it: ${ErrorCodeText(ErrorOf(packet))}.`;
}

const placeOf = ({ objectType, objectInstance, propertyIdentifier }: PropertyElement) =>
    `${ObjectTypeTitle(Number(objectType))} ${objectInstance} ${GetFormattedPropertyName(propertyIdentifier) || propertyIdentifier}`;

/** Of several writes that were sent together others may be done, and override something. */
function partsText({ requestData, payload }: FailedReplyNotice): string {
    const { properties = [], _meta } = requestData.parameters ?? {};
    const results = _meta?.writeResults ?? [];
    // Results with another status yield an empty array, which `flatMap` drops, so only places with
    // the asked status reach `Preview`.
    const named = (status: string) =>
        Preview(results.flatMap(result => (result.status === status ? placeOf(result.property) : [])));
    // With the results success for A and failed for B, the text is " Refused: B. Written before
    // it: A."; without a success it ends in "Nothing was written."
    if (results.length > 1) {
        const done = named('success');
        return ` Refused: ${named('failed')}. ${done ? `Written before it: ${done}.` : 'Nothing was written.'}`;
    }
    // From here on there are no results for single values. A write of fewer than two values needs
    // no list of parts, as the refusal concerns the whole of it.
    if (SizeOfWrite(_meta?.requestId) < 2) return '';
    const [refused, ...others] = properties;
    // The write held two or more values, yet the refused request holds one, so that one can be
    // named.
    if (refused && others.length === 0) return ` Refused: ${placeOf(refused)}. The other values were sent on their own.`;
    // A rejected request was not carried out, so there is nothing to read again; after an error or
    // abort, a part may have been done.
    return payload.BACnetPacket.RejectPDU ? '' : ' Some of the values may have been written: read them again.';
}

/**
 * An explanation in the notice replaces both the refusal's name and `ExplainFailure`. The parts
 * are added either way and bring their own leading space.
 */
const refusalText = (notice: FailedReplyNotice): string =>
    (notice.explanation || `${refusalName(notice)} ${ExplainFailure(notice)}`) + partsText(notice);

/**
 * Follows the requests that carry a request id. A result says only that one went out or didn't, so a device's refusal is
 * handed on as one more, failed result: "sent" must not be the last word on it.
 */
export function useRequestOutcomes(listener: (result: CommandResult) => void): void {
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, result => {
        // A check that succeeded is kept from the listener; one that failed is still told.
        if (!result.ok || !result.isCheck) listener(result);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        // A timeout comes as a result too.
        if (typeof error === 'string' || error._synthetic || IsRefusedEnlarging(error)) return;
        const { action = '', parameters } = error.requestData;
        const requestId = parameters?._meta?.requestId;
        // Without an id the listener couldn't tell which request was refused.
        if (!requestId) return;
        listener({ requestId, ok: false, outcome: 'refused', reason: refusalText(error), action, timeStamp: error.timeStamp });
    });
}
