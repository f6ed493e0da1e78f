/*
 * Checks the engine from outside, by the frames it sends and the outcomes it reports, on a
 * simulated wire with its own passing of time. A test joins one or two stations or a segmenting
 * peer to the wire, sends through an engine or injects raw frames in hex, lets time run, then
 * compares what was sent, asked or told. Nothing is delivered until the wire runs, so the order of
 * `inject`, `run` and the checks matters, and so do the seconds, which are chosen around the
 * engine's timeouts.
 */
import fc from 'fast-check';
import { describe, expect, it, vi } from 'vitest';
import { HUB, Wire, type Faults, type Node } from '../testing/Wire';
import { SegmentingPeer } from '../testing/SegmentingPeer';
import { readFrame } from '../Frame/Frame';
import type { Address, Answer, HostedNode, HostedValues, IncomingConfirmedRequest, IncomingRequest } from './Contracts';
import { Engine } from './Engine';
import { engineFunctions } from './Functions';
import { MAX_SEGMENTED_REQUESTS } from './Responder';
import { MAX_ROUTES, Routes } from './Routes';

const octets = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');
const text = (value: Uint8Array) => Buffer.from(value).toString('hex');
const [here, there] = [octets('c0000201bac0'), octets('c0000202bac0')];
const none = new Uint8Array();
/**
 * Network 0 with an empty address means the node at the connection string itself, with no router
 * between.
 */
const toIp = (connection: Uint8Array): Address => ({ port: 56, connection, network: 0, address: none, broadcast: false });
/**
 * The engine needs only the broadcast address from here: it is where broadcasts over BACnet/IP go.
 */
const values: HostedValues = { iAm: () => undefined, value: () => undefined, ipBroadcast: () => octets('c00002ffbac0') };

/** An engine with a server that notes what it carries out. */
class Station {
    readonly engine = new Engine();
    readonly stack = engineFunctions(this.engine);
    readonly asked: IncomingConfirmedRequest[] = [];
    readonly told: IncomingRequest[] = [];
    answer: (request: IncomingConfirmedRequest) => Answer | undefined = () => ({ kind: 'simple' });
    private readonly node: HostedNode;

    constructor(accepted = true) {
        // Without segmentation the node takes no segmented message and announces none in its own
        // requests.
        const segmentation = accepted ? { maxSegments: 32, windowSize: 16, timeoutMs: 5000 } : undefined;
        this.node = { behind: undefined, segmentation };
        this.engine.attach({
            hosted: values,
            requests: {
                // Only frames without a named destination find the device; nothing is hosted
                // behind it on a virtual network.
                nodeAt: destination => (destination ? undefined : this.node),
                answer: (_node, request) => {
                    this.asked.push(request);
                    return this.answer(request);
                },
                // The push happens when `take` is called, not when the iterator is stepped. The
                // iterator then has one step, which does nothing more.
                take: request => [this.told.push(request)].values(),
                ignores: () => false,
                tick: () => false,
                leaveNetwork: () => {},
            },
        });
    }

    start(to: Address, service: number, body: Uint8Array, done: (outcome: Answer | { kind: 'timeout' }) => void) {
        return this.engine.startConfirmed(to, service, body, { sender: this.node }, done);
    }
}

/**
 * The asker is at `here` and the server at `there`; the nodes follow in the same order. A test
 * that injects frames as a peer often uses the other station's address as their source.
 */
function stations(wire: Wire): [Station, Station, Node, Node] {
    const [asker, server] = [new Station(), new Station()];
    return [asker, server, wire.join(asker.stack, here), wire.join(server.stack, there)];
}

const CREATE_OBJECT = 10;
const WRITE_PROPERTY = 15;
const harsh: Faults = { lost: 0.25, doubled: 0.25, reordered: 0.25, cut: 0.1 };

