/*
 * Checks how the property cache reduces values, how a refusal and a value replace each other, what
 * clearing a device removes, and which entries give way when the cache is full. Small limits of 3
 * and 4 entries make the eviction order visible.
 */
import { expect, it } from 'vitest';
import { PropertyValue } from '../../../test/Packets';
import { CBACnetNetworkCatch } from './BACnetNetworkCatch';

const DEVICE = '/IP/192.0.2.10:47808/0//12';
const text = PropertyValue('device', 'description', 'Roof');

// The rows with '' and 0 show that falsy values are kept. The last row is a property whose value
// is not stored: get gives undefined, yet has is true.
it.each([
    [62, 480, '480'],
    [70, '', ''],
    [97, [false, true], 'b01'],
    [107, 0, '0'],
    [371, [28], ['28']],
    [28, 'Roof', undefined],
])('reduces property %i', (property, value, reduced) => {
    const cache = new CBACnetNetworkCatch();
    cache.set(DEVICE, property, PropertyValue('device', property, value));
    expect([cache.get(DEVICE, String(property)), cache.has(DEVICE, property)]).toEqual([reduced, true]);
});

it('lets a refusal and a value undo each other, and clears one device alone', () => {
    const cache = new CBACnetNetworkCatch();
    // The second key is device 120, whose text starts like that of device 12; the third is an
    // object of device 12. Clearing by that object must empty device 12 and spare 120.
    for (const key of [DEVICE, `${DEVICE}0`, `${DEVICE}/0/5`]) cache.set(key, 70, text);
    cache.markUnavailable(DEVICE, 70);
    expect([cache.get(DEVICE, 70), cache.has(DEVICE, 70), cache.stats().unavailableProperties]).toEqual([undefined, true, 1]);
    cache.set(DEVICE, 70, text);
    expect(cache.stats()).toMatchObject({ seenProperties: 3, unavailableProperties: 0 });
    cache.clear(`${DEVICE}/0/5`);
    expect(cache.get()).toEqual({ [`${DEVICE}0///-propertyIdentifier:70`]: 'Roof' });
});

it('makes room object by object, also past one that was cleared', () => {
    const cache = new CBACnetNetworkCatch(4);
    const keys = [1, 2, 3, 4, 5].map(device => `${DEVICE}${device}/0/1`);
    const see = (key: string) => [77, 85].forEach(property => cache.set(key, property, text));
    keys.slice(0, 2).forEach(see);
    cache.set(keys[2]!, 77, text);
    cache.clear(keys[0]);
    keys.slice(2).forEach(see);
    // The two properties of each of the last two objects fill the limit of 4.
    expect(keys.map(key => [77, 85].filter(property => cache.has(key, property)).length)).toEqual([0, 0, 0, 2, 2]);
});

it("makes room with the oldest key, the devices' own values last", () => {
    const cache = new CBACnetNetworkCatch(3);
    const held = (...properties: number[]) => properties.filter(property => cache.has(DEVICE, property));
    for (const round of [1, 2]) {
        // The fourth entry exceeds the limit of 3. Property 0 goes although it was seen twice, so
        // seeing a property again does not make it younger.
        for (const property of [70, 0, 1, 0, 2]) cache.set(DEVICE, property, text);
        expect(held(70, 0, 1, 2), `round ${round}`).toEqual([70, 1, 2]);
        // 12 and 44 push out 1 and 2, which have no stored value; only then does 62 push out 70.
        for (const property of [12, 44, 62]) cache.set(DEVICE, property, text);
        expect(held(70, 12, 44, 62)).toEqual([12, 44, 62]);
        cache.clear();
    }
});
