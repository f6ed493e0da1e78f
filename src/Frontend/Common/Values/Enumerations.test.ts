/*
 * Pins how enumerated values get their names and how the datatype of a decoded value is told. The
 * cases cover the order of the sources for a name, and values that hold nothing to go by.
 */
import { expect, test } from 'vitest';
import { PropertyValue } from '../../../../test/Packets';
import type { PacketNode } from '../../../Common/Packet';
import * as Names from './Enumerations';
import * as Getters from './PropertyGetters';

/**
 * Begins with a space because the pattern that recognises such a text allows white space before
 * it.
 */
const UNKNOWN = ' Unknown Enumeration Value (0)';

// In the second row both property 36 and object type 4 have a table, and the property's wins:
// "Normal". Property 85 has none, so the object type decides. 900 is in no table, so the decoder's
// text is kept and the value added.
test.each([
    [36, 'noFaultDetected', '0', null, 'No Fault Detected (0)'],
    [36, UNKNOWN, '0', 4, 'Normal (0)'],
    [null, UNKNOWN, '1', 4, 'Active (1)'],
    [85, undefined, '1', 4, 'Active (1)'],
    [36, UNKNOWN, '900', null, 'Unknown Enumeration Value 0 (900)'],
    [null, undefined, undefined, 4, 'Undefined'],
])('property %s with "%s" and %s on object type %s reads "%s"', (property, text, value, objectType, name) => {
    expect(Names.ResolveEnumeratedName(property, text, value, objectType)).toBe(name);
});

// Null until property 54 tells what the Schedule writes. The last line guards type 0, which
// mustn't be taken for a missing type.
test("a Schedule's bare values are named by the object that it writes", () => {
    const node = (value: PacketNode) => ({ PropertyIdentifier: 0, PropertyValue: value });
    const schedule = { 79: node(PropertyValue('schedule', 'object-type', 17)) };
    const reference = { DeviceObjectPropertyReference: [{ ObjectIdentifier: { _objectType: '4', _objectInstance: '1' } }] };
    expect(Names.GetPresentValueObjectType(schedule)).toBeNull();
    expect(Names.GetPresentValueObjectType({ ...schedule, 54: node(reference) })).toBe(4);
    expect(Names.GetPresentValueObjectType({ 79: node(PropertyValue('analog-input', 'object-type', 0)) })).toBe(0);
});

// In the row with only _context and lastUpdated neither member is a node, so there is no datatype
// to tell.
test.each([
    [PropertyValue('analog-input', 'present-value', 0), 'Real', '4', '4'],
    [PropertyValue('binary-input', 'present-value', 1), 'Enumerated', '9', '9'],
    [
        PropertyValue(
            'device',
            'object-list',
            [0, 1].map(instance => ({ type: 0, instance })),
        ),
        'ObjectIdentifier',
        12,
        '12',
    ],
    [{ _context: '3', lastUpdated: 'now' }, false, 'Unknown', ''],
    [undefined, false, 'Unknown', ''],
])('the datatype of decoded value %#', (value, name, datatype, all) => {
    expect(Names.GetDataTypeNameFromPropertyValue(value)).toBe(name);
    expect(Names.GetDataTypeFromPropertyValue(value)).toBe(datatype);
    expect(Getters.GetDataTypesFromPropertyValue(value)).toBe(all);
});
