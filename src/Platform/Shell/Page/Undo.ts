import { keyOf } from './Keys';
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
    /** The kind of edit that it came by: more of that at its caret belongs to it. */
    run?: string;
}

const momentOf = ({ value, selectionStart, selectionEnd }: TextField): Moment => ({
    text: value,
    start: selectionStart,
    end: selectionEnd,
});

/** Letters that follow each other are one step, whether typed or deleted. But what was typed and then deleted must come back. */
const runOf = (inputType: string) => /^(insertText|deleteContent)/.exec(inputType)?.[0];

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
        if (steps?.moments[steps.at]?.text !== shown.text) steps = { moments: [shown], at: 0 };
        known.set(field, steps);
        return steps;
    }

    function note(field: TextField, from: Moment, inputType: string): void {
        const steps = stepsOf(field, from);
        const run = runOf(inputType);
        const goesOn = run && run === steps.run && from.start === from.end && from.end === steps.moments[steps.at]?.end;
        // Undo also brings back the selection that the step began with.
        if (!goesOn) steps.moments[steps.at++] = from;
        steps.moments.splice(steps.at, Infinity, momentOf(field));
        steps.run = run;
        if (steps.moments.length > MOST_MOMENTS) {
            steps.moments.shift();
            steps.at--;
        }
    }

    function hear({ target }: Event, inputType: string): void {
        if (isStepping || !before || !isTextField(target)) return;
        if (target.value !== before.text) note(target, before, inputType);
        before = undefined;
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
        steps.run = undefined;
    }

    addEventListener(
        'beforeinput',
        event => {
            if (isStepping || !isTextField(event.target)) return;
            if (!event.isComposing) before = momentOf(event.target);
            if (event.inputType.startsWith('history')) event.preventDefault();
        },
        true,
    );
    addEventListener('input', event => event instanceof InputEvent && !event.isComposing && hear(event, event.inputType), true);
    // What an input method or a dead key shows on its way to a letter was never the field's text.
    addEventListener('compositionstart', ({ target }) => isTextField(target) && (before = momentOf(target)), true);
    addEventListener('compositionend', event => hear(event, 'insertText'), true);
    addEventListener('keydown', event => {
        const { activeElement: field } = document;
        const key = keyOf(event);
        const isHistoryKey =
            (event.ctrlKey || event.metaKey) && !event.altKey && (key === 'z' || (key === 'y' && !event.shiftKey));
        if (!isHistoryKey || event.defaultPrevented || event.isComposing || !isTextField(field)) return;
        event.preventDefault();
        step(field, key === 'z' && !event.shiftKey ? -1 : 1);
    });
}
