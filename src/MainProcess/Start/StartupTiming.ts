/*
 * Keeps, for each window name, the time at which each stage of its opening was first reached, and
 * writes the differences to the log. Some marks come from the window's own events once
 * AttachWindowStartupTiming has hooked them up, the rest from callers of MarkWindowTiming. The
 * summary reads the same map, so it has a number only for stages marked before it is asked for.
 */
import type { Logger } from '../../Common/Logger';
import type { AppWindow } from '../../Platform/Shell';

export type TimingMark =
    | 'create-start'
    | 'load-initiated'
    | 'did-finish-load'
    | 'did-fail-load'
    | 'ready-to-show'
    | 'main-window-ready'
    | 'show-main-start'
    | 'frontend-shown';

/** A navigation that gave way to another one. */
const ABORTED_LOAD = -3;

/**
 * When a page's process has ended, the code is its exit code and not that of a failed load.
 */
export type LoadFailureListener = (name: string, code: number, description: string, address: string) => void;

/** When the windows came up, in milliseconds since the process started. */
export class StartupTiming {
    private readonly startupWindowTiming = new Map<string, Map<TimingMark, number>>();

    constructor(
        private readonly logger: Logger,
        private readonly now: () => number = () => performance.now(),
    ) {}

    /** Each mark keeps its first time. */
    MarkWindowTiming(name: string, mark: TimingMark): void {
        let marks = this.startupWindowTiming.get(name);
        if (!marks) this.startupWindowTiming.set(name, (marks = new Map()));
        // A window that marks the same stage at 400 ms and again at 900 ms keeps 400, so a later
        // reload does not alter the startup figures.
        if (!marks.has(mark)) marks.set(mark, this.now());
    }

    AttachWindowStartupTiming(name: string, window: AppWindow, onLoadFailure: LoadFailureListener): void {
        window.once('loaded', () => this.MarkWindowTiming(name, 'did-finish-load'));
        window.once('readyToShow', () => this.MarkWindowTiming(name, 'ready-to-show'));
        // Stays attached, unlike the two above: the mark keeps the first failure, but the listener
        // hears of later ones too.
        window.on('loadFailed', (code, description, address) => {
            if (code === ABORTED_LOAD) return;
            this.MarkWindowTiming(name, 'did-fail-load');
            onLoadFailure(name, code, description, address);
        });
        window.on('pageGone', (reason, exitCode) =>
            onLoadFailure(name, exitCode, `The window's process has ended: ${reason}`, window.address),
        );
    }

    LogStartupTiming(text: string): void {
        this.logger.info(`startup +${Math.round(this.now())}ms ${text}`);
    }

    LogWindowStartupSummary(name: string): void {
        const marks = this.startupWindowTiming.get(name);
        if (!marks) return this.LogStartupTiming(`${name}.summary missing timing data`);
        const between = (from: TimingMark, to: TimingMark) => {
            // Compared with undefined, since 0 is a valid time. Marks at 120.2 and 870.9 give 751;
            // if either is absent the summary says n/a.
            const [start, end] = [marks.get(from), marks.get(to)];
            return start === undefined || end === undefined ? 'n/a' : Math.round(end - start);
        };
        const load = between('create-start', 'did-finish-load');
        const ready = between('did-finish-load', 'main-window-ready');
        // Each span is rounded by itself, so the parts may miss the whole by one: 100.4 and 100.4
        // are logged as 100 and 100, their sum as 201.
        const whole = between('create-start', 'main-window-ready');
        this.LogStartupTiming(
            `${name}.summary create->load=${load}ms, load->readySignal=${ready}ms, create->readySignal=${whole}ms`,
        );
    }
}
