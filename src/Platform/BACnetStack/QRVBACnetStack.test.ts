/*
 * Tests whole protocol layers through their public functions. Two of them talk over a simulated
 * wire that loses, doubles and reorders frames, with a seed for each round. Another is called with
 * random arguments to see that it keeps answering with the same kind of result, and a last one
 * describes itself. The device in the first test keeps its values in callbacks, so the test can
 * compare what was carried out with what the replies say.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { OBJECT_TYPE, PROPERTY } from '../../Enumerations/Identifiers';
import {
    BACnetDecodeType,
    CreateBACnetStack,
    encodeReadPropertyArrays,
    encodeWritePropertyArrays,
    type BACnetStack,
} from './index';
import { Wire, type Node } from './testing/Wire';

/**
 * Four octets of IPv4 address and two of port, high octet first: bac0 is 47808, the usual port of
 * BACnet/IP.
 */
const here = Buffer.from('c0000201bac0', 'hex');
const there = Buffer.from('c0000202bac0', 'hex');
const none = Buffer.alloc(0);
/**
 * The destination as the send functions take it: connection string, its count of 6, port, network
 * 0, and an empty address with its count of 0.
 */
const target = [there, 6, 56, 0, none, 0] as const;
const { ANALOG_VALUE } = OBJECT_TYPE;
const { PRESENT_VALUE } = PROPERTY;
const REAL = 4;

/** A device whose Analog Values hold what peers have written, with every write noted. */
function host(stack: BACnetStack, device: number, values: number): number[] {
    // Returned while still empty and filled by the callback later, so the test has to look at it
    // after the wire has run.
    const written: number[] = [];
    const stored = new Map<number, number>();
    stack.RegisterCallbackGetPropertyReal((_device: number, _type: number, instance: number, property: number, value: Buffer) => {
        if (property !== PRESENT_VALUE) return false;
        // An instance that was never written reads as 0, which the test expects to find as 0.0.
        value.writeFloatLE(stored.get(instance) ?? 0);
        return true;
    });
    stack.RegisterCallbackSetPropertyReal(
        (_device: number, _type: number, instance: number, _property: number, value: number) => {
            // The list keeps repeated writes, which the map would hide by storing the same value
            // again.
            written.push(value);
            stored.set(instance, value);
            return true;
        },
    );
    expect(stack.AddDevice(device)).toBe(true);
    // Service 15 is WriteProperty, the same number that the test passes when it sends a write.
    expect(stack.SetServiceEnabled(device, 15, true)).toBe(true);
    for (let instance = 0; instance < values; instance++) {
        stack.AddObject(device, ANALOG_VALUE, instance);
        stack.SetPropertyEnabled(device, ANALOG_VALUE, instance, PRESENT_VALUE, true);
        stack.SetPropertyWritable(device, ANALOG_VALUE, instance, PRESENT_VALUE, true);
    }
    return written;
}

function decoded(stack: BACnetStack, { received }: Node): string[] {
    return received.map(({ octets }) => {
        const area = Buffer.alloc(102400);
        // DecodeAs returns the length of its text, which marks where to stop in the much larger
        // area.
        return area.toString('utf8', 0, stack.DecodeAs(BACnetDecodeType.JSON, octets, octets.length, area, area.length, 0));
    });
}

