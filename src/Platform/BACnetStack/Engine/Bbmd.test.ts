/*
 * Runs a whole stack on a simulated wire and checks it in three roles: a plain BACnet/IP node, a
 * BBMD, and a foreign device registered with one. A test injects frames as if from some host, lets
 * a little time pass, and compares short text lines that stand for the frames sent in reply. Time
 * moves only as the tests move the wire, so registrations, renewals and lapses can be followed to
 * the second. The state lies in the stack and its port table, and every test builds its own node.
 */
import { describe, expect, it } from 'vitest';
import { writeBvll } from '../Frame/Bvll';
import { CreateBACnetStack } from '../QRVBACnetStack';
import { HostedTable } from '../Server/testing/HostedTable';
import { tsharkDecode } from '../testing/Tshark';
import { Wire } from '../testing/Wire';
import type { Lapse } from './ForeignRegistration';

/**
 * Four octets of the host and two of the port: 0xbac0 is 47808, the port that the node's own table
 * gives.
 */
const at = (host: string) => Buffer.from([...host.split('.').map(Number), 0xba, 0xc0]);
const hostOf = (address: Uint8Array) => address.subarray(0, 4).join('.');
const [OWN, NEIGHBOUR, SUBNET, PEER, FAR_PEER, FOREIGN] = [
    '10.1.0.2',
    '10.1.0.7',
    '10.1.0.255',
    '10.2.0.2',
    '10.3.0.2',
    '10.9.0.9',
];
const DEVICE = 12;
const NONE = new Uint8Array();
/** A Who-Is that our device doesn't answer, and one that it does. */
const [WHO_IS_OTHER, WHO_IS] = [Buffer.from('0100100809011901', 'hex'), Buffer.from('01001008', 'hex')];

const register = (timeToLive: number) => writeBvll('registerForeignDevice', { timeToLive });
const result = (code: number) => writeBvll('result', { result: code });
const distribute = (npdu = WHO_IS_OTHER) => writeBvll('distributeBroadcastToNetwork', {}, npdu);
const forwarded = (origin: string, npdu = WHO_IS_OTHER) => writeBvll('forwardedNPDU', { originatingAddress: at(origin) }, npdu);

const FUNCTIONS: Record<number, string> = {
    0: 'result',
    3: 'BDT',
    4: 'forwarded',
    7: 'FDT',
    9: 'distribute',
    10: 'unicast',
    11: 'broadcast',
};

function node() {
    const stack = CreateBACnetStack();
    const wire = new Wire();
    const link = wire.join(stack, at(OWN));
    // The node's own address, mask and port as the stack reads them. Tests change entry 400 in
    // place to take the address away or to give the node another one.
    const port = { 400: [10, 1, 0, 2], 411: [255, 255, 255, 0], 412: 47808 };
    new HostedTable({ '56,56': port, [`8,${DEVICE}`]: { 120: 999 } }, stack);
    stack.AddDevice(DEVICE);
    stack.AddNetworkPortObject(DEVICE, 56, 5, 2, 0, 0, 4194303);

    /** One line for each frame that `act` makes the node send. */
    function sentBy(act: () => unknown): string[] {
        // The wire keeps all that was ever sent, so the count taken before the action marks where
        // its own frames begin. Each call also moves the time on by 0.1 seconds.
        const before = link.sent.length;
        act();
        wire.run(0.1);
        return link.sent.slice(before).map(({ octets, destination }) => {
            const name = FUNCTIONS[octets[1]!];
            // A forwarded frame shows the originating address, which starts at octet 4. Other
            // functions below 9 show everything after the four octets of the header as hex; 9 to
            // 11 show no content, and the filter drops the false.
            const content = name === 'forwarded' ? hostOf(octets.subarray(4)) : octets[1]! < 9 && octets.toString('hex', 4);
            return [name, content, 'to', hostOf(destination)].filter(Boolean).join(' ');
        });
    }
    return {
        stack,
        wire,
        link,
        port,
        hears: (frame: Uint8Array, from: string) => sentBy(() => wire.inject(link, frame, at(from))),
        broadcasts: () => sentBy(() => stack.SendWhoIs(NONE, 0, 56, true, 65535, NONE, 0)),
        registers: (timeToLive: number) => stack.SendRegisterForeignDevice(56, timeToLive, at(PEER), 6),
        // The mask is built by the same helper as an address, so the two port octets are cut off
        // again.
        addPeer: (host: string, mask = '255.255.255.255') => stack.AddBDTEntry(56, at(host), 6, at(mask).subarray(0, 4), 4),
    };
}

