import { release, type, version } from 'node:os';
import { CLIENT_STOPPED } from '../Common/ClientStopped';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths } from '../Common/Host/Paths';
import { messageOf } from '../Common/Unknown';
import { askMessage, type AppWindow } from '../Platform/Shell';
import { IS_DEV } from './DevelopmentMode';
import type { Program } from './Program';

const logger = loggerObj.child({ label: 'Main' });

/** The head of every run's log. */
export function PrintSystemInfo(): void {
    const { heapUsed, heapTotal } = process.memoryUsage();
    logger.info('System Info: ');
    logger.info(` - OS: ${type()} ${release()} ${version()}`);
    logger.info(` - Process: ${process.platform} ${process.arch}`);
    logger.info(` - Memory: heapUsed: ${heapUsed}, heapTotal: ${heapTotal}`);
    logger.info(` - Node.js Version: ${process.versions.node}, V8 Version: ${process.versions.v8}`);
    logger.info(` - IS_DEV: ${IS_DEV}`);
    logger.info(` - DOCUMENTS_DIR: ${appPaths.PATH_DOCUMENTS_DIR}`);
}

/** For each window that is created: tells the log and the user when its process ends by itself, and what its close would cut. */
export function ReportRendererCrash({ state, dialogs }: Program, window: AppWindow, describeCut = () => ''): void {
    window.on('pageGone', (reason, exitCode) => {
        if (reason === 'clean-exit') return;
        logger.error(`Renderer process gone reason=${reason} exitCode=${exitCode} url=${window.address}`);
        // These end the windows' processes too.
        if (state.isApplicationClosing || state.quitSignalReceived || state.isShowingErrorDialog) return;
        // The browser's own crash page takes none of the program's keys: the box is the way on.
        const hasPage = window !== state.windows.client;
        // Windows names the two buttons "OK" and "Cancel".
        const consequence = hasPage ? `Reload the window? Otherwise it is closed.${describeCut()}` : CLIENT_STOPPED.text;
        const text = `A renderer process has stopped (${reason}). Please check the logs for details.\n\n${consequence}`;
        const buttons = hasPage ? ['Reload the window', 'Close the window'] : undefined;
        askMessage(dialogs, { kind: 'error', title: 'Renderer Crash', text, buttons })
            .then(choice => {
                if (!hasPage || !window.crashed || window.destroyed || state.isApplicationClosing) return;
                return choice === 1 ? window.destroy() : window.load();
            })
            .catch((error: Error) => logger.error(`Renderer crash dialog failed: ${error.message}`));
    });
}

/** While developing: a page that fails to import a module never starts, so its console is the only trace. */
export function LogRendererConsoleProblems(name: string, window: AppWindow): void {
    window.on('console', (level, text, source, line) => {
        const entry = `[${name} console] ${text} (${source}:${line})`;
        if (level === 'error') logger.error(entry);
        else if (level === 'warning') logger.warn(entry);
    });
}

/** Without memory nothing that follows can be trusted. */
const FATAL_ERROR_CODES = new Set<unknown>(['ENOMEM', 'ERR_MEMORY_ALLOCATION_FAILED', 'ERR_WORKER_OUT_OF_MEMORY']);
/** The script engine's own errors have no code. */
const outOfMemory = /out of memory|allocation failed/i;
const NON_FATAL_ERROR_LOG_LIMIT = 100;

const DescribeError = (error: unknown) => (error instanceof Error && error.stack) || messageOf(error);

export const IsUnrecoverableError = (error: unknown): boolean =>
    error != null && (FATAL_ERROR_CODES.has((error as { code?: unknown }).code) || outOfMemory.test(messageOf(error)));

/** Answers what takes the errors that nothing else has caught, with a text that names where they came from. */
export function CreateGlobalErrorHandler({ state, showFatal, exit }: Program): (source: string, error: unknown) => void {
    let nonFatalErrorLogCount = 0;
    return function HandleGlobalError(source, error) {
        if (IsUnrecoverableError(error)) {
            if (state.isShowingErrorDialog) return;
            state.isShowingErrorDialog = true;
            logger.error(`${source} (unrecoverable) in main process: ${DescribeError(error)}`);
            showFatal(
                'Application Error',
                `An unrecoverable error occurred.\n\nError: ${messageOf(error)}\n\nThe application will now close.`,
            );
            void exit(1);
            return;
        }
        nonFatalErrorLogCount++;
        if (nonFatalErrorLogCount > NON_FATAL_ERROR_LOG_LIMIT) return;
        logger.error(`${source} in main process (continuing): ${DescribeError(error)}`);
        if (nonFatalErrorLogCount < NON_FATAL_ERROR_LOG_LIMIT) return;
        logger.error(`${source}: reached ${NON_FATAL_ERROR_LOG_LIMIT} logged non-fatal errors; further ones are suppressed.`);
    };
}

/** One fault in a handler must not end a program that a night's work hangs on. */
export function InstallErrorHandlers(program: Program): void {
    const HandleGlobalError = CreateGlobalErrorHandler(program);
    process.on('uncaughtException', error => HandleGlobalError('Uncaught exception', error));
    process.on('unhandledRejection', reason => HandleGlobalError('Unhandled promise rejection', reason));
}
