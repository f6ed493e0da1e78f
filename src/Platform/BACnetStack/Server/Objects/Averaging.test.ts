/*
 * Runs one Averaging object through its life against a simulated site whose clock the test moves
 * by hand. The expected values depend on the exact moments at which samples fall, so the waits and
 * the changes to the watched value must stay in this order.
 */
import { expect, it } from 'vitest';
import { unsigned } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const averaging = { type: 18, instance: 1 };
const ATTEMPTED_SAMPLES = 124;
const WINDOW_SAMPLES = 148;

it('keeps the extremes, the mean and the variance of its last samples, and begins anew when its window changes', () => {
    const site = new Site({ '2,1': { 85: 1 } });
    const { functions, table } = site;
    functions.SetServiceEnabled(DEVICE_INSTANCE, 15, true);
    const read = (propertyIdentifier: number) => {
        const answer = site.ask('readProperty', { objectIdentifier: averaging, propertyIdentifier });
        // An answer without a property value is returned whole, so a refusal shows up in the
        // failed comparison.
        return /PropertyValue:{\w+:([^}]*)}/.exec(answer)?.[1] ?? answer;
    };
    // In order: minimum, average, maximum, variance, attempted samples and valid samples.
    const statistics = () => [136, 125, 135, 151, ATTEMPTED_SAMPLES, 146].map(read);
    const write = (propertyIdentifier: number, value: number) =>
        site.ask('writeProperty', { objectIdentifier: averaging, propertyIdentifier, propertyValue: encode(unsigned, value) });

    expect(functions.AddObject(DEVICE_INSTANCE, 18, 1)).toBe(true);
    // 1001 samples is one more than a window may have. The refusal starts no sampling, so the
    // statistics are still those of an empty window.
    expect(functions.AddAveragingObject(DEVICE_INSTANCE, 1, 2, 1, 85, 40, 1001)).toBe(false);
    expect(statistics()).toEqual(['Infinity', 'NaN', '-Infinity', 'NaN', '0', '0']);
    // The object that it watches may come later.
    functions.RemoveObject(DEVICE_INSTANCE, 2, 1);
    expect(functions.AddAveragingObject(DEVICE_INSTANCE, 1, 2, 1, 85, 40, 4)).toBe(true);
    // With 40 seconds and 4 samples, one is taken every 10 seconds. The one at 0 finds no object;
    // those at 10, 20 and 30 find 2, 4 and 9, which makes 4 attempted and 3 valid, with a variance
    // of (9 + 1 + 16) / 3.
    site.after(5);
    functions.AddObject(DEVICE_INSTANCE, 2, 1);
    for (const value of [2, 4, 9]) {
        table.table['2,1']![85] = value;
        site.after(10);
    }
    expect(statistics()).toEqual(['2.0', '5.0', '9.0', '8.666667', '4', '3']);
    table.table['2,1']![85] = 5;
    // The sample at 40 pushes out the failed first one, so the variance becomes 26 / 4.
    site.after(10);
    expect(statistics()).toEqual(['2.0', '5.0', '9.0', '6.5', '4', '4']);

    expect(write(ATTEMPTED_SAMPLES, 1)).toMatch(/valueOutOfRange/);
    expect(write(WINDOW_SAMPLES, 2)).toBe('SimpleAck');
    // A window of 2 samples makes the period 20 seconds, so only the immediate sample has been
    // taken.
    site.after(1);
    expect(statistics()).toEqual(['5.0', '5.0', '5.0', '0.0', '1', '1']);
});
