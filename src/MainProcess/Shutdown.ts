import { join } from 'node:path';
import { ClosingLimitMs } from '../Broker/AppClosing';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths, CreateFolders } from '../Common/Host/Paths';
import type { Stats } from '../Common/Host/Stats';
import { WriteFileAtomically } from '../Common/Host/WriteFileAtomically';
import { CloseFeedback } from './CloseFeedback';
import { EarlyTelemetry } from './EarlyTelemetry';
import type { Program } from './Program';

const logger = loggerObj.child({ label: 'Main' });

/** What the sequence may take beside the windows' own limits. */
const SPARE_MS = 9_000;

export interface ShutdownParts {
    stats: Stats;
    /** Tells the client process, then the main window, and answers what came of it. */
    broker: { AppClosing(): Promise<string[]> };
    /** Ends the periodic memory samples with a last one. */
    StopMemorySampling(): void;
}

/** Ends the program in a fixed order, whoever asks for it. */
export class Shutdown {
    private readonly feedback: CloseFeedback;
    private readonly telemetry: EarlyTelemetry;
    private isCloseFlowPending = false;

    constructor(
        private readonly program: Program,
        private readonly parts: ShutdownParts,
    ) {
        this.feedback = new CloseFeedback(program);
        this.telemetry = new EarlyTelemetry(program.services, parts.stats);
    }

    /** The user closes the main window or chooses Quit. */
    CloseApplication = async (): Promise<void> => {
        const { state } = this.program;
        if (state.isApplicationClosing) return logger.debug('CloseApplication ignored: shutdown already in progress');
        if (this.isCloseFlowPending) return logger.debug('CloseApplication ignored: close feedback flow already open');
        this.isCloseFlowPending = true;
        try {
            const { action } = await this.feedback.RequestCloseFeedbackFlow();
            if (action === 'exit') await this.close('Close feedback flow requested app exit');
            else logger.debug('Close feedback flow cancelled app exit');
        } catch (error) {
            logger.error(`CloseApplication failed while waiting for feedback flow: ${(error as Error).message}`);
        } finally {
            this.isCloseFlowPending = false;
        }
    };

    /** A signal asks no questions. */
    QuitFromSignal = async (name: string): Promise<void> => {
        const { state } = this.program;
        logger.info(`Received ${name}: closing without the feedback page.`);
        state.quitSignalReceived = name;
        if (state.isApplicationClosing) return;
        if (this.feedback.ResolvePendingCloseFeedback({ action: 'exit', reason: name })) return;
        await this.close(`Received ${name}`);
    };

    /** Somebody else ends the program. Before there is a main window, nothing has to be closed in order. */
    QuitBySystem = async (): Promise<void> => {
        const { state, exit } = this.program;
        if (state.isApplicationClosing) return;
        if (!state.windows.frontend || state.windows.frontend.destroyed) return exit(state.hasFailed ? 1 : 0);
        await this.QuitFromSignal('a system quit (before-quit)');
    };

    private async close(reason: string): Promise<void> {
        void this.telemetry.StartEarlySessionTelemetry(reason);
        this.program.state.isApplicationClosing = true;
        await this.CloseWindowsAndSendStats();
    }

    private async CloseWindowsAndSendStats(): Promise<void> {
        const { state, services, exit } = this.program;
        services.referenceGuide?.Shutdown();
        this.parts.StopMemorySampling();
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
            results.push(await this.telemetry.WaitForOutcome());
            results.push(this.saveStats());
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
        } catch (error) {
            logger.error(`Could not save session stats to ${path}: ${(error as Error).message}`);
        }
        return 'stats saved';
    }
}
