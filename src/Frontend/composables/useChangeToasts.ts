import { watchEffect } from 'vue';
import { IsChange } from '../../Common/ActionClassification';
import { useClock } from '../../PageCommon/SharedClock';
import { StateOf } from '../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Components/Commands/Results/CommandResultEntry';
import { Toasts } from '../stores/Toasts';

/** An equal, newer one goes out in its place. A test step gives its own verdict, and a refusal may be just what it wants. */
const isOfUser = (request: CommandResultEntry) => IsChange(request) && request.outcome !== 'replaced' && !request.isTestStep;

/** Whoever has asked for a change is told that it isn't done, or may not be, wherever he is by then. */
export function useChangeToasts(requests: () => readonly CommandResultEntry[]): void {
    const now = useClock();
    const told = new WeakMap<CommandResultEntry, string>();
    watchEffect(() => {
        for (const request of requests().filter(isOfUser)) {
            const { label, isDone = true } = StateOf(request, now.value);
            if (isDone === true || told.get(request) === label) continue;
            told.set(request, label);
            Toasts.Show({ key: request.requestId, request, isFailure: true });
        }
    });
}
