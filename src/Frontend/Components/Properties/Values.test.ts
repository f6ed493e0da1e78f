/*
 * Checks the words that the property pane draws for BACnet values, from encoded packet to text on
 * the page. A test opens a pane of its own, stores a decoded answer in the pane's property map,
 * selects the object and reads the drawn text back by property number. The table of single values
 * is followed by a sweep over propertyCases, then by cases where the text depends on sibling
 * properties, on an element not read yet, or on an I-Am instead of a read.
 */
import { expect, it, vi } from 'vitest';
import { any, Decode, Frames, propertyCases, Refused } from '../../../../test/Packets';
import { IAmACK } from '../../BACnetResponse/IAm';
import { emitter } from '../../Common/EventBus';
import { DEVICE, OpenPane } from './testing';

/**
 * The year counts from 1900 and the weekday from Monday as 1, so 117 and 5 must come out as 2017
 * and Fri.
 */
const date = { year: 117, month: 1, day: 6, weekday: 5 };
/**
 * 255 leaves a field unspecified, which the pane draws as two asterisks: 07:30:**.**
 */
const time = { hour: 7, minute: 30, second: 255, hundredths: 255 };

// A row holds the object type, the property number, the value to encode and the expected text.
// Neighbouring elements run together in that text, as in "TrueFault (1)", where one flag's value
// meets the next flag's name.
it.each<[string, number, unknown, string]>([
    ['analog-value', 85, 0, '0.00'],
    ['analog-value', 85, NaN, 'NaN'],
    ['analog-value', 28, '', '{Zero length Character String}'],
    ['analog-value', 28, '<b>1</b>', '<b>1</b>'],
    ['analog-value', 81, false, 'False'],
    ['analog-value', 103, 0, 'No Fault Detected (0)'],
    ['analog-value', 117, 62, 'Degrees Celsius (62)'],
    ['analog-value', 28, new Refused(), 'Error Class: Property (2), Error Code: Unknown Property (32)'],
    [
        'analog-value',
        111,
        [true, false, false, false],
        'In Alarm (0): TrueFault (1): FalseOverridden (2): False (by a switch on the device itself)Out Of Service (3): FalseEnabled Flags In Alarm (0)',
    ],
    [
        'analog-value',
        35,
        [true, false, true],
        'To Offnormal (0) TrueTo Fault (1) FalseTo Normal (2) TrueEnabled Offsets To Offnormal (0), To Normal (2)',
    ],
    ['analog-value', 600, any(8, [false, true]), '0 False1 TrueEnabled Offsets 1'],
    ['analog-value', 600, any(12, { type: 130, instance: 5 }), 'Type 130: 5'],
    ['analog-value', 600, Buffer.concat([any(4, 1.5), any(1, true)]), 'Real: 1.5Boolean: true View JSON'],
    ['analog-value', 600, new Uint8Array(), 'No value decoded.'],
    ['binary-value', 85, 1, 'Active (1)'],
    ['integer-value', 85, -5, '-5'],
    ['octetstring-value', 85, any(6, Uint8Array.of(0xc0, 1)), '0xC001'],
    ['datetime-value', 85, { date, time }, '2017-Jan-06 (Fri), 07:30:**.**'],
    ['multi-state-value', 110, ['Off', 'On'], 'Off (1) On (2)'],
    ['life-safety-zone', 7, [], 'Empty list.'],
    ['device', 120, 0, 'ASHRAE (0)'],
    ['device', 120, 65000, '65000'],
    ['device', 97, [false, true], 'Confirmed COV Notification (1): SupportedEnabled Offsets Confirmed COV Notification (1)'],
    ['trend-log', 131, new Refused(2, 27), 'Read with Read Range. Open Read Range'],
    ['trend-log', 127, { defaultIncrement: null }, "Default: the monitored object's COV increment"],
])('%s, property %i (%#)', async (type, property, value, text) => {
    const pane = OpenPane();
    await pane.show([type, 1], { [property]: value });
    // Spaces are dropped on both sides, because those between elements come from the markup and
    // not from the wording.
    expect(pane.valueOf(property).replaceAll(' ', '')).toBe(text.replaceAll(' ', ''));
});

