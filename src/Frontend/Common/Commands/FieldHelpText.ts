import { textOf } from '../Wording/Words';
import type { FieldDefinition } from './Definitions';

/** What a field's help and its entry on the help page say: its sentence, range and default. */
export function GetFieldHelpText({ helpText, min, max, defaultValue, optionsSource, inputType }: FieldDefinition): string {
    const hasRange = min != null || max != null;
    // The default of a field that names our own device is only a stand-in.
    const hasDefault = textOf(defaultValue) !== '' && inputType !== 'list' && !optionsSource;
    return [
        helpText,
        hasRange && `Range: ${min ?? 'unbounded'} to ${max ?? 'unbounded'}.`,
        hasDefault && `Default: ${textOf(defaultValue)}.`,
    ]
        .filter(Boolean)
        .join(' ');
}
