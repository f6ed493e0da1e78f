import { expect, it } from 'vitest';
import { enumerationName, propertyRecord } from '../../../../Enumerations/Lookup';
import { listOf } from '../../Codec/Constructed';
import { decode } from '../../Codec/Type';
import { judge } from '../../testing/Judge';
import { datatypeOf } from '../../Types/PropertyTypes';
import { DEVICE_INSTANCE, Site } from '../testing/Site';
import { heldTypes } from './All';

const ALL = 8;
/** Of a log: ReadRange alone reads it. */
const LOG_BUFFER = 131;

it('every property that a new held object lists can be read, with the datatype of the standard', () => {
    const site = new Site();
    site.functions.SetServiceEnabled(DEVICE_INSTANCE, 14, true);
    const wrong: string[] = [];
    for (const type of heldTypes.keys()) {
        const objectIdentifier = { type, instance: 1 };
        expect(site.functions.AddObject(DEVICE_INSTANCE, type, 1)).toBe(true);
        const list = site.hosted.value(DEVICE_INSTANCE, type, 1, 371)!;
        const properties = decode(listOf(datatypeOf(propertyRecord(type, 371)!)!), list) as number[];
        expect(properties.length).toBeGreaterThan(0);
        for (const property of properties) {
            if (property === LOG_BUFFER) continue;
            const record = propertyRecord(type, property)!;
            const datatype = datatypeOf(record)!;
            const octets = site.hosted.value(DEVICE_INSTANCE, type, 1, property);
            const name = `${enumerationName('BACnetObjectType', type)} ${enumerationName('BACnetPropertyIdentifier', property)}`;
            try {
                if (octets) decode(record.IsArray || record.IsList ? listOf(datatype) : datatype, octets);
                else wrong.push(`${name} is missing`);
            } catch (error) {
                wrong.push(`${name}: ${String(error)}`);
            }
        }
        site.ask('readPropertyMultiple', [{ objectIdentifier, listOfPropertyReferences: [{ propertyIdentifier: ALL }] }]);
    }
    expect(wrong).toEqual([]);
    expect(judge(site.answers).flat()).toEqual([]);
});
