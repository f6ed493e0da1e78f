/*
 * Drives one Group through a Site, by its functions and by requests of a peer, and checks the
 * values read, the refusals and the lists that the callback gets. The steps build on each other:
 * each accepted edit changes the members that the next one starts from. Taking the saved lists out
 * with splice leaves each check with only what has come since the one before.
 */
import { expect, it } from 'vitest';
import { encode } from '../../Codec/Type';
import { judge } from '../../testing/Judge';
import { readAccessSpecification } from '../../Types/Properties';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const MEMBERS = 53;
const PRESENT_VALUE = 85;
const ALL = 8;

it('a Group reads its members, which peers change by object', () => {
    // There is no object 2,9 here, which one of the refusals below relies on.
    const site = new Site({ '2,1': { 85: 21.5, 77: 'Room' }, '2,2': { 85: 3 } });
    const saved: unknown[] = [];
    const { functions } = site;
    const objectIdentifier = { type: 11, instance: 1 };
    const member = (type: number, instance: number, ...properties: number[]) =>
        encode(readAccessSpecification, {
            objectIdentifier: { type, instance },
            listOfPropertyReferences: properties.map(propertyIdentifier => ({ propertyIdentifier })),
        });
    // Encoded members are simply put end to end; the list has no separators.
    const edit = (service: 'addListElement' | 'removeListElement', ...members: Uint8Array[]) =>
        site.ask(service, { objectIdentifier, propertyIdentifier: MEMBERS, listOfElements: Buffer.concat(members) });
    const value = () => site.ask('readProperty', { objectIdentifier, propertyIdentifier: PRESENT_VALUE });

    // 8 and 9 are addListElement and removeListElement, which the edits below need.
    for (const service of [8, 9]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    // Keeps only the last argument, the list itself.
    functions.RegisterCallbackListChanged((...values: unknown[]) => saved.push(values.at(-1)));
    functions.AddObject(DEVICE_INSTANCE, 11, 1);
    // Two properties of one object in a row make a single member, as the first list saved below
    // shows.
    for (const property of [PRESENT_VALUE, 77]) functions.AddGroupMember(DEVICE_INSTANCE, 1, 2, 1, property, false, 0);
    functions.SetPropertyWritable(DEVICE_INSTANCE, 11, 1, MEMBERS, true);
    expect(value()).toMatch(/21\.5.*Room/);

    const first = { objectType: 2, objectInstance: 1, properties: [{ propertyIdentifier: 85 }, { propertyIdentifier: 77 }] };
    const second = { objectType: 2, objectInstance: 2, properties: [{ propertyIdentifier: 85 }] };
    expect(edit('addListElement', member(2, 2, PRESENT_VALUE))).toBe('SimpleAck');
    expect(saved.splice(0)).toEqual([[first, second]]);
    expect(edit('addListElement', member(2, 9, PRESENT_VALUE))).toMatch(/valueOutOfRange/);
    // The Group's own present value can't be a member.
    expect(edit('addListElement', member(11, 1, PRESENT_VALUE))).toMatch(/valueOutOfRange/);
    // 4194303 is the wildcard instance; 4194304 in the next check is one more than a property
    // number can be.
    expect(edit('addListElement', member(8, 4194303, 77))).toMatch(/valueOutOfRange/);
    expect(edit('addListElement', member(2, 2, 4194304))).toMatch(/valueOutOfRange/);
    // Two members are there already, so 63 more would make 65, one over the limit.
    expect(edit('addListElement', ...Array.from({ length: 63 }, (_, at) => member(2, 1, 1000 + at)))).toMatch(/noSpaceToAdd/);
    // Names no property: removal goes by the object, so both properties of 2,1 go at once.
    expect(edit('removeListElement', member(2, 1))).toBe('SimpleAck');
    expect(saved.splice(0)).toEqual([[second]]);

    // All of a Group is all but the value that is being read.
    expect(edit('addListElement', member(11, 1, ALL))).toBe('SimpleAck');
    // The 3 comes from object 2,2, and the rest from the Group's own properties without its
    // present value.
    expect(value()).toMatch(/3.*listOfGroupMembers/i);
    expect(judge(site.answers).flat()).toEqual([]);
});