describe('the protocol layer', () => {
    it('writes and reads back over a wire that loses, doubles and reorders: nothing is written twice, no reply is another’s', () => {
        // Each seed gets a new wire and two new stacks, so no request or stored value carries over
        // from one round to the next.
        for (let seed = 1; seed <= 10; seed++) {
            const wire = new Wire(seed, { lost: 0.2, doubled: 0.2, reordered: 0.2 });
            const [asker, device] = [CreateBACnetStack(), CreateBACnetStack()];
            const node = wire.join(asker, here);
            wire.join(device, there);
            const written = host(device, 7, 30);
            const requests = new Map<number, number>();
            for (let value = 0; value < 30; value++) {
                const element = {
                    objectType: ANALOG_VALUE,
                    objectInstance: value,
                    propertyIdentifier: PRESENT_VALUE,
                    propertyArrayIndex: -1,
                };
                // Instance 3 gets 3.5, so each value belongs to one request. Halves are exact in
                // single precision and come back unchanged.
                const write = encodeWritePropertyArrays([{ ...element, priority: 0, datatype: REAL, value: `${value}.5` }]);
                const id = Buffer.alloc(1);
                expect(asker.SendWriteProperty(id, 15, ...target, write.count, write.buffer, write.buffer.length)).toBe(true);
                wire.run(1);
                const read = encodeReadPropertyArrays([element]);
                expect(asker.SendReadProperty(id, 12, ...target, read.count, read.buffer, read.buffer.length)).toBe(true);
                // Both sends were given the same area, so by now it holds the invoke id of the
                // read, which is the one that its reply repeats.
                requests.set(id[0]!, value);
                wire.run(1);
            }
            // No two requests write the same value, so a smaller set would mean that a doubled or
            // repeated frame was carried out twice.
            expect(new Set(written).size).toBe(written.length);
            const replies = decoded(asker, node).filter(text => text.includes('"ReadPropertyAck"'));
            // Lost frames may leave reads unanswered, but without a minimum the loop below could
            // pass with nothing to check.
            expect(replies.length).toBeGreaterThan(5);
            for (const reply of replies) {
                const { ComplexAckPDU: ack } = JSON.parse(reply).BACnetPacket;
                // The invoke id leads back to the instance that was asked for. A reply matched to
                // the wrong request would name another object.
                const value = requests.get(Number(ack._originalInvokeId))!;
                expect(ack.ReadPropertyAck.ObjectIdentifier._objectInstance).toBe(String(value));
                // If the write to instance 3 was carried out, the reply must say 3.5, otherwise
                // the starting value.
                const expected = written.includes(value + 0.5) ? `${value}.5` : '0.0';
                expect(ack.ReadPropertyAck.PropertyValue.Real._text).toBe(expected);
            }
        }
    });

    it('answers every call with its kind of result, whatever the arguments', () => {
        const stack = CreateBACnetStack();
        const names = Object.keys(stack) as (keyof BACnetStack)[];
        expect(names.length).toBeGreaterThan(200);
        // A call without arguments sets the kind expected of each function. DecodeTree answers
        // null here, which counts as object, just as a tree does.
        const kinds = new Map(names.map(name => [name, typeof (stack[name] as () => unknown)()]));
        // Usable values such as a real connection string, small numbers and 56 are mixed in, so
        // that some calls can get past the first checks.
        const argument = fc.oneof(
            fc.boolean(),
            fc.nat(300),
            fc.double(),
            fc.integer(),
            fc.string({ maxLength: 8 }),
            fc.uint8Array({ maxLength: 40 }).map(octets => Buffer.from(octets)),
            fc.constantFrom(undefined, null, 56, 57, 58, 6, 0, there, none, {}, [], [{}], () => undefined),
        );
        // All runs share one stack, so what earlier calls changed is still there for later ones. A
        // call that throws fails the property too.
        fc.assert(
            fc.property(fc.constantFrom(...names), fc.array(argument, { maxLength: 42 }), (name, values) => {
                const result = (stack[name] as (...given: unknown[]) => unknown)(...values);
                expect(typeof result, name).toBe(kinds.get(name));
            }),
            { numRuns: 5000 },
        );
    });

    it('tells what it is', () => {
        const stack = CreateBACnetStack();
        const area = Buffer.alloc(65536);
        const document = area.toString('utf8', 0, stack.GetInfo(area, area.length));
        expect(document).toMatch(/^<stack protocolRevision="22" isTestToolBuild="true">/);
        expect(document).toContain('<capability name="readPropertyMultiple">true</capability>');
        // An area that is too small gives 0 instead of a text cut short.
        expect(stack.GetInfo(area, 100)).toBe(0);
    });
});
