import { computed, reactive, ref } from 'vue';
import { AfterClick } from '../../PageCommon/Kit';

interface SavedText<Saved> {
    saved(): Saved;
    /** What the text stands for; none if that is of no use here. */
    usable(text: string): Saved | undefined;
    save(value: Saved): void;
}

/**
 * The text of a field that is saved with every key. While it is of no use, what was saved before the typing counts: a 4 left of
 * 47808 is nobody's choice. It stands there again when the field is left.
 */
export function useSavedText<Saved>({ saved, usable, save }: SavedText<Saved>) {
    const typed = ref<string>();
    const isRefused = ref(false);
    let before = saved();

    function type(text: string): void {
        if (typed.value === undefined) before = saved();
        typed.value = text;
        const value = usable(text);
        isRefused.value = value === undefined && text.trim() !== '';
        save(value ?? before);
    }

    const text = computed({ get: () => typed.value ?? String(saved() ?? ''), set: type });
    return reactive({
        text,
        /** What stands in the field, if it can be used. */
        entered: computed(() => usable(text.value)),
        /** What was typed last was of no use. It says so after `Leave` too: else nobody learns why the old value is back. */
        isRefused,
        /**
         * For `blur`. Another window's turn doesn't end the typing. A button that is disabled for this text stays so for the press that
         * leaves the field: nobody has meant it for the old one.
         */
        Leave(): void {
            if (document.hasFocus()) AfterClick(() => (typed.value = undefined));
        },
    });
}
