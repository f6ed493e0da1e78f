import { loggerObj, WithDebugLowered } from '../../Common/Host/Logger';
import type { Clock } from '../contracts';

const logger = loggerObj.child({ label: 'Scan' });

const SUMMARY_INTERVAL_MS = 1000;
const BACKGROUND_SUMMARY_INTERVAL_MS = 60_000;
const SNAPSHOT_INTERVAL_MS = 10_000;
/** I-Ams come in for some seconds after a Who-Is. */
const SCANNING_FOR_MS = 10_000;

/**
 * A large scan would write a hundred megabytes of debug lines and push all else out of the log files. Its lines go to "silly",
 * and one line a second says how it is going. So it is with background reads and COV notifications, which get a line a minute.
 * Warnings and errors stay as they are.
 */
export class ScanLog {
    private counts = { tasks: 0, packets: 0 };
    private lastTaskAt = -Infinity;
    private lastBulkAt = -Infinity;
    private summarizedAt = -Infinity;
    private snapshot = { state: '', at: -Infinity };

    constructor(private readonly clock: Clock) {}

    get isScanning(): boolean {
        return this.clock.elapsed() - this.lastTaskAt < SCANNING_FOR_MS;
    }

    /** For lines that can't be put down to one task. */
    get isBusy(): boolean {
        return this.isScanning || this.clock.elapsed() - this.lastBulkAt < SUMMARY_INTERVAL_MS;
    }

    noteScanTask(): void {
        this.lastTaskAt = this.clock.elapsed();
    }

    /** Does the work for one task or packet. */
    run(kind: 'tasks' | 'packets', isBulk: boolean, work: () => void): void {
        if (!isBulk) return work();
        this.counts[kind]++;
        this.lastBulkAt = this.clock.elapsed();
        WithDebugLowered(work);
    }

    /** A scan asks for its progress twice a second, perhaps for hours: the log gets each change of state, and a few between. */
    isSnapshotDue(state: string): boolean {
        const at = this.clock.elapsed();
        const isDue = state !== this.snapshot.state || at - this.snapshot.at >= SNAPSHOT_INTERVAL_MS;
        if (isDue) this.snapshot = { state, at };
        return isDue;
    }

    summarize(waiting: number, outstanding: number): void {
        const { tasks, packets } = this.counts;
        const now = this.clock.elapsed();
        const interval = this.isScanning ? SUMMARY_INTERVAL_MS : BACKGROUND_SUMMARY_INTERVAL_MS;
        if (tasks + packets === 0 || now - this.summarizedAt < interval) return;
        this.counts = { tasks: 0, packets: 0 };
        this.summarizedAt = now;
        logger.debug(
            `${tasks} tasks run and ${packets} packets received; ${waiting} tasks wait, ${outstanding} requests are out.`,
        );
    }
}
