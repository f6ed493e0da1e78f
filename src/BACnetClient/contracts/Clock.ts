/** Timers are the platform's own: tests move them, and this clock with them, in virtual time. */
export interface Clock {
    /** Milliseconds since 1970. */
    now(): number;
    /** Milliseconds for measuring how long something lasts, whatever happens to the time of day meanwhile. */
    elapsed(): number;
}

export const systemClock: Clock = { now: () => Date.now(), elapsed: () => performance.now() };

export const TimeStampOf = (clock: Pick<Clock, 'now'>): string => new Date(clock.now()).toISOString();
