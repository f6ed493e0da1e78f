/*
 * Checks `ReadEnvDuration` with a fallback of 6000 ms and a minimum of 1000: missing text falls
 * back silently, finite numbers are held between the minimum and 2147483647, and anything else
 * falls back with one warning.
 */
import { describe, expect, it, vi } from 'vitest';
import { ReadEnvDuration } from './EnvDuration';

describe('a time limit from the environment', () => {
    it.each([
        [undefined, 6000, 0],
        ['', 6000, 0],
        ['2500', 2500, 0],
        ['200', 1000, 0],
        ['-1', 1000, 0],
        ['9999999999', 2147483647, 0],
        ['soon', 6000, 1],
        ['Infinity', 6000, 1],
    ])('reads %s as %d ms', (text, expected, warnings) => {
        const warn = vi.fn();
        expect(ReadEnvDuration('LIMIT_MS', 6000, 1000, { warn }, { LIMIT_MS: text })).toBe(expected);
        expect(warn).toHaveBeenCalledTimes(warnings);
    });
});
