import { join } from 'node:path';
import { ClosingLimitMs } from '../../Broker/AppClosing';
import type { Broker } from '../../Broker/Broker';
import { loggerObj } from '../../Common/Host/Logger';
import { appPaths, CreateFolders } from '../../Common/Host/Paths';
import type { Stats } from '../../Common/Host/Stats';
import { WriteFileAtomically } from '../../Common/Host/WriteFileAtomically';
import { ProcedureSubject } from '../../Common/ProcedureWords';
import { CloseFeedback } from './CloseFeedback';
import { StartEarlySessionTelemetry, WaitForTelemetry, type TelemetryOutcome } from '../Start/EarlyTelemetry';
import type { Program } from '../Program';
import { WaitAtMost } from '../../Common/WaitAtMost';

const logger = loggerObj.child({ label: 'Main' });

/** What the sequence may take beside the windows' own limits. */
const SPARE_MS = 9_000;
/** A page that hangs tells nothing of its memory or its place. */
const LAST_ANSWERS_LIMIT_MS = 500;

export interface ShutdownParts {
    stats: Stats;
    broker: Pick<Broker, 'AppClosing' | 'RunningProcedures'>;
    /** Ends the periodic memory samples with a last one, which needs the windows. */
    StopMemorySampling(): Promise<void>;
}

/** Ends the program in a fixed order, whoever asks for it. */
export class Shutdown {
    private readonly feedback: CloseFeedback;
    private isCloseFlowPending = false;

    constructor(
        private readonly program: Program,
        private readonly parts: ShutdownParts,
    ) {
        this.feedback = new CloseFeedback(
            program,
            () => parts.broker.RunningProcedures(),
            () => void this.close('Late answer of the close feedback page'),
        );
    }

    /** For a box that offers to close the program: what that would cut off, or ''. */
    DescribeCut(): string {
        const subjects = this.parts.broker.RunningProcedures().map(ProcedureSubject);
        return subjects.length > 0 ? `\n\nStill running, and cut off by a close:\n${subjects.join('\n')}` : '';
    }

    /** The user closes the main window or chooses Quit. */
    async CloseApplication(): Promise<void> {
        const { state } = this.program;
        if (state.isApplicationClosing) return logger.debug('CloseApplication ignored: shutdown already in progress');
        if (this.isCloseFlowPending) {
            // A window that is gone gives no answer any more.
            if (state.windows.frontend?.destroyed)
                this.feedback.ResolvePendingCloseFeedback({ action: 'exit', reason: 'no-frontend-window' });
            else this.feedback.BringForward();
            return logger.debug('CloseApplication ignored: close feedback flow already open');
        }
        this.isCloseFlowPending = true;
        try {
            const { action } = await this.feedback.RequestCloseFeedbackFlow();
            if (action !== 'exit') return logger.debug('Close feedback flow cancelled app exit');
            const reason = 'Close feedback flow requested app exit';
            logger.debug(reason);
            await this.close(reason);
        } catch (error) {
            logger.error(`CloseApplication failed while waiting for feedback flow: ${(error as Error).message}`);
        } finally {
            this.isCloseFlowPending = false;
        }
    }

    /** A signal asks no questions. */
    async QuitFromSignal(name: string): Promise<void> {
        const { state } = this.program;
        logger.info(`Received ${name}: closing without the feedback page.`);
        state.quitSignalReceived = name;
        if (state.isApplicationClosing) return;
        if (this.feedback.ResolvePendingCloseFeedback({ action: 'exit', reason: name })) return;
        await this.close(`Received ${name}`);
    }

    /** Somebody else ends the program. Before there is a main window, nothing has to be closed in order. */
    async QuitBySystem(): Promise<void> {
        const { state, exit } = this.program;
        if (state.isApplicationClosing) return;
        if (!state.windows.frontend || state.windows.frontend.destroyed) return exit(state.hasFailed ? 1 : 0);
        await this.QuitFromSignal('a system quit (before-quit)');
    }

    private async close(reason: string): Promise<void> {
        const { state, services } = this.program;
        if (state.isApplicationClosing) return;
        state.isApplicationClosing = true;
        await this.CloseWindowsAndSendStats(StartEarlySessionTelemetry(services.telemetry, this.parts.stats, reason));
    }

    private async CloseWindowsAndSendStats(telemetry: Promise<TelemetryOutcome>): Promise<void> {
        const { state, services, exit } = this.program;
        const guidePlace = services.referenceGuide.Shutdown();
        const lastSample = this.parts.StopMemorySampling();
        const watchdogMs = ClosingLimitMs() + SPARE_MS;
        const watchdog = setTimeout(() => {
            logger.error(`CloseWindowsAndSendStats did not finish within ${watchdogMs} ms; exiting.`);
            void exit(1);
        }, watchdogMs);
        let exitCode = state.hasFailed ? 1 : 0;
        try {
            const results: string[] = [];
            await state.windows.splash?.destroy();
            results.push('splash screen closed');
            results.push(...(await this.parts.broker.AppClosing()));
            results.push(await WaitForTelemetry(telemetry));
            results.push(this.saveStats());
            await WaitAtMost(Promise.all([lastSample, guidePlace]), LAST_ANSWERS_LIMIT_MS, undefined);
            logger.debug(`CloseWindowsAndSendStats results ${JSON.stringify(results)}`);
        } catch (error) {
            logger.error(`CloseWindowsAndSendStats error: ${(error as Error).message}`);
            exitCode = 1;
        }
        clearTimeout(watchdog);
        logger.info('Exiting Application');
        await exit(exitCode);
    }

    /** The figures of this run are worth a file, and not more: the close goes on without it. */
    private saveStats(): string {
        const time = new Date().toISOString().replaceAll(':', '-');
        const path = join(appPaths.PATH_SESSION_DIR, `stats-${time}.json`);
        logger.debug('Saving session stats');
        try {
            CreateFolders([appPaths.PATH_SESSION_DIR]);
            WriteFileAtomically(path, JSON.stringify(this.parts.stats));
            logger.debug(`Saved session stats to: ${path}`);
            return 'stats saved';
        } catch (error) {
            logger.error(`Could not save session stats to ${path}: ${(error as Error).message}`);
            return 'stats not saved';
        }
    }
}
