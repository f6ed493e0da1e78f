import { GetActionClassification, IsChange } from '../../Common/ActionClassification';
import { HasFailed, IsUnsent, type Outcome } from '../../Common/Outcomes';
import type { BACnetJSONPacket, PacketNode } from '../../Common/Packet';
import type { RunningProcedure } from '../../Common/ProcedureWords';
import type { CommandResult, PropertyElement } from '../../Common/Tasks';
import { BuildWritePropertyMultipleFailureBreakdown, ExtractFirstFailedWriteAttempt } from '../../Common/WriteFailures';
import { PROPERTY } from '../../Enumerations/Identifiers';
import type { CommandResultEntry, ReadValue, ReplyDetail, ReplyRow } from '../Components/Commands/Results/CommandResultEntry';
import { IsWriteAction } from './Commands/WriteActions';
import { ElementIdentity, PropertyIdentity } from './Values/Elements';
import { LOWEST_PRIORITY, OutrankedBy } from './Values/Priorities';
import { EndText, StepText } from './Wording/ProcedureTexts';
import { IsOpen, NameOfProcedure, type StateName } from './Wording/RequestStates';

/**
 * What has become of one value of a request, or of the request itself where it has no list of them. Nothing outside this file
 * changes one: there is a function for each thing that can happen to a request.
 */
export interface Fate {
    readonly state: StateName;
    /** The latest to this value: the values of a list may travel one by one. */
    readonly reply?: ReplyDetail;
}

type Facts = Pick<CommandResultEntry, 'requestId' | 'commandName' | 'action' | 'payload'> & Partial<CommandResultEntry>;

/** `facts`: what is known of a request before it goes out. */
export const NewRequest = (facts: Facts, state: StateName = 'sending'): CommandResultEntry => ({
    sentAt: new Date().toISOString(),
    fates: (facts.payload.properties ?? [undefined]).map(() => ({ state })),
    ...facts,
});

function stateAfter(outcome: Outcome, { action }: CommandResultEntry): StateName {
    if (IsUnsent(outcome)) return GetActionClassification(action).kind === 'local-maintenance' ? 'failed' : 'notSent';
    // An answer that can't be read may be a yes.
    return outcome === 'undelivered' || (outcome === 'unreadable' && !IsChange({ action })) ? 'failed' : 'unanswered';
}

/** The client's word: it has gone out, or why no answer will come. What a device has answered stands. */
export function TakeResult(entry: CommandResultEntry, { ok, outcome, invokeId, reason, timeStamp }: CommandResult): void {
    const { fates, replies, isListening } = entry;
    if (!ok) {
        const state = stateAfter(outcome, entry);
        // Of values that travel one by one an earlier may have left, though this one hasn't.
        const left = fates.map(fate => (fate.reply || fate.state === 'unanswered' ? fate : { state }));
        return void Object.assign(entry, { fates: left, outcome, reason, isListening: false, isProcedure: undefined });
    }
    // The resend of one value doesn't undo the failure of another, and the first word of a procedure may come before this.
    if (HasFailed(entry) || entry.isProcedure) return;
    const isAnswered = invokeId === undefined && (!isListening || replies);
    const out = fates.map(fate => (fate.state === 'sending' ? { state: isAnswered ? 'sent' : 'awaited' } : fate));
    Object.assign(entry, { fates: out, outcome, invokeId, reason, resolvedAt: timeStamp });
}

/**
 * What a refusal says of each value of its request: several may have travelled together, and a device writes in order until one
 * fails. Where it doesn't say which, any may be written.
 */
export function RefusedValues(properties: PropertyElement[], { BACnetPacket: packet, ...rest }: BACnetJSONPacket): StateName[] {
    if (properties.length < 2 || packet.RejectPDU) return properties.map(() => 'refused');
    const pointer = ExtractFirstFailedWriteAttempt({ BACnetPacket: packet, ...rest });
    const results = pointer && BuildWritePropertyMultipleFailureBreakdown(properties, pointer);
    const states = { success: 'sent', failed: 'refused', 'not-attempted': 'untouched' } as const;
    return properties.map((_, at) => (results ? states[results[at]!.status] : 'partlyWritten'));
}

const sameValue = (one: PropertyElement, other: PropertyElement) =>
    ElementIdentity(one) === ElementIdentity(other) && one.priority === other.priority && one.value === other.value;

