/*
 * Pins the inclusive range 100 to 418, the default of 343 for an unset or empty variable, and an
 * error that quotes the rejected text.
 */
import { expect, it } from 'vitest';
import { ReadVendorIdentifier } from './BuildSettings';

it.each([
    [undefined, 343],
    ['', 343],
    ['100', 100],
    ['418', 418],
])('the vendor identifier %j is %i', (text, identifier) => expect(ReadVendorIdentifier(text)).toBe(identifier));

// 200.5 lies in the range but isn't whole, and "ours" becomes `NaN`, which `Number.isInteger`
// refuses.
it.each(['99', '419', '200.5', 'ours'])('the vendor identifier %j fails the build at its first start', text =>
    expect(() => ReadVendorIdentifier(text)).toThrow(text),
);
