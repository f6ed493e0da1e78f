import type { Sends, ToMain } from '../Common/Link';
import type { AppWindow } from '../Platform/Shell';
import type { ChannelEndpoint } from './Types';

/** `gone`: nobody was there to ask, or the window ended before it answered. `notTaken`: it is there, but takes no messages. */
export type WindowAnswer = { kind: 'answered'; payload: unknown } | { kind: 'timeout' | 'gone' | 'notTaken' };

/** Sends a question to a window and waits for its answer, which comes on a channel of its own. */
export function AskWindow(
    channels: ChannelEndpoint,
    window: AppWindow | undefined,
    question: keyof Sends<'main'>,
    answerChannel: ToMain,
    limitMs: number,
): Promise<WindowAnswer> {
    if (!window || window.destroyed || window.crashed) return Promise.resolve({ kind: 'gone' });
    return new Promise(resolve => {
        const finish = (answer: WindowAnswer) => {
            clearTimeout(timer);
            channels.unlisten(answerChannel, onAnswer);
            window.off('pageGone', onGone).off('closed', onGone);
            resolve(answer);
        };
        const onAnswer = (from: AppWindow, payload: unknown) => from === window && finish({ kind: 'answered', payload });
        const onGone = () => finish({ kind: 'gone' });
        const timer = setTimeout(() => finish({ kind: 'timeout' }), limitMs);
        channels.listen(answerChannel, onAnswer);
        window.on('pageGone', onGone).on('closed', onGone);
        if (!window.send(question)) finish({ kind: 'notTaken' });
    });
}
