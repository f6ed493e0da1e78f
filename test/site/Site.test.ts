/*
 * Plays sites and checks what a client gets back from them. One test runs on real loopback sockets
 * and the real clock; the others call `visit`, which opens the site on a `MemoryWire` under fake
 * timers and returns a function that sends one confirmed request and puts the segments of its
 * answer together. The tests share `site`: each sets it, looks into its devices directly beside
 * the wire traffic, and leaves the closing to `afterEach`.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { BACnetObjectsProperties } from '../../src/Enumerations/ObjectProperties';
import { decode, encode, type Type } from '../../src/Platform/BACnetStack/Codec/Type';
import { decodeFrame } from '../../src/Platform/BACnetStack/DecodeFrame';
import type { ApduHeader } from '../../src/Platform/BACnetStack/Frame/Apdu';
import { readFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import { confirmedServices } from '../../src/Platform/BACnetStack/Messages/Services';
import { frameWith } from '../../src/Platform/BACnetStack/testing/Frames';
import { Needs } from '../Machine';
import { Campus, EveryType, MemoryWire, objectId, propertyNumber, Site, SmallBuilding, Tagged, UdpWire } from '.';
import type { DeviceDescription, DeviceTraits } from '.';
import type { ConfirmedName, RequestOf } from './Service';

const GLOBAL_WHO_IS = Tagged.Raw('810b000c 0120ffff00ff 1008');
const all = (id: string) => [
    { objectIdentifier: objectId(id), listOfPropertyReferences: [{ propertyIdentifier: propertyNumber('all') }] },
];
let site: Site;

// The site closes while the fake clock is still in place, since its pending timers must be cleared
// by the clock that made them.
afterEach(() => {
    site.close();
    vi.useRealTimers();
});

/** A client as small as can be: it acknowledges every segment, and waits ten seconds for each answer. */
async function visit(descriptions: DeviceDescription[]) {
    // Comes before the site is made, so that the timers of its devices run on the fake clock too.
    vi.useFakeTimers();
    const wire = new MemoryWire();
    site = await new Site(descriptions).open(wire);
    let parts = new Map<number, Uint8Array>();
    let last: ApduHeader | undefined;
    const outlet = wire.join((frame, from) => {
        const { apdu, body } = readFrame(0, frame)!;
        last = apdu;
        const segment = apdu?.kind === 'complexAck' ? apdu.segment : undefined;
        // Takes the next segment in order or a repeat of an earlier one, and drops one that leaves
        // a gap: with 0 and 1 held, 3 is ignored and the acknowledgement names 1 again. An
        // unsegmented answer counts as segment 0.
        if ((segment?.sequenceNumber ?? 0) <= parts.size) parts.set(segment?.sequenceNumber ?? 0, body!.rest());
        // The window of 1 makes the device wait for an acknowledgement after each segment. The
        // invoke ID is the one that each request below uses.
        const ack = { invokeId: 1, negative: false, server: false, sequenceNumber: parts.size - 1, windowSize: 1 };
        if (segment) outlet.send(frameWith({ kind: 'segmentAck', ...ack }, new Uint8Array()).octets, from);
    });
    return async <Name extends ConfirmedName>(instance: number, name: Name, request: RequestOf<Name>) => {
        const codec: { choice: number; request: Type<unknown> } = confirmedServices[name];
        const header = { invokeId: 1, service: codec.choice, segmentedResponseAccepted: true, maxSegments: 7, maxApdu: 5 };
        // The listener above writes to these same variables, so they are emptied before the
        // request goes out; otherwise segments of the previous answer would mix with the new one.
        [parts, last] = [new Map(), undefined];
        outlet.send(
            frameWith({ kind: 'confirmedRequest', ...header }, encode(codec.request, request)).octets,
            site.device(instance).address,
        );
        // Advancing the clock also fires the device's own timers, so a lost segment can be
        // repeated within the wait.
        await vi.advanceTimersByTimeAsync(10_000);
        // The cast undoes TypeScript's narrowing of `last` to undefined, as it does not see the
        // listener's assignment. The map keeps insertion order, which is sequence order because
        // gaps are refused.
        return { kind: (last as ApduHeader | undefined)?.kind, body: Buffer.concat([...parts.values()]) };
    };
}

