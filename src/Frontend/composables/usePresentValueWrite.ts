import { shallowRef, watch } from 'vue';
import { Datatype, ListOf, ValueMember } from '../../Common/Packet';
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

type Node = PropertyNode | null | undefined;

/** The first priority in use. */
function commandingPriority(priorityArray: Node): number {
    const slots = ListOf(priorityArray?.PropertyValue, 'PriorityArray', 'PriorityValue');
    return slots.findIndex(slot => (ValueMember(slot)?.name ?? 'Null') !== 'Null') + 1;
}

/**
 * Writes one Present_Value past the commands window. `status` is the line that says what became of the last write. It asks the
 * user to refresh. Once `shown` has been read again it goes, or says that a higher priority keeps the write from taking effect.
 */
export function usePresentValueWrite(reference: string, shown: () => Node, priorityArray: () => Node) {
    const status = shallowRef<{ text: string; mark: 'muted' | 'error' }>();
    let lastRequestId: string | undefined;
    let sent: typeof status.value;
    /** A command at this priority or a higher one keeps the last write from taking effect. */
    let overriddenFrom = 0;
    let arrayReadAt: string | undefined;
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
        overriddenFrom = (write.priority ?? 0) - Number(write.value !== undefined);
        arrayReadAt = AnsweredAt(priorityArray());
        sent = { text: write.sentText, mark: 'muted' };
        status.value = push(write) ? sent : { text: write.unsentText, mark: 'error' };
    }

    useRequestOutcomes(result => {
        if (result.requestId === lastRequestId && !result.ok) status.value = { text: WriteFailedText(result), mark: 'error' };
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, ({ requestId, payload }) => {
        if (!requestId || requestId !== lastRequestId || !payload.BACnetPacket.SimpleAckPDU) return;
        isAcknowledged = true;
        // It may come after the timeout: then the write has not failed.
        if (status.value?.mark === 'error') status.value = sent;
    });
    watch(
        () => [AnsweredAt(shown()), AnsweredAt(priorityArray())],
        () => {
            if (!isAcknowledged || status.value?.mark === 'error') return;
            const priority = AnsweredAt(priorityArray()) === arrayReadAt ? 0 : commandingPriority(priorityArray());
            const isOverridden = priority > 0 && priority <= overriddenFrom;
            status.value = isOverridden ? { text: `Priority ${priority} still commands it.`, mark: 'muted' } : undefined;
        },
    );

    return { status, send };
}
