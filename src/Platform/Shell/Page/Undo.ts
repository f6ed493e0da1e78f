import { isTextField, type TextField } from './TextFields';

/** Of one field; the oldest go first. */
const MOST_MOMENTS = 100;

interface Moment {
    text: string;
    start: number | null;
    end: number | null;
}

/** What its user has made of a field, step by step. */
interface Steps {
    moments: Moment[];
    /** The one that the field shows. */
    at: number;
    /** It was typed: what is typed on from there belongs to it. */
    isOpen: boolean;
}

const momentOf = ({ value, selectionStart, selectionEnd }: TextField): Moment => ({
    text: value,
    start: selectionStart,
    end: selectionEnd,
});

const isTyping = (inputType: string) => /^(insertText|insertCompositionText|deleteContent)/.test(inputType);

/**
 * Undo and redo are for the text field that has the focus. The browser has one list for the whole page: its undo would change fields
 * out of sight, and put what was deleted beside a text that the page has set since.
 */
export function guardUndo(): void {
    const known = new WeakMap<TextField, Steps>();
    let before: Moment | undefined;
    let isStepping = false;

    /** They begin anew with a text that the page has set. */
    function stepsOf(field: TextField, shown: Moment): Steps {
        let steps = known.get(field);
        if (steps?.moments[steps.at]?.text !== shown.text) steps = { moments: [shown], at: 0, isOpen: false };
        known.set(field, steps);
        return steps;
    }

    function note(field: TextField, from: Moment, inputType: string): void {
        const steps = stepsOf(field, from);
        const goesOn =
            steps.isOpen && isTyping(inputType) && from.start === from.end && from.end === steps.moments[steps.at]?.end;
        // Undo also brings back the selection that the step began with.
        if (!goesOn) steps.moments[steps.at++] = from;
        steps.moments.splice(steps.at, Infinity, momentOf(field));
        steps.isOpen = isTyping(inputType);
        if (steps.moments.length > MOST_MOMENTS) {
            steps.moments.shift();
            steps.at--;
        }
    }

    /** As an edit by hand, so that the page hears of it as of any other. */
    function step(field: TextField, by: number): void {
        const steps = stepsOf(field, momentOf(field));
        const target = steps.moments[steps.at + by];
        if (!target || field.readOnly) return;
        isStepping = true;
        field.select();
        document.execCommand(target.text ? 'insertText' : 'delete', false, target.text);
        isStepping = false;
        if (target.start !== null) field.setSelectionRange(target.start, target.end);
        steps.at += by;
        steps.isOpen = false;
    }

    addEventListener(
        'beforeinput',
        event => {
            if (isStepping || !isTextField(event.target)) return;
            before = momentOf(event.target);
            if (event.inputType.startsWith('history')) event.preventDefault();
        },
        true,
    );
    addEventListener(
        'input',
        event => {
            if (isStepping || !before || !isTextField(event.target) || !(event instanceof InputEvent)) return;
            if (event.target.value !== before.text) note(event.target, before, event.inputType);
            before = undefined;
        },
        true,
    );
    addEventListener('keydown', event => {
        const { activeElement: field } = document;
        const key = event.key.toLowerCase();
        const isHistoryKey =
            (event.ctrlKey || event.metaKey) && !event.altKey && (key === 'z' || (key === 'y' && !event.shiftKey));
        if (!isHistoryKey || event.defaultPrevented || event.isComposing || !isTextField(field)) return;
        event.preventDefault();
        step(field, key === 'z' && !event.shiftKey ? -1 : 1);
    });
}
