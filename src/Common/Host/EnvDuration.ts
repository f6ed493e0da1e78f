import type { Logger } from '../Logger';

/** A time limit that the environment may set, in milliseconds; what is no number falls back, what is too short is raised. */
export function ReadEnvDuration(
    name: string,
    fallbackMs: number,
    minimumMs: number,
    logger: Pick<Logger, 'warn'>,
    environment: NodeJS.ProcessEnv = process.env,
): number {
    const text = environment[name];
    if (text === undefined) return fallbackMs;
    const value = Number(text);
    if (Number.isFinite(value)) return Math.max(minimumMs, value);
    logger.warn(`${name} must be a number of milliseconds, not "${text}". Using ${fallbackMs}.`);
    return fallbackMs;
}
