/*
 * Runs complete stacks against each other on a simulated wire and checks how one stack serves a
 * router device together with the devices on its virtual network. `host` joins a stack to the
 * wire, and `site` puts the virtual network behind one of two such stacks and lets a second pass.
 * After that, `heardBy` empties a node's record, acts, runs the wire and hands back what arrived,
 * which `found` turns into comparable text. The wire's records of sent and received frames grow
 * until a test empties them, so a test that counts frames has to clear them first.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { decode } from '../Codec/Type';
import { readFrame } from '../Frame/Frame';
import { unconfirmedServices } from '../Messages/Services';
import { CreateBACnetStack, encodeReadPropertyArrays, encodeWritePropertyArrays, type BACnetStack } from '../index';
import { outline, treeOf } from '../testing/Frames';
import { tsharkDecode } from '../testing/Tshark';
import { HUB, Wire, type Node, type WireFrame } from '../testing/Wire';
import { HostedTable } from './testing/HostedTable';

/**
 * In the raw frames below this is 0384, since 3 * 256 + 132 = 900. A change here has to be carried
 * into those hex strings as well.
 */
const NETWORK = 900;
const OURS = 99;
const PEER = 77;
const NONE = Buffer.alloc(0);
/** The shortest and the longest address on the virtual network among them. */
const VIRTUAL: Record<number, string> = { 5: '05', 256: '0100', 4194302: '3ffffe' };
const [ANALOG_VALUE, PRESENT_VALUE, REAL] = [2, 85, 4];
const [READ_PROPERTY, READ_PROPERTY_MULTIPLE, WRITE_PROPERTY] = [12, 14, 15];
/**
 * Spread into requests as a template: callers override single fields or add the priority and the
 * value. The array index of -1 stands for the property as a whole.
 */
const value = { objectType: ANALOG_VALUE, objectInstance: 1, propertyIdentifier: PRESENT_VALUE, propertyArrayIndex: -1 };

const at = (host: string) => Buffer.from([...host.split('.').map(Number), 0xba, 0xc0]);

/** A layer with its own device on BACnet/IP. */
function host(wire: Wire, address: string, device: number) {
    const stack = CreateBACnetStack();
    const link = wire.join(stack, at(address));
    const port = { 400: [...at(address).subarray(0, 4)], 411: [255, 255, 255, 0], 412: 47808 };
    // The keys name an object but no device, so this one entry serves the analog value of
    // whichever device is asked. The alarm tests lean on the value 1 lying below their low limit
    // of 10.
    const table = new HostedTable({ '56,56': port, [`${ANALOG_VALUE},1`]: { [PRESENT_VALUE]: 1 } }, stack);
    stack.AddDevice(device);
    stack.SetServiceEnabled(device, 14, true);
    stack.AddNetworkPortObject(device, 56, 5, 2, 0, 0, 4194303);
    return { stack, link, table, wire };
}

/**
 * Needs `AddVirtualNetwork` to have been called on the stack, as the first expectation fails
 * without a network to join. The object and its writable value are the same for each device, so
 * that only the address tells them apart.
 */
function addVirtualDevice(stack: BACnetStack, device: number): void {
    expect(stack.AddDeviceToVirtualNetwork(device, NETWORK)).toBe(true);
    for (const service of [14, 15, 17]) stack.SetServiceEnabled(device, service, true);
    stack.AddObject(device, ANALOG_VALUE, 1);
    stack.SetPropertyWritable(device, ANALOG_VALUE, 1, PRESENT_VALUE, true);
}

