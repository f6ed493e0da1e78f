import type { TaskParameters } from '../../../../Common/Tasks';
import { GetBACnetCommandDefinition, StepParameters, type TestStep } from '../../../Common/Commands';
import { DestinationText, ElementText } from '../Results/RequestText';

/** A title is anybody's text; this is what really goes out, and where. */
export function StepLines(step: TestStep): string[] {
    const page = GetBACnetCommandDefinition(step.commandName);
    const parameters = StepParameters(step) as TaskParameters;
    // With this flag the address in the key counts for nothing.
    const destination = parameters.broadcast && !page?.isConfirmedRequest ? 'to every device' : DestinationText(parameters);
    return [`${page?.title ?? step.commandName} ${destination}`, ...(parameters.properties ?? []).map(ElementText)];
}
