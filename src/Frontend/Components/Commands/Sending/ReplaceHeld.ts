import type { PacketNode } from '../../../../Common/Packet';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import type { CommandForm } from '../../../Common/Commands';
import { IsSameStation } from '../../../Common/Values/Elements';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { AsWritten, ChangesBeyond, HeldLines, IsSameValue, IsUnset, type Lines } from './HeldValue';

/**
 * A page that replaces a whole value changes on the device only what its user has just changed on the page. So what stands at its target
 * is read first, and a write that would change more there is held back.
 */

const HELD_REFERENCE = 'ReadHeldValue';

/** Each has to fit on the line beside Send: at most 60 characters. */
const HELD_BACK = {
    changesMore: 'This would change more there than you have just changed.',
    unshown: "The device holds something that this page can't show.",
    unread: "The device didn't say what this would replace.",
};
export const NETWORK_LEFT = 'The network was left before this could be sent.';

const elementOf = ({ objectType, objectInstance, propertyIdentifier, ...write }: TaskParameters) => ({
    objectType: Number(objectType),
    objectInstance: Number(objectInstance),
    propertyIdentifier: Number(propertyIdentifier),
    usePropertyArrayIndex: Boolean(write.usePropertyArrayIndex),
    propertyArrayIndex: Number(write.propertyArrayIndex ?? 0),
});

export const HeldReadFor = (write: TaskParameters): Task => ({
    action: 'bacnetClient:SendReadProperty',
    parameters: {
        networkKey: write.networkKey,
        properties: [elementOf(write)],
        _meta: { ...write._meta, reference: HELD_REFERENCE },
    },
});

/** The card of its write tells how it went. */
export const IsHeldRead = ({ payload }: { payload: Partial<TaskParameters> }): boolean =>
    payload._meta?.reference === HELD_REFERENCE;

export const IsSameTarget = (one: TaskParameters, other: TaskParameters): boolean =>
    IsSameStation(one.networkKey, other.networkKey) && JSON.stringify(elementOf(one)) === JSON.stringify(elementOf(other));

/** One send of such a page. */
export interface Replacement {
    requestId: string;
    commandName: string;
    form?: CommandForm;
    /** Marked with the network that it is for. */
    task: Task;
    /** The value that the form stands for. */
    written: Lines;
    /** What the page was filled in with, if that came from a device. */
    filledWith?: Lines;
    /** What the device has made of it, once it has accepted it. */
    taken?: Lines;
    /** What stood there when it was held back: sent all the same, it may replace that, until the device has accepted it. */
    seen?: Lines;
}

/** On the next network the same address may be another device's. */
export const IsSamePlace = ({ task: { parameters: one } }: Replacement, { task: { parameters: other } }: Replacement): boolean =>
    IsSameTarget(one, other) && one._meta?.sessionId === other._meta?.sessionId;

/** Of a write that is held back: why, what else it would change, and what stands there. */
type Objection = Required<Pick<CommandResultEntry, 'reason' | 'changes'>> & Pick<Replacement, 'seen'>;

/** `value`: what the device has said of the target; none where it hasn't. `earlier`: what the page has sent before, the latest first. */
export function ObjectionTo(
    sent: Replacement,
    value: PacketNode | undefined,
    earlier: readonly Replacement[],
): Objection | undefined {
    const { commandName, written, seen, filledWith } = sent;
    if (!value) return { reason: HELD_BACK.unread, changes: [] };
    const lines = HeldLines(commandName, value);
    if (!lines) return { reason: HELD_BACK.unshown, changes: [] };
    if (IsUnset(commandName, value)) return undefined;
    const accepted = earlier.find(other => other.taken && IsSamePlace(other, sent));
    const held = accepted ? AsWritten(lines, accepted.written, accepted.taken!) : lines;
    // What was changed since then counts as just changed. A device that holds what it was sent has accepted it, though it didn't say so.
    const start = earlier.find(other =>
        IsSamePlace(other, sent) ? other.taken || IsSameValue(other.written, held) : !IsSameValue(other.written, written),
    );
    const changes = ChangesBeyond(seen ?? start?.written ?? filledWith ?? written, written, held);
    return changes.length > 0 ? { reason: HELD_BACK.changesMore, changes, seen: held } : undefined;
}