/** With two peers, one of them reached by a directed broadcast, and a foreign device. */
function bbmd() {
    // Our own entry goes in first, as index 0, with a mask of all ones: peers then send to us
    // directly, and we must repeat their broadcasts on the subnet. The mask of FAR_PEER turns its
    // address into the broadcast 10.3.0.255.
    const made = node();
    expect(made.stack.SetBBMD(DEVICE, 56)).toBe(true);
    made.addPeer(OWN);
    made.addPeer(PEER);
    made.addPeer(FAR_PEER, '255.255.255.0');
    expect(made.hears(register(60), FOREIGN)).toEqual([`result 0000 to ${FOREIGN}`]);
    return made;
}

const forwardedTo = (origin: string, ...hosts: string[]) => hosts.map(host => `forwarded ${origin} to ${host}`);

describe('a node that is no BBMD', () => {
    it('refuses each request with its own NAK, and answers no answer', () => {
        // The requests stand in the order of their result codes, so row 0 must give 0010 and row 5
        // must give 0060. The last one carries a Who-Is that our device would answer; the single
        // line expected shows that its content isn't handed on.
        const { hears } = node();
        const requests = [
            writeBvll('writeBroadcastDistributionTable', { entries: new Uint8Array(10) }),
            writeBvll('readBroadcastDistributionTable', {}),
            register(60),
            writeBvll('readForeignDeviceTable', {}),
            writeBvll('deleteForeignDeviceTableEntry', { foreignDeviceAddress: at(FOREIGN) }),
            distribute(WHO_IS),
        ];
        expect(requests.map(frame => hears(frame, PEER))).toEqual(requests.map((_, row) => [`result 00${row + 1}0 to ${PEER}`]));
        expect(
            [result(0x30), writeBvll('readForeignDeviceTableAck', { entries: NONE })].flatMap(frame => hears(frame, PEER)),
        ).toEqual([]);
    });

    it('becomes none for a device or port that it lacks, or without an address of its own', () => {
        const { stack, port } = node();
        expect([stack.SetBBMD(DEVICE + 1, 56), stack.SetBBMD(DEVICE, 58)]).toEqual([false, false]);
        // The port object is still there, but without a usable address the node couldn't recognise
        // its own frames.
        port[400] = [0, 0, 0, 0];
        expect(stack.SetBBMD(DEVICE, 56)).toBe(false);
    });
});

