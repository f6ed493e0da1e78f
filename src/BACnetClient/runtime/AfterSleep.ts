import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import type { Runtime } from './Runtime';
import type { TimeoutSweep } from './TimeoutSweep';

const logger = loggerObj.child({ label: 'BACnetLoops' });

/**
 * This computer was asleep, and may be in another building, where others have the same addresses. No change that was asked for
 * before may reach them. Reads go on, and answers that have come meanwhile still count.
 */
export function EndChanges(runtime: Runtime, sweep: Pick<TimeoutSweep, 'EndUnsent'>): void {
    const { connections, covSubscriptions, inFlight, messenger, ownDevice, procedures, stack } = runtime;
    logger.info('This computer was asleep, and may be on another network by now: changes that were under way end.');
    const steps = [
        // First, since from now on the changes that are known to be of the last session go out no more.
        () => connections.NoteSleep(),
        () => procedures.NoteSleep(),
        () => covSubscriptions.NoteSleep(),
        () => inFlight.noteLostAnswers(),
        () => sweep.EndUnsent(messenger.TakeChanges()),
        () => stack.LeaveNetwork(),
        () => ownDevice.NoteMove(),
    ];
    for (const step of steps) Attempt(step, logger.error, 'Could not end all changes after a sleep: ');
}
