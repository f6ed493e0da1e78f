import { onScopeDispose, shallowRef } from 'vue';

const COPIED_NOTE_MS = 2000;

/** Copies texts. For a moment after a copy that succeeded, `copied` holds the key it was given; after a refusal, none. */
export function useClipboard() {
    const copied = shallowRef<string>();
    let timer: ReturnType<typeof setTimeout> | undefined;

    function note(key?: string): void {
        clearTimeout(timer);
        copied.value = key;
        if (key !== undefined) timer = setTimeout(note, COPIED_NOTE_MS);
    }

    async function copy(text: string, key = 'copied'): Promise<boolean> {
        try {
            await navigator.clipboard.writeText(text);
        } catch {
            note();
            return false;
        }
        note(key);
        return true;
    }

    onScopeDispose(() => clearTimeout(timer));
    return { copied, copy };
}