describe('a BBMD', () => {
    it('passes each broadcast on to those who have not had it, in frames that tshark accepts', () => {
        const { hears, broadcasts, link } = bbmd();
        // Where a broadcast goes besides our subnet: PEER at its own address, FAR_PEER through its
        // directed broadcast, and the foreign device directly. Our own table entry is left out.
        const others = [PEER, '10.3.0.255', FOREIGN];
        expect(hears(writeBvll('originalBroadcastNPDU', {}, WHO_IS_OTHER), NEIGHBOUR)).toEqual(forwardedTo(NEIGHBOUR, ...others));
        expect(broadcasts()).toEqual([`broadcast to ${SUBNET}`, ...forwardedTo(OWN, ...others)]);
        // What a peer forwards has already been sent to the other peers by that peer, so just the
        // subnet and the foreign device are left.
        expect(hears(forwarded('10.2.0.7'), PEER)).toEqual(forwardedTo('10.2.0.7', SUBNET, FOREIGN));
        // Its own device hears the foreign one too, and answers.
        expect(hears(distribute(WHO_IS), FOREIGN)).toEqual([
            ...forwardedTo(FOREIGN, SUBNET, PEER, '10.3.0.255'),
            `unicast to ${FOREIGN}`,
        ]);
        // Takes in everything that the node has sent so far, including the result for the
        // registration in the set-up.
        const judgements = tsharkDecode(link.sent.map(({ octets }) => ({ networkType: 0, octets })));
        expect(judgements.flatMap(({ complaints }) => complaints)).toEqual([]);
    });

    it('starts no storm: not by its own echo, a stranger, a directed broadcast, or a peer on its subnet or in both tables', () => {
        const { hears, addPeer } = bbmd();
        expect(hears(writeBvll('originalBroadcastNPDU', {}, WHO_IS_OTHER), OWN)).toEqual([]);
        // Carries a Who-Is that our device answers, so silence shows that an echo is neither
        // passed on nor handed to the device.
        expect(hears(forwarded(FOREIGN, WHO_IS), OWN)).toEqual([]);
        expect(hears(forwarded('10.8.0.7'), '10.8.0.2')).toEqual([]);
        expect(hears(distribute(WHO_IS), '10.8.0.2')).toEqual(['result 0060 to 10.8.0.2']);
        // NEIGHBOUR becomes a peer on our own subnet, and PEER now stands in both tables. The
        // frame from NEIGHBOUR has been heard on the subnet already, and PEER would hand its copy
        // back, so FOREIGN alone gets one.
        addPeer(NEIGHBOUR);
        hears(register(60), PEER);
        expect(hears(forwarded('10.2.0.7'), NEIGHBOUR)).toEqual(forwardedTo('10.2.0.7', FOREIGN));
        // Replaces the mask of our own entry. Peers now reach us by directed broadcast, so the
        // same frame that was repeated on the subnet before must not be repeated there again.
        addPeer(OWN, '255.255.255.0');
        expect(hears(forwarded('10.2.0.7'), PEER)).toEqual(forwardedTo('10.2.0.7', FOREIGN));
    });

    it('keeps a foreign device for its time and 30 seconds, or until it is deleted', () => {
        const { hears, wire, stack } = bbmd();
        const table = () => hears(writeBvll('readForeignDeviceTable', {}), PEER);
        // Registered for 60 seconds, the entry lasts 60 + 30 = 90. After 80 it shows 003c, the 60
        // asked for, and 000a, the 10 left; the tenths that pass with each frame vanish because
        // the rest is rounded up.
        wire.run(80);
        expect(table()).toEqual([`FDT 0a090009bac0003c000a to ${PEER}`]);
        wire.run(10);
        expect(table()).toEqual([`FDT to ${PEER}`]);

        // The second registration replaces the first instead of adding an entry, so index 1 is
        // empty and gives 0. What remains is 300 + 30 = 330 seconds.
        for (const timeToLive of [60, 300]) hears(register(timeToLive), FOREIGN);
        const [address, timeToLive, remaining] = [Buffer.alloc(6), Buffer.alloc(2), Buffer.alloc(2)];
        expect([0, 1].map(index => stack.GetFDTEntry(56, index, address, 6, timeToLive, remaining))).toEqual([6, 0]);
        // Read after both calls, so the call for the empty index must have left the buffers as
        // they were. The numbers are little-endian here, unlike those in the frames.
        expect([hostOf(address), timeToLive.readUInt16LE(), remaining.readUInt16LE()]).toEqual([FOREIGN, 300, 330]);
        const deletion = writeBvll('deleteForeignDeviceTableEntry', { foreignDeviceAddress: at(FOREIGN) });
        expect([...hears(deletion, PEER), ...hears(deletion, PEER)]).toEqual([
            `result 0000 to ${PEER}`,
            `result 0050 to ${PEER}`,
        ]);
    });

    it('takes no more foreign devices than fit one answer', () => {
        const { hears } = bbmd();
        // FOREIGN already holds one of the 149 places, so hosts 0 to 147 fill the table and host
        // 148 is refused. The calls take about 15 seconds in all, too short for any entry to run
        // out.
        const answers = Array.from({ length: 149 }, (_, host) => hears(register(600), `10.7.0.${host}`)[0]);
        expect(answers.slice(-2)).toEqual(['result 0000 to 10.7.0.147', 'result 0030 to 10.7.0.148']);
        // A full table still renews an entry that it has, since that one is replaced in its place.
        expect(hears(register(600), FOREIGN)).toEqual([`result 0000 to ${FOREIGN}`]);
    });

    it('shows its table to a peer, but lets none write it', () => {
        const { hears, stack } = bbmd();
        // Deleting index 0 removes our own entry and moves the rest up, so index 1 is then
        // FAR_PEER. The second 1 lies past the end, and PEER alone is left for the read below.
        expect([0, 1, 1].map(stack.DeleteBDTEntry)).toEqual([true, true, false]);
        const write = writeBvll('writeBroadcastDistributionTable', { entries: new Uint8Array(10) });
        expect(hears(write, PEER)).toEqual([`result 0010 to ${PEER}`]);
        expect(hears(writeBvll('readBroadcastDistributionTable', {}), PEER)).toEqual([`BDT 0a020002bac0ffffffff to ${PEER}`]);
    });
});