/** Our device with three behind it, and a peer whose broadcasts reach us in the way that the case tells. */
function site(as: 'a plain node' | 'a foreign device' | 'a BBMD' = 'a plain node') {
    // A plain peer shares the 10.1.0 subnet with us. In the other two cases it sits in 10.2.0, and
    // its broadcasts cross only through the registration of one side as a foreign device with the
    // other.
    const wire = new Wire();
    const ours = host(wire, '10.1.0.2', OURS);
    const peer = host(wire, as === 'a plain node' ? '10.1.0.7' : '10.2.0.7', PEER);
    ours.link.virtualNetwork = NETWORK;
    // Who registers with whom turns around with the case: with 'a BBMD' the peer registers with
    // us, with 'a foreign device' we register with the peer.
    const [bbmd, foreign] = as === 'a BBMD' ? [ours, peer] : [peer, ours];
    if (as !== 'a plain node') {
        expect(bbmd.stack.SetBBMD(as === 'a BBMD' ? OURS : PEER, 56)).toBe(true);
        foreign.stack.SendRegisterForeignDevice(56, 600, bbmd.link.address, 6);
    }
    // The network has to come before its devices, because `AddDeviceToVirtualNetwork` refuses a
    // network that the stack doesn't have yet. The integer keys of `VIRTUAL` come in ascending
    // order, so the devices are added as 5, 256, 4194302.
    expect(ours.stack.AddVirtualNetwork(OURS, NETWORK, 60)).toBe(true);
    for (const device of Object.keys(VIRTUAL)) addVirtualDevice(ours.stack, Number(device));
    wire.run(1);

    /** The frames that `act` brings to a node. */
    const heardBy = (node: Node, act: () => unknown): WireFrame[] => {
        // Empties the array in place, since the node keeps writing to the same one. The copy
        // returned below stays as it is when a later call empties the array again.
        node.received.length = 0;
        // Only an outright false counts as a refusal. An act that returns nothing or an invoke id
        // of 0 passes.
        expect(act()).not.toBe(false);
        wire.run(1);
        return [...node.received];
    };
    return { wire, ours, peer, heardBy };
}

/** Each I-Am as "device@network/address". */
function found(frames: readonly WireFrame[]): string[] {
    // Frames that aren't an I-Am are dropped, so callers may pass in all the traffic of a node. A
    // device at a link's own address sends no source network and shows as a bare "99", while one
    // behind it shows as "256@900/0100".
    const { choice, request } = unconfirmedServices.iAm;
    return frames.flatMap(({ octets }) => {
        const { npdu, apdu, body } = readFrame(0, octets)!;
        if (apdu?.kind !== 'unconfirmedRequest' || apdu.service !== choice) return [];
        const source = npdu?.source && `@${npdu.source.network}/${Buffer.from(npdu.source.address).toString('hex')}`;
        return [`${decode(request, body!.rest()).iAmDeviceIdentifier.instance}${source ?? ''}`];
    });
}
const virtualOnes = Object.entries(VIRTUAL).map(([device, mac]) => `${device}@${NETWORK}/${mac}`);
/**
 * Network 65535 addresses everybody, 900 the virtual network alone, and 0 stays on the local
 * network.
 */
const whoIs = ({ stack }: ReturnType<typeof host>, network = 65535) => stack.SendWhoIs(NONE, 0, 56, true, network, NONE, 0);

/** A device by the arguments that name it. */
const behind = (device: number) => {
    // The frame goes to our link address, and the network and the MAC within it pick the device.
    // Device 256 gives the two octets 01 00, so the length passed on is 2.
    const mac = Buffer.from(VIRTUAL[device]!, 'hex');
    return [at('10.1.0.2'), 6, 56, NETWORK, mac, mac.length] as const;
};
function write({ stack }: ReturnType<typeof host>, device: number): number {
    const { count, buffer } = encodeWritePropertyArrays([{ ...value, priority: 0, datatype: REAL, value: '21.5' }]);
    // The call writes the invoke id into this octet. Starting from 255 lets a returned 0 show that
    // the call has really filled it in.
    const id = Buffer.of(255);
    expect(stack.SendWriteProperty(id, WRITE_PROPERTY, ...behind(device), count, buffer, buffer.length)).toBe(true);
    return id[0]!;
}

