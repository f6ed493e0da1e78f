import { nextTick, ref } from 'vue';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, logger, MessageChannels } from '../../bridge';

/** The page that is shown when the user closes the program, and its answers, to be bound to it as they are. */
export function useCloseFeedback() {
    const isShown = ref(false);
    const answer = (action: 'exit' | 'cancel', reason: string) =>
        MessageChannels.send(EventNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT, { action, reason });

    // One that is still open stays as it is: the main process has stopped waiting, the user hasn't.
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, () => {
        isShown.value = true;
        void nextTick(() => logger.info('Asking for feedback before the close'));
    });

    return {
        isShown,
        // After an exit the page stays: nobody should begin anything in a window that is about to go.
        onSubmitted: () => answer('exit', 'feedback-submitted'),
        onSkipAndExit: () => answer('exit', 'skip-and-exit'),
        onCancel(): void {
            isShown.value = false;
            answer('cancel', 'cancelled');
        },
    };
}