describe('confirmed requests', () => {
    it('end once, and are carried out once, on a wire that loses, doubles, reorders and cuts', () => {
        // The seeds are fixed, so a failure names one wire that can be run again alone.
        for (let seed = 1; seed <= 60; seed++) {
            const wire = new Wire(seed, harsh);
            const [asker, server] = stations(wire);
            const outcomes = new Map<number, string[]>();
            for (let number = 0; number < 40; number++) {
                const body = Uint8Array.of(number);
                outcomes.set(number, []);
                expect(
                    asker.start(toIp(there), CREATE_OBJECT, body, ({ kind }) => outcomes.get(number)!.push(kind)),
                ).toBeDefined();
                // Spreads the 40 requests over 12 seconds, so new ones mix with the repeats of
                // older ones.
                wire.run(0.3);
            }
            // A request is sent at most four times, 10 seconds apart, and given up after about 40.
            // After 60 seconds even the last one has its outcome.
            wire.run(60);
            for (const [number, kinds] of outcomes) {
                expect(kinds).toHaveLength(1);
                const times = server.asked.filter(({ body }) => body[0] === number).length;
                // A timeout may hide a request that was carried out and whose answer got lost, so
                // 0 and 1 are both right here. Only a simple answer proves that it was carried
                // out.
                expect(times).toBeLessThanOrEqual(1);
                if (kinds[0] === 'simple') expect(times).toBe(1);
            }
        }
    });

    it('go out once when the system sends them, under ids that are never open twice toward a peer', () => {
        const wire = new Wire();
        const [asker, server, askerNode] = stations(wire);
        // The server stays silent, so no reply frees an id.
        server.answer = () => undefined;
        const send = (address?: string) => {
            const to = toIp(there);
            return asker.engine.sendConfirmed(
                address ? { ...to, network: 5, address: octets(address) } : to,
                WRITE_PROPERTY,
                none,
            );
        };
        // An invoke id is one octet, so 256 requests use up 0 to 255 and the next one can't go
        // out.
        expect(Array.from({ length: 256 }, () => send())).toEqual(Array.from({ length: 256 }, (_, id) => id));
        expect(send()).toBeUndefined();
        // Devices behind a router count as peers of their own, though the connection string is the
        // same: 01 and 02 both start at 0, and the second request to 01 gets 1.
        expect([send('01'), send('02'), send('01')]).toEqual([0, 0, 1]);
        wire.run(24);
        // 256 to the node itself and 3 behind it. The refused one left no frame, and none was
        // repeated, because only the layer's own requests are.
        expect(askerNode.sent).toHaveLength(259);
        expect(send()).toBeUndefined();
        // Now 26 seconds have passed since the ids were taken. At 24 they were still held, now the
        // oldest may be used again.
        wire.run(2);
        askerNode.isDown = true;
        // Sending fails while the link is down, and both ids are given back. That is why the next
        // request gets 0 and not 2.
        expect([send(), send()]).toEqual([undefined, undefined]);
        askerNode.isDown = false;
        expect(send()).toBe(0);
        server.answer = () => ({ kind: 'simple' });
        expect(send()).toBe(1);
    });

    it('take the ids of a device that has left many unanswered in turn, not those that it has just answered', () => {
        const wire = new Wire();
        const [asker, server, askerNode] = stations(wire);
        server.answer = () => undefined;
        const send = () => asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none);
        for (let count = 0; count < 256; count++) send();
        wire.run(26);
        expect([send(), send()]).toEqual([0, 1]);
        // A Simple-ACK for invoke id 0 and service 15, as if from the server. It frees 0, but the
        // ids go on with 2 and 3: a late reply to the earlier use of 0 could otherwise end a new
        // request.
        wire.inject(askerNode, octets('810a0009 0100 20 00 0f'), there);
        wire.run(1);
        expect([send(), send()]).toEqual([2, 3]);
    });

    it('keep the id that they are repeated under, however many others the device leaves unanswered', () => {
        const wire = new Wire();
        const [asker, server, node] = stations(wire);
        server.answer = () => undefined;
        // Takes id 0, and the 255 sends of the system take 1 to 255, so the peer has no id left.
        asker.start(toIp(there), CREATE_OBJECT, none, () => undefined);
        for (let count = 0; count < 255; count++) asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none);
        wire.run(26);
        // The repeats at 10 and 20 seconds renewed id 0, so the oldest id that may be taken is 1,
        // although 0 was given out first.
        expect(asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none)).toBe(1);
        wire.run(5);
        // The request and its three repeats, the last after 30 seconds. The body is empty, so the
        // last octet of a frame is the service.
        expect(node.sent.filter(({ octets: frame }) => frame.at(-1) === CREATE_OBJECT)).toHaveLength(4);
    });

    it('leave its id to one that a busy device is still at work on, while those of the others go round', () => {
        const wire = new Wire();
        const [asker, server] = stations(wire);
        const send = () => asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none);
        server.answer = () => undefined;
        expect(send()).toBe(0);
        // Lets the first request reach the silent server before it begins to answer; id 0 stays
        // open from here on.
        wire.run(1);
        server.answer = () => ({ kind: 'simple' });
        const ids = Array.from({ length: 600 }, () => {
            wire.run(0.1);
            return send();
        });
        // `ids[0]` is 1, so `ids[254]` is 255 and the next is 1 again: the round skips the open 0.
        // It does so for the whole 60 seconds, long after an unanswered id could be taken if no
        // other were free.
        expect(ids.slice(253, 257)).toEqual([254, 255, 1, 2]);
        expect(ids).not.toContain(0);
    });

    it.each<[Answer, string]>([
        [{ kind: 'simple' }, '20000f'],
        [{ kind: 'complex', body: octets('aabb') }, '30000faabb'],
        [{ kind: 'error', body: octets('91029128') }, '50000f91029128'],
        [{ kind: 'reject', reason: 9 }, '600009'],
        [{ kind: 'abort', reason: 4 }, '710004'],
    ])('are answered by %o', (answer, expected) => {
        const wire = new Wire();
        const [asker, server, , serverNode] = stations(wire);
        server.answer = () => answer;
        asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none);
        wire.run(1);
        // The first 6 octets are the BVLL header of 4 and the NPDU of 2. Then come the type, the
        // invoke id 0 and the service or the reason; in 71 the low bit says that the server
        // aborts.
        expect(serverNode.sent.map(frame => text(frame.octets.subarray(6)))).toEqual([expected]);
    });

    it('tell how long an answer may be, to the link’s limit', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        // The code is the low half of the second APDU octet: 0 stands for 50 octets, 3 for 480, 5
        // for 1476. 15 is no defined size and gets the limit of the link.
        for (const code of ['00', '03', '05', '0f']) wire.inject(node, octets(`810a000a 0104 00${code} 07 0c`), here);
        wire.run(1);
        expect(server.asked.map(({ maxApdu }) => maxApdu)).toEqual([50, 480, 1476, 1476]);
    });

    it('may be tried again at once after a refusal, under the same id too', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        const write = octets('810a000b 0104 0005 07 0f aa');
        // Two answers for three equal frames. Had the server been asked a third time, it would
        // have found the list empty and stayed silent, so the third reply must be the kept one.
        const answers: Answer[] = [{ kind: 'error', body: octets('91029128') }, { kind: 'simple' }];
        server.answer = () => answers.shift();
        for (let times = 0; times < 3; times++) wire.inject(node, write, here);
        wire.run(1);
        expect(server.asked).toHaveLength(2);
        expect(node.sent.map(frame => text(frame.octets.subarray(6)))).toEqual(['50070f91029128', '20070f', '20070f']);
    });

    it('write a value again for a tool that uses one id for everything, but not for a doubled frame', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        // The frames arrive at 0, 1, 5, 6 and 9 seconds. Those that follow one second after
        // another count as doubled, those after 4 and 3 seconds as new requests.
        const times = [0, 1, 4, 1, 3].map(seconds => {
            wire.run(seconds);
            wire.inject(node, octets('810a000b 0104 0005 01 0f aa'), here);
            wire.run(0);
            return server.asked.length;
        });
        expect(times).toEqual([1, 1, 2, 2, 3]);
        // The doubled frames are answered too, as the sender may have missed the first reply.
        expect(node.sent).toHaveLength(5);
    });

    it('write another value under the same id at once', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        // Same invoke id and service, but another body, so the second is no repeat even without
        // any time between.
        for (const value of ['aa', 'bb']) wire.inject(node, octets(`810a000b 0104 0005 01 0f ${value}`), here);
        wire.run(0);
        expect(server.asked.map(({ body }) => text(body))).toEqual(['aa', 'bb']);
    });

    it('are carried out anew once the peer’s invoke ids have gone round', () => {
        const wire = new Wire();
        const [asker, server] = stations(wire);
        // The ids go round after 256 requests, so the last 44 look exactly like earlier ones,
        // about 26 seconds old. The server must not take them for repeats.
        for (let times = 0; times < 300; times++) {
            asker.engine.sendConfirmed(toIp(there), CREATE_OBJECT, Uint8Array.of(1));
            wire.run(0.1);
        }
        expect(server.asked).toHaveLength(300);
    });

    it('are not ended by a reply of another service', () => {
        const wire = new Wire();
        const [asker, server, node] = stations(wire);
        server.answer = () => undefined;
        const kinds: string[] = [];
        asker.start(toIp(there), WRITE_PROPERTY, none, ({ kind }) => kinds.push(kind));
        // A Simple-ACK with the right invoke id 0, but for service 10 while 15 is open. It is
        // dropped, and the request goes on waiting for its own reply.
        wire.inject(node, octets('810a0009 0100 20 00 0a'), there);
        wire.run(1);
        expect(kinds).toEqual([]);
        wire.inject(node, octets('810a0009 0100 20 00 0f'), there);
        wire.run(1);
        expect(kinds).toEqual(['simple']);
    });

    it('are forgotten five minutes after they stayed without a reply', () => {
        const wire = new Wire();
        const [asker, server] = stations(wire);
        server.answer = () => undefined;
        // The sends come at 0, 299 and 600 seconds. The second still continues the count with 1;
        // the third comes 301 seconds after it, when the peer is forgotten, and starts at 0.
        const ids = [0, 299, 301].map(seconds => {
            wire.run(seconds);
            return asker.engine.sendConfirmed(toIp(there), WRITE_PROPERTY, none);
        });
        expect(ids).toEqual([0, 1, 0]);
    });

    it('are repeated in time under a flood of frames', () => {
        const station = new Station();
        const { engine, stack } = station;
        const wire = new Wire();
        const node = wire.join(stack, here);
        station.start(toIp(there), WRITE_PROPERTY, none, () => undefined);
        for (let frames = 0; frames < 100; frames++) wire.inject(node, octets('810a0008 0100 1008'), there);
        // Moves the clock past the timeout of 10 seconds while the 100 frames are still waiting.
        // Three ticks can't work through them all, so the repeat must not wait for an empty queue.
        vi.spyOn(engine.links, 'elapsed').mockReturnValue(engine.elapsed() + 11);
        for (let ticks = 0; ticks < 3; ticks++) stack.Tick();
        // The request and one repeat. The clock stands still after the leap, so the next one isn't
        // due.
        expect(node.sent).toHaveLength(2);
    });

    it('are over with an odd reply too, which the system has read as far as it can be', () => {
        const wire = new Wire();
        const [asker, server, askerNode] = stations(wire);
        server.answer = () => ({ kind: 'complex', body: octets('0c0000') });
        asker.engine.sendConfirmed(toIp(there), 12, none);
        wire.run(1);
        // Only the request itself: an answer that makes no sense as ReadProperty data is neither
        // aborted nor asked for again.
        expect(askerNode.sent).toHaveLength(1);
    });
});