describe.each(['a plain node', 'a foreign device', 'a BBMD'] as const)('devices behind %s', as => {
    it('are found by their router, by everybody and on their network, but not on ours', () => {
        const { ours, peer, heardBy } = site(as);
        const { stack, link } = peer;
        const routers = heardBy(link, () => stack.SendWhoIsRouterToNetwork(NETWORK, true, NONE, 0, 56, true, 0, NONE, 0));
        // The last three octets are the message type 01 and the network 0384. A list with one
        // entry also shows that the router answers once and no device behind it answers too.
        expect(routers.map(({ octets }) => octets.subarray(-3).toString('hex'))).toEqual(['010384']);
        // Sorted on both sides because the order among the answers to a global Who-Is isn't part
        // of the promise. The calls for network 900 are compared unsorted and so do fix the order
        // in which the devices were added.
        expect(found(heardBy(link, () => whoIs(peer))).sort()).toEqual([...virtualOnes, `${OURS}`].sort());
        expect(found(heardBy(link, () => whoIs(peer, NETWORK)))).toEqual(virtualOnes);
        expect(found(heardBy(link, () => whoIs(peer, 0)))).toEqual([`${OURS}`]);

        // When we ask, our own devices have to answer us as well as the peer, so a broadcast must
        // be handed to the asking stack itself besides going out on the wire.
        const everybody = [...virtualOnes, `${OURS}`, `${PEER}`];
        expect(found(heardBy(ours.link, () => whoIs(ours))).sort()).toEqual(everybody.sort());
        expect(found(heardBy(ours.link, () => whoIs(ours, NETWORK)))).toEqual(virtualOnes);
        expect(found(heardBy(link, () => ours.stack.SendIAm(256, NONE, 0, 56, true, 65535, NONE, 0)))).toEqual([
            `256@${NETWORK}/0100`,
        ]);
        // An independent decoder reads the frames that both sides sent, which catches a mistake
        // that our encoder and decoder would share.
        const judgements = tsharkDecode([...ours.link.sent, ...peer.link.sent].map(({ octets }) => ({ networkType: 0, octets })));
        expect(judgements.flatMap(({ complaints }) => complaints)).toEqual([]);
    });

    it('each carry out the same request under the same invoke id, for a peer and for us', () => {
        const { ours, peer, heardBy } = site(as);
        for (const [asker, id] of [
            [peer, 0],
            [ours, 0],
        ] as const) {
            // The table is shared by both rounds, so the writes of the first asker have to go
            // before those of the second are compared.
            ours.table.written.length = 0;
            // Both requests are under way before the wire runs, and both carry invoke id 0.
            // Replies and duplicates can therefore be told apart only by the device's address
            // along with the id.
            const replies = heardBy(asker.link, () => expect([write(asker, 5), write(asker, 256)]).toEqual([id, id]));
            expect(ours.table.written.map(({ device }) => device)).toEqual([5, 256]);
            const sources = replies.map(({ octets }) => readFrame(0, octets)!).filter(({ apdu }) => apdu?.kind === 'simpleAck');
            expect(sources.map(({ npdu }) => Buffer.from(npdu!.source!.address).toString('hex'))).toEqual(['05', '0100']);
        }
    });
});

