import type { TaskParameters } from '../../../../Common/Tasks';
import { IsChecked, type CommandDefinition, type CommandForm } from '../../../Common/Commands';
import { StateOf } from '../../../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import { BuildPayload } from './CommandSending';
import { ValueLines } from './HeldValue';
import { OfLastPress } from './LastPress';
import { IsSameTarget } from './ReplaceHeld';

const MAY_STAY = "What you added before may be there already: look at the object's page before you add it again.";
const STAYS = "What you added before stays, and this comes beside it. To correct that, use the object's page.";

const adds = ({ name }: CommandDefinition, form: CommandForm | undefined) =>
    name === 'SendAddListElement' || IsChecked(form?.enlargeArray);

/** The place of a new element is known only once the device has told its size. */
const propertyOf = (parameters: TaskParameters) => ({ ...parameters, propertyArrayIndex: 0 });

/** A correction and the next holiday look alike: only who typed them knows whether the device is to hold both. */
export function DescribeAddedBefore(page: CommandDefinition, form: CommandForm, entries: readonly CommandResultEntry[]): string {
    if (!adds(page, form)) return '';
    const mayStand = entries.filter(entry => {
        const { isDone = true } = StateOf(entry);
        // Of one that is done in part only its room is there.
        return adds(page, entry.formParameters) && !entry.isOfFormerNetwork && (isDone === true || isDone === 'perhaps');
    });
    if (mayStand.length === 0) return '';
    const target = propertyOf(BuildPayload(page.name, form).parameters as TaskParameters);
    const latest = OfLastPress(mayStand.filter(({ payload }) => IsSameTarget(propertyOf(payload), target)));
    if (latest && StateOf(latest).isDone === 'perhaps') return MAY_STAY;
    const linesOf = (parameters: CommandForm = {}) => ValueLines(page.name, parameters).join('\n');
    return latest && linesOf(latest.formParameters) !== linesOf(form) ? STAYS : '';
}
