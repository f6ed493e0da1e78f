/** The texts of an opened message that are not its decoded fields. */
import type { ActivityLogMessage } from '../../../Common/Records/Replies';
import type { PropertyElement } from '../../../Common/Tasks';
import { BACnetEnumerations } from '../../bridge';
import { FormatRequestPriority } from '../../Common/Wording/RequestPriority';
import { LowerWords, textOf } from '../../Common/Wording/Words';

const HALF_LINE = 8;

/**
 * Takes whole pairs of digits only: "0a1b2" gives 0A and 1B, and the odd last digit is dropped.
 * Text without a pair gives an empty list, as match returns null then.
 */
export const OctetsOf = (hex: string): string[] => hex.toUpperCase().match(/[\dA-F]{2}/g) ?? [];

/**
 * Sixteen octets to a line, in two halves, after the offset of the first in hex. 20 octets make
 * two lines: 0000 with 16 octets, and 0010 with the other 4.
 */
export function GetHexDump(octets: readonly string[]): string {
    const half = (start: number) => octets.slice(start, start + HALF_LINE).join(' ');
    const lines = Array.from({ length: Math.ceil(octets.length / (2 * HALF_LINE)) }, (_, line) => {
        const start = line * 2 * HALF_LINE;
        const offset = start.toString(16).toUpperCase().padStart(4, '0');
        // Eight octets with their spaces take 3 * 8 - 1 = 23 characters; padding a shorter first
        // half to that keeps the columns aligned. An empty second half is filtered out, so no
        // separator is added for it.
        return [offset, half(start).padEnd(3 * HALF_LINE - 1), half(start + HALF_LINE)].filter(Boolean).join('  ');
    });
    return lines.join('\n');
}

/** A written text must show as it is, whatever it would mean in Markdown. */
const plain = (value: unknown) =>
    (typeof value === 'object' && value !== null ? JSON.stringify(value) : textOf(value))
        .replace(/[\\`*_[\]<>&~|]/g, '\\$&')
        .replace(/[\r\n]+/g, ' ');

const field = (label: string, value: unknown) => `***${label}***: ${plain(value)}`;

/**
 * Gives the name with its number in brackets. Where the table has no name, `unnamed` takes its
 * place, and if that is empty too the number stands alone. An empty value stays empty, which lets
 * propertyLine leave the field out.
 */
function named(value: unknown, table: string, unnamed = ''): string {
    const number = textOf(value);
    const name = number && (BACnetEnumerations.GetNameByValue(number, table) || unnamed);
    return name ? `${LowerWords(name).replace(/\b[a-z]/g, letter => letter.toUpperCase())} (${number})` : number;
}

function propertyLine(element: PropertyElement): string {
    // The array index is given only if the request uses it; otherwise the number in that field
    // would look like part of the request. The data type is read under either of its two
    // spellings.
    const fields = Object.entries({
        'Object Type': named(element.objectType, 'BACnetObjectType', 'Unknown'),
        'Object Instance': element.objectInstance,
        'Property Identifier': named(element.propertyIdentifier, 'BACnetPropertyIdentifier', 'Unknown'),
        'Property Array Index': element.usePropertyArrayIndex ? element.propertyArrayIndex : '',
        'Data Type': named(element.dataType ?? element.datatype, 'BACnetDataTypes'),
        Value: element.value,
        Priority: FormatRequestPriority(element),
    });
    // Fields that are blank or say "n/a", in capitals or not, are left out of the line.
    const given = fields.filter(([, value]) => !/^\s*(?:n\/a)?\s*$/i.test(plain(value)));
    return `- ${given.map(entry => field(...entry)).join(', ')}`;
}

/** The request that a message answers; empty for a message that is no reply. */
export function RequestDataMarkdown({ requestData, networkKey }: ActivityLogMessage): string {
    if (!requestData?.action) return '';
    // The key in the request's parameters goes first; the message's own key serves only where that
    // is undefined.
    const { properties, _meta, networkKey: key = networkKey } = requestData.parameters ?? {};
    const lines = ['## Request Data', '', field('Action', requestData.action), '', field('NetworkKey', key)];
    if (_meta?.backendNotes) lines.push(`- ${field('Note', _meta.backendNotes)}`);
    if (properties?.length) lines.push('', '### Properties', '', ...properties.map(propertyLine));
    return lines.join('\n');
}
