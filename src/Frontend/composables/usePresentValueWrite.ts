import { shallowRef, watch } from 'vue';
import { Datatype } from '../../Common/Packet';
import type { PropertyNode } from '../../Common/Records/Properties';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { useChannel } from '../../PageCommon/useChannel';
import { SendBACnetAction } from '../BACnetActions/Senders';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../bridge';
import { AnsweredAt } from '../Common/Values/PropertyNodes';
import { WriteFailedText } from '../Common/Wording/WriteResultToast';
import { useRequestOutcomes } from './useRequestOutcomes';

export const PROPERTY_PRESENT_VALUE = PROPERTY.PRESENT_VALUE;

export interface PresentValueWrite {
    path: string;
    requestId: string;
    /** Without one, Null is written: the priority is released. */
    value?: { datatype: number; number: number };
    /** None for an object that isn't commandable. */
    priority?: number;
    sentText: string;
    unsentText: string;
}

/**
 * Writes one Present_Value past the commands window. `status` is the line that says what became of the last write. It asks the
 * user to refresh, and goes once `shown` has been read again.
 */
export function usePresentValueWrite(reference: string, shown: () => PropertyNode | null | undefined) {
    const status = shallowRef<{ text: string; mark: 'muted' | 'error' }>();
    let lastRequestId: string | undefined;
    /** Until the device has acknowledged the write, what is read may still be the value before it. */
    let isAcknowledged = false;

    function push({ path, requestId, value, priority }: PresentValueWrite): boolean {
        const { objectType, objectInstance } = NetworkKeyDecoder.GetNetworkObject(path);
        if (objectType === false || objectInstance === false) return false;
        const datatype = value?.datatype ?? Datatype.Null;
        const element = {
            objectType,
            objectInstance,
            propertyIdentifier: PROPERTY_PRESENT_VALUE,
            usePropertyArrayIndex: false,
            propertyArrayIndex: 0,
            dataType: datatype,
            datatype,
            value: String(value?.number ?? ''),
            usePriority: priority !== undefined,
            priority: priority ?? 0,
        };
        const parameters = { networkKey: path, properties: [element], _meta: { reference, requestId } };
        return SendBACnetAction(EventNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, parameters, reference);
    }

    function send(write: PresentValueWrite): void {
        lastRequestId = write.requestId;
        isAcknowledged = false;
        status.value = push(write) ? { text: write.sentText, mark: 'muted' } : { text: write.unsentText, mark: 'error' };
    }

    useRequestOutcomes(result => {
        if (result.requestId === lastRequestId && !result.ok) status.value = { text: WriteFailedText(result), mark: 'error' };
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, ({ requestId, payload }) => {
        if (requestId && requestId === lastRequestId && payload.BACnetPacket.SimpleAckPDU) isAcknowledged = true;
    });
    watch(
        () => AnsweredAt(shown()),
        () => {
            if (isAcknowledged && status.value?.mark === 'muted') status.value = undefined;
        },
    );

    return { status, send };
}