it('shows the network in the port of our device and in the one port of each device behind it', () => {
    // One request asks for all properties of a port, so a single property that can't be read would
    // show up as a PropertyAccessError in the outline.
    const { peer, heardBy } = site();
    const ALL = 8;
    const portOf = (instance: number, ...target: readonly [Uint8Array, number, number, number, Uint8Array, number]) => {
        const every = { objectType: 56, objectInstance: instance, propertyIdentifier: ALL, propertyArrayIndex: -1 };
        const { count, buffer } = encodeReadPropertyArrays([every]);
        const [reply] = heardBy(peer.link, () =>
            peer.stack.SendReadProperty(Buffer.alloc(1), READ_PROPERTY_MULTIPLE, ...target, count, buffer, buffer.length),
        );
        return outline(treeOf({ networkType: 0, octets: reply!.octets }));
    };
    // Port 60 is read at our own device, with network 0 and no MAC, and port 4194303 at device 256
    // behind it.
    const shown = [portOf(60, at('10.1.0.2'), 6, 56, 0, NONE, 0), portOf(4194303, ...behind(256))];
    for (const port of shown) {
        expect(port).toContain('networkNumber,PropertyValue:{UnsignedInteger:900}');
        expect(port).not.toContain('PropertyAccessError');
    }
    // The MAC is the instance itself in as few octets as it needs: 256 is 01 00.
    expect(shown[1]).toContain('macAddress,PropertyValue:{OctetString:0x0100}');
});

it('takes segments for the device that accepts them, and for no other', () => {
    const { ours, peer, wire } = site();
    // Only device 5 gets segmentation, so the setting must be kept for each device and not for the
    // stack.
    ours.stack.SetSegmentationEnabled(5, 2, 32, 5000, 16, 16, 64, true);
    ours.link.sent.length = 0;
    for (const device of [5, 256]) {
        const mac = VIRTUAL[device]!;
        // `mac` is hex text, so two digits make one octet. Device 5 gives 01 24 03 84 01 05 ff,
        // device 256 the same with a length of 02 and the address 01 00.
        const npdu = `01240384${mac.length === 2 ? '01' : '02'}${mac}ff`;
        const octets = Buffer.from(`810a0000${npdu}0c050700040faa`, 'hex');
        // The link header counts the whole frame, itself included: 4 + 7 + 7 = 18 octets for
        // device 5 and 19 for device 256.
        octets.writeUInt16BE(octets.length, 2);
        wire.inject(ours.link, octets, peer.link.address);
        wire.run(0);
    }
    // The order follows the two injections: 5 acknowledges its first segment, 256 aborts the
    // transaction.
    expect(ours.link.sent.map(({ octets }) => readFrame(0, octets)!.apdu!.kind)).toEqual(['segmentAck', 'abort']);
});

it('silences, renumbers and removes one device without a change for the others', () => {
    const { ours, peer, heardBy } = site();
    const { stack } = ours;
    const all = () => found(heardBy(peer.link, () => whoIs(peer)));
    // Without consent from this callback the test couldn't rely on device 5 being silenced by the
    // peer's request.
    stack.RegisterCallbackDeviceCommunicationControl(() => true);
    heardBy(peer.link, () => peer.stack.SendDeviceCommunicationControl(Buffer.alloc(1), 1, false, 0, NONE, 0, ...behind(5), 0));
    // Device 5, the first of the list, is gone from the answers, though the router in front of it
    // and its neighbours still speak.
    expect(all()).toEqual([`${OURS}`, ...virtualOnes.slice(1)]);
    expect([stack.UpdateDeviceInstance(OURS, 98), stack.UpdateDeviceInstance(256, 257)]).toEqual([true, true]);
    // A new instance brings a new address: 257 is 01 01. Our own device keeps the link's address,
    // so it changes only its number.
    expect(all().sort()).toEqual([`257@${NETWORK}/0101`, virtualOnes[2], '98'].sort());
    // The router can't be taken away from in front of its devices, while a device behind it can.
    expect([stack.RemoveDevice(98), stack.RemoveDevice(4194302)]).toEqual([false, true]);
    expect(all().sort()).toEqual([`257@${NETWORK}/0101`, '98'].sort());
    // Nobody lives at the address 01 00 any more, so the write must not reach the renumbered
    // device or any other.
    heardBy(peer.link, () => write(peer, 256));
    expect(ours.table.written).toEqual([]);
});

