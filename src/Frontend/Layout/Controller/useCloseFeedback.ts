import { nextTick, shallowRef } from 'vue';
import type { CloseQuestion } from '../../../Common/Records/CloseQuestion';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { LossesNow } from '../../stores/DialogState';

/** The page that is shown when the user closes the program, and its answers, to be bound to it as they are. */
export function useCloseFeedback() {
    const question = shallowRef<CloseQuestion>();
    const answer = (action: 'exit' | 'cancel', reason: string) =>
        MessageChannels.send(EventNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT, { action, reason });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_GET_LOSSES, () =>
        MessageChannels.send(EventNames.EVENT_MAIN_LOSSES, LossesNow()),
    );
    // In one that is still open all that was typed stays: the main process has stopped waiting, the user hasn't.
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, asked => {
        question.value = asked;
        void nextTick(() =>
            logger.info(asked.wantsFeedback ? 'Asking for feedback before the close' : 'Asking before the close'),
        );
    });

    return {
        question,
        // After an exit the page stays: nobody should begin anything in a window that is about to go.
        onSubmitted: () => answer('exit', 'feedback-submitted'),
        onSkipAndExit: () => answer('exit', 'skip-and-exit'),
        onCancel(): void {
            question.value = undefined;
            answer('cancel', 'cancelled');
        },
    };
}
