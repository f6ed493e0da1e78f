import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import { ASLEEP, AWAY } from '../../Common/Tasks';
import type { Runtime } from './Runtime';
import type { TimeoutSweep } from './TimeoutSweep';

const logger = loggerObj.child({ label: 'BACnetLoops' });

const REASONS = { asleep: ASLEEP, away: AWAY };

/**
 * This computer was asleep, or the network away for long: we may be in another building, where others have the same addresses. No
 * change that was asked for before may reach them. Reads go on, and answers that have come meanwhile still count.
 */
export function EndChanges(runtime: Runtime, sweep: Pick<TimeoutSweep, 'EndUnsent'>, cause: keyof typeof REASONS): void {
    const { connections, covSubscriptions, inFlight, messenger, ownDevice, procedures, stack } = runtime;
    const why = REASONS[cause];
    logger.info(`Changes that were under way end: ${why}`);
    const steps = [
        // First, since from now on the changes that are known to be of the last session go out no more.
        () => connections.BeginSession(),
        () => procedures.EndChanges(why),
        () => covSubscriptions.NoteMove(why),
        () => inFlight.noteLostAnswers(),
        () => sweep.EndUnsent(messenger.TakeChanges(), cause),
        () => stack.LeaveNetwork(),
        () => ownDevice.NoteMove(),
    ];
    for (const step of steps) Attempt(step, logger.error, 'Could not end all changes: ');
}
