import { computed, onScopeDispose, shallowRef, watch } from 'vue';

export const SEND_LOCK_MS = 1000;

/**
 * One send for one press, however it bounces. `request`: what its user has entered. Once that has changed after a send, the next press
 * means another request.
 */
export function useSendLock(holdMs = SEND_LOCK_MS, request: () => unknown = () => '') {
    const asText = () => JSON.stringify(request());
    const sent = shallowRef<string>();
    const locked = computed(() => sent.value !== undefined);
    let timer: ReturnType<typeof setTimeout> | undefined;

    function Release(): void {
        clearTimeout(timer);
        sent.value = undefined;
    }

    watch(
        () => locked.value && sent.value !== asText(),
        hasChanged => hasChanged && Release(),
        { flush: 'sync' },
    );

    /** False: nothing was sent. */
    function Run(send: () => void): boolean {
        if (locked.value) return false;
        clearTimeout(timer);
        sent.value = asText();
        timer = setTimeout(Release, holdMs);
        send();
        return true;
    }

    onScopeDispose(Release);
    return { locked, Run, Release };
}
