import type { TaskParameters } from '../../../../Common/Tasks';
import { GetBACnetCommandDefinition, StepParameters, type TestStep } from '../../../Common/Commands';
import { DestinationText, ElementText, NetworkText } from '../Results/RequestText';

const MAX_ROWS_SHOWN = 10;

/** A title is anybody's text; this is what really goes out, where, and what its page would warn of. */
export function StepLines(step: TestStep): string[] {
    const page = GetBACnetCommandDefinition(step.commandName);
    const parameters = StepParameters(step) as TaskParameters;
    // With this flag the connection in the key counts for nothing.
    const isForAll = parameters.broadcast && !page?.isConfirmedRequest;
    const everyone = `to every device on ${NetworkText(parameters.networkKey) || 'this network'}`;
    const rows = parameters.properties ?? [];
    return [
        `${page?.title ?? step.commandName} ${isForAll ? everyone : DestinationText(parameters)}`,
        ...rows.slice(0, MAX_ROWS_SHOWN).map(ElementText),
        rows.length > MAX_ROWS_SHOWN ? `and ${rows.length - MAX_ROWS_SHOWN} more` : '',
        typeof page?.sendWarning === 'function' ? page.sendWarning(parameters) : (page?.sendWarning ?? ''),
    ].filter(Boolean);
}
