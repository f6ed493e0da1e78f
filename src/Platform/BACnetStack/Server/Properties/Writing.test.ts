/*
 * Sends write requests to a simulated site and checks two sides of each: the answer to the peer,
 * and the setter calls that reached the system's table. The site is built anew before each test,
 * with chosen properties made writable and both write services switched on. The fixed rows show
 * which values are handed on and which are refused before a setter is called; later tests make
 * setters refuse halfway, and random input looks for anything that slips through. The table's
 * `written` list grows with each call, so tests that look at single writes empty it in between.
 */
import fc from 'fast-check';
import { beforeEach, describe, expect, it } from 'vitest';
import { encodeApplicationValue, type ApplicationValue } from '../../Codec/ApplicationValue';
import { utf8 } from '../../Codec/CharacterSets';
import { confirmedServices } from '../../Messages/Services';
import { judge } from '../../testing/Judge';
import type { SetterCall } from '../testing/HostedTable';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

/**
 * Encodes a value under the tag of the given datatype number. The cast lets a test pair a property
 * with any tag, also a wrong one.
 */
const any = (datatype: ApplicationValue['datatype'], value: unknown) =>
    encodeApplicationValue({ datatype, value } as ApplicationValue);
/**
 * Several texts are simply put one after the other, which is how a whole array arrives in a write.
 */
const texts = (...values: string[]) => Buffer.concat(values.map(value => any(7, utf8(value))));
const refusal = (errorClass: string, code: string) => `Error Error:{ErrorClass:${errorClass},ErrorCode:${code}}`;
const invalidDataType = refusal('property', 'invalidDataType');
/**
 * All null, which makes 1,1 commandable with nothing in force.
 */
const slots = Array.from({ length: 16 }, () => ({ isNull: true, value: 0 }));
const date = { year: 126, month: 9, day: 17, weekday: 4 };
const time = { hour: 14, minute: 30, second: 5, hundredths: 0 };

let site: Site;
beforeEach(() => {
    site = new Site({
        '2,1': { 77: 'Room', 85: 21.5, 117: 62, 28: 'Sensor' },
        '1,1': { 87: slots, 104: 1 },
        '19,1': { 85: 2, 74: 3, 110: ['Off', 'On', 'Auto'] },
        '44,1': {
            85: [
                [126, 1, 1, 4],
                [0, 0, 0, 0],
            ],
        },
        '45,1': { 85: -3 },
        '12,1': { 60: [1, 1, 85] },
    });
    // Whatever is missing here stays read-only. The refusals below count on that for the name of
    // 45,1 and for the slots, property 87, of 1,1.
    const writable = { '2,1': [77, 85, 117, 28], '1,1': [85, 104], '19,1': [74, 110], '44,1': [85], '45,1': [85], '12,1': [60] };
    for (const [object, properties] of Object.entries(writable)) {
        const [type, instance] = object.split(',').map(Number) as [number, number];
        for (const property of properties) {
            // Checked at once, because a grant that failed would later look like a fault of the
            // write itself.
            expect(site.functions.SetPropertyWritable(DEVICE_INSTANCE, type, instance, property, true)).toBe(true);
        }
    }
    // 15 is WriteProperty and 16 is WritePropertyMultiple.
    for (const service of [15, 16]) site.functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
});

interface Write {
    propertyArrayIndex?: number;
    priority?: number;
}

/**
 * Takes the value as octets already encoded, so a test can also send none, two, or half of one.
 */
function write(type: number, propertyIdentifier: number, propertyValue: Uint8Array, more: Write = {}): string {
    return site.ask('writeProperty', { objectIdentifier: { type, instance: 1 }, propertyIdentifier, propertyValue, ...more });
}

function inShort({ name, values, index, priority }: SetterCall): string {
    const shown = values.map(value => (value instanceof Buffer ? value.toString() : String(value)));
    return [name + (index === undefined ? '' : `[${index}]`), ...shown, ...(priority === 16 ? [] : [`@${priority}`])].join(' ');
}

