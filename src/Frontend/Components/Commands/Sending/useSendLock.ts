import { onScopeDispose, ref } from 'vue';

export const SEND_LOCK_MS = 1000;

/** One send for one click, however it bounces. */
export function useSendLock(holdMs = SEND_LOCK_MS) {
    const locked = ref(false);
    let timer: ReturnType<typeof setTimeout> | undefined;

    function Release(): void {
        clearTimeout(timer);
        locked.value = false;
    }

    /** False: the lock is held, and nothing was sent. */
    function Run(send: () => void): boolean {
        if (locked.value) return false;
        locked.value = true;
        timer = setTimeout(Release, holdMs);
        send();
        return true;
    }

    onScopeDispose(Release);
    return { locked, Run, Release };
}
