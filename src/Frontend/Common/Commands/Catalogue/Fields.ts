/** The shorthand in which the catalogue writes its fields. Every field but a switch is required unless it says otherwise. */
import { BOUNDS, CWIDTH_BOUNDS, MAX_FLOAT32, MAX_UINT8, type Bounds, type CWidth } from '../../../../Common/taskParameters';
import type { CommandForm, Condition } from '../Conditions';
import {
    BRINDOR_DEVICE_PLACEHOLDER,
    CatalogueText,
    createFieldDefinition,
    FieldCheckboxLabel,
    FieldHelp,
    FieldLabel,
    Frozen,
    type FieldDefinition,
    type FieldOption,
    type InputType,
    type ParameterSection,
} from '../Definitions';

/** Laid over each other in order; a text is the field's help. */
export type Trait = Partial<FieldDefinition> | string;

/**
 * Serves both the picker of the own device and the device instance of an alarm recipient, so the
 * two start from the same placeholder.
 */
export const DEFAULT_LOCAL_DEVICE_INSTANCE = BRINDOR_DEVICE_PLACEHOLDER;

/**
 * Undoes the required: true that field starts from for every input type but a checkbox.
 */
export const optional: Trait = { required: false };
/**
 * The last preset given wins. A list relies on this: it presets one row, and a caller that wants
 * it to start empty adds preset([]) after that.
 */
export const preset = (defaultValue: unknown): Trait => ({ defaultValue });
export const example = (placeholder: string): Trait => ({ placeholder });
export const is = (key: string, ...values: unknown[]): Condition => ({ key, values });
export const isNot = (key: string, ...notValues: unknown[]): Condition => ({ key, notValues });
export const ticked = (key: string): Condition => ({ key, value: true });
/**
 * Puts all its conditions into one visibleWhen, which a later call on the same field overwrites as
 * a whole. Conditions that belong together must therefore be passed in a single call.
 */
export const when = (...conditions: Condition[]): Trait => ({ visibleWhen: conditions });
export const withFlag = (key: string): Trait => when(ticked(key));

export const range = (min: number, max: number): Bounds => ({ min, max });
/**
 * Leaves out 65535, which BACnet reserves for the global broadcast, and 0, which no numbered
 * network has.
 */
export const NETWORK_NUMBER = range(1, 65534);
export const ANY_REAL = range(-MAX_FLOAT32, MAX_FLOAT32);
export const REAL_FROM_ZERO = range(0, MAX_FLOAT32);

/**
 * Bounds of a whole number, with the integer width that can carry them.
 */
function whole({ min, max }: Bounds): Partial<FieldDefinition> {
    const widths = Object.keys(CWIDTH_BOUNDS) as CWidth[];
    // Takes the first width, in the order of CWIDTH_BOUNDS, that holds both ends of the range, so
    // the order of that table matters. With range(-1, MAX_INT32), for instance, a width that
    // starts at 0 fails the first comparison and only a signed one can match. If none is wide
    // enough, cWidth is null.
    return { min, max, cWidth: widths.find(name => CWIDTH_BOUNDS[name].min <= min && max <= CWIDTH_BOUNDS[name].max) ?? null };
}

/** A choice list that also takes any other number of the range. */
export const orOther = (bounds: Bounds): Trait => ({ ...whole(bounds), allowOtherValue: true });

/**
 * Every helper below ends here, so the defaults and the order of precedence are settled in one
 * place.
 */
function field(inputType: InputType, key: string, label: string, traits: Trait[]): FieldDefinition {
    // Folds the traits from left to right, a later one replacing the same property of an earlier
    // one; of two help texts the last stays. A checkbox starts as not required, because leaving it
    // unticked is an answer too.
    const given = traits.reduce<Partial<FieldDefinition>>(
        (all, trait) => ({ ...all, ...(typeof trait === 'string' ? { helpText: trait } : trait) }),
        { required: inputType !== 'checkbox' },
    );
    // The key, input type and label stand after the spread, so a trait can't change them. The help
    // and checkbox texts are read from the folded traits and fall back to an empty text.
    return createFieldDefinition({
        ...given,
        key,
        inputType,
        label: FieldLabel(key, label),
        helpText: FieldHelp(key, given.helpText ?? ''),
        checkboxLabel: FieldCheckboxLabel(key, given.checkboxLabel ?? ''),
    });
}

/**
 * Makes a field helper with built-in traits. They're laid down before the caller's, so a call can
 * override them: tick presets false, yet tick(key, label, preset(true)) starts ticked.
 */
const kind =
    (inputType: InputType, ...first: Trait[]) =>
    (key: string, label: string, ...traits: Trait[]) =>
        field(inputType, key, label, [...first, ...traits]);

export const text = kind('text');
export const code = kind('text', { mono: true });
export const area = kind('textarea');
/**
 * Optional, so the form can be sent with the password left empty.
 */
