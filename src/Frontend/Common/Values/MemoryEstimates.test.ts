/*
 * Checks the size estimates by hand-made sums, on a record that contains itself and on a list
 * longer than the limit.
 */
import { expect, it } from 'vitest';
import { EstimateObjectGraphBytes, EstimatePayloadBytes } from './MemoryEstimates';

it('measures what refers to itself without hanging or throwing, and stops at the limit', () => {
    const record: Record<string, unknown> = { ab: ['xyz', 1, true, null] };
    record.me = record;
    expect(EstimateObjectGraphBytes(record)).toBe(32 + 8 + 24 + 6 + 8 + 4);
    // The list itself is the first of the 11 items, which leaves ten numbers of 8 bytes.
    expect(EstimateObjectGraphBytes(Array<number>(500_000).fill(1), 11)).toBe(24 + 80);
    expect([record, undefined, '', 'ü'].map(EstimatePayloadBytes)).toEqual([0, 0, 2, 4]);
});
