/*
 * Runs tables of decoded property values, dates and times through the formatters and compares the
 * text they return. Expected numbers are worked out by `local`, in the language of the computer
 * that runs the test, so those rows don't hang on one locale. The rows for a named language
 * replace `Intl.NumberFormat` and load the formatter anew, because it settles its grouping once,
 * at load.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import {
    FormatBACnetDate,
    FormatBACnetDateTime,
    FormatBACnetTime,
    FormatJsTimestamp,
    FormatWeekNDay,
} from '../../Common/BACnetDateFormat';
import { USE_GROUPING } from './NumberGrouping';
import { BacnetBooleanIsTrue, FormatPropertyText, FormatPropertyValueText } from './PropertyValueFormatter';

describe('a value as one line', () => {
    // A bigint goes in as it is: as a number, 18446744073709551615 would lose its last digits
    // before it is formatted.
    const local = (value: number | bigint) =>
        value.toLocaleString(undefined, { maximumFractionDigits: 6, useGrouping: USE_GROUPING });

    // An empty string is a value and stays empty; the dash is for what has no text. -1e-38 is
    // under half of the sixth decimal, so it skips the rounding that would show 0.
    it.each([
        [undefined, '—'],
        ['', ''],
        [0, '0'],
        [{ _context: '3', lastUpdated: '2026-01-01' }, '—'],
        [{ Real: { _value: '0.1234567' } }, local(0.123457)],
        [{ Real: { _value: '-1e-38' } }, '-1e-38'],
        [{ Real: { _value: 'NaN' } }, 'NaN'],
        [{ UnsignedInteger: { _value: '18446744073709551615' } }, local(18446744073709551615n)],
        [{ Boolean: { _value: false } }, 'false'],
        [{ BinaryPV: { _text: 'active', _value: '1' } }, 'active'],
        [{ BitString: { _text: 'b0100' } }, 'b0100'],
        [{ BitString: { _text: '0100' } }, 'b0100'],
        [{ OctetString: { _text: '0x0a1b' } }, 'x0A1B'],
        [{ CharacterString: { _datatype: '7', _length: '0' } }, '—'],
        [{ ObjectIdentifier: { _objectType: '0', _objectInstance: '0' } }, 'analog-input:0'],
        [{ ObjectIdentifier: { _objectType: '600', _objectInstance: '3' } }, 'type-600:3'],
        [{ ObjectIdentifier: { _objectType: '8', _text: 'device, 11' } }, 'device, 11'],
        [{ CharacterString: [{ _text: 'Off' }] }, '—'],
        [{ Real: { _value: '1' }, Boolean: { _value: true } }, '—'],
    ])('%j reads %j', (value, text) => expect(FormatPropertyValueText(value)).toBe(text));

    // German groups with a point, so grouping is off there and 1500 has no separator; English
    // keeps its comma.
    it.each([
        ['de', '1500', '1500,5'],
        ['en', '1,500', '1,500.5'],
    ])('on a computer that speaks %s 1500 reads %s, and 1500.5 %s', async (language, ...texts) => {
        // Taken before the spy is set, or the replacement would call itself without end.
        const { NumberFormat } = Intl;
        vi.spyOn(Intl, 'NumberFormat').mockImplementation(function (_, options) {
            return new NumberFormat(language, options);
        } as typeof NumberFormat);
        // Runs after a failed expectation too, so the next language starts from the real
        // constructor.
        onTestFinished(() => void vi.restoreAllMocks());
        // Without this the import would return the module already loaded, with its grouping and
        // cached formats.
        vi.resetModules();
        const there = await import('./PropertyValueFormatter');
        expect([1500, 1500.5].map(_value => there.FormatPropertyValueText({ Real: { _value } }))).toEqual(texts);
    });

    // A default parameter steps in for undefined only, so the empty text survives.
    it('gives the fallback asked for, also an empty one', () => expect(FormatPropertyText({}, { fallback: '' })).toBe(''));

    it('takes only what the decoder writes for true', () =>
        expect([true, 'true', '1', 1, 'True', 'yes', '0', undefined].filter(BacnetBooleanIsTrue)).toEqual([
            true,
            'true',
            '1',
            1,
        ]));
});

describe('dates and times', () => {
    const date = (_year: number, _month: number, _day: number, more = {}) => ({ _year: String(_year), _month, _day, ...more });
    const time = (_hour: number, _minute: number, _second: number, _hundredthSeconds: number) => ({
        _hour,
        _minute,
        _second,
        _hundredthSeconds,
    });

    // Years such as 117 count from 1900 and give 2017, while 2017 stands as written. 255 means
    // unspecified, and a `_weekday` of 255 also silences the Friday in the text.
    it.each([
        [date(117, 1, 6, { _text: 'January, 6, 2017, Friday' }), '2017-Jan-06 (Fri)'],
        [date(2017, 1, 6, { _text: 'January, 6, 2017, Friday', _weekday: '255' }), '2017-Jan-06'],
        [date(255, 12, 25), '*-Dec-25'],
        [date(126, 13, 32), '2026-Odd months-Last day'],
        [date(255, 255, 255, { _weekday: '1' }), 'Any Monday'],
        [date(255, 255, 255), 'Any date'],
        [date(0, 0, 0), 'Invalid date (month 0, day 0)'],
        [{ _year: '1', _month: '1', _day: ' ', _text: 'as sent' }, 'as sent'],
    ])('%j reads %j', (node, text) => expect(FormatBACnetDate(node)).toBe(text));

    it.each([
        [time(255, 255, 255, 255), 'Any time'],
        [time(7, 30, 255, 255), '07:30:**.**'],
        [time(0, 0, 5, 0), '00:00:05.00'],
    ])('%j reads %j', (node, text) => {
        expect(FormatBACnetTime(node)).toBe(text);
        expect(FormatBACnetDateTime({ Time: node })).toBe(text);
    });

    // The octets are month, week and weekday: FF 06 01 is any month, the last 7 days, Monday. Text
    // with fewer octets comes back unchanged.
    it.each([
        ['0xFF0601', 'Monday, last 7 days, any month'],
        ['0D00FF', 'Any weekday, week 0, odd months'],
        ['0xFF06', '0xFF06'],
        [undefined, 'Unknown'],
    ])('week and day %s reads %j', (_text, text) => expect(FormatWeekNDay({ _text })).toBe(text));

    // Months count from 0 here, so 8 is September. The input is made from local time, so the
    // expected text doesn't depend on the time zone.
    it('shows a point in time in local time, and nothing for what is none', () =>
        expect([new Date(2026, 8, 30, 7, 58, 2).toISOString(), '', 'soon', null].map(FormatJsTimestamp)).toEqual([
            '2026-Sep-30 07:58:02',
            '',
            '',
            '',
        ]));
});
