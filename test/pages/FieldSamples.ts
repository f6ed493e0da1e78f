/** What may be typed into the fields of the command pages. */
import type { FieldDefinition } from '../../src/Frontend/Common/Commands';

/**
 * valuesOf() hands out these very arrays, and several keys share one, so a caller must not change
 * what it gets.
 */
const times = ['06:30:00', '07:45:00'];
const dates = ['2026-03-01', '2026-04-02'];
const hosts = ['10.20.0.5', '10.20.0.6'];
/** Two good values, by key or else by form or kind of field. */
const SAMPLES: Record<string, unknown[]> = {
    ...{ date: dates, startDate: dates, endDate: ['2026-11-01', '2026-12-02'] },
    ...{ clockTime: times, clockDateTime: dates.map(date => `${date} 06:30:00`) },
    ...{
        time: times,
        fromTime: times,
        toTime: ['18:00', '19:00'],
        address: hosts,
        ipAddress: hosts,
        foreignDeviceAddress: hosts,
    },
    ...{ mask: ['255.255.255.255', '255.255.255.0'], validDays: ['b1111100', 'b0000011'], dataType: [4, 5] },
    ...{ bitmask: ['b1011', 'b0011'], alarmValues: ['b1000', 'b0001'], x: ['0.25', '0.5'], lowLimit: ['1', '2'] },
    ...{ lifetime: ['300', '400'], checkbox: [false, true], text: ['12', '13'] },
};

/**
 * The field's own options win. After them come samples by key, then by pattern, then by input
 * type, with the text samples as the last resort.
 */
export function valuesOf({ key, inputType, pattern, options, min, max }: FieldDefinition): unknown[] {
    if (options.length > 0) return options.map(option => (typeof option === 'object' ? option.value : option));
    const samples = SAMPLES[key] ?? SAMPLES[pattern ?? ''];
    if (samples) return samples;
    if (inputType !== 'number' && inputType !== 'select') return SAMPLES[inputType] ?? SAMPLES.text!;
    // Starts at 3 or at a higher min, but low enough that first + 1 still fits under max: without
    // limits 3 and 4, with min 1 and max 3 it gives 2 and 3.
    const first = Math.min(Math.max(min ?? 0, 3), (max ?? Infinity) - 1);
    return [String(first), String(first + 1)];
}
