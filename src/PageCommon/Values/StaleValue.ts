/** How old a value is, and the words for it. */

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export const STALE_AFTER_MS = 2 * MINUTE;
/** Up to this many seconds an age reads as now. */
const NOW_TIMER = 3;

/** The clock of a page ticks once a second. */
const MAX_LEAD_MS = 5 * SECOND;
export const AGE_UNKNOWN = 'age unknown';

const UNITS = [
    ['year', 365 * DAY],
    ['month', 30 * DAY],
    ['day', DAY],
    ['hour', HOUR],
    ['minute', MINUTE],
    ['second', SECOND],
] as const;

/** ISO 8601 text, or milliseconds since 1970. */
export type UpdateTime = string | number | null | undefined;

export function ReadTime(lastUpdated: UpdateTime): number | null {
    const time = typeof lastUpdated === 'number' ? lastUpdated : Date.parse(lastUpdated ?? '');
    return Number.isFinite(time) ? time : null;
}

/** Infinity for a time in the future: the computer's clock was set back, and nobody knows how long ago that was. */
export function AgeOf(time: number, now: number): number {
    return time - now > MAX_LEAD_MS ? Infinity : now - time;
}

/** The age of a value that is older than the threshold; else null. */
export function StaleAge(lastUpdated: UpdateTime, now = Date.now(), threshold = STALE_AFTER_MS): number | null {
    const age = AgeOf(ReadTime(lastUpdated) ?? now, now);
    return age > threshold ? age : null;
}

export function FormatAge(milliseconds: number): string {
    if (milliseconds === Infinity) return AGE_UNKNOWN;
    if (milliseconds < HOUR) return `${Math.max(1, Math.floor(milliseconds / MINUTE))} min`;
    return milliseconds < DAY ? `${Math.floor(milliseconds / HOUR)} h` : `${Math.floor(milliseconds / DAY)} d`;
}

/** "now", "4 seconds ago", "1 hour ago"; empty without a time. */
export function RelativeAge(lastUpdated: UpdateTime, now: number, wordForNow = 'now'): string {
    const time = ReadTime(lastUpdated);
    if (!time) return '';
    const age = AgeOf(time, now);
    if (age === Infinity) return AGE_UNKNOWN;
    if (age < (NOW_TIMER + 1) * SECOND) return wordForNow;
    const [unit, length] = UNITS.find(([, length]) => age >= length)!;
    const count = Math.trunc(age / length);
    return `${count} ${unit}${count === 1 ? '' : 's'} ago`;
}
