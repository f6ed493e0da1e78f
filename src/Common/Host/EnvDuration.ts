import type { Logger } from '../Logger';

/** A timer with more fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** A time limit that the environment may set, in milliseconds; what is no number falls back, what is too short is raised. */
export function ReadEnvDuration(
    name: string,
    fallbackMs: number,
    minimumMs: number,
    logger: Pick<Logger, 'warn'>,
    environment: NodeJS.ProcessEnv = process.env,
): number {
    const text = environment[name]?.trim();
    if (!text) return fallbackMs;
    const value = Number(text);
    if (Number.isFinite(value)) return Math.min(Math.max(minimumMs, value), LONGEST_TIMER_MS);
    logger.warn(`${name} must be a number of milliseconds, not "${text}". Using ${fallbackMs}.`);
    return fallbackMs;
}