describe('segments', () => {
    // 251 is prime, so the pattern doesn't line up with pieces of 100 octets, and a lost, doubled
    // or misplaced piece changes the result.
    const message = (length: number) => Uint8Array.from({ length }, (_, at) => at % 251);

    it('are put together, and their sender hears it, whatever the wire does to them', () => {
        for (let seed = 1; seed <= 60; seed++) {
            const wire = new Wire(seed, { lost: 0.1, doubled: 0.2, reordered: 0.2 });
            const station = new Station();
            // Lengths from 8 octets (seed 31) to 2911 (seed 30), so short messages are covered as
            // well as long ones.
            const body = message(1 + ((seed * 97) % 3000));
            const peer = new SegmentingPeer(body, 100, 1 + (seed % 8));
            wire.join(station.stack, here);
            wire.join(peer, there);
            const outcomes: (Answer | { kind: 'timeout' })[] = [];
            // Tests both directions at once: the peer answers this request in segments, and below
            // sends a segmented request of its own with the same body.
            station.start(toIp(there), 14, none, outcome => outcomes.push(outcome));
            peer.request(here, 9, WRITE_PROPERTY, body);
            wire.run(200);
            expect(outcomes).toEqual([{ kind: 'complex', body }]);
            expect(station.asked.map(request => request.body)).toEqual([body]);
            // The peer's view: both its answer and its request were acknowledged to the end.
            expect(peer.transfers.map(({ outcome }) => outcome)).toEqual(['sent', 'sent']);
        }
    });

    it('never mix two requests with one invoke id', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        // 0x0c more follow, 0x08 the last; then segments, octets, invoke id, sequence number, window, service.
        for (const segment of ['0c05 07 00 04 0f aa', '0c05 07 00 04 0f bb', '0c05 07 01 04 0f cc', '0805 07 02 04 0f dd']) {
            wire.inject(node, octets(`810a000d 0104 ${segment}`), here);
        }
        wire.run(1);
        expect(server.asked.map(({ body }) => text(body))).toEqual(['bbccdd']);
    });

    it('are refused where no device accepts them, where they are too many, and where too many peers send them', () => {
        const wire = new Wire();
        const [deaf, listening] = [new Station(false), new Station()];
        const peer = new SegmentingPeer(message(5000), 100, 4);
        wire.join(deaf.stack, here);
        const node = wire.join(listening.stack, there);
        const peerAddress = octets('c0000203bac0');
        wire.join(peer, peerAddress);
        // Needs segments, which the first station doesn't accept: it aborts as the server, with
        // reason 4, segmentation not supported.
        peer.request(here, 1, WRITE_PROPERTY, message(300));
        // Here the station is the client, and the answer of 5000 octets exceeds the segments it
        // accepts. It aborts with reason 1, buffer overflow.
        listening.start(toIp(peerAddress), 14, none, () => undefined);
        wire.run(10);
        expect(peer.answers).toEqual([
            { kind: 'abort', server: true, invokeId: 1, reason: 4 },
            { kind: 'abort', server: false, invokeId: 0, reason: 1 },
        ]);

        const first = octets('810a000c 0104 0c05 01 00 04 0f');
        // One host more than may have a segmented request open. The first segments say that more
        // follow, so none is completed and gives its place back.
        for (let host = 0; host <= MAX_SEGMENTED_REQUESTS; host++)
            wire.inject(node, first, Uint8Array.of(10, 0, 0, host, 0xba, 0xc0));
        // Drops what was sent above, so that only the replies to these hosts are counted.
        node.sent.length = 0;
        wire.run(1);
        const [last] = node.sent.slice(-1);
        expect(node.sent).toHaveLength(MAX_SEGMENTED_REQUESTS + 1);
        // The earlier hosts take up all places; the last one gets an Abort with reason 9, out of
        // resources, not silence.
        expect(readFrame(0, last!.octets)!.apdu).toEqual({ kind: 'abort', server: true, invokeId: 1, reason: 9 });
    });
});

