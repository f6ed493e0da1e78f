import { shallowRef, watch } from 'vue';
import { Datatype, NumberOf } from '../../Common/Packet';
import type { PropertyNode } from '../../Common/Records/Properties';
import type { PropertyElement } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { NetworkKeyDecoder } from '../bridge';
import { OutrankedBy, SlotsOf } from '../Common/Values/Priorities';
import { AnsweredAt, FirstLeaf } from '../Common/Values/PropertyNodes';
import { OutcomeText } from '../Common/Wording/RequestSentences';
import { StateOf } from '../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Components/Commands/Results/CommandResultEntry';
import type { Line } from '../Components/Renderers/LineRenderer';
import { SendFollowedWrite } from './FollowWrite';

export const PROPERTY_PRESENT_VALUE = PROPERTY.PRESENT_VALUE;

export interface PresentValueWrite {
    path: string;
    /** Without one, Null is written: the priority is released. */
    value?: { datatype: number; number: number };
    /** None for an object that isn't commandable. */
    priority?: number;
    sentText: string;
}

type Node = PropertyNode | null | undefined;

const ACCEPTED = 'Accepted, not shown yet.';

/**
 * Writes one Present_Value past the commands window. `status` is the line that says what became of the last write. It goes once the
 * object has been read again and shows the write: in the Priority_Array at the priority written, without one as its Present_Value.
 * Then it may still say that another priority keeps the write from taking effect.
 */
export function usePresentValueWrite(reference: string, presentValue: () => Node, priorityArray: () => Node) {
    const status = shallowRef<Exclude<Line, string>>();
    const request = shallowRef<CommandResultEntry>();
    let last: PresentValueWrite | undefined;
    let readBefore: string | undefined;
    let wasShown = false;

    const tell = (text: string) => (status.value = { text, mark: 'muted' });
    const state = () => request.value && StateOf(request.value);
    const decider = () => (last?.priority === undefined ? presentValue() : priorityArray());

    function isShown({ priority, value }: PresentValueWrite): boolean {
        if (AnsweredAt(decider()) === readBefore) return false;
        const held =
            priority === undefined
                ? { name: '', node: FirstLeaf(presentValue()) }
                : SlotsOf(priorityArray()?.PropertyValue)[priority - 1];
        return value ? NumberOf(held?.node) === value.number : held?.name === 'Null';
    }

    function elementOf({ path, value, priority }: PresentValueWrite): PropertyElement {
        // A key without an object gives false for both, and the client refuses the write.
        const { objectType, objectInstance } = NetworkKeyDecoder.GetNetworkObject(path);
        const datatype = value?.datatype ?? Datatype.Null;
        return {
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
        } as PropertyElement;
    }

    function send(write: PresentValueWrite): void {
        last = write;
        wasShown = false;
        readBefore = AnsweredAt(decider());
        tell(write.sentText);
        request.value = SendFollowedWrite({ networkKey: write.path, properties: [elementOf(write)] }, reference);
    }

    watch([request, () => state()?.label], ([sent]) => {
        const { isDone, tone } = state() ?? {};
        if (isDone === true) {
            // Without a line the next question stands there.
            if (status.value) tell(ACCEPTED);
        } else if (sent && isDone !== undefined) {
            const text = OutcomeText(sent);
            status.value = { text, tip: text, mark: tone === 'danger' ? 'error' : 'doubtful' };
        }
    });
    watch(
        () => [AnsweredAt(presentValue()), AnsweredAt(priorityArray())],
        () => {
            // Of one that wasn't answered the object itself may say that it has arrived.
            if (!last || !state()?.isDone || !status.value) return;
            wasShown ||= isShown(last);
            if (!wasShown) return;
            const commanding = OutrankedBy(priorityArray()?.PropertyValue, last.priority ?? 0);
            if (commanding) tell(`Priority ${commanding} still commands it.`);
            else status.value = undefined;
        },
    );

    return { status, send };
}