/** A device's answer. `asked`: the values that it is for, where it isn't for all; one that was answered before gets it anew. */
export function TakeReply(entry: CommandResultEntry, reply: ReplyDetail, asked?: PropertyElement[]): void {
    const values = entry.payload.properties ?? [];
    const places: number[] = [];
    for (const value of asked ?? values) {
        const equal = values.flatMap((other, at) => (sameValue(other, value) && !places.includes(at) ? at : []));
        const place = equal.find(at => !entry.fates[at]?.reply) ?? equal[0];
        if (place !== undefined) places.push(place);
    }
    // A request without a list has one fate. The reads that stand in for a refused "all" name properties that the list doesn't.
    const answered = places.length > 0 ? places : entry.fates.map((_, at) => at);
    const isList = IsWriteAction(entry.action) && places.length > 1;
    const refused =
        reply.explanation && isList
            ? RefusedValues(
                  places.map(at => values[at]!),
                  reply.decoded,
              )
            : [];
    const fates = [...entry.fates];
    answered.forEach((place, at) => {
        fates[place] = { state: refused[at] ?? (reply.explanation ? 'refused' : 'sent'), reply };
    });
    const all = fates.map(fate => fate.reply);
    const decisive = all.find(one => one?.explanation) ?? (all.every(Boolean) ? reply : undefined);
    // What was read before it says nothing of what it has led to.
    Object.assign(entry, { fates, reply: decisive, resolvedAt: reply.receivedAt, readBack: undefined, outranked: undefined });
    if (entry.outcome !== 'unanswered' || !all.every(Boolean)) return;
    Object.assign(entry, { outcome: 'sent', reason: undefined, isLate: true });
}

/** One answer to a broadcast; each device gives its own. */
export function TakeRow(entry: CommandResultEntry, row: ReplyRow): void {
    const { replies = [] } = entry;
    if (!replies.some(({ key }) => key === row.key)) entry.replies = [...replies, row];
}

/** Of requests whose answers carry nothing that ties them to one: the time for them is over. */
export function HearNothing(entry: CommandResultEntry): void {
    const isHeard = entry.reply ?? entry.replies?.length;
    const fates: Fate[] = isHeard || HasFailed(entry) ? entry.fates.slice() : [{ state: 'unanswered' }];
    Object.assign(entry, { fates, isListening: false });
}

/** What goes on before it can be sent. */
export const TellStep = (entry: CommandResultEntry, step: string): void => void Object.assign(entry, { step });

export interface EarlyEnd {
    reason: string;
    /** What has become of it, where that is more than its last word says. */
    state?: StateName;
    changes?: string[];
}

/** Its sender has given it up, or knows more of its end than the client. */
export function EndEarly(entry: CommandResultEntry, { reason, state, changes }: EarlyEnd): void {
    const fates = entry.fates.map(fate => (state ? { ...fate, state } : fate));
    Object.assign(entry, { fates, reason, changes });
}

/** What a backup, a restore, a file transfer or a change of certificates says of itself. It goes on past the result of its start. */
export function TakeProcedure(entry: CommandResultEntry, message: RunningProcedure): void {
    const state = NameOfProcedure(message);
    Object.assign(entry, {
        fates: [{ state }],
        outcome: 'sent',
        isProcedure: true,
        progress: ('event' in message && message.event?.progress) || entry.progress,
        step: StepText(message),
        reason: IsOpen(state) ? undefined : EndText(message),
    });
}

/** A read that went out before it says nothing of what it has led to. */
const isAskedBefore = ({ resolvedAt, sentAt }: CommandResultEntry, askedAt: string) => askedAt < (resolvedAt ?? sentAt);

/** What a device was found to hold, in answer to a read that went out at `askedAt`. The newest word on each value counts. */
export function TakeRead(entry: CommandResultEntry, read: ReadValue, askedAt: string): void {
    if (isAskedBefore(entry, askedAt)) return;
    const values = [...(entry.readBack ?? [])];
    const place = values.findIndex(({ element }) => ElementIdentity(element) === ElementIdentity(read.element));
    const changed = values[place] && values[place].value !== read.value;
    values.splice(place < 0 ? values.length : place, 1, read);
    // Another value may have another commander.
    const outranked = changed ? { ...entry.outranked, [PropertyIdentity(read.element)]: undefined } : entry.outranked;
    Object.assign(entry, { readBack: values, outranked });
}

/** The Priority_Array of an object tells whether what was written to its Present_Value has taken effect. */
export function TakePriorityArray(entry: CommandResultEntry, element: PropertyElement, array: PacketNode, askedAt: string): void {
    const presentValue = PropertyIdentity({ ...element, propertyIdentifier: PROPERTY.PRESENT_VALUE });
    const written = entry.payload.properties?.filter(value => PropertyIdentity(value) === presentValue) ?? [];
    if (written.length === 0 || isAskedBefore(entry, askedAt)) return;
    const priorities = written.map(({ usePriority, priority }) => (usePriority ? Number(priority) : LOWEST_PRIORITY));
    entry.outranked = { ...entry.outranked, [presentValue]: OutrankedBy(array, Math.min(...priorities)) };
}

/** A later request has set these properties, or may have: what is read of them says nothing of this one any more. */
export function LoseRead(entry: CommandResultEntry, properties: ReadonlySet<string>): void {
    if (!entry.readBack?.some(({ element }) => properties.has(PropertyIdentity(element)))) return;
    entry.readBack = entry.readBack.filter(({ element }) => !properties.has(PropertyIdentity(element)));
}