export const secret = kind('password', optional);
/** What a clock shows. As text, since a date or time control reads 07/01 and 6:00 by the computer's language. */
export const date = kind('text', { mono: true, pattern: 'clockDate' }, example('YYYY-MM-DD'));
export const time = kind('text', { mono: true, pattern: 'clockTime' }, example('HH:MM:SS'));
export const dateTime = kind('text', { mono: true, pattern: 'clockDateTime' }, example('YYYY-MM-DD HH:MM:SS'));
/**
 * Presetting false gives the form a real boolean; without it, a new row of a list would hold an
 * empty text here.
 */
export const flag = kind('checkbox', preset(false));
export const tick = kind('checkbox', preset(false), { keepCheckbox: true });
export const select = kind('select');
/** Of a value, where a * stands for any part, and month 13 for the odd ones. */
export const datePattern = kind(
    'text',
    { mono: true, pattern: 'date' },
    example('YYYY-MM-DD'),
    'A * in place of a part means any.',
);
export const timePattern = kind(
    'text',
    { mono: true, pattern: 'time' },
    example('HH:MM:SS'),
    'Seconds and hundredths may be left out.',
);
/**
 * The enumeration supplies the names, and orOther admits numbers it doesn't list, such as those a
 * vendor assigns, as long as they're within the bounds.
 */
export const objectType = kind('select', { enumName: 'BACnetObjectType' }, orOther(BOUNDS.objectType));
export const instance = kind('number', whole(BOUNDS.instance), { mono: true });
export const property = kind('select', { enumName: 'BACnetPropertyIdentifier' }, orOther(BOUNDS.property));
export const ownDevice = kind('select', { optionsSource: 'localDeviceInstances' }, preset(DEFAULT_LOCAL_DEVICE_INSTANCE));

/**
 * The width is worked out from the bounds given here. A trait that changes min or max afterwards
 * leaves cWidth as it was, so pass the final range as the bounds.
 */
export const number = (key: string, label: string, bounds: Bounds, ...traits: Trait[]) =>
    field('number', key, label, [whole(bounds), ...traits]);
/**
 * With null for the bounds the spread adds nothing, so the field has neither a minimum nor a
 * maximum unless a trait brings one. No integer width is set either way.
 */
export const real = (key: string, label: string, bounds: Bounds | null, ...traits: Trait[]) =>
    field('number', key, label, [{ ...bounds, real: true }, ...traits]);
/**
 * Short values get a single line and long ones a text area: a limit of 7 bytes gives the first,
 * 1400 bytes the second.
 */
export const hex = (key: string, label: string, hexMaxBytes: number, ...traits: Trait[]) =>
    field(hexMaxBytes > MAX_UINT8 ? 'textarea' : 'text', key, label, [
        { hexMaxBytes, mono: true },
        example('e.g. 0A 1B 2C'),
        ...traits,
    ]);
export const choice = (key: string, label: string, options: FieldDefinition['options'], ...traits: Trait[]) =>
    select(key, label, { options }, ...traits);
export const enumerated = (key: string, label: string, enumName: string, ...traits: Trait[]) =>
    select(key, label, { enumName }, ...traits);

/** Choices for consecutive numbers. */
export const numbered = (labels: readonly string[], first = 0): FieldOption[] =>
    labels.map((label, index) => ({ value: first + index, label }));
/**
 * The values are always texts, and JavaScript moves keys that look like whole numbers to the front
 * in ascending order. Use numbered where the value must be a number.
 */
export const named = (labels: Record<string, string>): FieldOption[] =>
    Object.entries(labels).map(([value, label]) => ({ value, label }));

/**
 * Builds the form of a new row. Only a missing default becomes an empty text; the ?? lets 0 and
 * false through. A Channel row thus starts with channel as '' and useOverridingPriority as false.
 */
export const RowOf = (columns: readonly FieldDefinition[]): CommandForm =>
    Object.fromEntries(columns.map(({ key, defaultValue }) => [key, defaultValue ?? '']));

/** Starts with one row of the columns' defaults. */
export const list = (key: string, label: string, itemFields: readonly FieldDefinition[], ...traits: Trait[]) =>
    field('list', key, label, [{ itemFields }, preset([RowOf(itemFields)]), ...traits]);

type SectionParts = [label: string, description: string, fields: readonly FieldDefinition[]];

/** A section's key is its name in camel case. */
export function DefineSections<Name extends string>(sections: Record<Name, SectionParts>): Record<Name, ParameterSection> {
    const entries = Object.entries<SectionParts>(sections).map(([name, [label, description, fields]]) => {
        // EVENT_PARAMETERS is lowered to event_parameters, then each underscore with its next
        // letter becomes a capital, which gives eventParameters. The key is what pages store to
        // refer to a section, so renaming a section here changes it there as well.
        const key = name.toLowerCase().replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());
        // Looks up the text under a path such as Sections.eventParameters.Label, with the
        // catalogue's own wording passed along.
        const text = (part: string, literal: string) => CatalogueText(`Sections.${key}.${part}`, literal);
        return [name, { key, label: text('Label', label), description: text('Description', description), fields }];
    });
    // Object.fromEntries forgets which names went in; the cast restores them, so a misspelled
    // section is a type error where it's used.
    return Frozen(Object.fromEntries(entries) as Record<Name, ParameterSection>);
}
