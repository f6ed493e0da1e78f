import { onScopeDispose, readonly, ref } from 'vue';

/** One timer for every age that a window shows; it runs only while one is shown. */
export const CLOCK_TICK_MS = 1000;

const now = ref(Date.now());
export const clockNow = readonly(now);

let holders = 0;
let timer: ReturnType<typeof setInterval> | undefined;

export const ClockUserCount = (): number => holders;

export function AcquireClock(): () => void {
    if (holders++ === 0) {
        now.value = Date.now();
        timer = setInterval(() => (now.value = Date.now()), CLOCK_TICK_MS);
    }
    let released = false;
    return function ReleaseClock() {
        if (released) return;
        released = true;
        if (--holders === 0) clearInterval(timer);
    };
}

/** Holds the clock as long as the calling component lives. */
export function useClock(): typeof clockNow {
    onScopeDispose(AcquireClock());
    return clockNow;
}
