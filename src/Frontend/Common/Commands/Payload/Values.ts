/** How what was typed becomes a task's value. What is no number stays as it is, for the client to refuse by name. */
import { IsFiniteNumber, IsPresent } from '../../../../Common/taskParameters';
import { isRecord } from '../../../../Common/Unknown';
import { IsValueIn, type CommandForm } from '../Conditions';

export type Form = Readonly<CommandForm>;

/** Names, identifiers and hex, where "0012" isn't 12. */
export const TEXT_PARAMETER_KEYS: ReadonlySet<string> = new Set([
    ...[
        'objectName',
        'modelName',
        'serialNumber',
        'requestingSource',
        'acknowledgmentSource',
        'messageText',
        'value',
        'validDays',
    ],
    ...['fileDataHex', 'recordsHex', 'serviceBytesHex', 'serviceParametersHex', 'messageDataHex'],
    ...['deviceMACAddress', 'recipientMacAddress', 'portInfo', 'address', 'mask', 'networks'],
]);

export const CleanValue = (value: unknown): unknown => (IsPresent(value) ? value : undefined);

/** Blanks aren't 0, and "Infinity" stays a text: as a number it would reach the client as nothing. */
export const ToNumberOrClean = (value: unknown): unknown =>
    IsFiniteNumber(value) || typeof value === 'boolean' ? Number(value) : CleanValue(value);

export const NormalizeParameterValue = (value: unknown): unknown => (typeof value === 'boolean' ? value : ToNumberOrClean(value));

export const RemoveEmptyValues = (values: Form): CommandForm =>
    Object.fromEntries(Object.entries(values).filter(([, value]) => IsPresent(value)));

export const MapValues = (values: Form, change: (value: unknown, key: string) => unknown): CommandForm =>
    RemoveEmptyValues(Object.fromEntries(Object.entries(values).map(([key, value]) => [key, change(value, key)])));

export const Without = (values: Form, ...keys: readonly string[]): CommandForm =>
    Object.fromEntries(Object.entries(values).filter(([key]) => !keys.includes(key)));

export const Only = (values: Form, ...keys: readonly string[]): CommandForm =>
    Object.fromEntries(keys.map(key => [key, values[key]]));
export const Numbers = (values: Form, ...keys: string[]) => MapValues(Only(values, ...keys), ToNumberOrClean);
export const Flags = (values: Form, ...keys: string[]) => MapValues(Only(values, ...keys), Boolean);

export const NormalizeCell = (value: unknown, key: string): unknown =>
    TEXT_PARAMETER_KEYS.has(key) ? value : NormalizeParameterValue(value);

/** The client reads a Real or a Double in decimal only. */
export const DecimalText = (text: string): string =>
    /^\s*0[xob]/i.test(text) && IsFiniteNumber(text) ? String(Number(text)) : text.trim();

/** An empty Octet String, Character String or Bit String is a value; a Null has none. */
export function WithTypedValue(values: CommandForm, typed: unknown): CommandForm {
    if (IsValueIn(values.dataType, [0])) return Without(values, 'value');
    if (IsValueIn(values.dataType, [4, 5]) && typeof values.value === 'string')
        return { ...values, value: DecimalText(values.value) };
    return IsValueIn(values.dataType, [6, 7, 8]) && !IsPresent(typed) ? { ...values, value: '' } : values;
}

export function NormalizeListRows(rows: unknown): CommandForm[] {
    if (!Array.isArray(rows)) return [];
    return rows.map((row: unknown) => (isRecord(row) ? WithTypedValue(MapValues(row, NormalizeCell), row.value) : {}));
}
