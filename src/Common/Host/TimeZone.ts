/** Who starts the program with a time zone of its own keeps that. */
const isChosen = process.env.TZ !== undefined;

function isZone(zone: unknown): zone is string {
    try {
        return typeof zone === 'string' && !!new Intl.DateTimeFormat('en', { timeZone: zone });
    } catch {
        return false;
    }
}

/**
 * Node keeps the time zone that it has found at its start, and this computer may have been carried into another since. On Windows
 * it has to be told that one. Elsewhere it looks for itself as soon as the variable is gone, in which no other program may find it.
 */
export function TakeTimeZone(zone: unknown): void {
    if (isChosen || !isZone(zone)) return;
    process.env.TZ = zone;
    delete process.env.TZ;
}
