/*
 * Drives a real engine through the calls that the system makes, with a simulated clock and
 * scripted sockets instead of a network. A Link registers the callbacks, a script says what
 * sockets and hubs do, and dials, drops and sent frames land in a trace with their second, so the
 * expected traces pin both order and timing. Other tests look at the frames themselves, at the
 * state of the connector and at the routing after a change of hub.
 */
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { readScMessage, writeScMessage } from '../Frame/SecureConnect';
import { tsharkDecode } from '../testing/Tshark';
import type { Address } from './Contracts';
import { Engine } from './Engine';
import { engineFunctions } from './Functions';
import { hubFunctions } from './HubFunctions';

const octets = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');
const [OURS, NODE, ALL] = ['0a0b0c0d0e0f', '020304050607', 'ffffffffffff'].map(octets) as [Buffer, Buffer, Buffer];
const UUID = octets('00112233445566778899 0a0b0c0d0e0f');
const HUBS = { A: Buffer.from('wss://a.test/'), B: Buffer.from('wss://b.test/') };
type HubName = keyof typeof HUBS;
/**
 * A URI that is neither hub gives undefined, which would then show up in the trace.
 */
const nameOf = (uri: Buffer) => (Object.keys(HUBS) as HubName[]).find(name => HUBS[name].equals(uri))!;

/** The system's side: its sockets open, close and carry frames as a script says. All that we do is noted with its second. */
class Link {
    /**
     * Must stand before the stack: fields are set in the order in which they are written, and the
     * stack is built from the engine.
     */
    readonly engine = new Engine();
    readonly stack = { ...engineFunctions(this.engine), ...hubFunctions(this.engine) };
    readonly sent: Buffer[] = [];
    trace: string[] = [];
    time = 0;
    /**
     * Frames that the engine has yet to fetch, oldest first.
     */
    private readonly waiting: { hub: HubName; frame: Uint8Array }[] = [];
    /**
     * Hubs for which the dial itself is answered with false, so that no socket status ever
     * follows.
     */
    private readonly unreachable = new Set<HubName>();

    constructor() {
        const { stack } = this;
        // Read anew at each call, so the engine sees the time that run has reached.
        stack.RegisterCallbackSystemTime(() => this.time);
        stack.RegisterCallbackSendMessage((frame: Buffer, length: number, hub: Buffer) => {
            const { functionName, message } = readScMessage(frame);
            // A refusal shows its error code in the trace, after the name of the function.
            const result = message?.function === 'BVLCResult' ? ` ${message.content.result.errorCode}` : '';
            this.note(`${functionName}${result} to ${nameOf(hub)}`);
            this.sent.push(frame);
            return length;
        });
        stack.RegisterCallbackRecvMessage(
            (area: Buffer, _size: number, source: Buffer, sourceLength: Buffer, ...[, , , port]: Buffer[]) => {
                // Hands over one frame for each call; 0 says that there is none.
                const next = this.waiting.shift();
                if (!next) return 0;
                // What copy returns is the number of octets written, here the length of the URI:
                // 13, which fits the single octet that is set.
                sourceLength[0] = HUBS[next.hub].copy(source);
                // The same port as in the address that the routing test sends to; the two have to
                // agree.
                port!.writeUInt32LE(57);
                area.set(next.frame);
                return next.frame.length;
            },
        );
        stack.RegisterCallbackInitiateWebsocket((hub: Buffer) => {
            this.note(`dial ${nameOf(hub)}`);
            // False makes the connector give up this dial at once: with B cut, A failing at 0
            // dials B at 0 and A again at 10.
            return !this.unreachable.has(nameOf(hub));
        });
        stack.RegisterCallbackDisconnectWebsocket((hub: Buffer, length: number) => {
            this.note(`drop ${nameOf(hub)}`);
            // A socket that is closed says so at once, which by then concerns nobody.
            expect(stack.SetBACnetSCWebSocketStatus(hub, length, 3, 0)).toBe(false);
        });
    }

    connect(...hubs: HubName[]): void {
        // Without a second hub an empty buffer goes in, whose length of 0 means that there is no
        // failover hub.
        const [first, second = Buffer.alloc(0)] = hubs.map(name => HUBS[name]);
        expect(this.stack.SetBACnetSCUuid(UUID, 16)).toBe(true);
        expect(this.stack.SetBACnetSCHubConnector(OURS, 6, first!, first!.length, second, second.length)).toBe(true);
        // Ten seconds each for the connect wait, the disconnect wait and the reconnect time, and
        // thirty for the heartbeat: the seconds in the expected traces follow from these.
        expect(this.stack.SetBACnetSCSettings(1600, 1497, 10, 10, 10, 30)).toBe(true);
        this.run(0);
    }