describe('WriteProperty', () => {
    it('hands a value on as its datatype', () => {
        // Label, object type, property, octets, optional parts of the request, and the setter
        // calls expected in their order. The number after a text is its length in octets, not
        // letters: Büro has 5. The UCS-2 text comes in as 4 octets and reaches the setter as UTF-8
        // with 3. A date and time takes two calls, one for each half.
        const taken: [string, number, number, Uint8Array, Write, string[]][] = [
            ['a REAL', 2, 85, any(4, 22.5), {}, ['Real 22.5']],
            ['with its priority', 1, 85, any(4, 22.5), { priority: 8 }, ['Real 22.5 @8']],
            ['a Null, which relinquishes', 1, 85, any(0, null), { priority: 8 }, ['Null @8']],
            ['a negative number', 45, 85, any(3, -70000), {}, ['SignedInteger -70000']],
            ['a text', 2, 28, texts('Büro'), {}, ['CharacterString Büro 5 0']],
            [
                'a text in UCS-2',
                2,
                28,
                any(7, { characterSet: 4, octets: Buffer.from([0, 66, 0, 252]) }),
                {},
                ['CharacterString Bü 3 0'],
            ],
            ['an element', 19, 110, texts('Eco'), { propertyArrayIndex: 2 }, ['CharacterString[2] Eco 3 0']],
            ['a size', 19, 110, any(2, 2), { propertyArrayIndex: 0 }, ['UnsignedInteger[0] 2']],
            [
                'both halves of a date and time',
                44,
                85,
                Buffer.concat([any(10, date), any(11, time)]),
                {},
                ['Date 126 9 17 4', 'Time 14 30 5 0'],
            ],
            ['a reference', 12, 60, Buffer.from('0c008000011955', 'hex'), {}, ['ObjectPropertyReference 2 1 85 false 0']],
        ];
        for (const [what, type, property, value, more, calls] of taken) {
            // Empties the list in place, so that the next check sees the calls of this row alone.
            site.table.written.length = 0;
            // The label is compared along with the answer, so a failure names its row.
            expect([what, write(type, property, value, more)]).toEqual([what, 'SimpleAck']);
            expect([what, site.table.written.map(inShort)]).toEqual([what, calls]);
        }
    });

    it('calls no setter for what can not be written', () => {
        // No value is converted to fit: a REAL property refuses the text 21.5, a flag and even a
        // whole number. Null is refused for property 104, though the row above shows it accepted
        // for Present_Value of the same object. The array with one wrong element must be refused
        // as a whole, before its two good ones are written.
        const refused: [string, number, number, Uint8Array, Write, string][] = [
            ['a text that spells a number', 2, 85, texts('21.5'), {}, invalidDataType],
            ['a flag', 2, 85, any(1, true), {}, invalidDataType],
            ['a whole number', 2, 85, any(2, 21), {}, invalidDataType],
            ['two values', 2, 85, Buffer.concat([any(4, 1), any(4, 2)]), {}, invalidDataType],
            ['no value', 2, 85, Buffer.alloc(0), {}, invalidDataType],
            ['half a date and time', 44, 85, any(10, date), {}, invalidDataType],
            ['a Null beside Present_Value', 1, 104, any(0, null), {}, invalidDataType],
            ['one wrong element of an array', 19, 110, Buffer.concat([texts('A', 'B'), any(2, 3)]), {}, invalidDataType],
            ['a number wider than the callback', 45, 85, any(2, 3), {}, invalidDataType],
            ['a unit beyond 32 bits', 2, 117, Buffer.from('950501ffffffff', 'hex'), {}, refusal('property', 'valueOutOfRange')],
            [
                'a character set that nobody knows',
                2,
                28,
                any(7, { characterSet: 9, octets: Buffer.from('a') }),
                {},
                refusal('property', 'characterSetNotSupported'),
            ],
            [
                'an index beyond the array',
                19,
                110,
                texts('Eco'),
                { propertyArrayIndex: 4 },
                refusal('property', 'invalidArrayIndex'),
            ],
            [
                'an index of a single value',
                2,
                85,
                any(4, 1),
                { propertyArrayIndex: 1 },
                refusal('property', 'propertyIsNotAnArray'),
            ],
            ['a priority above 16', 1, 85, any(4, 1), { priority: 17 }, refusal('services', 'parameterOutOfRange')],
            ['a property that is only read', 45, 77, texts('New'), {}, refusal('property', 'writeAccessDenied')],
            ['the slots themselves', 1, 87, any(4, 1), { propertyArrayIndex: 1 }, refusal('property', 'writeAccessDenied')],
            ['a property that the object lacks', 2, 110, texts('On'), {}, refusal('property', 'unknownProperty')],
            ['an unknown object', 3, 85, any(9, 1), {}, refusal('object', 'unknownObject')],
        ];
        for (const [what, type, property, value, more, expected] of refused) {
            expect([what, write(type, property, value, more)]).toEqual([what, expected]);
        }
        // Checked once after the loop: none of the rows may have reached a setter, not even for a
        // part of its value.
        expect(site.table.written).toEqual([]);
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('never takes a setter\'s "false" for success, and gives each code its class', () => {
        // The code that the setter leaves behind, and the answer expected. The class follows from
        // the code, so 20 is reported under resources and 80 under services although both concern
        // a property. A refusal with code 0 must still come out as an error.
        const codes: [number, string][] = [
            [0, refusal('property', 'other')],
            [37, refusal('property', 'valueOutOfRange')],
            [20, refusal('resources', 'noSpaceToWriteProperty')],
            [80, refusal('services', 'parameterOutOfRange')],
        ];
        for (const [code, expected] of codes) {
            site.table.refusals.set(85, code);
            expect(write(2, 85, any(4, 1))).toBe(expected);
        }
        // Replaces the setter for REAL by one that throws. The peer gets the same error as for a
        // refusal without a reason, and the cause is found only in the log.
        site.functions.RegisterCallbackSetPropertyReal(() => {
            throw new Error('broken');
        });
        expect(write(2, 85, any(4, 1))).toBe(refusal('property', 'other'));
        expect(site.device.log.join()).toContain('broken');
    });

    it('writes an array whole or leaves it as it was', () => {
        // Looks the array up afresh each time, because a write may put another one in its place.
        const states = () => site.table.table['19,1']![110] as string[];
        // Three states become two, so a whole write also sets the size.
        expect(write(19, 110, texts('A', 'B'))).toBe('SimpleAck');
        expect(states()).toEqual(['A', 'B']);
        // The key is property and index. Growing from two elements to three, the write fails only
        // at the last one, when X and Y may already stand in the table; A and B must be back
        // afterwards.
        site.table.refusals.set('110/3', 37);
        expect(write(19, 110, texts('X', 'Y', 'Z'))).toBe(refusal('property', 'valueOutOfRange'));
        expect(states()).toEqual(['A', 'B']);
        // Now the size itself is refused, and the elements must not have changed either.
        site.table.refusals.set('110/0', 40);
        expect(write(19, 110, texts('X'))).toBe(refusal('property', 'writeAccessDenied'));
        expect(states()).toEqual(['A', 'B']);
        // Only the length is set, no elements are made. It lies far beyond the 65536 elements that
        // the reader accepts, so the array counts as missing and the answer is unknownProperty.
        states().length = 2 ** 31;
        expect(write(19, 110, texts('X'))).toBe(refusal('property', 'unknownProperty'));
    });

    it('lets nothing but what a property can hold through to the setters', () => {
        const { choice } = confirmedServices.writeProperty;
        // Mixes writable properties of different datatypes with some that must be refused, such as
        // the slots and a property number that no object here has.
        const targets = [
            [2, 85],
            [2, 28],
            [2, 117],
            [1, 85],
            [1, 87],
            [19, 110],
            [44, 85],
            [45, 85],
            [12, 60],
            [8, 75],
            [2, 9999],
        ] as const;
        // Raw octets try the decoding, while the well-formed values get past it and try the
        // datatypes and ranges.
        const value = fc.oneof(
            fc.uint8Array({ maxLength: 12 }),
            fc.double().map(number => any(5, number)),
            fc.float({ noNaN: true }).map(number => any(4, number)),
            fc.nat().map(number => any(2, number)),
            fc.nat().map(number => any(9, number)),
            fc.string().map(text => texts(text)),
            fc.constant(any(0, null)),
        );
        // With no required keys, index and priority are each present in some runs and absent in
        // others.
        const more = fc.record(
            { propertyArrayIndex: fc.nat({ max: 4 }), priority: fc.integer({ min: 1, max: 16 }) },
            { requiredKeys: [] },
        );
        fc.assert(
            fc.property(fc.constantFrom(...targets), value, more, ([type, property], octets, optional) => {
                site.table.written.length = 0;
                // An earlier run may have resized or overwritten the states, so they are put back
                // to keep the runs independent.
                site.table.table['19,1']![110] = ['Off', 'On', 'Auto'];
                const answer = write(type, property, octets, optional);
                expect(answer).toMatch(/^(SimpleAck|Error|Reject)/);
                // The layer's own refusals come before any call, and what the system has taken is acknowledged.
                const calls = site.table.written;
                // Holds in both directions: an acknowledgement needs at least one call with none
                // refused, and an error must not hide that the system took everything.
                expect(answer === 'SimpleAck').toBe(calls.length > 0 && calls.every(({ isTaken }) => isTaken));
            }),
            { numRuns: 1000 },
        );
        // Now the whole body is random, and so is the service number, including numbers that stand
        // for no enabled service. An answer must still come, and an abort is accepted only for
        // segmentation.
        fc.assert(
            fc.property(fc.nat({ max: 40 }), fc.uint8Array({ maxLength: 60 }), (service, body) => {
                site.table.written.length = 0;
                expect(site.askRaw(service, body)).toMatch(/^(ComplexAck|SimpleAck|Error|Reject|Abort seg)/);
                // No other service may change the table with random octets, not even
                // WritePropertyMultiple, which is enabled as well.
                if (service !== choice) expect(site.table.written).toEqual([]);
            }),
            { numRuns: 1000 },
        );
        // Bad input is the peer's affair: two thousand runs must leave nothing in the log.
        expect(site.device.log).toEqual([]);
    });
});

// The second write carries a REAL for the units, which take an enumeration. The first write stays
// in force, as nothing is rolled back, and the third is never tried although it would fit.
it('WritePropertyMultiple stops at the first refusal and names it', () => {
    const objectIdentifier = { type: 2, instance: 1 };
    const answer = site.ask('writePropertyMultiple', [
        {
            objectIdentifier,
            listOfProperties: [
                { propertyIdentifier: 85, value: any(4, 30) },
                { propertyIdentifier: 117, value: any(4, 30) },
                { propertyIdentifier: 28, value: texts('never') },
            ],
        },
    ]);
    expect(answer).toContain('ErrorCode:invalidDataType');
    expect(answer).toContain('FirstFailedWriteAttempt:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:units}');
    // A single call proves both points: 30 was written before the refusal, and the description
    // after it was not touched.
    expect(site.table.written.map(inShort)).toEqual(['Real 30']);
    expect(judge(site.answers).flat()).toEqual([]);
});
