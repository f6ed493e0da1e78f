/*
 * Asks a simulated site for properties through whole request messages and compares the rendered
 * answers with the text expected. Each test starts from its own Site, whose table stands in for
 * the system's values, and the answers it collects are finally handed to the judge, which must
 * have no complaints. Single reads cover where a value comes from and why one is refused; the
 * later tests cover groups of properties, and what a device says of itself after being renumbered.
 */
import { describe, expect, it } from 'vitest';
import { utf8 } from '../../Codec/CharacterSets';
import { judge } from '../../testing/Judge';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

/**
 * Turns a sparse map of priorities into sixteen slots in order. With 5.5 at 8 and 7 at 10, entries
 * 7 and 9 of the array are held and the other fourteen are null with a filler value of 0. The `in`
 * test goes by the key, so a held 0 would still count as held.
 */
const slots = (held: Record<number, unknown>) =>
    Array.from({ length: 16 }, (_, at) => ({ isNull: !(at + 1 in held), value: held[at + 1] ?? 0 }));

/**
 * The date half and the time half, in the order in which the table keeps them. The year counts
 * from 1900, so 126 reads back as 2026, and the 255 in the weekday's place reads back as Any.
 */
const dateTime = (day: number) => [
    [126, 9, day, 255],
    [14, 30, 5, 0],
];

/**
 * Keys are object type and instance, inner keys are property numbers. The commandable objects
 * differ on purpose: 1,1 holds two slots, 4,1 holds none and must fall back to its property 104,
 * and 44,2 has a Present_Value of day 1 that must never be answered, because its slot 8 holds day
 * 17.
 */
function site(): Site {
    return new Site({
        '8,1234': { 77: 'Plant', 120: 999, 121: 'Maker', 70: 'Model', 12: '1.2', 119: -60, 24: true, 62: 1200 },
        '2,1': { 77: 'Room', 85: 21.5, 81: true, 117: 62, 28: 'Sensor' },
        '1,1': { 77: 'Valve', 87: slots({ 8: 5.5, 10: 7 }), 104: 1 },
        '4,1': { 77: 'Fan', 87: slots({}), 104: 1 },
        '19,1': { 77: 'Mode', 85: 2, 74: 3, 110: ['Off', 'On', 'Auto'] },
        '44,1': { 77: 'Due', 85: dateTime(17) },
        '44,2': { 77: 'Start', 85: dateTime(1), 87: slots({ 8: dateTime(17) }), 104: dateTime(2) },
        '12,1': { 77: 'Loop', 60: [1, 1, 85], 109: null, 108: 20 },
        '23,1': { 77: 'Meter', 187: 0.5 },
        '29,1': {
            77: 'Tree',
            211: [
                [2, 1],
                [1, 1],
            ],
        },
        '40,1': { 77: 'Text', 85: 'x'.repeat(1470) },
    });
}