    /**
     * Three lengths of 0 ask for the disconnect, which is answered with false although it is
     * carried out.
     */
    disconnect(): void {
        const none = Buffer.alloc(0);
        expect(this.stack.SetBACnetSCHubConnector(none, 0, none, 0, none, 0)).toBe(false);
    }

    /**
     * The frame is fetched by ticks at the present time, so what we do about it is noted with the
     * same second.
     */
    receive(hub: HubName, frame: Uint8Array): void {
        this.waiting.push({ hub, frame });
        this.run(0);
    }

    run(seconds: number): void {
        // Ticks until nothing is left to do, then moves on by half a second. The end itself is
        // ticked too, so run(0) does what is due now and a wait of 10 includes what happens at 10.
        // Halves add up exactly, and the clock stops right at the end.
        for (const end = this.time + seconds; ; this.time += 0.5) {
            while (this.stack.Tick());
            if (this.time >= end) return;
        }
    }

    /** Carries out "open A, accept A, wait 5", and answers what we have done. */
    play(script: string): string {
        for (const step of script.split(', ').filter(Boolean)) {
            const [what, on] = step.split(' ') as [string, HubName];
            // Gives 1 to 4 for the socket steps, the numbers that the system uses for a status;
            // another step isn't found, gives 0 and is looked up in the table below.
            const status = ['connecting', 'open', 'close', 'fail'].indexOf(what) + 1;
            const act: Record<string, () => void> = {
                accept: () => this.receive(on, this.accept()),
                // A refusal of function 06, the Connect-Request. Its result code 1 is what counts:
                // the connector doesn't compare the message id of a refusal.
                refuse: () => this.receive(on, octets('00000001 06 01 00 0007 0097')),
                leave: () => this.receive(on, octets('08000009')),
                release: () => this.receive(on, octets('09000009')),
                hear: () => this.receive(on, octets('0b000009')),
                // Here the second word is a number of seconds and not a hub.
                wait: () => this.run(Number(on)),
                cut: () => this.unreachable.add(on),
                reset: () => this.disconnect(),
            };
            // The status is merely stored by this call; the ticks of the run below act on it.
            if (status > 0) this.stack.SetBACnetSCWebSocketStatus(HUBS[on], HUBS[on].length, status, 0);
            else act[what]!();
            this.run(0);
        }
        // Empties the trace in place, so the next script answers with its own part alone.
        return this.trace.splice(0).join(', ');
    }

    /** The whole Connect-Accept with the id of our latest Connect-Request. */
    accept(messageId = readScMessage(this.sent.at(-1)!).messageId): Uint8Array {
        // By default this answers the last frame sent, which therefore has to be the
        // Connect-Request: a script must open the hub before it accepts.
        const node = { virtualAddress: NODE, deviceUuid: UUID, maxBvlcLengthAccepted: 1600, maxNpduLengthAccepted: 1497 };
        return writeScMessage('ConnectAccept', node, { messageId });
    }

    private note(what: string): void {
        this.trace.push(`${Math.floor(this.time)} ${what}`);
    }
}

