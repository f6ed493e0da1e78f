import { watchEffect } from 'vue';
import { ConsumesConfirmedRequestSlot, IsChange } from '../../Common/ActionClassification';
import { IsUnsent } from '../../Common/Outcomes';
import { OutcomeText } from '../Common/Wording/RequestSentences';
import { StateOf } from '../Common/Wording/RequestStates';
import type { CommandResultEntry } from '../Components/Commands/Results/CommandResultEntry';
import { NotificationsInstance } from '../stores/Notifications';
import { useRequestsOnShow } from '../stores/RequestsOnShow';
import { Toasts } from '../stores/Toasts';

/**
 * An equal, newer one goes out in its place. A test step gives its own verdict, and a refusal may be just what it wants. A procedure
 * that has begun tells its end itself, whoever follows it.
 */
const isOfUser = (request: CommandResultEntry) =>
    IsChange(request) && request.outcome !== 'replaced' && !request.isTestStep && !request.isProcedure;

/** The client files what has left it, or has waited for its turn. */
const isFiled = ({ outcome }: CommandResultEntry) => outcome !== 'lost' && (!IsUnsent(outcome) || outcome === 'noTurn');

/** For whoever has missed the toast. */
function file(request: CommandResultEntry): void {
    if (isFiled(request) || NotificationsInstance.list.has(request.requestId)) return;
    NotificationsInstance.push(request.requestId, { type: 'warning', heading: OutcomeText(request), isDismissable: true });
}

/**
 * Whoever has asked for a change is told that it isn't done, or may not be, wherever he is by then. Should a reply still come, he is
 * told that, too.
 */
export function useChangeToasts(requests: () => readonly CommandResultEntry[]): void {
    const told = new WeakMap<CommandResultEntry, string>();
    watchEffect(() => {
        for (const request of requests().filter(isOfUser)) {
            const { label, isDone } = StateOf(request);
            const isNews = isDone === true ? told.has(request) : isDone !== undefined;
            if (!isNews || told.get(request) === label) continue;
            told.set(request, label);
            Toasts.Show({ key: request.requestId, request, isFailure: true });
            file(request);
        }
    });
    // The drawer would only open over the controls of whoever has been told. Procedures have notices of their own.
    const isTold = (request: CommandResultEntry) => isOfUser(request) && ConsumesConfirmedRequestSlot(request.action);
    useRequestsOnShow(({ _meta }) => requests().some(request => request.requestId === _meta?.requestId && isTold(request)));
}
