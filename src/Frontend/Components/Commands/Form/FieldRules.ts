/*
 * Derives from a page and the form that fills it which fields show, which are locked, which still
 * lack a value and which hold a wrong one. The functions for whole sections first drop the hidden
 * fields, then put the rest through the missing test and the validation. Both of those consult the
 * lock test, so a locked field isn't held against the user; the device field on BACnet/SC is the
 * exception. A problem is a text, and the empty text means there is none. The one thing kept
 * between calls is a weak cache of checked lists.
 */
import { computed, isReactive, type ComputedRef } from 'vue';
import { Datatype } from '../../../../Common/Packet';
import { CWIDTH_BOUNDS, HasPoint, IsFiniteNumber, IsPresent } from '../../../../Common/taskParameters';
import { isRecord } from '../../../../Common/Unknown';
import {
    DescribeHexProblem,
    DestinationOf,
    MatchesVisibleWhen,
    SendsToOneDevice,
    type CommandDefinition,
    type CommandForm,
    type FieldDefinition,
    type ParameterSection,
} from '../../../Common/Commands';
import { DescribeTypedValueProblem, PATTERN_PROBLEMS } from '../../../Common/Validators/TypedValue';
import { ValidateIpAddress } from '../../../Common/Validators/ValidatorBACnetParameters';
import { textOf } from '../../../Common/Wording/Words';
import { FIELDS_LOCKED_BY_DEVICE_SELECTION, IsNowhere } from './Destination';

/** Whether a field is shown, can be edited, is missing or is wrong: all follows from the page and its form. */

export interface PageState {
    page: CommandDefinition;
    form: CommandForm;
}

/** The switches that stand beside an entry, by the key of that entry. */
export const INLINE_FIELDS: Partial<Record<string, string[]>> = {
    connectionString: ['broadcast'],
    destinationNetwork: ['destinationNetworkBroadcast'],
};
/** The network type is that of the connection; `destinationNetworkAll` is no more than both switches together. */
const NEVER_A_ROW = new Set(['networkType', 'destinationNetworkAll', ...Object.values(INLINE_FIELDS).flat()]);

/**
 * The results are read for truth alone, so a rule may return a form value as it stands. A key
 * without an entry isn't locked from here.
 */
const DISABLED_WHEN: Partial<Record<string, (state: PageState) => unknown>> = {
    broadcast: ({ page }) => page.isConfirmedRequest,
    // BACnet/SC sends over the connection that exists already, and a broadcast has an address of
    // its own.
    connectionString: ({ form }) => form.networkType === 'SC' || form.broadcast,
    propertyArrayIndex: ({ form }) => !form.usePropertyArrayIndex,
    destinationAddress: ({ form }) => form.broadcast || form.destinationNetworkBroadcast,
    destinationNetworkBroadcast: ({ page }) => page.isConfirmedRequest,
};

/**
 * These run ahead of the general checks and get the text trimmed. An empty result lets the general
 * checks go on.
 */
const DESTINATION_PROBLEMS: Partial<Record<string, (text: string, state: PageState) => string>> = {
    connectionString(text, { form }) {
        // Off BACnet/IP the comparison itself yields true, so the address format is judged for IP
        // alone.
        const verdict = form.networkType !== 'IP' || ValidateIpAddress(text);
        if (verdict !== true) return verdict;
        return /:0+$/.test(text) ? 'Nothing can be sent to port 0. BACnet/IP devices most often have 47808.' : '';
    },
    // Without a network the address isn't sent, and the router itself would carry the request out.
    destinationAddress: (text, { form }) =>
        text !== '' && form.networkType !== 'SC' && !Number(form.destinationNetwork)
            ? 'Needs a Destination Network. Leave it empty for a device on the local network.'
            : '',
};

/**
 * What isn't an array has no rows, and entries that aren't records are dropped, so callers can
 * read a row's cells without checking it first.
 */
