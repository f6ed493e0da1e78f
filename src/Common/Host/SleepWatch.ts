import { uptime } from 'node:os';

/** In so short a time no cable is carried to another building, and on a busy machine a process may have to wait for seconds. */
export const SAME_NETWORK_SECONDS = 30;

/**
 * Notices that this computer has been asleep: it may have woken up in another building, where others have the same addresses.
 * The time since its start tells, since it goes on in a sleep on every system and nobody sets it. `performance.now` and all
 * timers stand still meanwhile on Linux, and leap on Windows; the time of day may just have been put right.
 */
export class SleepWatch {
    private lookedAt = Infinity;

    constructor(
        private readonly slept: () => void,
        private readonly secondsSinceStart = uptime,
    ) {}

    /** Often, and before anything is sent: after a sleep timers are due in any order. */
    readonly Look = (): void => {
        const now = this.secondsSinceStart();
        const pause = now - this.lookedAt;
        this.lookedAt = now;
        if (pause > SAME_NETWORK_SECONDS) this.slept();
    };
}