// The last column is the link address that requests go to. On MS/TP that is our own node, on
// BACnet/SC it is the hub, even when we ask ourselves.
it.each([
    ['MS/TP', 58, Buffer.of(5), Buffer.of(6), Buffer.of(5)],
    ['BACnet/SC', 57, Buffer.from('010101010101', 'hex'), Buffer.from('020202020202', 'hex'), HUB],
] as const)('serves the devices over %s too, to a peer and to us', (_link, port, address, peerAddress, connection) => {
    const wire = new Wire();
    const [ours, peer] = [CreateBACnetStack(), CreateBACnetStack()];
    const [link, peerLink] = [wire.join(ours, address, port), wire.join(peer, peerAddress, port)];
    link.virtualNetwork = NETWORK;
    ours.AddDevice(OURS);
    ours.AddVirtualNetwork(OURS, NETWORK, 60);
    addVirtualDevice(ours, 256);
    // Instance 4194303 of the device type is the wildcard by which a device is asked for its own
    // identifier, so the answer has to name the real instance.
    const { count, buffer } = encodeReadPropertyArrays([
        { ...value, objectType: 8, objectInstance: 4194303, propertyIdentifier: 75 },
    ]);
    const target = [connection, connection.length, port, NETWORK, Buffer.of(1, 0), 2] as const;
    for (const [stack, node] of [
        [ours, link],
        [peer, peerLink],
    ] as const) {
        // Asked twice, so that a path that works only for the first request, or only once
        // something has been learned from it, is noticed.
        for (let times = 0; times < 2; times++) {
            stack.SendReadProperty(Buffer.alloc(1), READ_PROPERTY, ...target, count, buffer, buffer.length);
            wire.run(1);
        }
        // The tag c4 is followed by the identifier of device 256: type 8 shifted left by 22 bits
        // is 02000000, and adding 256 makes 02000100.
        const answers = node.received.filter(({ octets }) => octets.toString('hex').includes('c402000100'));
        expect(answers).toHaveLength(2);
    }
    // No router is asked for on the way to our own network.
    expect(link.sent.filter(({ octets }) => octets.toString('hex').endsWith('000384'))).toEqual([]);
});

it('answers for many devices one after the other: no more comes back to us at a time than the link keeps', () => {
    const { ours, peer } = site();
    const { stack, link } = ours;
    // Instances 1000 to 1299 make 300 devices. With the three of the site and our own that is the
    // 304 expected below.
    for (let device = 1000; device < 1300; device++) addVirtualDevice(stack, device);
    link.sent.length = link.received.length = 0;
    whoIs(ours);
    let most = 0;
    // Frames sent but not yet received are counted after each tick. If all the answers were queued
    // at once, this difference would climb towards 304.
    while (stack.Tick()) most = Math.max(most, link.sent.length - link.received.length);
    expect(most).toBeLessThan(5);
    expect(found(link.received)).toHaveLength(304);

    whoIs(peer);
    // Moves the clock by hand instead of calling `run`, so that the loop below can look at the
    // stack between two ticks.
    peer.wire.time += 1;
    // Each turn compares the count with the one from before that tick, so one tick may send one
    // answer at the most.
    for (let sent = link.sent.length; stack.Tick(); sent = link.sent.length) expect(link.sent.length - sent).toBeLessThan(2);
});

it('routes as far as the hops go, and tells a sender that it leads to no other network', () => {
    const { ours, peer, wire } = site();
    // Puts a network header in front of one fixed request to device 5 and returns the six octets
    // after the 4-octet link header of each reply. Spaces in the argument are only for reading.
    const answer = (npdu: string) => {
        ours.link.sent.length = 0;
        const octets = Buffer.from(`810a0000${npdu}0205010c0c0200000519`.replaceAll(' ', '') + '4b', 'hex');
        octets.writeUInt16BE(octets.length, 2);
        wire.inject(ours.link, octets, peer.link.address);
        wire.run(0.1);
        return ours.link.sent.map(frame => frame.octets.toString('hex', 4, 10));
    };
    // The last octet is the hop count: with 2 the request still reaches device 5, with 1 it ends
    // at the router. In the reply, 0384 01 05 is the source.
    expect(answer('0124 0384 01 05 02')).toEqual(['010803840105']);
    expect(answer('0124 0384 01 05 01')).toEqual([]);
    // Network 7 is unknown here, so the router itself rejects the message and names 0007. An
    // unknown address on its own network, as in the next case, meets with silence.
    expect(answer('0124 0007 01 05 ff')).toEqual(['018003010007']);
    expect(answer('0124 0384 01 06 ff')).toEqual([]);
});