describe('ReadProperty', () => {
    const error = (errorClass: string, code: string) => `Error Error:{ErrorClass:${errorClass},ErrorCode:${code}}`;
    // Label, object type, instance, property, array index, and the text expected between the
    // braces of the property value. Two rows read 1,1 without an index: slots 1 to 7 are null and
    // slot 8 holds 5.5, so Present_Value is 5.5 and its priority is 8, although slot 10 is held
    // too.
    const cases: [string, number, number, number, number | undefined, string][] = [
        ['a value', 2, 1, 85, undefined, 'Real:21.5'],
        ['an enumeration', 2, 1, 117, undefined, 'EngineeringUnits:degreesCelsius'],
        ['the highest held slot of a commandable object', 1, 1, 85, undefined, 'Real:5.5'],
        ['its priority', 1, 1, 431, undefined, 'OptionalUnsigned:{Unsigned:8}'],
        ['a held slot', 1, 1, 87, 10, 'PriorityValue:{_priority:10,Real:7.0}'],
        ['an empty slot', 1, 1, 87, 1, 'PriorityValue:{_priority:1,Null:}'],
        ['Relinquish_Default without a held slot', 4, 1, 85, undefined, 'BinaryPV:active'],
        ['no priority without a held slot', 4, 1, 431, undefined, 'OptionalUnsigned:{Null:}'],
        ['an array', 19, 1, 110, undefined, 'CharacterString:[Off,On,Auto]'],
        ['its size', 19, 1, 110, 0, 'UnsignedInteger:3'],
        ['an element', 19, 1, 110, 3, 'CharacterString:Auto'],
        [
            'a date and time from its two halves',
            44,
            1,
            85,
            undefined,
            'DateTime:{Date:September, 17, 2026, Any,Time:14:30:05.00}',
        ],
        ['one that is commanded', 44, 2, 85, undefined, 'DateTime:{Date:September, 17, 2026, Any,Time:14:30:05.00}'],
        [
            'a reference',
            12,
            1,
            60,
            undefined,
            'ObjectPropertyReference:{ObjectIdentifier:analogOutput, 1,PropertyIdentifier:presentValue}',
        ],
        ['no setpoint reference', 12, 1, 109, undefined, ''],
        ['a scale', 23, 1, 187, undefined, 'Scale:{FloatScale:0.5}'],
        ['constructed elements', 29, 1, 211, 2, 'DeviceObjectReference:{ObjectIdentifier:analogOutput, 1}'],
        ['flags that the table does not hold', 2, 1, 111, undefined, 'BitString:b0001'],
        ['a state that the table does not hold', 2, 1, 36, undefined, 'EventState:normal'],
        ['a vendor, an enumeration for the getter', 8, 1234, 120, undefined, 'UnsignedInteger:999'],
        ['the device by its wildcard instance', 8, 4194303, 75, undefined, 'ObjectIdentifier:device, 1234'],
        ['the length that the table sets', 8, 1234, 62, undefined, 'UnsignedInteger:1200'],
        ['Property_List without what it leaves out', 23, 1, 371, 0, 'UnsignedInteger:7'],
    ];
    // The same columns, but the last one is the whole answer, as there is no property value to cut
    // out. The index rows sit just past the edge: 4 for an array of three, 17 for sixteen slots.
    // The long text ends in an Abort, not in an Error with a class and a code.
    const refused: [string, number, number, number, number | undefined, string][] = [
        ['an unknown object', 2, 9, 85, undefined, error('object', 'unknownObject')],
        ['a property that the object lacks', 2, 1, 110, undefined, error('property', 'unknownProperty')],
        ['a required property that nobody serves', 23, 1, 85, undefined, error('property', 'unknownProperty')],
        ['an index beyond the array', 19, 1, 110, 4, error('property', 'invalidArrayIndex')],
        ['an index beyond the slots', 1, 1, 87, 17, error('property', 'invalidArrayIndex')],
        ['an index of a single value', 2, 1, 85, 1, error('property', 'propertyIsNotAnArray')],
        ['a text that does not fit the answer', 40, 1, 85, undefined, 'Abort segmentationNotSupported'],
    ];

    it('gives every value as the standard types it, and says why it gives none', () => {
        const asked = site();
        const all = [...cases, ...refused];
        // The answers are collected first and compared as one list, so a single run shows every
        // row that differs.
        const answers = all.map(([what, type, instance, propertyIdentifier, propertyArrayIndex]) => {
            const answer = asked.ask('readProperty', {
                objectIdentifier: { type, instance },
                propertyIdentifier,
                propertyArrayIndex,
            });
            // The greedy group runs to the last pair of closing braces, so braces inside a
            // constructed value survive. An error or abort doesn't match and is kept whole. The
            // `??` matters for the missing setpoint reference: its match is an empty text, which
            // `||` would replace by the full answer.
            return `${what}: ${/PropertyValue:\{(.*)\}\}$/.exec(answer)?.[1] ?? answer}`;
        });
        expect(answers).toEqual(all.map(([what, , , , , expected]) => `${what}: ${expected}`));
        expect(asked.device.log).toEqual([]);
        // One list of complaints comes back per answer; only lists with something in them are
        // kept, so that a failure shows just those.
        expect(judge(asked.answers).filter(complaints => complaints.length > 0)).toEqual([]);
    });
});

