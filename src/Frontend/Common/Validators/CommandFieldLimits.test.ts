/*
 * Checks the bounds of the command fields, and that an empty box passes while a number in another
 * notation does not.
 */
import { expect, it } from 'vitest';
import {
    ValidateArrayIndexText,
    ValidateObjectInstanceText,
    ValidatePriorityText,
    ValidateValueObjectInstanceText,
} from './CommandFieldLimits';

// The checks run while the table is built, so each row holds an answer. The wildcard 4194303 needs
// both the flag and the device type, which may come as the text "8".
it.each([
    [ValidateObjectInstanceText('4194303', { objectType: '8', allowWildcard: true }), ''],
    [
        ValidateObjectInstanceText('4194303', { objectType: 0, allowWildcard: true }),
        'The object instance must be from 0 to 4194302.',
    ],
    [ValidateObjectInstanceText('4194303', { objectType: 8 }), 'The object instance must be from 0 to 4194302.'],
    [ValidateValueObjectInstanceText('4194303'), ''],
    [ValidateArrayIndexText(' 4294967295 '), ''],
    [ValidateArrayIndexText('9'.repeat(20)), 'The array index must be from 0 to 4294967295.'],
    [ValidatePriorityText(undefined), ''],
    [ValidatePriorityText(0), 'The priority must be from 1 to 16.'],
    [ValidatePriorityText('1e1'), 'The priority must be a whole number from 1 to 16.'],
])('limits a typed number (%#)', (answer, expected) => expect(answer).toBe(expected));
