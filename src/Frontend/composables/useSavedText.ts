import { computed, reactive, shallowRef } from 'vue';

interface SavedText<Saved> {
    saved(): Saved;
    /** What the text stands for; none if that is of no use here. */
    usable(text: string): Saved | undefined;
    save(value: Saved): void;
}

/**
 * The text of a field that is saved with every key. While it is of no use, it stays as it was typed, and what was saved before the typing
 * counts: a 4 left of 47808 is nobody's choice, nor would anybody notice the old number in place of a mistyped one.
 */
export function useSavedText<Saved>({ saved, usable, save }: SavedText<Saved>) {
    /** With what is saved meanwhile: another value from elsewhere shows at once. */
    const typing = shallowRef<{ text: string; meanwhile: Saved }>();
    const typed = computed(() => (typing.value?.meanwhile === saved() ? typing.value?.text : undefined));
    let before = saved();

    function type(text: string): void {
        if (typed.value === undefined) before = saved();
        save(usable(text) ?? before);
        typing.value = { text, meanwhile: saved() };
    }

    const text = computed({ get: () => typed.value ?? String(saved() ?? ''), set: type });
    /** What stands in the field, if it can be used. */
    const entered = computed(() => usable(text.value));
    return reactive({
        text,
        entered,
        isRefused: computed(() => typed.value !== undefined && entered.value === undefined),
        /** For `blur`. Another window's turn doesn't end the typing. */
        Leave(): void {
            if (document.hasFocus() && entered.value !== undefined) typing.value = undefined;
        },
    });
}