describe('the hub connector', () => {
    const joined = '0 dial A, 0 ConnectRequest to A';
    const onFailover = '0 dial A, 0 dial B, 0 ConnectRequest to B';
    // Name, hubs, script and expected trace. Half of the time for the primary hub: of the connect
    // wait of 10, A gets 5 as there is another hub to try, so it is dropped at 5; B gets all 10
    // and is dropped at 15; after the reconnect time A is dialled at 25 and dropped at 30.
    it.each<[string, string, string, string]>([
        ['joins the hub', 'A', 'connecting A, open A, accept A, wait 5', joined],
        ['dials again after the reconnect time', 'A', 'fail A, wait 10, fail A, wait 10', '0 dial A, 10 dial A, 20 dial A'],
        ['gives up a dial that takes too long', 'A', 'wait 21', '0 dial A, 10 drop A, 20 dial A'],
        ['gives up a hub that accepts nobody', 'A', 'open A, wait 21', `${joined}, 10 drop A, 20 dial A`],
        ['gives up a hub that refuses us', 'A', 'open A, refuse A, wait 9', `${joined}, 0 drop A`],
        ['dials a hub that hangs up', 'A', 'open A, close A, wait 11', `${joined}, 10 dial A`],
        ['goes to the failover hub at once', 'AB', 'fail A, open B, accept B, wait 5', onFailover],
        [
            'gives the primary hub half of the time',
            'AB',
            'wait 30',
            '0 dial A, 5 drop A, 5 dial B, 15 drop B, 25 dial A, 30 drop A, 30 dial B',
        ],
        ['goes on when no socket can be opened', 'AB', 'cut B, fail A, wait 10', '0 dial A, 0 dial B, 10 dial A'],
        [
            'goes back to the primary hub, and takes leave of the other',
            'AB',
            'fail A, open B, accept B, wait 10, open A, accept A, release B, wait 20',
            `${onFailover}, 10 dial A, 10 ConnectRequest to A, 10 DisconnectRequest to B, 10 drop B`,
        ],
        [
            'drops a failover hub that doesn’t let go',
            'AB',
            'fail A, open B, accept B, wait 10, open A, accept A, wait 10',
            `${onFailover}, 10 dial A, 10 ConnectRequest to A, 10 DisconnectRequest to B, 20 drop B`,
        ],
        [
            'stays with the failover hub while the primary doesn’t answer',
            'AB',
            'fail A, open B, accept B, wait 29',
            `${onFailover}, 10 dial A, 15 drop A, 25 dial A`,
        ],
        [
            'changes hubs when the one in use is lost',
            'AB',
            'open A, accept A, wait 3, close A, open B, accept B',
            `${joined}, 3 dial B, 3 ConnectRequest to B`,
        ],
        [
            'asks a silent hub, which may answer',
            'A',
            'open A, accept A, wait 31, hear A, wait 29',
            `${joined}, 30 HeartbeatRequest to A`,
        ],
        [
            'leaves a hub that stays silent',
            'A',
            'open A, accept A, wait 51',
            `${joined}, 30 HeartbeatRequest to A, 40 drop A, 50 dial A`,
        ],
        ['lets the hub go', 'A', 'open A, accept A, leave A, wait 11', `${joined}, 0 DisconnectAck to A, 0 drop A, 10 dial A`],
        [
            'takes leave when it is reset',
            'A',
            'open A, accept A, reset, wait 60',
            `${joined}, 0 DisconnectRequest to A, 0 drop A`,
        ],
        ['ends a dial when it is reset', 'AB', 'fail A, reset, wait 60', '0 dial A, 0 dial B, 0 drop B'],
    ])('%s', (_name, hubs, script, expected) => {
        const link = new Link();
        // Each letter is a hub, so AB connects with A as the primary and B as the failover hub.
        link.connect(...([...hubs] as HubName[]));
        expect(link.play(script)).toBe(expected);
    });

    it('asks for nothing before it has all that it needs', () => {
        const { stack, trace, ...link } = new Link();
        stack.SetBACnetSCHubConnector(OURS, 6, HUBS.A, HUBS.A.length, Buffer.alloc(0), 0);
        stack.Tick();
        stack.SetBACnetSCSettings(1600, 1497, 10, 10, 10, 30);
        stack.Tick();
        expect(trace).toEqual([]);
        // The identifier may come last: while none is in force, a tick takes the one that has been
        // given since.
        stack.SetBACnetSCUuid(UUID, 16);
        stack.Tick();
        expect(trace).toEqual(['0 dial A']);
        expect(link.sent).toEqual([]);
    });

    it('is joined by a whole Connect-Accept with the id of its request alone', () => {
        const link = new Link();
        link.connect('A');
        link.play('open A');
        const accept = link.accept();
        // In turn: another message id, an accept of 30 octets that lacks its last one, and two
        // that end within the header.
        for (const other of [link.accept(7), accept.subarray(0, 29), octets('07'), octets('0700')]) link.receive('A', other);
        expect(link.engine.hubConnector.state).toBe(0);
        link.receive('A', accept);
        expect(link.engine.hubConnector.state).toBe(1);
    });

    it('answers messages that carry no NPDU, and so that another decoder has no complaint', () => {
        // An answer repeats the message id and turns the originating address into the destination.
        // In the one about our state, 01 is the primary hub, 00 says that we take no direct
        // connections, and 0640 and 05d9 are the 1600 and 1497 of the settings. An empty answer
        // stands for silence.
        const cases: Record<string, [received: string, answer: string]> = {
            'a heartbeat': ['0a000005', '0b000005'],
            'a node that asks for our state': ['05080005 020304050607', '04040005 020304050607 01 00 0640 05d9'],
            'a node that asks for our addresses': ['02080005 020304050607', '00040005 020304050607 02 01 00 0007 002d'],
            'a proprietary message': ['0c080005 020304050607 0105 01', '00040005 020304050607 0c 01 00 0007 0090'],
            'an unknown message': ['0d080005 020304050607', '00040005 020304050607 0d 01 00 0007 008f'],
            'an option that we must know': ['010a0005 020304050607 5f 0100 1008', '00040005 020304050607 01 01 5f 0007 0092'],
            'an option that we needn’t know': ['010a0005 020304050607 1f 0100 1008', ''],
            'a data option': ['01090005 020304050607 41 0100 1008', ''],
            'an unknown message to all': ['0d0c0005 020304050607 ffffffffffff', ''],
            'a cut message': ['0c080005 020304050607 01', ''],
            'a refusal': ['00080005 020304050607 01 01 00 0007 0092', ''],
        };
        const link = new Link();
        link.connect('A');
        // Waiting past 30 puts a Heartbeat-Request among the frames that are decoded at the end.
        link.play('open A, accept A, wait 31');
        for (const [name, [received, answer]] of Object.entries(cases)) {
            const before = link.sent.length;
            link.receive('A', octets(received));
            expect(link.sent.slice(before), name).toEqual(answer ? [octets(answer)] : []);
        }
        // Adds a Disconnect-Ack, a second Connect-Request and a Disconnect-Request to what the
        // other decoder gets to see.
        link.play('leave A, wait 10, open A, accept A, reset');
        const frames = link.sent.map(frame => ({ networkType: 2 as const, octets: frame }));
        expect(tsharkDecode(frames).flatMap(({ complaints }) => complaints)).toEqual([]);
    });

    it('hears the hub in what comes through it, but not in what we send to ourselves', () => {
        const through = (node: Buffer) => Buffer.concat([octets('01080001'), node, octets('0100 1008')]);
        // B accepts at 0 and would be asked at 30. The rounds end at 18, 27 and 36: messages of
        // the node at 9, 18 and 27 put the question off to 57, while our own leave it at 30,
        // within the last round.
        const asked = [NODE, OURS].map(node => {
            const link = new Link();
            link.connect('A', 'B');
            link.play('fail A, open B, accept B, wait 9');
            // Nodes are behind the one connection, whose name is that of the primary hub.
            const done = [1, 2, 3].map(() => {
                link.receive('A', through(node));
                return link.play('wait 9, fail A');
            });
            return done.join().includes('HeartbeatRequest to B');
        });
        expect(asked).toEqual([false, true]);
    });

    it('forgets the routers that were behind another hub', () => {
        const link = new Link();
        const behind: Address = { port: 57, connection: HUBS.A, network: 5, address: octets('07'), broadcast: false };
        const routerInUse = () => {
            link.engine.sendUnconfirmed(behind, 8, Buffer.alloc(0));
            // Function 1 carries an NPDU; the destination of the latest such frame is the router
            // that was chosen, or all nodes when none is known.
            return readScMessage(link.sent.findLast(frame => frame[0] === 1)!).destination;
        };
        link.connect('A', 'B');
        link.play('open A, accept A');
        // An I-Am-Router-To-Network for network 5, which makes the node the router to it.
        link.receive('A', Buffer.concat([octets('01080001'), NODE, octets('0180 01 0005')]));
        expect(routerInUse()).toEqual(NODE);
        link.play('close A, open B, accept B');
        expect(routerInUse()).toEqual(ALL);
    });

    it('stays joined whatever nodes send', () => {
        const link = new Link();
        link.connect('A');
        link.play('open A, accept A');
        // Each header announces an originating address, so the node can follow directly. Among
        // them is a Disconnect-Request, 08, which ends the connection when the hub sends it but
        // not when a node does.
        const header = fc.constantFrom('01080001', '010b0001', '00080001', '06080001', '08080001', '0c0f0001').map(octets);
        fc.assert(
            fc.property(header, fc.uint8Array({ maxLength: 60 }), (start, body) => {
                // One link takes all the runs, so harm done by one would show in later ones. The
                // clock stands still, so silence can't end the connection.
                link.receive('A', Buffer.concat([start, NODE, body]));
                expect(link.engine.hubConnector.state).toBe(1);
            }),
            { numRuns: 2000 },
        );
    });
});
