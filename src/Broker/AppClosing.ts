/*
 * Asks the client window and then the main window to wind up, and gives back one short text for
 * each. `CloseWindows` goes through `steps` in order and leaves the sending, waiting and
 * unlistening to `AskWindow`, whose four kinds of answer decide the log line and the result. The
 * limits are read from the environment at each call, and `ClosingLimitMs` adds up the same limits
 * for a caller that has to allow for the whole.
 */
import { BrokerNames } from '../Common/BrokerNames';
import { ReadEnvDuration } from '../Common/Host/EnvDuration';
import type { Logger } from '../Common/Logger';
import { AskWindow } from './AskWindow';
import type { BrokerWindows, ChannelEndpoint } from './Types';

/**
 * The lowest limit that the environment can set: with 200 for the backend, the wait is still 1000
 * ms.
 */
const MIN_CLOSE_ACK_TIMEOUT_MS = 1000;

const steps = [
    {
        label: 'backend',
        window: 'bacnetClient',
        question: BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSING,
        answer: BrokerNames.EVENT_BACNET_CLIENT_APP_CLOSED,
        limitVariable: 'BROKER_BACKEND_CLOSE_ACK_TIMEOUT_MS',
        defaultLimitMs: 6000,
        gone: 'Backend window already destroyed during AppClosing',
        notTaken: 'AppClosing send failed: ',
    },
    {
        label: 'frontend',
        window: 'frontend',
        question: BrokerNames.EVENT_FRONTEND_APP_CLOSING,
        answer: BrokerNames.EVENT_FRONTEND_APP_CLOSED,
        limitVariable: 'BROKER_FRONTEND_CLOSE_ACK_TIMEOUT_MS',
        defaultLimitMs: 3000,
        gone: 'Frontend window already destroyed during AppClosing',
        notTaken: 'AppClosing frontend send failed: ',
    },
] as const;

const limitOf = ({ limitVariable, defaultLimitMs }: (typeof steps)[number], logger: Pick<Logger, 'warn'>) =>
    ReadEnvDuration(limitVariable, defaultLimitMs, MIN_CLOSE_ACK_TIMEOUT_MS, logger);

/** The longest that the windows may take together. A bad value is reported where it is used. */
export const ClosingLimitMs = (): number => steps.reduce((sum, step) => sum + limitOf(step, { warn: () => undefined }), 0);

/**
 * `gone` and `notTaken` read alike in the results; only the log tells them apart.
 */
const outcomes = { answered: 'closed', timeout: 'timeout', gone: 'skipped', notTaken: 'skipped' } as const;

/** Asks the windows to stop, the client window first. Never fails; each step's result says how it went, as in "backend closed". */
export async function CloseWindows(channels: ChannelEndpoint, windows: BrokerWindows, logger: Logger): Promise<string[]> {
    const results: string[] = [];
    for (const step of steps) {
        const { label, window, question, answer } = step;
        logger.debug(`${label}:AppClosing`);
        const limitMs = limitOf(step, logger);
        const startedAt = performance.now();
        // The second window is asked only once the first has answered, ended or used up its limit,
        // so the waits add up: at most 6000 + 3000 ms with the defaults.
        const { kind } = await AskWindow(channels, windows[window], question, answer, limitMs);
        const elapsedMs = Math.round(performance.now() - startedAt);
        if (kind === 'answered') logger.debug(`${label}:AppClosed called elapsedMs=${elapsedMs}`);
        else if (kind === 'timeout') logger.warn(`${label}:AppClosed timeout after ${limitMs}ms`);
        else if (kind === 'notTaken') logger.warn(`${step.notTaken}the window takes no more messages`);
        else logger.warn(step.gone);
        results.push(`${label} ${outcomes[kind]}`);
    }
    return results;
}
