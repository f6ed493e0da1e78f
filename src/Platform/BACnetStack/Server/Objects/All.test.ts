/*
 * Exercises the object types of heldTypes through a Site, which offers the system's calls, a
 * peer's requests and direct reads of property values. The first test reads what new objects list,
 * the second lets a peer write whole, partial and damaged values, and the third throws arbitrary
 * arguments at the building calls. The last two keep one site for all their random runs, so state
 * builds up and each run compares with a snapshot taken just before it.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { enumerationName, propertyRecord } from '../../../../Enumerations/Lookup';
import { listOf } from '../../Codec/Constructed';
import { decode } from '../../Codec/Type';
import { propertyCases } from '../../testing/PropertyCases';
import { judge } from '../../testing/Judge';
import { datatypeOf } from '../../Types/PropertyTypes';
import { DEVICE_INSTANCE, Site } from '../testing/Site';
import { heldTypes } from './All';

const ALL = 8;
/** Of a log: ReadRange alone reads it. */
const LOG_BUFFER = 131;

/** The octets of each list and value that peers may write to a held object. */
const writable = propertyCases.filter(({ objectType, property }) =>
    ['6/23', '11/53', '15/102', '17/32', '17/38', '17/123'].includes(`${objectType}/${property}`),
);

it('every property that a new held object lists can be read, with the datatype of the standard', () => {
    const site = new Site();
    site.functions.SetServiceEnabled(DEVICE_INSTANCE, 14, true);
    // Failures are gathered by name and compared at the end, so that one run shows every property
    // that is missing or doesn't decode.
    const wrong: string[] = [];
    for (const type of heldTypes.keys()) {
        const objectIdentifier = { type, instance: 1 };
        expect(site.functions.AddObject(DEVICE_INSTANCE, type, 1)).toBe(true);
        const list = site.hosted.value(DEVICE_INSTANCE, type, 1, 371)!;
        // The value of property 371 is itself decoded as a list of numbers, and these are the
        // properties to read next. An empty list would let the loop below pass without checking
        // anything, hence the expectation on its length.
        const properties = decode(listOf(datatypeOf(propertyRecord(type, 371)!)!), list) as number[];
        expect(properties.length).toBeGreaterThan(0);
        for (const property of properties) {
            if (property === LOG_BUFFER) continue;
            const record = propertyRecord(type, property)!;
            const datatype = datatypeOf(record)!;
            const octets = site.hosted.value(DEVICE_INSTANCE, type, 1, property);
            const name = `${enumerationName('BACnetObjectType', type)} ${enumerationName('BACnetPropertyIdentifier', property)}`;
            try {
                // Decoding is the check itself: it throws when the octets don't fit the datatype.
                // Arrays and lists are both decoded as a run of elements of that datatype.
                if (octets) decode(record.IsArray || record.IsList ? listOf(datatype) : datatype, octets);
                else wrong.push(`${name} is missing`);
            } catch (error) {
                wrong.push(`${name}: ${String(error)}`);
            }
        }
        // Asks for the same properties as a peer would; the answers collect in the site and are
        // judged together after the loop.
        site.ask('readPropertyMultiple', [{ objectIdentifier, listOfPropertyReferences: [{ propertyIdentifier: ALL }] }]);
    }
    expect(wrong).toEqual([]);
    expect(judge(site.answers).flat()).toEqual([]);
});