it('shows its routing table to who asks, but lets none write it', () => {
    const { peer, heardBy } = site();
    const ask = (count: number) => {
        // A count of 0 only asks for the table. With 1, the fill makes an entry for network 0101,
        // which is 257, on port 1 without port information.
        const [networks, ports, lengths] = [Buffer.alloc(count * 2, 1), Buffer.alloc(count, 1), Buffer.alloc(count)];
        const replies = heardBy(peer.link, () =>
            peer.stack.SendInitializeRoutingTable(
                networks,
                ports,
                lengths,
                NONE,
                0,
                count,
                at('10.1.0.2'),
                6,
                56,
                false,
                0,
                NONE,
                0,
            ),
        );
        return replies.map(({ octets }) => octets.toString('hex', 4));
    };
    // The reply to the question holds one entry, 0384 on port 1 with no further information. The
    // attempt to write gets no reply.
    expect([ask(0), ask(1)]).toEqual([['0180070103840100'], []]);
});

it('takes any frame for the network without harm', () => {
    const { ours, peer, wire } = site();
    // Starting from well-formed frames lets the altered ones get past the first checks and into
    // the deeper parts of the routing code.
    const sound = [
        '0124038401 05ff 0205010c0c0200000519 4b',
        '0120038400ff1008',
        '0128ffff00038401051008ff',
        '0180000384',
        '01800103840005',
    ];
    const frames = sound.map(npdu => Buffer.from(npdu.replaceAll(' ', ''), 'hex'));
    const alteration = fc.tuple(fc.nat(), fc.nat(255));
    fc.assert(
        fc.property(fc.constantFrom(...frames), fc.array(alteration, { maxLength: 4 }), fc.nat(40), (npdu, altered, length) => {
            // A length of 0 falls back to the whole frame, so at least one octet follows the link
            // header and the modulo below never divides by zero.
            const octets = Buffer.concat([Buffer.of(0x81, 0x0a, 0, 0), npdu.subarray(0, length || npdu.length)]);
            octets.writeUInt16BE(octets.length, 2);
            // The four octets of the link header are spared, for a broken one could keep the frame
            // from reaching the network layer. `at` is a position here and hides the helper of
            // that name.
            for (const [at, octet] of altered) octets[4 + (at % (octets.length - 4))] = octet;
            wire.inject(ours.link, octets, peer.link.address);
            wire.run(0);
        }),
        { numRuns: 3000 },
    );
    // An empty log shows that nothing was thrown on the way. The Who-Is after it shows that all
    // four devices still answer; only the last four frames count, since the peer has received
    // other replies before.
    expect(ours.link.log).toEqual([]);
    whoIs(peer);
    wire.run(1);
    expect(found(peer.link.received.slice(-4)).sort()).toEqual([...virtualOnes, `${OURS}`].sort());
});

