import { GetFieldDefinitionsForCommand, type CommandDefinition, type CommandForm } from '../../../Common/Commands';
import { StateOf } from '../../../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Results/CommandResultEntry';
import type { CommandResultsTracker } from '../Results/useCommandResults';

/** Those of a week, an exception, a calendar or another list on a device: what takes long to type. */
function rowsOf({ name, constructedValueType, payloadAdapter }: CommandDefinition, form: CommandForm): string {
    if (!constructedValueType && payloadAdapter !== 'listElement') return '';
    const lists = GetFieldDefinitionsForCommand(name).filter(({ itemFields }) => itemFields);
    return JSON.stringify(lists.map(({ key }) => form[key]));
}

const isPreparing = ({ fates }: CommandResultEntry) => fates[0]?.state === 'preparing';

/** What its user would lose if the page went now. `opened`: what it held at first. */
export function DescribeUnsentRows(
    page: CommandDefinition,
    { form, opened }: { form: CommandForm; opened: CommandForm },
    { GetEntriesForCommand }: Pick<CommandResultsTracker, 'GetEntriesForCommand'>,
): string {
    const rows = rowsOf(page, form);
    if (rows === rowsOf(page, opened)) return '';
    const isWritten = GetEntriesForCommand(page.name).some(
        entry =>
            // What is still to be asked of the device may hold it back.
            (StateOf(entry).isDone ?? true) === true && !isPreparing(entry) && rowsOf(page, entry.formParameters ?? {}) === rows,
    );
    return isWritten ? '' : `${page.title} holds changed rows that the device hasn't accepted.`;
}
