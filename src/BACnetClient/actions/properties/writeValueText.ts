import { HexToOctets } from '../../../Common/taskParameters';
import { FIRST_YEAR, LAST_YEAR, TimeForStack, WeekdayOf } from '../../../Common/DateTimeText';
import { WildcardDateForStack, WildcardTimeForStack } from '../../../Common/DateTimeText';
import { BACNET_DATATYPE } from '../../encoding/primitiveValueBinary';
import { BufferToHexString } from '../../requests/Octets';

/** From what users type to the one text of each datatype that the stack's typed write parses. */

/** "x" and pairs of digits; null when the text isn't whole octets of hex. */
export function NormalizeOctetStringText(text: string): string | null {
    const octets = HexToOctets(text.replace(/^[\s:-]*0?x/i, ''));
    return octets && `x${BufferToHexString(octets).toUpperCase()}`;
}

/** A weekday that was typed goes out as it is. */
function withWeekday(text: string): string | null {
    const [, date, typed] = /^(\d{4}-\d{1,2}-\d{1,2})\s*(?:\((\d)\))?$/.exec(text) ?? [];
    const [year = 0, month = 0, day = 0] = date?.split('-').map(Number) ?? [];
    const weekday = year >= FIRST_YEAR && year <= LAST_YEAR && WeekdayOf(year, month, day);
    return weekday ? `${date} (${typed ?? weekday})` : null;
}

const normalizers: Record<number, (trimmed: string) => string | null> = {
    [BACNET_DATATYPE.BOOLEAN]: text => (/^true$/i.test(text) ? '1' : /^false$/i.test(text) ? '0' : null),
    [BACNET_DATATYPE.OCTET_STRING]: NormalizeOctetStringText,
    [BACNET_DATATYPE.BIT_STRING]: text => (/^b?[01]+$/i.test(text) ? text.replace(/^b?/i, 'b') : null),
    [BACNET_DATATYPE.DATE]: text => WildcardDateForStack(text) ?? withWeekday(text),
    [BACNET_DATATYPE.TIME]: text =>
        /^\d{1,2}:\d\d(:\d\d(\.\d{1,3})?)?$/.test(text) ? TimeForStack(text) : WildcardTimeForStack(text),
    [BACNET_DATATYPE.OBJECT_IDENTIFIER]: NormalizeObjectIdentifierValue,
};

/** A text that fits no rule stays as it came, for the stack to judge. */
export function NormalizeWriteValue(dataType: number, text: string): string {
    return normalizers[dataType]?.(text.trim()) ?? text;
}

export function NormalizeObjectIdentifierValue(text: string): string {
    return text.replace(/\s*[:,]\s*/, ',');
}