it('brings alarms from one device to another, though a router on the site leads to a network of the same number', () => {
    const { ours, peer, wire } = site();
    const { stack, link } = ours;
    // Comes from the peer and claims that it leads to network 900. If this were learned as a
    // route, the alarm for device 256 would leave for the peer.
    const iAmRouter = Buffer.from('810b0009018001' + '0384', 'hex');
    wire.inject(link, iAmRouter, peer.link.address);
    wire.run(0);
    stack.AddNotificationClassObject(5, 1, 3, 3, 3, false, false, false);
    // From 00:00:00.00 to 23:59:59.99, for process 9, confirmed and for each kind of transition.
    const always = [127, 0, 0, 0, 0, 23, 59, 59, 99, 9, true, true, true, true] as const;
    expect(stack.AddRecipientToNotificationClass(5, 1, ...always, true, 256, false, 0, NONE, 0)).toBe(true);
    expect(stack.SetServiceEnabled(256, 2, true)).toBe(true);
    stack.SetAlarmsAndEventsForObjectEnabled(5, ANALOG_VALUE, 1, 1, 0, true, true, true, true, true);
    // The value 1 lies below the low limit of 10, so the object goes into alarm once it is
    // evaluated.
    stack.SetIntrinsicOutOfRangeAlgorithm(5, ANALOG_VALUE, 1, 10, 100, 1, true, true, 0, false, 0, true);
    stack.UpdateValue(5, ANALOG_VALUE, 1, PRESENT_VALUE);
    link.sent.length = 0;
    wire.run(1);
    // The third entry tells whether the frame went to our own link address, which is the way from
    // one hosted device to another.
    const between = link.sent.map(({ octets, destination }) => {
        const { apdu, npdu } = readFrame(0, octets)!;
        return [apdu!.kind, Buffer.from(npdu!.source!.address).toString('hex'), destination.equals(link.address)];
    });
    expect(between).toEqual([
        ['confirmedRequest', '05', true],
        ['simpleAck', '0100', true],
    ]);
});

it('refuses what the virtual network has no place for', () => {
    const { stack } = site().ours;
    const alone = CreateBACnetStack();
    alone.AddDevice(OURS);
    // The first case passes undefined while no network exists, so comparing the two values alone
    // would find them equal. The others cover numbers out of range, a device that isn't the
    // router, a second network, instances already taken and a second device at the link.
    expect([
        alone.AddDeviceToVirtualNetwork(5, undefined as unknown as number),
        alone.AddVirtualNetwork(OURS, 0, 60),
        alone.AddVirtualNetwork(OURS, 65535, 60),
        alone.AddVirtualNetwork(5, NETWORK, 60),
        stack.AddVirtualNetwork(OURS, 901, 61),
        stack.AddDeviceToVirtualNetwork(6, 901),
        stack.AddDeviceToVirtualNetwork(5, NETWORK),
        stack.AddDeviceToVirtualNetwork(4194303, NETWORK),
        stack.AddDevice(6),
        stack.UpdateDeviceInstance(5, 256),
    ]).toEqual(Array(10).fill(false));
});

it.each(['a plain node', 'a foreign device', 'a BBMD'] as const)(
    'an alarm behind %s reaches each recipient by its instance',
    as => {
        const { ours, peer, wire } = site(as);
        const { stack } = ours;
        const recipients = [OURS, 256, PEER];
        for (const device of [5, ...recipients]) {
            for (const service of [2, 26, 29]) (device === PEER ? peer.stack : stack).SetServiceEnabled(device, service, true);
        }
        const always = [127, 0, 0, 0, 0, 23, 59, 59, 99] as const;
        stack.AddNotificationClassObject(5, 1, 10, 20, 30, false, false, false);
        for (const device of recipients) {
            // Our own device is told without confirmation and the other two with it, so both kinds
            // of notification take this path.
            const isConfirmed = device !== OURS;
            const recipient = [true, device, false, 0, NONE, 0] as const;
            expect(stack.AddRecipientToNotificationClass(5, 1, ...always, 1, isConfirmed, true, true, true, ...recipient)).toBe(
                true,
            );
        }
        ours.link.received.length = 0;
        peer.link.received.length = 0;
        stack.SetAlarmsAndEventsForObjectEnabled(5, ANALOG_VALUE, 1, 1, 0, true, true, true, true, true);
        stack.SetIntrinsicOutOfRangeAlgorithm(5, ANALOG_VALUE, 1, 10, 20, 0, true, true, 0, false, 0, true);
        // Fifteen seconds leave room for finding the recipients and for repetitions, so a
        // notification sent twice would show as an extra entry.
        wire.run(15);
        const notified = ({ received }: Node) =>
            received.flatMap(({ octets }) => {
                const { npdu, apdu } = readFrame(0, octets)!;
                if (apdu?.kind !== 'unconfirmedRequest' && apdu?.kind !== 'confirmedRequest') return [];
                const { source, destination } = npdu!;
                const [from, to] = [source, destination].map(each => each && Buffer.from(each.address).toString('hex'));
                // The two kinds have different service numbers, 2 when confirmed and 3 when not. A
                // frame without a destination network is meant for the device at the link itself
                // and shows as "ours".
                return apdu.service === (apdu.kind === 'confirmedRequest' ? 2 : 3) ? [`${from} > ${to ?? 'ours'}`] : [];
            });
        expect(notified(ours.link)).toEqual(['05 > ours', '05 > 0100']);
        expect(notified(peer.link)).toEqual(['05 > ours']);
    },
);

