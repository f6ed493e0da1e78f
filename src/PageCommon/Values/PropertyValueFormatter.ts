/** A decoded property value as one line of plain text, for the clipboard, the monitor list and its graph. */

import { FormatBACnetDateTime } from '../../Common/BACnetDateFormat';
import type { Enumerations } from '../../Common/BACnetEnumerations';
import { EntriesOf, TextOfLeaf } from '../../Common/Packet';
import { isRecord } from '../../Common/Unknown';
import { enumerationName } from '../../Enumerations/Lookup';
import { USE_GROUPING } from './NumberGrouping';

export interface FormatOptions {
    /** What is returned when nothing can be said. */
    fallback?: string;
    maximumFractionDigits?: number;
}

type Member = Record<string, unknown>;
type Form = (member: Member, maximumFractionDigits: number) => string;

const scalarText = (value: unknown) =>
    typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';

const plainText = (member: Member) => scalarText(TextOfLeaf(member));

/** Making a format takes fifty times as long as using it. */
const numberFormats = new Map<number, Intl.NumberFormat>();

const numberText: Form = (member, maximumFractionDigits) => {
    const text = scalarText(member._value ?? member._text).trim();
    const number = Number(text);
    if (text === '' || !Number.isFinite(number)) return text;
    // Rounded, it would read as zero.
    if (number !== 0 && Math.abs(number) < 0.5 * 10 ** -maximumFractionDigits) return String(number);
    let format = numberFormats.get(maximumFractionDigits);
    if (!format) {
        format = new Intl.NumberFormat(undefined, { maximumFractionDigits, useGrouping: USE_GROUPING });
        numberFormats.set(maximumFractionDigits, format);
    }
    // A 64-bit counter has more digits than a number holds.
    return format.format(/^-?\d+$/.test(text) ? BigInt(text) : number);
};

const bitText: Form = member => plainText(member).replace(/^b?(?=.)/, 'b');

const octetText: Form = member => {
    const text = plainText(member);
    return text && `x${text.replace(/^0x/i, '').toUpperCase()}`;
};

/** The window's tables hold the user's own names too; each window's bridge publishes them. */
function objectTypeName(type: string) {
    const { BACnetEnumerations } = globalThis as { BACnetEnumerations?: Enumerations };
    return BACnetEnumerations?.GetNameByValue(type, 'BACnetObjectType') || enumerationName('BACnetObjectType', Number(type));
}

const objectIdentifierText: Form = member => {
    const type = scalarText(member.objectType ?? member._objectType ?? member.type);
    const instance = scalarText(member.objectInstance ?? member._objectInstance ?? member.instance);
    return type && instance && `${objectTypeName(type) ?? `type-${type}`}:${instance}`;
};

const FORMS = new Map<string, Form>([
    ['DateTime', FormatBACnetDateTime],
    ['BitString', bitText],
    ...['OctetString', 'OctString'].map(name => [name, octetText] as const),
    ...['BACnetObjectIdentifier', 'ObjectIdentifier'].map(name => [name, objectIdentifierText] as const),
    ...['Real', 'Double', 'UnsignedInteger', 'SignedInteger', 'Integer'].map(name => [name, numberText] as const),
]);

/** Lists, constructed values and those of several datatypes have no one line: they read as the fallback. */
export function FormatPropertyValueText(
    propertyValue: unknown,
    { fallback = '—', maximumFractionDigits = 6 }: FormatOptions = {},
): string {
    if (typeof propertyValue === 'string') return propertyValue;
    if (!isRecord(propertyValue)) return scalarText(propertyValue) || fallback;

    const [[name, member] = ['', undefined], ...others] = EntriesOf(propertyValue);
    if (!isRecord(member) || others.length > 0) return plainText(propertyValue) || fallback;
    return FORMS.get(name)?.(member, maximumFractionDigits) || plainText(member) || fallback;
}

export const FormatPropertyText = (property: { PropertyValue?: unknown } | null | undefined, options?: FormatOptions): string =>
    FormatPropertyValueText(property?.PropertyValue, options);

export const BacnetBooleanIsTrue = (value: unknown): boolean =>
    value === true || value === 'true' || value === '1' || value === 1;
