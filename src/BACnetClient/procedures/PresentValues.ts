/*
 * Reads an object's present value over the network and reduces it to a number. Each read registers
 * a waiter under a new reply id, queues a ReadProperty request that carries the id, then turns the
 * reply into either a value or a problem text. The ids still waiting are shared with LeaveNetwork,
 * which hands them to the waiters as lost when the link goes.
 */
import { BACnetEnumerations } from '../../Common/Host/BACnetEnumerations';
import { Member, ValueMember } from '../../Common/Packet';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import { PROPERTY } from '../../Enumerations/Identifiers';
import type { PresentValueReading, Procedures } from '../contracts';
import { DescribeReply, type ConfirmedReply } from './replies/ConfirmedReplies';
import type { ProcedureReplyWaiters } from './replies/ProcedureReplyWaiters';
import type { GetContext } from './SendNow';

const REMOTE_SOURCE_ORIGIN = 'remoteFollowSource';
/** For a read that ends without anybody telling. */
const REPLY_BACKSTOP_MS = 60_000;

const WORDS: Readonly<Record<string, number>> = { true: 1, active: 1, false: 0, inactive: 0 };

/** The number that a value stands for: a state's too, and 1 for active. */
export function ValueFromReply(reply: ConfirmedReply): number | undefined {
    const value = reply.kind === 'complexAck' ? Member(reply.ack, 'ReadPropertyAck', 'PropertyValue') : undefined;
    const member = ValueMember(value);
    if (!member || member.isList) return undefined;
    // The raw value is tried before its text, so a state that carries both a number and a name
    // yields the number. A raw "Active" is lowercased and becomes 1 through the words.
    for (const given of [member.node._value, member.node._text]) {
        const text = String(given ?? '')
            .trim()
            .toLowerCase();
        // Number('') would be 0, so an empty or absent value is made NaN here and can't pass for a
        // real zero.
        const number = WORDS[text] ?? (text === '' ? NaN : Number(text));
        if (Number.isFinite(number)) return number;
    }
    return undefined;
}

/** Through the queue, behind what the user asks for, and asked once: the next turn asks anew. */
export function CreatePresentValueReader(waiters: ProcedureReplyWaiters, context: GetContext) {
    const open = new Set<string>();
    const ReadPresentValue: Procedures['ReadPresentValue'] = async ({
        networkKey,
        objectType: typeName,
        objectInstance,
    }): Promise<PresentValueReading> => {
        const objectType = BACnetEnumerations.GetValueByName(typeName, 'BACnetObjectType');
        if (objectType === false) return { problem: `Unknown object type ${typeName}.` };
        const procedureReplyId = waiters.NewReplyId();
        // Waiting starts before the send, so that a refusal by the queue, delivered below under
        // the same id, finds its waiter.
        const waiting = waiters.WaitForReply(procedureReplyId, REPLY_BACKSTOP_MS);
        open.add(procedureReplyId);
        const isQueued = context().messenger.SendReadProperty(
            networkKey,
            [{ objectType, objectInstance, propertyIdentifier: PROPERTY.PRESENT_VALUE }],
            {
                procedureReplyId,
                priority: TASK_PRIORITY.SCAN,
                origin: REMOTE_SOURCE_ORIGIN,
                reference: `remote-follow-source:${networkKey}|${typeName}|${objectInstance}`,
                retryCount: 0,
            },
        );
        if (!isQueued) waiters.DeliverNotSent(procedureReplyId);
        const reply = await waiting;
        open.delete(procedureReplyId);
        const value = ValueFromReply(reply);
        // Compared with undefined because 0 is a valid reading.
        if (value !== undefined) return { value };
        return { problem: reply.kind === 'complexAck' ? "The answer isn't a number." : DescribeReply(reply) };
    };
    /** The requests that are out are forgotten with their link, and what follows a value soon asks the next one. */
    const LeaveNetwork = () => open.forEach(waiters.DeliverLost);
    return { ReadPresentValue, LeaveNetwork };
}
