import { uptime } from 'node:os';

/** On a busy machine a process may have to wait for seconds, and a cable isn't carried to another building in so short a time. */
const SHORTEST_SLEEP_SECONDS = 30;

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
        if (pause > SHORTEST_SLEEP_SECONDS) this.slept();
    };
}