it.each([
    ['has lost its number to another', false, []],
    ["doesn't know yet whether its number is free", null, ['05 by address', '05 by instance']],
] as const)("a device that %s holds up nobody else's alarms", (_why, voice, later) => {
    const { ours, peer, wire } = site();
    const { stack } = ours;
    stack.SetServiceEnabled(256, 26, true);
    // Until this is set, device 5 gets false or null from the callback below. Afterwards a null
    // turns into true, while a false stays false.
    let isDecided = false;
    // The peer hasn't been heard yet: whoever is in alarm first looks for it.
    stack.RegisterCallbackMaySpeak((device: number) => (device === 5 && !isDecided ? voice : device !== 5 || voice !== false));
    const always = [127, 0, 0, 0, 0, 23, 59, 59, 99] as const;
    for (const device of [5, 256]) {
        stack.AddNotificationClassObject(device, 1, 10, 20, 30, false, false, false);
        // Process 1 names the recipient by address and process 2 by instance. That number is how
        // `told` later sees which way a notification took.
        const add = (processId: number, ...recipient: [boolean, number, boolean, number, Buffer, number]) =>
            stack.AddRecipientToNotificationClass(device, 1, ...always, processId, false, true, true, true, ...recipient);
        expect([add(1, false, 0, true, 0, at('10.1.0.7'), 6), add(2, true, PEER, false, 0, NONE, 0)]).toEqual([true, true]);
        stack.SetAlarmsAndEventsForObjectEnabled(device, ANALOG_VALUE, 1, 1, 0, true, true, true, true, true);
        stack.SetIntrinsicOutOfRangeAlgorithm(device, ANALOG_VALUE, 1, 10, 20, 0, true, true, 0, false, 0, true);
    }
    const told = (seconds: number) => {
        peer.link.received.length = 0;
        wire.run(seconds);
        return peer.link.received.flatMap(({ octets }) => {
            const { npdu, apdu, body } = readFrame(0, octets)!;
            if (apdu?.kind !== 'unconfirmedRequest' || apdu.service !== 3) return [];
            const { processIdentifier } = decode(unconfirmedServices.unconfirmedEventNotification.request, body!.rest());
            const by = processIdentifier === 1 ? 'address' : 'instance';
            return [`${Buffer.from(npdu!.source!.address).toString('hex')} by ${by}`];
        });
    };
    // Device 5 was set up first and is held back, yet 256 tells both recipients within three
    // seconds.
    expect(told(3)).toEqual(['0100 by address', '0100 by instance']);
    isDecided = true;
    // What was withheld for an undecided number is sent once it is decided. For a number that was
    // lost nothing follows.
    expect(told(15)).toEqual(later);
});
