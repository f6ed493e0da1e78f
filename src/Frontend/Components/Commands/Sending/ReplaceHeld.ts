import { IsUnsent } from '../../../../Common/Outcomes';
import type { PacketNode } from '../../../../Common/Packet';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import type { CommandForm } from '../../../Common/Commands';
import { IsSameStation } from '../Results/AutoRead';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { AsTaken, DescribeChanges, HeldLines, HoldsChanges, HoldsGone, IsUnset, ValueLines, Without } from './HeldValue';

/**
 * A page that was filled in from a device replaces only what its user knows of, there and wherever else it is sent to. So what stands
 * at its target is read first.
 */

const HELD_REFERENCE = 'ReadHeldValue';

/** Why a write is held back, where its user has known a state of the target, and where none. */
const HELD_BACK = {
    changed: {
        replaces: 'Nothing was sent: the device holds something else by now, which this would replace.',
        replacesUnshown:
            'Nothing was sent: the device holds something else by now, which this would replace and this page has no fields for.',
        unread: "Nothing was sent: the device didn't say what it holds now, and somebody may have changed it since this page was filled in.",
    },
    elsewhere: {
        replaces: 'Nothing was sent: this page was filled in from elsewhere, and would replace what the device holds here.',
        replacesUnshown:
            'Nothing was sent: this page was filled in from elsewhere, and would replace what the device holds here, which it has no fields for.',
        unread: "Nothing was sent: this page was filled in from elsewhere, and the device didn't say what that would replace here.",
    },
};
export const NETWORK_LEFT = 'Nothing was sent: the network was left before the device had said what it holds now.';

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
export const IsHeldRead = ({ payload }: CommandResultEntry): boolean => payload._meta?.reference === HELD_REFERENCE;

export const IsSameTarget = (one: TaskParameters, other: TaskParameters): boolean =>
    IsSameStation(one.networkKey, other.networkKey) && JSON.stringify(elementOf(one)) === JSON.stringify(elementOf(other));

const mayHaveArrived = ({ changes, isPreparing, outcome, reply }: CommandResultEntry) =>
    !changes && !isPreparing && !IsUnsent(outcome) && !reply?.explanation;

/** What the page has had to do with its target. */
interface Dealings {
    /** What it was filled in with, if that came from there. */
    filledFrom?: CommandForm;
    /** What it has sent there before, the latest first. */
    others: readonly CommandResultEntry[];
}

/** Then only what differs from that state is news, else all that the target holds. */
const hasKnownState = ({ filledFrom, others }: Dealings): boolean =>
    Boolean(filledFrom) || others.some(entry => mayHaveArrived(entry) && entry.reply);

/**
 * What the form would undo on the device, which holds `held`: none when its user knows of that state, since "Edit" has shown it, or he
 * has written it or agreed to replace it, and none when he has merged it by hand.
 */
function changesLeftOut(commandName: string, parameters: CommandForm, held: readonly string[], dealings: Dealings): string[] {
    const { filledFrom, others } = dealings;
    const form = ValueLines(commandName, parameters);
    const own = others.filter(mayHaveArrived);
    const filled: Partial<CommandResultEntry>[] = filledFrom ? [{ formParameters: filledFrom }] : [];
    const states = [...own, ...filled].map(({ formParameters = {}, taken }) => {
        const written = ValueLines(commandName, formParameters);
        return { written, taken: taken ?? written };
    });
    const lastAnswered = own.findIndex(({ reply }) => reply);
    // What an answered write has replaced is there again only if somebody has put it back.
    const pending = lastAnswered < 0 ? others : others.slice(0, others.indexOf(own[lastAnswered]!));
    const agreed = pending.flatMap(({ changes, seen }) => (!changes && seen ? [seen] : []));
    const known = [form, ...agreed, ...states.flatMap(({ taken, written }) => [taken, written])];

    let news = DescribeChanges([], Without(held, form));
    let isMerged = news.length === 0;
    if (hasKnownState(dealings)) {
        // Of the writes since the last answered one nobody knows which have arrived: the form has to fit whichever has.
        const latest = lastAnswered < 0 ? states : states.slice(0, lastAnswered + 1);
        news = DescribeChanges(states[0]!.taken, held);
        isMerged = latest.every(({ taken, written }) => HoldsChanges(AsTaken(form, written, taken), taken, held));
    }
    const isKnown = isMerged || known.some(lines => DescribeChanges(lines, held).length === 0);

    // What was entered after a write was held back may have gone again, and then even a state from before is news.
    const heldBack = own[0] ? others.slice(0, others.indexOf(own[0])) : others;
    const withdrawn = heldBack.find(({ seen }) => seen && HoldsGone(form, seen, held))?.seen;
    if (!withdrawn) return isKnown ? [] : news;
    const since = DescribeChanges(withdrawn, held);
    return [...since, ...news.filter(line => !since.includes(line))];
}

/** Of a write that is held back: why, what its user would undo, and the value as the page shows it. */
type Objection = Required<Pick<CommandResultEntry, 'reason' | 'changes'>> & Pick<CommandResultEntry, 'seen'>;

/** `held`: what the device has said of the target; none where it hasn't. */
export function ObjectionTo(
    commandName: string,
    parameters: CommandForm,
    held: PacketNode | undefined,
    dealings: Dealings,
): Objection | undefined {
    const isStateKnown = hasKnownState(dealings);
    const { replaces, replacesUnshown, unread } = HELD_BACK[isStateKnown ? 'changed' : 'elsewhere'];
    if (!held) return { reason: unread, changes: [] };
    const seen = HeldLines(commandName, held);
    if (!seen) return { reason: replacesUnshown, changes: [] };
    const changes = !isStateKnown && IsUnset(commandName, held) ? [] : changesLeftOut(commandName, parameters, seen, dealings);
    return changes.length > 0 ? { reason: replaces, changes, seen } : undefined;
}

/** Its user has agreed to replace what he has `seen`, and nothing that has come there since. */
export function ObjectionToAgreed(
    commandName: string,
    parameters: CommandForm,
    held: PacketNode | undefined,
    seen: readonly string[],
): Objection | undefined {
    const { replaces, replacesUnshown, unread } = HELD_BACK.changed;
    if (!held) return { reason: unread, changes: [] };
    const now = HeldLines(commandName, held);
    if (!now) return { reason: replacesUnshown, changes: [] };
    const changes = DescribeChanges(seen, now);
    const isLost = DescribeChanges(ValueLines(commandName, parameters), now).length > 0;
    return isLost && changes.length > 0 ? { reason: replaces, changes, seen: now } : undefined;
}