describe('ReadPropertyMultiple', () => {
    const ask = (asked: Site, instance: number, ...properties: number[]) =>
        asked.ask('readPropertyMultiple', [
            {
                objectIdentifier: { type: 2, instance },
                listOfPropertyReferences: properties.map(propertyIdentifier => ({ propertyIdentifier })),
            },
        ]);
    // Keeps the order of the answer, so the comparisons below check the sequence of the properties
    // as well as their presence.
    const names = (answer: string) => [...answer.matchAll(/PropertyIdentifier:(\w+)/g)].map(([, name]) => name);

    it("tells the three groups apart, and each property's error from the others' values", () => {
        const asked = site();
        // Unlike ReadProperty in the test above, this service is switched on by a call before it
        // is asked.
        asked.functions.SetServiceEnabled(DEVICE_INSTANCE, 14, true);
        const identification = ['objectIdentifier', 'objectName', 'objectType'];
        const required = ['presentValue', 'statusFlags', 'eventState', 'outOfService', 'units'];
        // 8, 105 and 80 are the group names for all, required and optional properties. For this
        // object the first answer is the second one followed by the third: description is its only
        // optional property.
        expect(names(ask(asked, 1, 8))).toEqual([...identification, ...required, 'description']);
        expect(names(ask(asked, 1, 105))).toEqual([...identification, ...required]);
        expect(names(ask(asked, 1, 80))).toEqual(['description']);
        // A property that can't be read costs only its own entry: 21.5 is still answered beside
        // the error for 110.
        expect(ask(asked, 1, 85, 110)).toContain(
            '[{PropertyIdentifier:presentValue,PropertyValue:{Real:21.5}},' +
                '{PropertyIdentifier:stateText,PropertyAccessError:{ErrorClass:property,ErrorCode:unknownProperty}}]',
        );
        // Without an object there is nothing to expand, so the group name stays a single reference
        // and yields a single error.
        expect(ask(asked, 9, 8)).toContain('PropertyAccessError:{ErrorClass:object,ErrorCode:unknownObject}');
        // A name of four letters takes 7 octets on the wire and 4 more are counted around it, so
        // 150 of them with the object's 7 come to 1657, more than the answer has room for.
        expect(ask(asked, 1, ...Array<number>(150).fill(77))).toBe('Abort segmentationNotSupported');
        expect(judge(asked.answers).flat()).toEqual([]);
    });
});

describe('a hosted device', () => {
    it('is known by its Device object, its instance alone changing when it is renumbered', () => {
        const asked = site();
        // Asks by the wildcard instance, so the same call reaches the device before and after it
        // gets its new number.
        const read = (propertyIdentifier: number, propertyArrayIndex?: number) =>
            asked.ask('readProperty', {
                objectIdentifier: { type: 8, instance: 4194303 },
                propertyIdentifier,
                propertyArrayIndex,
            });
        const revision = read(155);
        expect(asked.functions.SetSegmentationEnabled(DEVICE_INSTANCE, 2, 32, 5000, 16, 16, 64, true)).toBe(true);
        expect(asked.functions.UpdateDeviceInstance(DEVICE_INSTANCE, 77)).toBe(true);
        // The table is keyed by instance, so the device's own values must also be there under 77
        // before anything asks for them.
        asked.table.table['8,77'] = asked.table.table['8,1234']!;
        // 1200 and 999 come from properties 62 and 120 of the table entry copied just above.
        expect(asked.tell('whoIs', {})).toBe(
            'UnconfirmedRequest IAmRequest:{IAmDeviceIdentifier:device, 77,MaxApduLengthAccepted:1200,' +
                'SegmentationSupported:segmentedReceive,VendorId:999}',
        );
        expect(read(76, 1)).toContain('device, 77');
        // Eleven objects were set up, the device among them. The additional table entry for 8,77
        // doesn't make a twelfth.
        expect(read(76, 0)).toContain('UnsignedInteger:11');
        expect(read(97)).toContain('BitString:b0000010000001000000000000000000001100010000000000}');
        const renumbered = read(155);
        // The first 77 is the new device instance, the last one is the property that holds the
        // object's name.
        expect(asked.functions.UpdateValue(77, 2, 1, 77)).toBe(true);
        // Three distinct readings prove that the renumbering and the change of a name each moved
        // the revision on.
        expect(new Set([revision, renumbered, read(155)]).size).toBe(3);
        // Low limit, high limit, and whether the device with instance 77 answers. Both ends are
        // included, and a low limit without a high one gets no answer.
        for (const [low, high, answers] of [
            [77, 77, true],
            [78, 90, false],
            [0, 76, false],
            [0, undefined, false],
        ] as const) {
            const answer = asked.tell('whoIs', { deviceInstanceRangeLowLimit: low, deviceInstanceRangeHighLimit: high });
            expect(answer !== '').toBe(answers);
        }
        expect(asked.tell('whoHas', { object: { objectName: utf8('Fan') } })).toBe(
            'UnconfirmedRequest IHaveRequest:{DeviceIdentifier:device, 77,ObjectIdentifier:binaryOutput, 1,ObjectName:Fan}',
        );
        // No object 4,2 is hosted, and the device stays silent instead of sending an error.
        expect(asked.tell('whoHas', { object: { objectIdentifier: { type: 4, instance: 2 } } })).toBe('');
        expect(judge(asked.answers).flat()).toEqual([]);
    });

    it('announces no more on MS/TP than the link carries', () => {
        // The map is empty here, so the 480 below isn't taken from a property 62, as the 1200 of
        // the test above is.
        const asked = new Site({}, [Uint8Array.of(4), Uint8Array.of(5)]);
        expect(asked.tell('whoIs', {})).toContain('MaxApduLengthAccepted:480');
    });
});
