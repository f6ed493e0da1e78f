/*
 * Drives the client window from repeating timers: stack ticks, task dispatch, maintenance, the
 * snapshot of requests in flight and the timeout sweep. Each timer pass goes through `run`, which
 * looks for a past sleep first and contains errors. A full tick or dispatch pass calls `wake`, as
 * outside callers may, and that books one extra pass instead of waiting for the next period. The
 * timer list doubles as the running flag: while it is empty, `wake` does nothing.
 */
import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import { BACnetConstants } from '../contracts';
import { dumpError } from '../requests/Refusals';
import { DoActions } from './Dispatcher';
import { logMemoryUsage } from './MemoryLine';
import type { Runtime } from './Runtime';
import type { TimeoutSweep } from './TimeoutSweep';

const logger = loggerObj.child({ label: 'BACnetLoops' });

const { BACNET_CLIENT_LOOP_INTERVAL, DO_ACTIONS_LOOP_INTERVAL, MAINTENANCE_LOOP_INTERVAL, MAX_MESSAGES_PROCESSED_PER_LOOP } =
    BACnetConstants;
const CONFIRMED_REQUESTS_BROADCAST_INTERVAL_MS = 500;
const TIMEOUT_SWEEP_INTERVAL_MS = 500;
/** Fifty long replies would keep the thread from the user's requests. */
const LONGEST_TICK_PASS_MS = 10;

/**
 * An unset variable gives NaN, and both NaN and anything under 10 000 fall back to five minutes.
 * So `5000` yields 300 000, while `10000` is taken as it is.
 */
const wantedMemoryInterval = Number(process.env.BACNET_MEMORY_STATS_INTERVAL_MS);
const MEMORY_STATS_INTERVAL_MS =
    Number.isFinite(wantedMemoryInterval) && wantedMemoryInterval >= 10_000 ? wantedMemoryInterval : 300_000;

/** The timers that drive the client window. No failure of a pass reaches its timer. */
export class BACnetLoops {
    private timers: NodeJS.Timeout[] = [];
    private woken?: NodeJS.Immediate;
    /**
     * With minus infinity the first maintenance pass finds the interval exceeded, whatever the
     * clock says, and logs.
     */
    private memoryLoggedAt = -Infinity;
    /**
     * Starting as idle keeps an empty snapshot from going out before there was a first request.
     */
    private wasIdle = true;

    constructor(
        private readonly runtime: Runtime,
        private readonly sweep: Pick<TimeoutSweep, 'SweepTimedOutConfirmedRequests'>,
        private readonly noticeSleep: () => void,
    ) {}

    startMainLoops(): void {
        const every = (period: number, pass: () => unknown, failure: string) =>
            this.timers.push(setInterval(() => this.run(pass, failure), period));
        logger.debug('Starting main program loop... ');
        every(BACNET_CLIENT_LOOP_INTERVAL, () => this.BACnetClientLoop() && this.wake(), 'BACnetClientLoop failed: ');
        logger.debug('Starting DoActions loop... ');
        every(DO_ACTIONS_LOOP_INTERVAL, () => DoActions(this.runtime) && this.wake(), 'DoActions failed: ');
        logger.debug('Starting maintenance loop... ');
        logger.info(`memory:bacnetLoops:stats-enabled: intervalMs=${MEMORY_STATS_INTERVAL_MS}`);
        this.logMemory('startup');
        every(MAINTENANCE_LOOP_INTERVAL, () => this.BACnetClientMaintenace(), 'BACnetClientMaintenace failed: ');
        every(
            CONFIRMED_REQUESTS_BROADCAST_INTERVAL_MS,
            () => this.BroadcastConfirmedRequestsInFlight(),
            'BroadcastConfirmedRequestsInFlight failed: ',
        );
        every(
            TIMEOUT_SWEEP_INTERVAL_MS,
            () => this.sweep.SweepTimedOutConfirmedRequests(),
            'Could not sweep the timed-out confirmed requests: ',
        );
    }

    stopMainLoops(): void {
        logger.debug('Stopping main program loops...');
        this.logMemory('shutdown');
        // `splice(0)` empties the list while handing over the timers, so a `wake` that comes after
        // the stop returns at once.
        for (const timer of this.timers.splice(0)) clearInterval(timer);
        clearImmediate(this.woken);
    }

    /** There is a frame or a task: it needn't wait for its timer. Frames go first, since the socket holds only so many. */
    wake(): void {
        if (this.timers.length === 0) return;
        // Calls that come before the immediate runs share it. The field is cleared before the
        // pass, or the pass could not book its own successor.
        this.woken ??= setImmediate(() => {
            this.woken = undefined;
            // A full tick skips `DoActions` here and books another pass. During a long run of
            // frames, tasks therefore get their turn from their own timer.
            this.run(() => (this.BACnetClientLoop() || DoActions(this.runtime)) && this.wake(), 'DoActions failed: ');
        });
    }

    private run(pass: () => unknown, failure: string): void {
        Attempt(() => (this.noticeSleep(), pass()), logger.error, failure);
    }

    /** True: the pass was full, and the stack has more to do. */
    private BACnetClientLoop(): boolean {
        const { stack, clock, scanLog } = this.runtime;
        // Time is read only after a tick that reports more work, so a single slow tick can overrun
        // the ten milliseconds. With a message limit of 50, the 51st such tick would end the pass.
        // After an error the answer is false, and the rest waits for the timer or another `wake`.
        const end = clock.elapsed() + LONGEST_TICK_PASS_MS;
        try {
            for (let count = 1; stack.Tick(); count++) {
                if (clock.elapsed() >= end) return true;
                if (count <= MAX_MESSAGES_PROCESSED_PER_LOOP) continue;
                const log = scanLog.isBusy ? logger.silly : logger.debug;
                log(`BACnetClientLoop: exceeded max messages per single BACnetClientLoop. count=${count}`);
                return true;
            }
        } catch (error) {
            dumpError(error);
        }
        return false;
    }

    private BACnetClientMaintenace(): void {
        const { inFlight, clock } = this.runtime;
        inFlight.pruneRetainedHistoryNow();
        if (clock.elapsed() - this.memoryLoggedAt < MEMORY_STATS_INTERVAL_MS) return;
        this.memoryLoggedAt = clock.elapsed();
        this.logMemory('periodic');
    }

    /** An empty snapshot goes out once, so that the main window takes its busy marks off. */
    private BroadcastConfirmedRequestsInFlight(): void {
        const { inFlight, messenger, scanLog } = this.runtime;
        const isIdle = inFlight.size() === 0;
        // For sizes 0, 2, 0, 0 on successive passes this sends nothing, the counts, one empty
        // snapshot, then nothing.
        if (!isIdle || !this.wasIdle) messenger.SendConfirmedRequestsUpdate(inFlight.getInFlightCounts());
        this.wasIdle = isIdle;
        scanLog.summarize(messenger.BACnetQueueLength(), inFlight.size());
    }

    private logMemory(context: Parameters<typeof logMemoryUsage>[0]): void {
        // `stopMainLoops` logs before it clears its timers, so a failure here must not get out.
        Attempt(() => logMemoryUsage(context, this.runtime), logger.warn, 'logMemoryUsage failed: ');
    }
}
