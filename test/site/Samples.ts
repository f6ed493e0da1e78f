/*
 * Makes encoded sample values that fit the datatype of a property record. Loading the module takes
 * the codec's own property cases apart and keeps their elements in a map by datatype. `sampleOf`
 * then settles refusals, priority arrays and sizes, and gets its elements from `elementsOf`, which
 * tries the name tables, then `plain`, then that map. The `telling` flag picks between a neutral
 * value and one that stands out.
 */
import { defaultBACnetBitStrings, defaultBACnetEnumerations } from '../../src/Enumerations/NameTables';
import { propertyRecord, type PropertyRecord } from '../../src/Enumerations/Lookup';
import { propertyCases } from '../../src/Platform/BACnetStack/testing/PropertyCases';
import { datatypeOf } from '../../src/Platform/BACnetStack/Types/PropertyTypes';
import { encodeElement, joined, Refusal, splitElements, Tagged, type Encoded } from './Values';

const date = { year: 126, month: 9, day: 17, weekday: 4 };
const time = { hour: 14, minute: 30, second: 5, hundredths: 0 };
const recipient = { device: { type: 8, instance: 1001 } };
const factor = { formatType: 3, formatClass: 0, value: Uint8Array.of(0x12, 0x34) };

/** By datatype: what an object holds that was told nothing, and what one holds that is to show something. */
const plain: Record<string, [quiet: unknown, telling: unknown]> = {
    BOOLEAN: [false, true],
    Unsigned: [0, 3],
    INTEGER: [0, -7],
    REAL: [0, 21.5],
    Double: [0, 1234567.125],
    OctetString: ['', 'c0a8010a'],
    CharacterString: ['', 'Zuluft Süd'],
    Date: [date, date],
    Time: [time, time],
    BACnetObjectIdentifier: ['analog-value 1', 'analog-value 1'],
    Any: [null, Tagged.Real(21.5)],
    BACnetOptionalREAL: [null, Tagged.Real(21.5)],
    BACnetOptionalBinaryPV: [null, Tagged.Enumerated(1)],
    BACnetOptionalCharacterString: [null, Tagged.Text('Fault')],
    BACnetOptionalPriorityFilter: [null, Tagged.Bits('1000000100000000')],
    BACnetRecipient: [recipient, recipient],
    BACnetAuthenticationFactor: [factor, factor],
};

/** The elements of the codec's own cases, by the name of their datatype. */
const constructed = new Map<string, Uint8Array[]>();
for (const { objectType, property, octets, arrayIndex } of propertyCases) {
    const record = propertyRecord(objectType, property);
    const type = record?.PrimitiveDatatype === 'N/A' && datatypeOf(record);
    // `type` is false for a primitive datatype, which `plain` or the name tables serve instead.
    if (!record || !type || arrayIndex !== undefined) continue;
    try {
        const known = constructed.get(record.ReducedDatatype) ?? [];
        // Cases of one datatype pile up in order. The split runs before `set`, so a case that
        // throws leaves the map as it was.
        constructed.set(record.ReducedDatatype, [...known, ...splitElements(type, octets)]);
    } catch {
        // a case of a device that breaks the rules
    }
}

function elementsOf(record: PropertyRecord, telling: boolean): Uint8Array[] {
    const { PrimitiveDatatype, ReducedDatatype } = record;
    const numbersIn = (tables: typeof defaultBACnetEnumerations) => Object.keys(tables.en?.[ReducedDatatype] ?? {}).map(Number);
    // With the numbers 0, 1, 2 and 3 the quiet elements are 0, 1, 2 and the telling ones 1, 2. A
    // single value takes the first, so 0 or 1.
    if (PrimitiveDatatype === 'Enumerated')
        return numbersIn(defaultBACnetEnumerations)
            .slice(telling ? 1 : 0, 3)
            .map(Tagged.Enumerated);
    if (PrimitiveDatatype === 'BitString') {
        // Four named bits give 1000 when telling and 0000 when quiet; without named bits the
        // length is 5.
        const length = numbersIn(defaultBACnetBitStrings).length || 5;
        return [Tagged.Bits((telling ? '1' : '').padEnd(length, '0'))];
    }
    // The reduced name goes first, so that an entry of its own wins over the one of its primitive.
    const pair = plain[ReducedDatatype] ?? plain[PrimitiveDatatype];
    return pair ? [encodeElement(record, pair[Number(telling)])] : (constructed.get(ReducedDatatype) ?? []);
}

/** A value that fits the property. */
export function sampleOf(record: PropertyRecord, telling: boolean): Encoded | Refusal {
    // Only ReadRange reads a log's buffer.
    if (/Log(Multiple)?Record$/.test(record.ReducedDatatype)) return new Refusal('property', 'read-access-denied');
    if (record.ReducedDatatype === 'BACnetPriorityArray') return Array<Uint8Array>(16).fill(Tagged.Null);
    // `BACnetARRAY[3]` gives 3. Without digits in the brackets the result is NaN, which counts as
    // no size below.
    const size = Number(/^BACnetARRAY\[(\d+)\]/.exec(record.Datatype)?.[1]);
    const isMany = record.IsArray || record.IsList;
    if (isMany && !size && !telling) return [];
    const elements = elementsOf(record, telling);
    if (elements.length === 0) throw new Error(`There is no sample of ${record.Datatype}.`);
    // Two elements in an array of 7 alternate, starting and ending with the first.
    if (size) return Array.from({ length: size }, (_, index) => elements[index % elements.length]!);
    return isMany ? elements : joined(elements.slice(0, 1));
}