it('shows a value of every datatype in words', async () => {
    const pane = OpenPane();
    const warn = vi.spyOn(console, 'warn');
    for (const { name, objectType, property, octets, arrayIndex } of propertyCases) {
        await pane.select(pane.store(Decode(Frames.ReadPropertyAck([objectType, 1], property, octets, { arrayIndex }))));
        // The button's label is cut out first, so that a value drawn as nothing but "View JSON"
        // counts as empty and fails.
        expect(pane.valueOf(property).replace('View JSON', '').trim(), name).not.toMatch(/^$|\[object|undefined|NaN/i);
    }
    // Vue reports problems such as a wrong prop type through console.warn, so a renderer can draw
    // the right text and still fail here.
    expect(warn).not.toHaveBeenCalled();
});

it("words a Present_Value by the object's own texts and units, and no other property", async () => {
    const pane = OpenPane();
    // States count from 1, so 2 picks the second text. Number_Of_States holds the same 2 and must
    // stay a bare number.
    await pane.show(['multi-state-value', 1], { 'present-value': 2, 'number-of-states': 2, 'state-text': ['', 'Occupied'] });
    expect([pane.words('[data-hero]'), pane.valueOf(74)]).toEqual(['Occupied (2)', '2']);
    await pane.show(['analog-value', 1], { 'present-value': 21.00046, 'cov-increment': 0.0004, units: 19 });
    expect([pane.valueOf(85), pane.valueOf(22)]).toEqual(['21.00 Kilowatt Hours', '0.0004']);
    // A Real has 32 bits and can't hold 21.00046 exactly, so the pattern stops at the digits that
    // survive.
    expect(pane.view.get('[data-hero] [data-tip]').attributes('data-tip')).toMatch(/^Exact value: 21\.0004/);
    await pane.show(['accumulator', 1], { 'present-value': 123456, units: 80 });
    expect(pane.valueOf(85)).toBe('123456');
    await pane.show(['life-safety-point', 1], { 'present-value': 1, units: 1 });
    expect(pane.valueOf(85)).toBe('Pre Alarm (1)');
    await pane.show(['bitstring-value', 1], { 'present-value': [true, false], 'bit-text': ['pump-1', ''] });
    // An empty bit text falls back to the bit's number: bit 1 reads "1 False".
    expect(pane.valueOf(85)).toMatch(/^pump-1 \(0\) True ?1 False$/);
});

it('draws only the visible part of a long list, with the places that are not read yet', async () => {
    const pane = OpenPane();
    await pane.show(['device', 1200], {
        'object-list': Array.from({ length: 3000 }, (_, instance) => ({ type: instance ? 2 : 8, instance })),
    });
    // The list is made sparse by hand: delete leaves a hole at index 1 and the length stays 3000,
    // so the third element keeps its place as (3). The node is replaced by a copy instead of being
    // changed in place.
    const node = pane.properties.Ensure(DEVICE)[76]!;
    const elements = [...(node.PropertyValue!.ObjectIdentifier as [])];
    delete elements[1];
    pane.properties.Ensure(DEVICE)[76] = { ...node, PropertyValue: { ObjectIdentifier: elements } };
    // The selected path doesn't change here, so there is no select to await before the redrawn
    // text is read.
    await pane.view.vm.$nextTick();
    expect(pane.valueOf(76)).toMatch(/^Device: 0 \(1\) Not read yet. \(2\) Analog Value: 2 \(3\)/);
    expect(pane.view.findAll('button').length).toBeLessThan(80);
    // a text that wrapped would lie across the lines below
    expect(pane.view.findAll('.long .element > .k-cut').length).toBeGreaterThan(2);

    const opened = vi.fn();
    // The emitter is shared beyond this pane, so the listener is taken off again right after the
    // click.
    const stop = emitter.on('activity-log:select-network-key', opened);
    await pane.press('Analog Value: 2');
    stop();
    expect(opened).toHaveBeenCalledExactlyOnceWith({ networkKey: `${DEVICE}/2/2`, discover: true });
    expect(pane.view.find('[data-open]').exists()).toBe(false);
});

it('shows what is known of a device from its I-Am alone', async () => {
    const pane = OpenPane();
    const iAm = {
        iAmDeviceIdentifier: { type: 8, instance: 1200 },
        maxApduLengthAccepted: 480,
        segmentationSupported: 3,
        vendorId: 0,
    };
    // The I-Am goes through its own handler, which is given both the property map and the device
    // tree, instead of through the pane's store. It has to run before the device is selected.
    IAmACK(DEVICE, { BACnetPacket: Decode(Frames.Request('iAm', iAm)) }, pane.properties, pane.deviceTree);
    await pane.select(`${DEVICE}/8/1200`);
    const values = pane.view.findAll('[data-value]').map(value => value.text());
    // Sorted, since the order of the rows isn't what is tested.
    expect(values.sort()).toEqual(['480', 'ASHRAE (0)', 'Device: 1200', 'No Segmentation (3)']);
    expect(pane.buttons('Refresh')).toHaveLength(1);
});