it('what a peer writes to a held list reads back as it was written, or nothing has changed', () => {
    const site = new Site();
    const { functions, hosted } = site;
    for (const service of [8, 9, 15]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    for (const { objectType, property } of writable) {
        // A type with several writable properties comes by more than once, so the result of adding
        // it again is not looked at.
        functions.AddObject(DEVICE_INSTANCE, objectType, 1);
        functions.SetPropertyEnabled(DEVICE_INSTANCE, objectType, 1, property, true);
        functions.SetPropertyWritable(DEVICE_INSTANCE, objectType, 1, property, true);
    }
    const saved: unknown[] = [];
    functions.RegisterCallbackListChanged((...values: unknown[]) => saved.push(values));
    const alteration = fc.tuple(fc.nat(), fc.nat(255));
    // Undefined addresses the whole property, a number one element of it. Indexes that the
    // property doesn't have are welcome, as a refusal is a valid outcome too.
    const index = fc.option(fc.nat(9), { nil: undefined, freq: 2 });
    const services = fc.constantFrom('writeProperty', 'addListElement', 'removeListElement');
    fc.assert(
        fc.property(
            fc.constantFrom(...writable),
            fc.array(alteration, { maxLength: 2 }),
            index,
            services,
            (target, altered, propertyArrayIndex, service) => {
                const { objectType, property: propertyIdentifier } = target;
                const octets = target.octets.slice();
                // The remainder keeps the position inside the value: 25 in a value of 10 octets
                // alters octet 5. Without alterations the value goes out as the standard case has
                // it.
                for (const [at, octet] of altered) octets[at % octets.length] = octet;
                const value = () => hosted.value(DEVICE_INSTANCE, objectType, 1, propertyIdentifier)!;
                const before = value();
                // The callback stays registered for all runs, so what earlier ones saved has to go
                // before this request is counted.
                saved.length = 0;
                const place = { objectIdentifier: { type: objectType, instance: 1 }, propertyIdentifier, propertyArrayIndex };
                const answer =
                    service === 'writeProperty'
                        ? site.ask(service, { ...place, propertyValue: octets })
                        : site.ask(service, { ...place, listOfElements: octets });
                // The system hears of a list exactly once for each acknowledged change, and not at
                // all for a refused one.
                expect(saved.length).toBe(answer === 'SimpleAck' ? 1 : 0);
                if (answer !== 'SimpleAck') expect(value()).toEqual(before);
                else if (service === 'writeProperty' && propertyArrayIndex === undefined)
                    expect(Buffer.from(value())).toEqual(Buffer.from(octets));
            },
        ),
        { numRuns: 1000 },
    );
    expect(site.device.log).toEqual([]);
});

it('calls that build held objects take anything for an argument: a refused one has changed nothing', () => {
    const site = new Site();
    const functions = site.functions as unknown as Record<string, (...values: unknown[]) => unknown>;
    // Takes the calls by the start of their names, so a new one that fits is covered without being
    // listed here. The lookahead drops those that go on with Device, VirtualNetwork,
    // ServiceEnabled or Property.
    const names = Object.keys(functions).filter(name =>
        /^(Add|Set|Insert)(?!Device|VirtualNetwork|ServiceEnabled|Property)/.test(name),
    );
    for (const type of heldTypes.keys()) site.functions.AddObject(DEVICE_INSTANCE, type, 1);
    // A snapshot of the same nine properties for every held type; a property that an object lacks
    // should stay just as absent after a refused call.
    const objects = () =>
        [...heldTypes.keys()].map(type =>
            [371, 85, 23, 53, 102, 54, 123, 38, 174].map(property => site.hosted.value(DEVICE_INSTANCE, type, 1, property)),
        );
    /** As the layer gives the calls to the system: what fails counts as refused. */
    const attempt = (call: () => unknown) => {
        try {
            return call();
        } catch {
            return false;
        }
    };
    // Plausible values outweigh the absurd ones six to one, so that a fair share of calls gets
    // past the first checks on its arguments.
    const argument = fc.oneof(
        { weight: 6, arbitrary: fc.constantFrom<unknown>(0, 1, 2, 4, 9, 85, 255, 2025, 4194303, true, false) },
        { weight: 1, arbitrary: fc.constantFrom<unknown>(undefined, null, NaN, -1, 1.5, 2 ** 32, Infinity, 'x', [], {}) },
    );
    fc.assert(
        fc.property(fc.constantFrom(...names), fc.array(argument, { minLength: 4, maxLength: 16 }), (name, values) => {
            const before = objects();
            const result = attempt(() => functions[name]!(DEVICE_INSTANCE, 1, ...values));
            // Some calls answer with a plain boolean, others with an object that carries success.
            // Either way a boolean must come out, and only false demands that the snapshot is
            // unchanged.
            const isDone = typeof result === 'object' ? (result as { success: boolean }).success : result;
            expect([name, typeof isDone]).toEqual([name, 'boolean']);
            if (!isDone) expect([name, objects()]).toEqual([name, before]);
            site.after(0.1);
        }),
        { numRuns: 500 },
    );
    expect(site.device.log).toEqual([]);
});
