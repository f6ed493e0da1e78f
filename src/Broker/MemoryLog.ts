/*
 * Logs memory figures of the process, joined with those a callback supplies, once at start, then
 * at an interval, and once more at stop. The interval comes from an environment variable and is
 * read only in start.
 */
import { getHeapStatistics } from 'node:v8';
import type { Logger } from '../Common/Logger';

const DEFAULT_INTERVAL_MS = 5 * 60_000;
const MIN_INTERVAL_MS = 10_000;
/** A timer that is set for longer fires at once. */
const MAX_INTERVAL_MS = 2 ** 31 - 1;
const INTERVAL_VARIABLE = 'BROKER_MEMORY_STATS_INTERVAL_MS';

/**
 * Rounds to one decimal: 1,572,864 bytes give 1.5. NaN and infinite values give 0.
 */
export const toMB = (bytes: number): number => (Number.isFinite(bytes) ? Math.round((bytes / 1024 / 1024) * 10) / 10 : 0);

function readInterval(logger: Logger): number {
    const text = process.env[INTERVAL_VARIABLE]?.trim();
    if (!text) return DEFAULT_INTERVAL_MS;
    const value = Number(text);
    // Text that is no number becomes NaN, which fails both comparisons and so ends at the default.
    if (value >= MIN_INTERVAL_MS && value <= MAX_INTERVAL_MS) return value;
    logger.warn(
        `${INTERVAL_VARIABLE} must be a number of at least ${MIN_INTERVAL_MS}, not "${text}". Using ${DEFAULT_INTERVAL_MS}.`,
    );
    return DEFAULT_INTERVAL_MS;
}

function processMemory() {
    const { rss, heapTotal, heapUsed, external, arrayBuffers } = process.memoryUsage();
    return {
        rssMB: toMB(rss),
        heapTotalMB: toMB(heapTotal),
        heapUsedMB: toMB(heapUsed),
        externalMB: toMB(external),
        arrayBuffersMB: toMB(arrayBuffers),
        heapSizeLimitMB: toMB(getHeapStatistics().heap_size_limit),
    };
}

/** Writes the main process's memory, and what the broker holds of it, to the memory log. */
export class MemoryLog {
    private timer?: NodeJS.Timeout;

    constructor(
        private readonly brokerFigures: () => Record<string, unknown>,
        private readonly logger: Logger,
    ) {}

    start(): void {
        const intervalMs = readInterval(this.logger);
        this.logger.info(`memory:broker:stats-enabled: intervalMs=${intervalMs}`);
        this.logMemoryUsage('startup');
        // Without unref the timer alone would keep the process alive.
        this.timer = setInterval(() => this.logMemoryUsage('periodic'), intervalMs).unref();
    }

    stop(): void {
        // Written whether or not start was called; clearing an unset timer does nothing.
        this.logMemoryUsage('shutdown');
        clearInterval(this.timer);
    }

    /**
     * Catches errors from the callback too, since one thrown inside the timer would be uncaught.
     */
    private logMemoryUsage(context: string): void {
        try {
            const snapshot = { ...processMemory(), ...this.brokerFigures(), uptimeSeconds: Math.round(process.uptime()) };
            this.logger.info(`memory:broker:${context}: ${JSON.stringify(snapshot)}`);
        } catch (error) {
            // reading the figures takes a free file descriptor
            this.logger.error(`memory:broker:${context}: failed to collect memory stats: ${(error as Error).message}`);
        }
    }
}
