import { computed, reactive, ref } from 'vue';

interface SavedNumber<Saved> {
    saved(): Saved;
    /** None for a text that is no number of use here. */
    numberOf(text: string): Saved | undefined;
    save(number: Saved): void;
}

/**
 * The text of a field whose number, or address, is saved with every key. While the text is none, what was saved before the typing
 * counts: a 4 left of 47808 is nobody's choice. It stands there again when the field is left.
 */
export function useSavedNumber<Saved>({ saved, numberOf, save }: SavedNumber<Saved>) {
    const typed = ref<string>();
    let before = saved();

    function type(text: string): void {
        if (typed.value === undefined) before = saved();
        typed.value = text;
        save(numberOf(text) ?? before);
    }

    const text = computed({ get: () => typed.value ?? String(saved() ?? ''), set: type });
    return reactive({
        text,
        /** What stands in the field, if it can be used. */
        number: computed(() => numberOf(text.value)),
        /** For `blur`. Another window's turn doesn't end the typing. */
        Leave(): void {
            if (document.hasFocus()) typed.value = undefined;
        },
    });
}
