import { FILLED_FROM, GetFieldDefinitionsForCommand, type CommandDefinition, type CommandForm } from '../../../Common/Commands';
import { isRecord } from '../../../../Common/Unknown';
import type { CommandResultsTracker } from '../Results/useCommandResults';

/** Those of a week, an exception or a calendar: what takes long to type. */
function rowsOf({ name, constructedValueType }: CommandDefinition, form: CommandForm): string {
    if (!constructedValueType) return '';
    const lists = GetFieldDefinitionsForCommand(name).filter(({ itemFields }) => itemFields);
    return JSON.stringify(lists.map(({ key }) => form[key]));
}

/** What its user would lose if the page went now. `start`: what it held before anybody gave it anything. */
export function DescribeUnsentRows(
    page: CommandDefinition,
    { form, start }: { form: CommandForm; start: CommandForm },
    { GetEntriesForCommand }: Pick<CommandResultsTracker, 'GetEntriesForCommand'>,
): string {
    const rows = rowsOf(page, form);
    const brought = form[FILLED_FROM];
    if (rows === rowsOf(page, isRecord(brought) ? brought : start)) return '';
    const isWritten = GetEntriesForCommand(page.name).some(
        ({ status, isPreparing, reply, formParameters = {} }) =>
            // What is still to be asked of the device may hold it back.
            status !== 'failed' && !isPreparing && !reply?.explanation && rowsOf(page, formParameters) === rows,
    );
    return isWritten ? '' : `${page.title} holds changed rows that were not written.`;
}
