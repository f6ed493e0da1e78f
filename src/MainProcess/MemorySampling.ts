/*
 * Logs at a fixed interval how much memory the process of each open window uses, and how much that
 * has grown since the sample before. A round goes through the windows one after another; for each
 * it asks for the figures, writes a record and then checks them against the warning threshold.
 * What must outlast a round is kept per window name in `memoryOf`. Rounds don't overlap, and an
 * error with one window is logged without ending the round.
 */
import { loggerObj } from '../Common/Host/Logger';
import type { AppWindow } from '../Platform/Shell';
import type { ProgramState } from './ProgramState';

const SAMPLE_INTERVAL_MS = 5 * 60_000;
export const RENDERER_MEMORY_WARNING_MB = 1024;
/** The warning is raised anew only after the memory has clearly fallen. */
const REARM_BELOW_MB = RENDERER_MEMORY_WARNING_MB * 0.85;
const HOUR_MS = 3_600_000;

interface Sample {
    sampleTimeMs: number;
    privateMB: number;
    residentSetMB: number;
}

/**
 * Belongs to the name, not to one window: when a window is gone only lastSample is dropped, while
 * the two flags stay for its successor.
 */
interface WindowMemory {
    lastSample?: Sample;
    unsupportedLogged?: boolean;
    warningRaised?: boolean;
}

/**
 * Also used on differences, since subtracting tenths leaves binary remainders: 125.6 - 101 would
 * otherwise show as 24.599999….
 */
const toTenths = (value: number) => Math.round(value * 10) / 10;
const ToMegabytesFromKilobytes = (kilobytes: number) => toTenths(kilobytes / 1024);

/** Keeps a record of how the windows' processes grow, for whoever has to find a leak on site. */
export class RendererMemorySampling {
    private readonly memoryOf: Record<string, WindowMemory> = {};
    private timer?: NodeJS.Timeout;
    private isSampling = false;

    constructor(
        private readonly state: ProgramState,
        private readonly logger = loggerObj.child({ label: 'Main' }),
        private readonly now = () => performance.now(),
    ) {}

    StartRendererMemorySampling(): void {
        // A second start replaces the timer; without this the first one would go on with nothing
        // left to stop it.
        this.StopRendererMemorySampling();
        this.timer = setInterval(() => void this.SampleRendererMemory(), SAMPLE_INTERVAL_MS);
    }

    StopRendererMemorySampling(): void {
        // Does nothing if no timer was started. A round that is already running still goes on to
        // its end.
        clearInterval(this.timer);
    }

    /** Never fails. */
    async SampleRendererMemory(): Promise<void> {
        // The figures are awaited, so a round can still be busy when the next is due; that one is
        // skipped, not queued.
        if (this.isSampling) return;
        this.isSampling = true;
        const { frontend, monitorList, client } = this.state.windows;
        for (const [name, window] of Object.entries({ frontend, monitorList, bacnetClient: client })) {
            try {
                await this.LogRendererMemoryForWindow(name, window);
            } catch (error) {
                this.logger.error(`memory:renderer:${name}: failed to collect renderer memory: ${(error as Error).message}`);
            }
        }
        // Reached after failures too, since each window has its own catch. If the flag stayed set,
        // no further round would run.
        this.isSampling = false;
    }

    private async LogRendererMemoryForWindow(name: string, window: AppWindow | undefined): Promise<void> {
        const memory = (this.memoryOf[name] ??= {});
        if (!window || window.destroyed || window.crashed) {
            // The next window under this name has a new process, and a difference from the old one
            // would mean nothing.
            delete memory.lastSample;
            return;
        }
        const sampleTimeMs = this.now();
        const figures = await window.memory();
        const log = (record: object) => this.logger.info(`memory:renderer:${name}: ${JSON.stringify(record)}`);
        // Logged once until figures arrive again. The last sample is kept, so the next difference
        // spans the whole gap.
        if (!figures) {
            if (!memory.unsupportedLogged) log({ status: 'unsupported', osProcessId: null, source: 'unsupported' });
            memory.unsupportedLogged = true;
            return;
        }
        memory.unsupportedLogged = false;
        const sample: Sample = {
            sampleTimeMs,
            privateMB: ToMegabytesFromKilobytes(figures.privateKB),
            residentSetMB: ToMegabytesFromKilobytes(figures.residentKB),
        };
        log({
            status: 'ok',
            osProcessId: figures.processId,
            source: 'operating system',
            privateMB: sample.privateMB,
            residentSetMB: sample.residentSetMB,
            sharedMB: ToMegabytesFromKilobytes(figures.sharedKB),
            ...growthSince(memory.lastSample, sample),
            uptimeSeconds: Math.floor(process.uptime()),
        });
        // Replaced only after the record is written, because growthSince needs the sample before
        // this one.
        memory.lastSample = sample;
        this.warnOfMuchMemory(name, memory, sample.privateMB, figures.processId);
    }

    private warnOfMuchMemory(name: string, memory: WindowMemory, privateMB: number, osProcessId: number): void {
        // Between 870.4 and 1024 MB nothing changes, so memory that swings around the threshold
        // doesn't warn each time. At 1024 MB exactly the warning is raised.
        if (privateMB < REARM_BELOW_MB) memory.warningRaised = false;
        if (privateMB < RENDERER_MEMORY_WARNING_MB || memory.warningRaised) return;
        memory.warningRaised = true;
        const record = { privateMB, warningThresholdMB: RENDERER_MEMORY_WARNING_MB, osProcessId };
        this.logger.warn(`memory:renderer:warning:${name}: ${JSON.stringify(record)}`);
    }
}

function growthSince(last: Sample | undefined, sample: Sample) {
    if (!last) return { deltaPrivateMB: null, deltaResidentSetMB: null, growthPrivateMBPerHour: null };
    // Uses the real distance between the samples, not the interval, as rounds can be skipped. With
    // no time between them the rate is null.
    const hours = (sample.sampleTimeMs - last.sampleTimeMs) / HOUR_MS;
    const deltaPrivateMB = toTenths(sample.privateMB - last.privateMB);
    return {
        deltaPrivateMB,
        deltaResidentSetMB: toTenths(sample.residentSetMB - last.residentSetMB),
        growthPrivateMBPerHour: hours > 0 ? toTenths(deltaPrivateMB / hours) : null,
    };
}