describe('the played site', () => {
    it('answers a Who-Is on real sockets, from behind its router too', async () => {
        Needs('loopback network with broadcasts');
        const wire = await UdpWire.onLoopback();
        site = await new Site(SmallBuilding()).open(wire);
        const networks: (number | undefined)[] = [];
        // A device directly on the wire sends no source network, so it is counted as undefined;
        // one behind the router brings its network number.
        const ear = await wire.hearBroadcasts(frame => {
            const { npdu, apdu } = readFrame(0, frame)!;
            if (apdu?.kind === 'unconfirmedRequest' && apdu.service === 0) networks.push(npdu?.source?.network);
        });
        const mouth = await wire.open('127.47.0.2:0', () => undefined);
        mouth.send(GLOBAL_WHO_IS, wire.broadcast);
        // Real sockets answer in their own time, so the count is polled for up to ten seconds.
        await vi.waitFor(() => expect(networks).toHaveLength(7), 10_000);
        expect(networks.filter(network => network === 2001)).toHaveLength(3);
        expect(site.asked('whoIs', 2101)).toHaveLength(1);
        for (const outlet of [ear, mouth]) outlet.close();
    });

    // Undefined means that no answer comes at all. A `maxApdu` of 50 leaves 45 octets for each
    // segment, so the answer arrives in pieces, some of them lost. At 206 without segmentation a
    // body over 203 octets cannot be sent, which ends in an abort.
    it.each<[Partial<DeviceTraits>, string | undefined]>([
        [{}, 'complexAck'],
        [{ maxApdu: 50, loseEvery: 4 }, 'complexAck'],
        [{ maxApdu: 206, segmentation: 'no-segmentation' }, 'abort'],
        [{ without: ['readPropertyMultiple'] }, 'reject'],
        [{ refusesAll: true }, 'error'],
        [{ silent: true }, undefined],
    ])('answers ALL as a device with %j does', async (traits, expected) => {
        const ask = await visit(Campus({ devices: 1, ...traits }));
        const { kind, body } = await ask(100_000, 'readPropertyMultiple', all('analog-input 50'));
        expect(kind).toBe(expected);
        if (kind === 'complexAck')
            expect(decode(confirmedServices.readPropertyMultiple.ack, body)[0]?.listOfResults).toHaveLength(30);
    });

    it('commands by priority, and refuses what a device refuses', async () => {
        const ask = await visit(SmallBuilding());
        // Pairs the kind of answer with the value that the object then holds, read from the site
        // and not over the wire.
        const write = async (id: string, propertyValue: Uint8Array, priority?: number) => {
            const request = { objectIdentifier: objectId(id), propertyIdentifier: 85, propertyValue, priority };
            const { kind } = await ask(1001, 'writeProperty', request);
            return [kind, site.device(1001).object(id).get('present-value')];
        };
        // The 50 at priority 8 hides the 60 written without a priority. Null at 8 uncovers the 60,
        // and Null without a priority removes that too, so the value falls back to 35.
        expect(await write('analog-output 1', Tagged.Real(50), 8)).toEqual(['simpleAck', 50]);
        expect(await write('analog-output 1', Tagged.Real(60))).toEqual(['simpleAck', 50]);
        expect(await write('analog-output 1', Tagged.Null, 8)).toEqual(['simpleAck', 60]);
        expect(await write('analog-output 1', Tagged.Null)).toEqual(['simpleAck', 35]);
        // A refused write must leave the value alone, so each line expects the old one beside the
        // error.
        expect(await write('analog-output 1', Tagged.Real(101))).toEqual(['error', 35]);
        expect(await write('analog-output 1', Tagged.Unsigned(1))).toEqual(['error', 35]);
        expect(await write('analog-input 2', Tagged.Real(1))).toEqual(['error', 22.5]);
    });

    it('has every property of every standard type, in a form that the decoder reads', async () => {
        const ask = await visit([EveryType()]);
        for (const [type, records] of Object.entries(BACnetObjectsProperties)) {
            const id = `${type} ${type === 'device' ? 9000 : 1}`;
            // The object may hold more than the table lists, but must not lack a listed property.
            expect(site.device(9000).object(id).properties, type).toEqual(
                expect.arrayContaining(Object.keys(records).map(propertyNumber)),
            );
            const { kind, body } = await ask(9000, 'readPropertyMultiple', all(id));
            expect(kind, type).toBe('complexAck');
            // The body was joined from segments, so it is wrapped as one unsegmented answer for
            // the decoder to read in a single call.
            const tree = JSON.stringify(decodeFrame(frameWith({ kind: 'complexAck', invokeId: 1, service: 14 }, body).octets, 0));
            expect(tree, type).toContain('ReadResult');
            expect(tree, type).not.toContain('UnknownAPDU');
        }
    });
});