export const RowsOf = (value: unknown): CommandForm[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const GetVisibleSectionFields = ({ fields }: ParameterSection, form: CommandForm): FieldDefinition[] =>
    fields.filter(({ key, visibleWhen }) => !NEVER_A_ROW.has(key) && MatchesVisibleWhen(visibleWhen, form));

/**
 * Three independent reasons lock a field: the definition is read-only, a chosen device determines
 * the field, or the table above says so. Clearing the device lifts the second.
 */
export function IsFieldDisabled({ key, readOnlyReason }: FieldDefinition, state: PageState): boolean {
    const isLocked = state.form.destinationDevice && FIELDS_LOCKED_BY_DEVICE_SELECTION.has(key);
    return Boolean(readOnlyReason || isLocked || DISABLED_WHEN[key]?.(state));
}

/**
 * `state` is the form, or the row when a list cell is asked about, so the condition for staying
 * empty is matched against the cell's own neighbours.
 */
const mayStayEmpty = ({ required, allowEmptyWhen }: FieldDefinition, state: CommandForm) =>
    !required || (!!allowEmptyWhen && MatchesVisibleWhen(allowEmptyWhen, state));

function isForNobody({ page, form }: PageState): boolean {
    const destination = DestinationOf(form, SendsToOneDevice(page));
    return destination.to === 'address' && IsNowhere(destination);
}

/** What the user can't edit is neither missing nor wrong: nothing could be done about it. */
export function IsFieldMissing(field: FieldDefinition, state: PageState): boolean {
    const value = state.form[field.key];
    // On BACnet/SC the connection string is locked and can't be reported, so the device field
    // speaks up when the request would reach nobody. This has to come before the lock test.
    if (field.key === 'destinationDevice' && state.form.networkType === 'SC') return isForNobody(state);
    if (mayStayEmpty(field, state.form) || IsFieldDisabled(field, state)) return false;
    // An unticked required checkbox holds false, which is a value, so presence alone wouldn't show
    // that the tick is missing.
    if (field.inputType === 'checkbox') return value !== true;
    return field.inputType === 'list' ? RowsOf(value).length === 0 : !IsPresent(value);
}

/** Blanks alone are no number, or they would go out as 0. */
const numberIn = (value: unknown) => (IsFiniteNumber(value) ? Number(value) : NaN);
const notANumber = ({ real }: FieldDefinition, value: unknown) =>
    real ? DescribeTypedValueProblem(Datatype.Double, textOf(value)) : 'Must be a number';
/**
 * `10.000` converts to 10 and passes the integer test; the search for a point refuses it, so a
 * point meant to group thousands can't turn into 10.
 */
const isWhole = (value: unknown) => Number.isInteger(numberIn(value)) && !HasPoint(value);

/** What is wrong with a text of a certain form, or a value beside its datatype; `scope` is the form or the row that holds it. */
function textProblem({ key, pattern }: FieldDefinition, scope: CommandForm): string {
    const text = textOf(scope[key]);
    if (pattern) return PATTERN_PROBLEMS[pattern](text);
    // Apart from patterns, a key named exactly `value` is checked, against the `dataType` in the
    // same form or row.
    return key === 'value' ? DescribeTypedValueProblem(scope.dataType, text.trim()) : '';
}

/**
 * Returns the end of a sentence that starts with the column's label, hence the lower case.
 */
function cellProblem(column: FieldDefinition, row: CommandForm): string {
    const { key, visibleWhen, inputType, real, min, max, hexMaxBytes } = column;
    if (!MatchesVisibleWhen(visibleWhen, row)) return '';
    // An empty cell counts as wrong and not as missing: the list itself is there, so the missing
    // test has passed it.
    if (!IsPresent(row[key])) return mayStayEmpty(column, row) ? '' : 'is required';
    const hexProblem = hexMaxBytes != null && DescribeHexProblem(row[key], hexMaxBytes);
    const problem = hexProblem || textProblem(column, row);
    if (problem) return `is wrong. ${problem}`;
    if (inputType !== 'number') return '';
    const number = numberIn(row[key]);
    // NaN compares false with both bounds and would slip through them, so it is caught first.
    if (Number.isNaN(number)) return `is wrong. ${notANumber(column, row[key])}`;
    if (!real && !isWhole(row[key])) return 'must be a whole number, without a point';
    if (min != null && number < min) return `min ${min}`;
    return max != null && number > max ? `max ${max}` : '';
}

/**
 * Stops at the first problem, row by row and column by column. A first row with the time `25:00`
 * gives "Row 1: Time is wrong." and the reason.
 */
function firstProblem({ itemFields }: FieldDefinition, value: unknown): string {
    for (const [at, row] of RowsOf(value).entries()) {
        for (const column of itemFields ?? []) {
            const problem = cellProblem(column, row);
            if (problem) return `Row ${at + 1}: ${column.label} ${problem}`;
        }
    }
    return '';
}

/**
 * Keyed by the list object, so an entry goes when its list does.
 */
const checkedLists = new WeakMap<object, { field: FieldDefinition; problem: ComputedRef<string> }>();

/** The field, its section and the page ask for the same: a long list is gone through once for all of them. */
function GetListFieldValidationError(field: FieldDefinition, value: unknown): string {
    // Changes to a plain array can't be tracked, and a cached result would go stale, so it is
    // checked afresh.
    if (!isReactive(value)) return firstProblem(field, value);
    const list = value as object;
    let checked = checkedLists.get(list);
    // A list met under another field definition is checked anew, because columns and labels come
    // from the definition.
    if (checked?.field !== field)
        checkedLists.set(list, (checked = { field, problem: computed(() => firstProblem(field, list)) }));
    return checked.problem.value;
}

export function GetFieldValidationError(field: FieldDefinition, state: PageState): string {
    const { key, inputType, hexMaxBytes, min, max, cWidth, real } = field;
    const value = state.form[key];
    // Emptiness is left to the missing test.
    if (!IsPresent(value) || IsFieldDisabled(field, state)) return '';
    const destinationProblem = DESTINATION_PROBLEMS[key]?.(textOf(value).trim(), state);
    if (destinationProblem) return destinationProblem;
    if (inputType === 'list') return GetListFieldValidationError(field, value);
    if (hexMaxBytes != null) return DescribeHexProblem(value, hexMaxBytes);
    // A bound makes a field numeric even if its input type isn't.
    if (inputType !== 'number' && min == null && max == null) return textProblem(field, state.form);
    const number = numberIn(value);
    if (Number.isNaN(number)) return notANumber(field, value);
    if (!real && !isWhole(value)) return 'Must be a whole number, without a point';
    if (min != null && number < min) return `Min ${min}`;
    if (max != null && number > max) return `Max ${max}`;
    // The width's range applies on top of the field's own minimum and maximum.
    const width = cWidth && CWIDTH_BOUNDS[cWidth];
    return width && (number < width.min || number > width.max) ? `Exceeds ${cWidth} range (${width.min}-${width.max})` : '';
}

export const GetSectionProblemCount = (section: ParameterSection, state: PageState): number =>
    GetVisibleSectionFields(section, state.form).filter(
        field => IsFieldMissing(field, state) || GetFieldValidationError(field, state),
    ).length;

/** One reason at a time why the fields aren't ready; empty when they are. */
export function DescribeFieldProblems(sections: readonly ParameterSection[], state: PageState): string {
    const fields = sections.flatMap(section => GetVisibleSectionFields(section, state.form));
    const labels = (test: (field: FieldDefinition, state: PageState) => unknown) =>
        fields.flatMap(field => (test(field, state) ? field.label : [])).join(', ');
    const missing = labels(IsFieldMissing);
    const invalid = labels(GetFieldValidationError);
    // Missing fields hide the invalid ones: with a lifetime of `21,5` and an empty process
    // identifier, the identifier alone is named.
    return missing ? `Complete required fields: ${missing}` : invalid && `Fix invalid fields: ${invalid}`;
}
