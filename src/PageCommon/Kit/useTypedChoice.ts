import { computed, shallowRef, watch } from 'vue';
import { NoteFilledFields } from './HeldText';
import { FittingOptions, IsNone, NamedOption, PlainText } from './OptionNames';
import type { Option } from './Types';

interface Choice<Value> {
    options(): readonly Option<Value>[];
    chosen(): Value | undefined;
    choose(value: Value): void;
}

/**
 * What stands in a field whose list is searched by typing, and what its list marks. Nothing here moves under its user's hand,
 * whatever comes into the list meanwhile.
 */
export function useTypedChoice<Value>({ options, chosen: chosenValue, choose }: Choice<Value>) {
    /** None: the field shows what is chosen, and the list everything. Held is text that was left without being settled. */
    const typed = shallowRef<{ readonly text: string; readonly isHeld: boolean }>();
    /** The open list as its user saw it at the last key. */
    const opened = shallowRef<readonly Option<Value>[]>();
    /** At the last key too. The pointer marks nothing: a hand that only touched the mouse would change what Enter takes. */
    const mark = shallowRef<{ readonly option?: Option<Value> | undefined; readonly isByArrow?: boolean }>();

    const wanted = computed(() => PlainText(typed.value?.text ?? ''));
    const chosen = computed(() => options().find(option => option.value === chosenValue()));
    const fitting = computed(() => FittingOptions(options(), wanted.value));

    const rows = computed(() => {
        const [found, before] = [fitting.value.rows, opened.value];
        if (!before || found === before) return found;
        const places = new Map(before.map(({ value }, at) => [value, at]));
        const placeOf = ({ value }: Option<Value>) => places.get(value) ?? places.size;
        return [...found].sort((one, other) => placeOf(one) - placeOf(other));
    });

    /** What came since may fit the text as well, or better: then nothing is marked, until the next key. */
    const marked = computed(() => {
        const { option, isByArrow } = mark.value ?? {};
        const isInDoubt = typed.value && !isByArrow && fitting.value.best?.value !== option?.value;
        return isInDoubt ? undefined : option;
    });

    /** Also when it is open: what fits best now comes first, and is marked. */
    function Open(): void {
        opened.value = fitting.value.rows;
        mark.value = { option: typed.value ? fitting.value.best : (chosen.value ?? options()[0]) };
    }

    function Close(): void {
        opened.value = undefined;
        mark.value = undefined;
    }

    function Type(text: string): void {
        typed.value = { text, isHeld: false };
        Open();
    }

    /** To what is chosen. */
    function GoBack(): void {
        typed.value = undefined;
        Close();
    }

    function Choose(option: Option<Value>): void {
        if (option.disabled) return;
        choose(option.value);
        GoBack();
    }

    /** What an arrow has marked isn't chosen yet: only what the text names is taken. */
    function Settle(): void {
        Close();
        if (!typed.value) return;
        const named = NamedOption(fitting.value.rows, wanted.value);
        if (named) {
            NoteFilledFields();
            Choose(named);
        } else if (!wanted.value && IsNone(chosenValue())) GoBack();
        else typed.value = { ...typed.value, isHeld: true };
    }

    // A value that the form itself sets takes the place of the text.
    watch(chosenValue, () => {
        typed.value = undefined;
        if (opened.value) Open();
    });

    return {
        typed,
        wanted,
        chosen,
        rows,
        mark,
        marked,
        isOpen: computed(() => !!opened.value),
        Open,
        Close,
        Type,
        GoBack,
        Choose,
        Settle,
    };
}
