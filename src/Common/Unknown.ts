/** For values that can be anything: what windows and files hold, and what was thrown. */

export const isRecord = (value: unknown): value is Record<string, unknown> =>
    typeof value === 'object' && value !== null && !Array.isArray(value);

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** For the log: where the error came from, if it says so. */
export const traceOf = (error: unknown): string => String(error instanceof Error ? error.stack : error);
