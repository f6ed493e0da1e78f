/*
 * Words the outcome of a write for the user, from a toast's request or from a command's result.
 */
import type { CommandResult } from '../../../Common/Tasks';
import type { Toast } from '../../stores/Toasts';
import { TellingOf } from './RequestSentences';
import { Join } from './Words';

export function ToastText({ request, isFailure }: Toast, now: number): string {
    const { invokeId } = request;
    if (!isFailure) return invokeId === undefined ? 'Write sent.' : `Write sent (invoke ID ${invokeId}).`;
    // Join leaves out the ". " when there is no news.
    const { label, sent, news } = TellingOf(request, now);
    return Join([Join([label, sent], ': '), news], '. ');
}

/**
 * Without a reason the outcome is not looked at, so an unanswered write then gets no advice
 * either.
 */
export function WriteFailedText({ outcome, reason }: CommandResult): string {
    if (!reason) return 'Write failed.';
    // Perhaps only the answer was lost.
    const doubt = outcome === 'unanswered' ? ' It may still have taken effect: read the value again.' : '';
    return `Write failed: ${reason}${doubt}`;
}
