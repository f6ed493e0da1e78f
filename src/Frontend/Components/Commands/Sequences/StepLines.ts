import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import type { TaskParameters } from '../../../../Common/Tasks';
import { GetBACnetCommandDefinition, IsSentWrongPassword, StepParameters, type TestStep } from '../../../Common/Commands';
import { Join } from '../../../Common/Wording/Words';
import { DestinationText, ElementText, NetworkText, ObjectText } from '../../../Common/Wording/RequestText';

const MAX_ROWS_SHOWN = 10;
const MAX_TITLE_LENGTH = 160;

function partsOf(step: Omit<TestStep, 'title'>) {
    const page = GetBACnetCommandDefinition(step.commandName);
    const parameters = StepParameters(step) as TaskParameters;
    // With this flag the connection in the key counts for nothing.
    const isForAll = parameters.broadcast && !page?.isConfirmedRequest;
    const everyone = `to every device on ${NetworkText(parameters.networkKey) || 'this network'}`;
    return {
        page,
        parameters,
        title: page?.title ?? step.commandName,
        destination: isForAll ? everyone : DestinationText(parameters),
        instance: !isForAll && networkKeyDecoder.GetDeviceInstance(parameters.networkKey),
        rows: parameters.properties ?? [],
    };
}

/** What the card of its request says: a sequence often has many steps of one page. */
export function StepTitle(step: Omit<TestStep, 'title'>): string {
    const { title, destination, instance, rows } = partsOf(step);
    const device = instance === false ? destination.replace(/^to /, '') : `device ${instance}`;
    const [first, ...others] = rows;
    const element = first && ElementText(first) + (others.length > 0 ? ` and ${others.length} more` : '');
    const text = `${title}: ${Join([device, element ?? ObjectText(step)])}`;
    // The value of a write may be long, and stands below the title anyway.
    return text.length > MAX_TITLE_LENGTH ? `${text.slice(0, MAX_TITLE_LENGTH)}…` : text;
}

/** A title is anybody's text; this is what really goes out, where, and what its page would warn of. */
export function StepLines(step: TestStep): string[] {
    const { page, parameters, title, destination, rows } = partsOf(step);
    return [
        `${title} ${destination}`,
        ...rows.slice(0, MAX_ROWS_SHOWN).map(ElementText),
        rows.length > MAX_ROWS_SHOWN ? `and ${rows.length - MAX_ROWS_SHOWN} more` : '',
        typeof page?.sendWarning === 'function'
            ? page.sendWarning({ ...step.formParameters, ...parameters })
            : (page?.sendWarning ?? ''),
        IsSentWrongPassword(step) ? 'Sent with a wrong password. A device that asks for none carries it out.' : '',
    ].filter(Boolean);
}
