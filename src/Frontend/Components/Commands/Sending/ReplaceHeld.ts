import { IsUnsent } from '../../../../Common/Outcomes';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import type { CommandForm } from '../../../Common/Commands';
import { IsSameStation } from '../Results/AutoRead';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { AsTaken, DescribeChanges, HoldsChanges, HoldsGone, ValueLines } from './HeldValue';

/** A page shows what was read some time ago. Before it replaces that on the device, the same is read again. */

const HELD_REFERENCE = 'ReadHeldValue';

export const HELD_CHANGED = 'Nothing was sent: the device holds something else by now, which this would replace.';
export const HELD_UNSHOWN =
    'Nothing was sent: the device holds something else by now, which this would replace and this page has no fields for.';
export const HELD_UNKNOWN =
    "Nothing was sent: the device didn't say what it holds now, and somebody may have changed it since this page was filled in.";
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

const mayHaveArrived = ({ changes, outcome, reply }: CommandResultEntry) => !changes && !IsUnsent(outcome) && !reply?.explanation;

/**
 * What the form would undo on the device, which holds `held`: none when the page knows of that state, or its user has merged it by
 * hand. `others`: what the page has sent there before, the latest first.
 */
export function ChangesLeftOut(
    commandName: string,
    parameters: CommandForm,
    held: readonly string[],
    { filledFrom, others }: { filledFrom: CommandForm; others: readonly CommandResultEntry[] },
): string[] {
    const form = ValueLines(commandName, parameters);
    const own = others.filter(mayHaveArrived);
    const filled: Partial<CommandResultEntry> = { formParameters: filledFrom };
    const states = [...own, filled].map(({ formParameters = {}, taken }) => {
        const written = ValueLines(commandName, formParameters);
        return { written, taken: taken ?? written };
    });
    const changes = states.flatMap(({ taken, written }) => [taken, written].map(lines => DescribeChanges(lines, held)));
    // Of the writes since the last answered one nobody knows which have arrived: the form has to fit whichever has.
    const lastAnswered = own.findIndex(({ reply }) => reply);
    const latest = lastAnswered < 0 ? states : states.slice(0, lastAnswered + 1);
    const isMerged = latest.every(({ taken, written }) => HoldsChanges(AsTaken(form, written, taken), taken, held));
    const isKnown = isMerged || changes.some(({ length }) => length === 0);

    // What was entered after a write was held back may have gone again, and then even a state from before is news.
    const heldBack = own[0] ? others.slice(0, others.indexOf(own[0])) : others;
    const withdrawn = heldBack.find(({ seen }) => seen && HoldsGone(form, seen, held))?.seen;
    if (!withdrawn) return isKnown ? [] : changes[0]!;
    const since = DescribeChanges(withdrawn, held);
    return [...since, ...changes[0]!.filter(line => !since.includes(line))];
}
