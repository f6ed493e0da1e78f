/*
 * Pins down what BuildCloudData and ExtractPrimaryValue make of recorded points: the value pushed,
 * the labels it is filed under and its time. Items come from itemOf with just the properties these
 * functions read, so naming, collisions and timestamps can be checked without a device.
 */
import { expect, it } from 'vitest';
import { any, PropertyValue } from '../../test/Packets';
import type { MonitorItem } from '../Common/Records/MonitorList';
import type { StampedNode } from '../Common/Records/Properties';
import { BuildCloudData, ExtractPrimaryValue } from './PushedPoints';

const itemOf = (name: string, value?: StampedNode): MonitorItem => ({
    77: { PropertyIdentifier: '77', PropertyValue: PropertyValue(0, 77, name) },
    85: value ? { PropertyIdentifier: '85', PropertyValue: value } : null,
});

// An empty text has to stay '' since null is kept for Null, and false becomes '0', not a boolean.
it.each([
    ['a Real', 0, 22.5, '22.5'],
    ['a state', 'binary-input', 1, '1'],
    ['a Boolean', 'calendar', false, '0'],
    ['a text', 'characterstring-value', 'offen', 'offen'],
    ['an empty text', 'characterstring-value', '', ''],
    ['bits', 'bitstring-value', [true, false], 'b10'],
    ['Null', 'schedule', any(0, null), null],
] as const)('pushes %s as what it says', (_, type, value, pushed) => {
    const item = itemOf('', { ...PropertyValue(type, 85, value), lastUpdated: '2026-01-01T00:00:00.000Z' });
    expect(ExtractPrimaryValue(item)).toBe(pushed);
});

it('gives every point a place of its own, and says when the device gave its value', () => {
    const capturedAt = '2026-01-02T00:00:00.000Z';
    const old = { lastUpdated: '2026-01-01T00:00:00.000Z' };
    const points: [string, MonitorItem][] = [
        ['/IP/10.0.0.1:47808/0//1/0/1', itemOf('Room / Temp', old)],
        ['/IP/10.0.0.1:47808/0//1/2/1', itemOf('Room_Temp')],
        ['/IP/10.0.0.1:47808/0//1/0/2', itemOf('温度')],
        ['/IP/10.0.0.1:47808/0//1/200/3', itemOf('')],
        ['/IP/10.0.0.2:47808/0//2/0/1', itemOf('__proto__')],
        ['/IP/10.0.0.3:47808/0//3/0/1', itemOf('constructor')],
        ['/IP/10.0.0.4:47808/0//4/0/1', itemOf('x')],
    ];
    // Devices 1 and 2 share "VAV", so both get their instance added. That makes a second "VAV-1"
    // beside device 3's own name, and the next pass lengthens device 3 to "VAV-1-3". "Дом" leaves
    // no letter or digit after sanitizing, so device 4 falls back to "Device-4".
    const names = new Map([
        ['/IP/10.0.0.1:47808/0//1', 'VAV'],
        ['/IP/10.0.0.2:47808/0//2', 'VAV'],
        ['/IP/10.0.0.3:47808/0//3', 'VAV-1'],
        ['/IP/10.0.0.4:47808/0//4', 'Дом'],
    ]);
    const data = BuildCloudData(
        points.map(([key, item]) => [key, { item, capturedAt }]),
        names,
    );
    const places = Object.entries(data).map(([device, objects]) => [device, ...Object.keys(objects)]);
    expect(places).toEqual([
        ['VAV-1', 'Room_Temp-analog-input-1', 'Room_Temp-analog-value-1', 'analog-input-2', 'Type200-3'],
        ['VAV-2', '_proto_'],
        ['VAV-1-3', 'constructor'],
        ['Device-4', 'x'],
    ]);
    // The first item has a present value with its own time; the second has none and takes
    // capturedAt.
    const [first, second] = Object.values(data['VAV-1']!);
    expect([first, second]).toEqual([
        { value: null, _updatedAt: old.lastUpdated },
        { value: null, _updatedAt: capturedAt },
    ]);
});

it('keeps apart the devices of the same instance that two networks have, and else takes the newer value', () => {
    const read = (day: number) => itemOf('Temp', { ...PropertyValue(0, 85, day), lastUpdated: `2026-01-0${day}T00:00:00.000Z` });
    const points = [
        ['/IP/10.0.0.1:47808/0//1/0/1', read(3)],
        ['/MSTP/4/0//1/0/1', read(2)],
    ] as const;
    const pushed = (names: [deviceKey: string, name: string][]) =>
        BuildCloudData(
            points.map(([key, item]) => [key, { item, capturedAt: '' }]),
            new Map(names),
        );
    // Without names both points land in the place "1/Device-1", where the later ISO time wins: day
    // 3 stays although day 2 comes after it. A name for one network's device changes its label, so
    // the two no longer merge.
    const [newer, older] = [3, 2].map(day => ({ Temp: { value: `${day}.0`, _updatedAt: `2026-01-0${day}T00:00:00.000Z` } }));
    expect(pushed([])).toEqual({ 'Device-1': newer });
    expect(pushed([['/MSTP/4/0//1', 'VAV']])).toEqual({ 'Device-1': newer, VAV: older });
});
