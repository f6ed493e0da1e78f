import { ListOf, TextOf } from '../../Common/Packet';
import { type MonitorItem } from '../../Common/Records/MonitorList';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { USE_GROUPING } from '../../PageCommon/Values/NumberGrouping';
import { FormatPropertyValueText } from '../../PageCommon/Values/PropertyValueFormatter';
import { GetUnitsText, ObjectTypeName } from './Labels';
import { ExtractNumeric, ValueOf } from './Readings';

/** The large value of a card. */
export interface Hero {
    /** Absent while there is no value. */
    text?: string;
    /** The units, or the state's place among the states. */
    note?: string;
    lamp?: 'on' | 'off';
    form: 'none' | 'number' | 'state' | 'word';
}

const NA_OBJECT_TYPES = ['device', 'network-port', 'trend-log', 'trend-log-multiple'];
const NUMERIC_OBJECT_TYPES = [
    'large-analog-value',
    'integer-value',
    'positive-integer-value',
    'lighting-output',
    'channel',
    'pulse-converter',
    'accumulator',
];

const NUMBER_FORMAT = new Intl.NumberFormat(undefined, {
    maximumFractionDigits: 2,
    signDisplay: 'negative',
    useGrouping: USE_GROUPING,
});
const SMALL_FORMAT = new Intl.NumberFormat(undefined, { maximumSignificantDigits: 2 });
const LARGE_FORMAT = new Intl.NumberFormat(undefined, { notation: 'scientific', maximumFractionDigits: 2 });
/** From here on the digits would not fit a card: no sensor measures so much, but broken ones report it. */
const LEAST_LARGE = 1e12;
/** Below this a number is a calculation's leftover. */
const LEAST_SHOWN = 1e-6;
/** Below this, two decimals would read 0.006 as 0.01 and less as nothing. */
const LEAST_PLAIN = 0.1;

/** A room pressure of 0.004 inches of water is not none. */
export function NumberText(number: number): string {
    const size = Math.abs(number);
    if (size >= LEAST_LARGE) return LARGE_FORMAT.format(number);
    return (size >= LEAST_SHOWN && size < LEAST_PLAIN ? SMALL_FORMAT : NUMBER_FORMAT).format(number);
}

export function HeroOf(item: MonitorItem, networkKey: string): Hero {
    const type = ObjectTypeName(networkKey);
    if (NA_OBJECT_TYPES.includes(type)) return { form: 'none' };
    const value = ValueOf(item, PROPERTY.PRESENT_VALUE);
    const number = ExtractNumeric(value);

    if (type.startsWith('analog-') || NUMERIC_OBJECT_TYPES.includes(type))
        return {
            form: 'number',
            // "NaN" and "Infinity" are values too: a sensor's way of saying that it has none.
            text: number === undefined ? FormatPropertyValueText(value, { fallback: '' }) || undefined : NumberText(number),
            note: GetUnitsText(item, networkKey),
        };

    if (type.startsWith('multi-state-')) {
        if (number === undefined) return { form: 'state' };
        const text = TextOf(ListOf(ValueOf(item, PROPERTY.STATE_TEXT), 'CharacterString')[number - 1]) ?? String(number);
        const count = ExtractNumeric(ValueOf(item, PROPERTY.NUMBER_OF_STATES));
        return { form: 'state', text, note: count ? `state ${number} of ${count}` : undefined };
    }

    const text = FormatPropertyValueText(value, { fallback: '' });
    if (type.startsWith('binary-') && /^(1|active|true)$/i.test(text)) return { form: 'word', text: 'Active', lamp: 'on' };
    if (type.startsWith('binary-') && /^(0|inactive|false)$/i.test(text)) return { form: 'word', text: 'Inactive', lamp: 'off' };
    return { form: 'word', text: text || undefined };
}