describe('a foreign device', () => {
    // The two ways a broadcast of our own can leave: straight to the subnet, or as one frame to
    // the BBMD, which then spreads it.
    const [LOCAL, DISTRIBUTED] = [[`broadcast to ${SUBNET}`], [`distribute to ${PEER}`]];

    it('hands its broadcasts to the BBMD only once that has acknowledged', () => {
        const { hears, broadcasts, registers } = node();
        // A result counts neither before anything was asked nor from a host that wasn't asked,
        // though the frame is the same as the one that is accepted below.
        hears(result(0), PEER);
        registers(60);
        hears(result(0), FAR_PEER);
        expect(broadcasts()).toEqual(LOCAL);
        hears(result(0), PEER);
        expect(broadcasts()).toEqual(DISTRIBUTED);
    });

    // Function 5 is a registration; the first one is the user's own, the rest are renewals, or new
    // requests in tests that make them.
    const renewals = ({ link }: ReturnType<typeof node>) => link.sent.filter(({ octets }) => octets[1] === 5).slice(1);

    it('renews its registration in time, also where a try is lost', () => {
        const made = node();
        made.registers(60);
        made.hears(result(0), PEER);
        // The third round is longer and leaves a renewal unanswered until the next try, so four
        // rounds give five renewals. In the frame 81050006003c, 0006 is the length and 003c the 60
        // seconds.
        for (const seconds of [31, 31, 39, 31]) {
            made.wire.run(seconds);
            made.hears(result(0), PEER);
        }
        expect(made.broadcasts()).toEqual(DISTRIBUTED);
        expect(renewals(made).map(({ octets }) => octets.toString('hex'))).toEqual(Array(5).fill('81050006003c'));
    });

    // The sleep moves the clock without running the wire, so whatever was due in those 15 seconds
    // comes late. In both cases the node can't know whether the BBMD still has its entry, hence
    // the doubled broadcasts.
    it.each<[string, (made: ReturnType<typeof node>) => unknown]>([
        ['a change of network', ({ stack }) => stack.LeaveNetwork()],
        ['a sleep', ({ wire }) => (wire.time += 15)],
    ])('reaches the local subnet too after %s, until its BBMD answers again', (_what, happen) => {
        const made = node();
        made.registers(60);
        made.hears(result(0), PEER);
        happen(made);
        made.wire.run(0.1);
        // The BBMD is asked at once, or all would go out twice until the renewal that is due.
        expect(made.broadcasts()).toEqual([...DISTRIBUTED, ...LOCAL, `003c to ${PEER}`]);
        // The question has gone out once and isn't repeated with the next broadcast; both ways
        // stay in use until the result arrives.
        expect(made.broadcasts()).toEqual([...DISTRIBUTED, ...LOCAL]);
        made.hears(result(0), PEER);
        expect(made.broadcasts()).toEqual(DISTRIBUTED);
    });

    it('registers once more with a BBMD that has forgotten it, and repeats the questions that went astray', () => {
        const made = node();
        const { stack, wire, hears, broadcasts } = made;
        const missed: string[] = [];
        stack.RegisterCallbackBroadcastsMissed((bbmd: Uint8Array) => missed.push(hostOf(bbmd)));
        made.registers(600);
        hears(result(0), PEER);
        // This broadcast is four seconds old when the BBMD says that it has forgotten us. It must
        // not be among those repeated below.
        broadcasts();
        wire.run(4);
        // Goes through it twice, to show that a registration taken back can be lost and regained
        // again later.
        for (const restarts of [1, 2]) {
            const before = made.link.sent.length;
            broadcasts();
            // The two questions are worth repeating, as nobody may have heard them. The I-Am that
            // follows is an announcement, and the comparison with the first two frames shows that
            // it isn't sent again.
            stack.SendWhoIsRouterToNetwork(7, true, NONE, 0, 56, true, 0, NONE, 0);
            stack.SendIAm(DEVICE, NONE, 0, 56, true, 65535, NONE, 0);
            wire.run(0.1);
            const sent = made.link.sent.slice(before).map(({ octets }) => octets.toString('hex'));
            expect(sent).toHaveLength(3);
            // The first 0060 brings a new registration for 0x0258 = 600 seconds. The second brings
            // nothing, since the answer to that registration is still awaited.
            expect([hears(result(0x60), PEER), hears(result(0x60), PEER)]).toEqual([[`0258 to ${PEER}`], []]);
            const repeated = made.link.sent.length;
            // The repeats wait for the acknowledgement: sent any earlier, the BBMD would refuse
            // them as well.
            expect(hears(result(0), PEER)).toEqual([...DISTRIBUTED, ...DISTRIBUTED]);
            expect(made.link.sent.slice(repeated).map(({ octets }) => octets.toString('hex'))).toEqual(sent.slice(0, 2));
            expect(missed).toEqual(Array(restarts).fill(PEER));
            wire.run(60);
        }
        expect(broadcasts()).toEqual(DISTRIBUTED);
    });

    it('keeps its registration while the network is away for a moment', () => {
        const made = node();
        const lapses: Lapse[] = [];
        made.stack.RegisterCallbackRegistrationLapsed((_bbmd: Uint8Array, why: Lapse) => lapses.push(why));
        made.registers(60);
        made.hears(result(0), PEER);
        // A renewal falls due within these 40 seconds and can't go out, yet the 60 seconds
        // registered aren't over. Once the link is back, 8 seconds are enough for another try.
        made.link.isDown = true;
        made.wire.run(40);
        made.link.isDown = false;
        made.wire.run(8);
        made.hears(result(0), PEER);
        expect([made.broadcasts(), lapses]).toEqual([DISTRIBUTED, []]);
        made.link.isDown = true;
        // Now the link stays away for longer than the registration lasts, so it ends, and the
        // reason given is the link, not a silent BBMD.
        made.wire.run(80);
        expect(lapses).toEqual(['linkChanged']);
    });

    it("sends no renewal whose result would pass for that of the user's unanswered request", () => {
        const made = node();
        made.registers(300);
        made.hears(result(0), PEER);
        made.wire.run(145);
        // A result carries a code but not the request that it answers. With two requests open at
        // the same BBMD, the answer to one could be taken for the other's, so the renewal waits
        // until about 30 seconds after this request: none at second 174, one by 176.
        made.stack.SendDeleteForeignDeviceTableEntry(56, at(FOREIGN), 6, at(PEER), 6);
        made.wire.run(29);
        expect(renewals(made)).toHaveLength(0);
        made.wire.run(2);
        expect(renewals(made)).toHaveLength(1);
    });

    it.each([
        ['somebody else', FAR_PEER],
        ['its BBMD', PEER],
    ])("keeps a short registration while %s doesn't answer the user's request", (_who, asked) => {
        const made = node();
        // With 20 seconds there is no room to wait as long as above. The renewal must go out in
        // spite of the open request, and its result at second 19 carries the registration past its
        // first end, to second 24.
        made.registers(20);
        made.hears(result(0), PEER);
        made.wire.run(5);
        made.stack.SendDeleteForeignDeviceTableEntry(56, at(FOREIGN), 6, at(asked), 6);
        made.wire.run(14);
        made.hears(result(0), PEER);
        made.wire.run(5);
        expect(made.broadcasts()).toEqual(DISTRIBUTED);
    });

    it('moves to another BBMD whose answer comes after a renewal with the first', () => {
        const made = node();
        made.registers(60);
        made.hears(result(0), PEER);
        made.wire.run(29);
        // Asked at second 29, just before the renewal with PEER is due, so both requests are open
        // when the results come in. The later result from PEER must not win the node back.
        made.stack.SendRegisterForeignDevice(56, 60, at(FAR_PEER), 6);
        made.wire.run(2);
        for (const bbmd of [FAR_PEER, PEER]) made.hears(result(0), bbmd);
        // Looks for one line among those sent, as others may go out beside it.
        expect(made.broadcasts().join()).toContain(`distribute to ${FAR_PEER}`);
    });

    it("doesn't take the answer to the deletion of its own entry for that to an unanswered registration", () => {
        const made = node();
        made.registers(60);
        made.wire.run(5);
        // Both requests are open at the same BBMD, and one success arrives. Taking it for the
        // registration would send broadcasts to a BBMD that has just dropped us, so the node must
        // go on by itself.
        made.stack.SendDeleteForeignDeviceTableEntry(56, at(OWN), 6, at(PEER), 6);
        made.hears(result(0), PEER);
        expect(made.broadcasts()).toEqual(LOCAL);
    });

    // At second 10 nothing was open, and at 31 a renewal had barely been sent, so the sleep is to
    // blame. By 58 the BBMD had been silent for most of half a minute before the sleep began.
    it.each([
        [10, 'asleep'],
        [31, 'asleep'],
        [58, 'unanswered'],
    ])('that sleeps from second %i of 60 until after the end calls the lapse %s', (awake, lapse) => {
        const made = node();
        const told: Lapse[] = [];
        made.stack.RegisterCallbackRegistrationLapsed((_bbmd: Uint8Array, why: Lapse) => told.push(why));
        made.registers(60);
        made.hears(result(0), PEER);
        made.wire.run(awake);
        // Moves the clock alone, as a machine that sleeps would see it; the run after it lets the
        // node notice.
        made.wire.time += 3600;
        made.wire.run(1);
        expect([made.broadcasts(), told]).toEqual([LOCAL, [lapse]]);
    });

    // The last column holds the lapses reported. An end that the user asked for, by registering
    // for zero seconds or deleting the own entry, reports none. In the second row the BBMD accepts
    // the new registration and then denies it at once, which counts as a refusal instead of
    // starting another round.
    it.each<[string, (made: ReturnType<typeof node>) => unknown, Lapse[]]>([
        ['its time has run out', ({ wire }) => wire.run(10), ['unanswered']],
        [
            'the BBMD forgets it as soon as it has taken it back',
            ({ hears }) => [0x60, 0, 0x60].forEach(code => hears(result(code), PEER)),
            ['refused'],
        ],
        ['the BBMD refuses a renewal', ({ hears }) => hears(result(0x30), PEER), ['refused']],
        ['it registers for no time, answered or not', ({ registers }) => registers(0), []],
        [
            'it has its own entry deleted',
            ({ stack, hears }) => stack.SendDeleteForeignDeviceTableEntry(56, at(OWN), 6, at(PEER), 6) && hears(result(0), PEER),
            [],
        ],
        ['it has another address', ({ port }) => (port[400] = [10, 1, 0, 3]), ['linkChanged']],
    ])('broadcasts by itself again, and renews no more, when %s', (_when, happen, lapses) => {
        const made = node();
        const told: Lapse[] = [];
        made.stack.RegisterCallbackRegistrationLapsed((_bbmd: Uint8Array, why: Lapse) => told.push(why));
        made.registers(60);
        made.hears(result(0), PEER);
        // Renewals have gone unanswered by now, but the 60 seconds last acknowledged still hold.
        // Ten more end them: the node doesn't count on the BBMD's extra 30.
        made.wire.run(50);
        expect(made.broadcasts()).toEqual(DISTRIBUTED);
        happen(made);
        expect(made.broadcasts()).toEqual(LOCAL);
        expect(told).toEqual(lapses);
        // Counted after the event, because registering for zero seconds sends a frame of the same
        // function. Two more minutes must then add neither a renewal nor a second report.
        const before = renewals(made).length;
        made.wire.run(120);
        expect([renewals(made).length, told]).toEqual([before, lapses]);
    });
});
