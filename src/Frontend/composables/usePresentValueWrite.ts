import { onScopeDispose, shallowRef, watch } from 'vue';
import { Datatype, ListOf, NumberOf, ValueMember } from '../../Common/Packet';
import type { PropertyNode } from '../../Common/Records/Properties';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { useChannel } from '../../PageCommon/useChannel';
import { SendBACnetAction } from '../BACnetActions/Senders';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../bridge';
import { emitter } from '../Common/EventBus';
import { AnsweredAt, FirstLeaf } from '../Common/Values/PropertyNodes';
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

const ACCEPTED = 'Accepted, not shown yet.';
/** Many controllers carry a write out on their next round, and have acknowledged it before. */
const NEXT_ROUND_MS = 2000;

const slotsOf = (priorityArray: Node) =>
    ListOf(priorityArray?.PropertyValue, 'PriorityArray', 'PriorityValue').map(slot => ValueMember(slot));

/**
 * Writes one Present_Value past the commands window. `status` is the line that says what became of the last write. It goes once the
 * object has been read again and shows the write: in the Priority_Array at the priority written, without one as its Present_Value.
 * Then it may still say that a higher priority keeps the write from taking effect.
 */
export function usePresentValueWrite(reference: string, presentValue: () => Node, priorityArray: () => Node) {
    const status = shallowRef<{ text: string; mark: 'muted' | 'error' }>();
    let last: PresentValueWrite | undefined;
    let readBefore: string | undefined;
    let stage: 'sent' | 'accepted' | 'shown' = 'sent';
    let timer: ReturnType<typeof setTimeout> | undefined;

    const tell = (text: string) => (status.value = { text, mark: 'muted' });
    const decider = () => (last?.priority === undefined ? presentValue() : priorityArray());

    function isShown({ priority, value }: PresentValueWrite): boolean {
        if (AnsweredAt(decider()) === readBefore) return false;
        const held =
            priority === undefined ? { name: '', node: FirstLeaf(presentValue()) } : slotsOf(priorityArray())[priority - 1];
        return value ? NumberOf(held?.node) === value.number : held?.name === 'Null';
    }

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
        clearTimeout(timer);
        last = write;
        stage = 'sent';
        readBefore = AnsweredAt(decider());
        if (push(write)) tell(write.sentText);
        else status.value = { text: write.unsentText, mark: 'error' };
    }

    function lookAgain(): void {
        if (stage !== 'accepted' || !status.value) return;
        tell(`${ACCEPTED} Refresh to look again.`);
        emitter.emit('properties:readAgain');
    }

    useRequestOutcomes(result => {
        if (result.requestId === last?.requestId && !result.ok) status.value = { text: WriteFailedText(result), mark: 'error' };
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, ({ requestId, payload }) => {
        // The answer to a resend tells nothing new.
        if (!requestId || requestId !== last?.requestId || stage !== 'sent' || !payload.BACnetPacket.SimpleAckPDU) return;
        stage = 'accepted';
        // It may come after the timeout: then the write has not failed. Without a line the next question stands there.
        if (status.value) tell(ACCEPTED);
        timer = setTimeout(lookAgain, NEXT_ROUND_MS);
    });
    watch(
        () => [AnsweredAt(presentValue()), AnsweredAt(priorityArray())],
        () => {
            if (!last || stage === 'sent' || !status.value) return;
            if (isShown(last)) stage = 'shown';
            if (stage !== 'shown') return;
            const commanding = slotsOf(priorityArray()).findIndex(slot => (slot?.name ?? 'Null') !== 'Null') + 1;
            if (commanding > 0 && commanding < (last.priority ?? 0)) tell(`Priority ${commanding} still commands it.`);
            else status.value = undefined;
        },
    );
    onScopeDispose(() => clearTimeout(timer));

    return { status, send };
}
