import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import type { TaskParameters } from '../../../../Common/Tasks';
import { GetBACnetCommandDefinition, IsSentWrongPassword, StepParameters, type TestStep } from '../../../Common/Commands';
import { DestinationText, NetworkText, SubjectsOf } from '../../../Common/Wording/RequestText';
import { Join, Preview } from '../../../Common/Wording/Words';

const MAX_SUBJECTS_SHOWN = 10;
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
        subjects: SubjectsOf({ ...step, payload: parameters }),
    };
}

/** What the card of its request says: a sequence often has many steps of one page. */
export function StepTitle(step: Omit<TestStep, 'title'>): string {
    const { title, destination, instance, subjects } = partsOf(step);
    const device = instance === false ? destination.replace(/^to /, '') : `device ${instance}`;
    const text = `${title}: ${Join([device, Preview(subjects, 1)])}`;
    // The value of a write may be long, and stands below the title anyway.
    return text.length > MAX_TITLE_LENGTH ? `${text.slice(0, MAX_TITLE_LENGTH)}…` : text;
}

/** Earlier versions left the end away, by which opposites are told apart. */
export function FullTitle(step: TestStep): string {
    const full = StepTitle(step);
    return full.startsWith(`${step.title}, `) ? full : step.title;
}

/** A title is anybody's text; this is what really goes out, where, and what its page would warn of. */
export function StepLines(step: TestStep): string[] {
    const { page, parameters, title, destination, subjects } = partsOf(step);
    return [
        `${title} ${destination}`,
        ...subjects.slice(0, MAX_SUBJECTS_SHOWN),
        subjects.length > MAX_SUBJECTS_SHOWN ? `and ${subjects.length - MAX_SUBJECTS_SHOWN} more` : '',
        typeof page?.sendWarning === 'function'
            ? page.sendWarning({ ...step.formParameters, ...parameters })
            : (page?.sendWarning ?? ''),
        IsSentWrongPassword(step) ? 'Sent with a wrong password. A device that asks for none carries it out.' : '',
    ].filter(Boolean);
}