describe('links', () => {
    // A row holds what differs from the base address, then the expected frame and connection
    // string. On BACnet/IP 0a is a unicast and 0b a broadcast, chosen by the connection string
    // too: the third row doesn't set `broadcast`. MS/TP has no link header here, and on BACnet/SC
    // the hub is the target while the header names the node.
    it.each<[string, Partial<Address>, string, string]>([
        ['one node of BACnet/IP', {}, '810a0008 0100 1008', 'c0000202bac0'],
        ['all of BACnet/IP', { broadcast: true }, '810b0008 0100 1008', 'c00002ffbac0'],
        ['the broadcast address of BACnet/IP', { connection: octets('c00002ffbac0') }, '810b0008 0100 1008', 'c00002ffbac0'],
        ['every network', { broadcast: true, network: 65535 }, '810b000c 0120 ffff00 ff 1008', 'c00002ffbac0'],
        ['a node behind a router', { network: 5, address: octets('07') }, '810a000d 0120 000501 07 ff 1008', 'c0000202bac0'],
        ['one node of MS/TP', { port: 58, connection: octets('05') }, '0100 1008', '05'],
        ['all of a network behind MS/TP', { port: 58, network: 5, broadcast: true }, '0120 000500 ff 1008', 'ff'],
        ['one node of BACnet/SC', { port: 57, address: octets('aabbccddeeff') }, '01040001 aabbccddeeff 0100 1008', text(HUB)],
        ['all of BACnet/SC', { port: 57, broadcast: true }, '01040001 ffffffffffff 0100 1008', text(HUB)],
    ])('carry a request to %s', (_name, to, frame, connection) => {
        const { engine, stack } = new Station();
        const sent: string[][] = [];
        stack.RegisterCallbackSendMessage((octetsSent: Buffer, length: number, target: Buffer) => {
            sent.push([text(octetsSent), text(target)]);
            return length;
        });
        // On BACnet/SC the connection string is the hub's, on the other links a node's unless the
        // row replaces it.
        const base = to.port === 57 ? { ...toIp(HUB) } : toIp(there);
        expect(engine.sendUnconfirmed({ ...base, ...to }, 8, none)).toBe(true);
        expect(sent).toEqual([[frame.replaceAll(' ', ''), connection]]);
    });

    it('lead over BACnet/SC to a router once it has spoken, and ask for it before', () => {
        const wire = new Wire();
        const [asker, router] = [new Station(), new Station()];
        const node = wire.join(asker.stack, octets('010101010101'), 57);
        const routerNode = wire.join(router.stack, octets('020202020202'), 57);
        const behind: Address = { port: 57, connection: HUB, network: 5, address: octets('07'), broadcast: false };
        const destinations = () =>
            node.sent
                .splice(0)
                .map(frame => readFrame(2, frame.octets)!)
                .map(({ sc, npdu }) => [text(sc!.destination!), npdu!.messageType]);
        asker.engine.sendConfirmed(behind, 12, none);
        // With no known router the request goes to all nodes, and a search for the router of
        // network 5 follows it.
        expect(destinations()).toEqual([
            ['ffffffffffff', undefined],
            ['ffffffffffff', 0],
        ]);
        router.engine.sendNetworkMessage({ ...behind, network: 0, address: none, broadcast: true }, 'iAmRouterToNetwork', {
            networkNumbers: [4, 5],
        });
        wire.run(1);
        asker.engine.sendConfirmed(behind, 12, none);
        // The announcement for networks 4 and 5 came from 020202020202, so the request goes
        // straight there, without another search.
        expect(destinations()).toEqual([['020202020202', undefined]]);
        wire.run(1);
        // The two broadcasts and the direct request.
        expect(routerNode.received).toHaveLength(3);

        const routes = new Routes();
        // One route more than fit: the oldest, to network 1, makes room, and network 2 stays.
        for (let network = 1; network <= MAX_ROUTES + 1; network++) routes.learn(56, network, toIp(there));
        expect([routes.find(56, 1), routes.find(56, 2)]).toEqual([undefined, toIp(there)]);
    });

    it('lead over BACnet/IP to the router that spoke last, and to nobody by name once its network was left', () => {
        const wire = new Wire();
        const [us, router] = stations(wire);
        const router5 = () => {
            const { broadcast, connection } = us.engine.locate(56, 5, octets('07'));
            // A broadcast stands for an unknown router: `locate` still gives an address that can
            // reach the network.
            return broadcast ? 'unknown' : text(connection);
        };
        const announce = () => {
            const everybody = { ...toIp(there), broadcast: true };
            router.engine.sendNetworkMessage(everybody, 'iAmRouterToNetwork', { networkNumbers: [5] });
            wire.run(1);
        };
        announce();
        expect(router5()).toBe(text(there));
        us.stack.LeaveNetwork();
        // The router's address may belong to another node on the new network, so the route must be
        // learned again from a new announcement.
        expect(router5()).toBe('unknown');
        announce();
        expect(router5()).toBe(text(there));
    });

    it('name the sender that an answer reaches', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        const seen = (hex: string) => {
            wire.inject(node, octets(hex), here);
            wire.run(0);
            const from = server.told.pop()?.from;
            return from && [text(from.connection), from.network, text(from.address)];
        };
        expect(seen('810a0008 0100 1008')).toEqual([text(here), 0, '']);
        expect(seen('810b000c 0120 ffff00 ff 1008')).toEqual([text(here), 0, '']);
        // A forwarded broadcast names its original sender in the header, and the answer goes
        // there, not to the node that passed it on.
        expect(seen('8104000e c0000209bac0 0100 1008')).toEqual(['c0000209bac0', 0, '']);
        // The source in the NPDU is a node behind a router: the connection stays the router's,
        // while network 5 and address 07 name the node.
        expect(seen('810a000c 0108 000501 07 1008')).toEqual([text(here), 5, '07']);
        // Meant for network 5, where nothing of ours is.
        expect(seen('810a000c 0120 000500 ff 1008')).toBeUndefined();
        // The header claims 9 octets, but the frame has 8.
        expect(seen('810a0009 0100 1008')).toBeUndefined();
    });

    it('answer no confirmed request that came to several nodes at once', () => {
        const wire = new Wire();
        const [, server, , node] = stations(wire);
        // One way for a direct request, then three for a request to many: a link broadcast, a
        // global destination in a unicast frame, and a broadcast forwarded by a BBMD. An answer to
        // these would come from all nodes at once.
        const answered = ['810a000a 0104', '810b000a 0104', '810a000e 0124 ffff00 ff', '81040010 c0000209bac0 0104'].map(
            (headers, invokeId) => {
                // The position in the list is the invoke id, so none can pass for a repeat of
                // another.
                wire.inject(node, Buffer.concat([octets(headers), Uint8Array.of(0, 5, invokeId, 12)]), here);
                wire.run(0);
                return server.asked.splice(0).length > 0;
            },
        );
        expect(answered).toEqual([true, false, false, false]);
    });

    it('may send anything: a tick never throws, and work ends', () => {
        // Pure noise seldom gets past the link header. The other two kinds have correct headers
        // and lengths (6 and 11 octets before the random part), so the noise reaches the APDU
        // reader and the NPDU reader.
        const frame = fc.oneof(
            fc.uint8Array({ maxLength: 60 }),
            fc
                .uint8Array({ maxLength: 40 })
                .map(body => Buffer.concat([octets('810a'), Uint8Array.of(0, body.length + 6), octets('0100'), body])),
            fc
                .uint8Array({ maxLength: 40 })
                .map(body => Buffer.concat([octets('8104'), Uint8Array.of(0, body.length + 11), here, octets('01'), body])),
        );
        fc.assert(
            fc.property(fc.array(frame, { maxLength: 30 }), frames => {
                const wire = new Wire();
                const [asker, , node] = stations(wire);
                // Leaves a request open under id 0, so that random replies can also hit the code
                // that ends requests.
                asker.start(toIp(there), 14, none, () => undefined);
                for (const each of frames) wire.inject(node, each, there);
                wire.run(1);
                expect(node.log).toEqual([]);
            }),
            { numRuns: 2000 },
        );
    });

    it('may fail in every callback', () => {
        const { stack, engine } = new Station();
        const log: string[] = [];
        const fail = () => {
            throw new Error('link down');
        };
        stack.RegisterCallbackDebugLog((line: string) => log.push(line));
        for (const register of ['SendMessage', 'RecvMessage', 'SystemTime'] as const) stack[`RegisterCallback${register}`](fail);
        // Three rounds, but the log below holds one line for a callback: a failure that goes on is
        // reported once and doesn't flood the log.
        for (let times = 0; times < 3; times++) {
            expect(stack.Tick()).toBe(false);
            expect(engine.sendUnconfirmed(toIp(there), 8, none)).toBe(false);
        }
        const failed = ['system time', 'receive', 'send'].map(name => `The ${name} callback failed: Error: link down`);
        expect(log.sort()).toEqual(failed.sort());
        // Now the log callback fails as well, and even that must not escape from the tick.
        stack.RegisterCallbackDebugLog(fail);
        expect(stack.Tick()).toBe(false);
    });
});
