import { AskWindow } from '../../Broker/AskWindow';
import { BrokerNames } from '../../Common/BrokerNames';
import { SendToWindow } from '../../Common/Link';
import { loggerObj } from '../../Common/Host/Logger';
import type { RunningProcedure } from '../../Common/ProcedureWords';
import type { Program } from '../Program';
import { BringMainWindowForward, fieldsOf, textOf } from '../Requests/RequestHandlersShared';

const logger = loggerObj.child({ label: 'Main' });
const ANSWER_LIMIT_MS = 300_000;
const LOSSES_LIMIT_MS = 1000;

/** "exit" closes the program; any other action keeps it running. */
export interface CloseFeedbackResult {
    action: string;
    reason?: string;
}

/**
 * Before the program closes, tells the user what that would cut off or lose, and asks for feedback. A page that can't answer
 * holds the close up only for what would leave a device unfinished.
 */
export class CloseFeedback {
    private finish?: (result: CloseFeedbackResult) => void;

    /** Whoever writes for longer than we wait still means the "exit" that ends it. */
    constructor(
        private readonly program: Program,
        private readonly runningProcedures: () => RunningProcedure[],
        onLateExit: () => void,
    ) {
        program.shell.listen(BrokerNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT, (_, sent) => {
            const { action, reason } = fieldsOf(sent);
            const isResult = typeof action === 'string';
            const isAwaited = this.ResolvePendingCloseFeedback(isResult ? { action, reason: textOf(reason) } : undefined);
            if (!isAwaited && action === 'exit') onLateExit();
        });
    }

    /** False when nobody waits for an answer. */
    ResolvePendingCloseFeedback(result: CloseFeedbackResult | undefined): boolean {
        const { finish } = this;
        finish?.(result ?? { action: 'cancel', reason: 'unknown' });
        return finish !== undefined;
    }

    /** The main window may be minimised: nobody would see the question. */
    BringForward(): void {
        void BringMainWindowForward(this.program);
    }

    async RequestCloseFeedbackFlow(): Promise<CloseFeedbackResult> {
        const losses = await this.findLosses();
        const { frontend } = this.program.state.windows;
        if (this.program.state.isApplicationClosing) return { action: 'exit', reason: 'already-closing' };
        if (!frontend || frontend.destroyed) return { action: 'exit', reason: 'no-frontend-window' };
        if (frontend.crashed) {
            logger.warn('Closing without the feedback page: the frontend renderer has crashed.');
            return { action: 'exit', reason: 'renderer-crashed' };
        }
        const question = {
            requestedAt: new Date().toISOString(),
            wantsFeedback: this.program.services.feedback.WantsFeedback(),
            running: this.runningProcedures(),
            losses,
        };
        if (!question.wantsFeedback && question.running.length === 0 && losses.length === 0)
            return { action: 'exit', reason: 'nothing-to-ask' };
        // Without its page the user is asked by a box, which names what a close cuts off: that is left to him.
        const action = question.running.length > 0 ? 'cancel' : 'exit';
        const going = action === 'exit' ? 'Closing' : 'Not closing';
        return new Promise(resolve => {
            const onGone = (reason: string) => {
                logger.warn(`${going} without the feedback page: the frontend renderer is gone (${reason}).`);
                this.ResolvePendingCloseFeedback({ action, reason: 'renderer-gone' });
            };
            const onUnresponsive = () => {
                logger.warn(`${going} without the feedback page: the frontend renderer isn't responding.`);
                this.ResolvePendingCloseFeedback({ action, reason: 'renderer-unresponsive' });
            };
            const timer = setTimeout(() => {
                logger.error('Timed out waiting for close feedback result');
                this.ResolvePendingCloseFeedback({ action: 'cancel', reason: 'timeout' });
            }, ANSWER_LIMIT_MS);
            this.finish = result => {
                this.finish = undefined;
                clearTimeout(timer);
                frontend.off('pageGone', onGone).off('unresponsive', onUnresponsive);
                resolve(result);
            };
            frontend.on('pageGone', onGone).on('unresponsive', onUnresponsive);
            this.BringForward();
            SendToWindow(frontend, BrokerNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, question);
        });
    }

    private async findLosses(): Promise<string[]> {
        const { shell, state } = this.program;
        const { frontend, monitorList } = state.windows;
        const ask = (window: typeof frontend, question: Parameters<typeof AskWindow>[2]) =>
            AskWindow(shell, window, question, BrokerNames.EVENT_MAIN_LOSSES, LOSSES_LIMIT_MS);
        const answers = await Promise.all([
            ask(frontend, BrokerNames.EVENT_FRONTEND_GET_LOSSES),
            ask(monitorList, BrokerNames.EVENT_MONITOR_LIST_GET_LOSSES),
        ]);
        return answers.flatMap(answer =>
            answer.kind === 'answered' && Array.isArray(answer.payload) ? answer.payload.map(String) : [],
        );
    }
}
