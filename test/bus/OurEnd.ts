import { Line, type KeptFrame, type LineSettings } from '../../src/Platform/MSTPThread/Line';
import { LONGEST_SLEEP_MS, Lookout } from '../../src/Platform/MSTPThread/Lookout';
import type { Request } from '../../src/Platform/MSTPThread/SendQueue';
import type { Frame } from '../../src/Platform/MSTPThread/Frame';
import type { Bus, Sending } from './Bus';

export interface AdapterTraits {
    /** It hands back what is sent through it. */
    echoes?: boolean;
    /** What comes back of a frame, if not all of it. */
    garble?(echo: Uint8Array): Uint8Array;
    /** It gathers octets for so long. */
    holdsMs?: number;
    /** Once in so many ms it hands over what has come, also in the middle of a frame. */
    emptiesEvery?: number;
    /** What comes while our process stands still is handed over so long after: on Windows a thread reads the port. */
    readsAfterMs?: number;
}

/** So soon does the process look again when it has to. */
const NEXT_LOOK_MS = 0.1;

/** Our line on a played bus, in the bus's own time. */
export class OurEnd {
    readonly line: Line;
    readonly received: Frame[] = [];
    readonly left: Request[] = [];
    readonly kept: KeptFrame[] = [];
    outcome = '';
    /** Called between any two steps of a look: the process may stand still there. */
    onStep = () => {};
    private readonly lookout: Lookout;
    /** Octets in the adapter, and those that wait in the port. */
    private readonly held: number[] = [];
    private readonly arrived: number[] = [];
    /** Octets that the reading thread has missed. */
    private readonly unread: number[] = [];
    private readsAt = 0;
    private stalledUntil = 0;
    private isLooking = false;
    private cancel?: () => void;
    private unplug?: () => void;

    constructor(
        private bus: Bus,
        settings: Partial<LineSettings> & { address: number },
        private readonly adapter: AdapterTraits = {},
        private readonly onFrame: (frame: Frame, end: OurEnd) => void = () => {},
        /** A second copy of the program on the same bus needs a name of its own. */
        private readonly name: Sending['from'] = 'ours',
    ) {
        const reports = {
            received: (frame: Frame) => {
                this.received.push(frame);
                this.onFrame(frame, this);
            },
            requestLeft: (request: Request) => void this.left.push(request),
            joined: () => void (this.outcome = 'joined'),
            refused: (reason: string) => void (this.outcome = reason),
            kept: (frame: KeptFrame) => void this.kept.push(frame),
        };
        this.line = new Line(
            { baudRate: bus.baudRate, ...settings, maxMaster: settings.maxMaster ?? 127 },
            reports,
            bus.clock.now(),
        );
        this.lookout = new Lookout(this.line, { ...this.port, isBehind: adapter.readsAfterMs !== undefined }, () => {
            this.onStep();
            return bus.clock.now();
        });
        this.plugInto(bus);
        this.plan();
    }

    /** As when the cable goes into another trunk. */
    plugInto(bus: Bus): void {
        this.unplug?.();
        this.bus = bus;
        const pieceSize = this.adapter.emptiesEvery ? 1 : undefined;
        this.unplug = bus.plug(this.name, { hear: octets => this.arrive(octets), piecesFrom: 0, pieceSize });
    }

    send(npdu: Uint8Array, to: number): boolean {
        const isTaken = this.line.send(npdu, to, this.bus.clock.now());
        this.plan();
        return isTaken;
    }

    /** The process is stopped; what comes meanwhile waits in the port. */
    stall(ms: number): void {
        this.stalledUntil = this.bus.clock.now() + ms;
        this.plan();
    }

    private arrive(octets: Uint8Array): void {
        const { holdsMs = 0, emptiesEvery = 0 } = this.adapter;
        const now = this.bus.clock.now();
        const wait = emptiesEvery ? emptiesEvery - (now % emptiesEvery) : holdsMs;
        if (!wait) return this.handOver(octets);
        if (this.held.push(...octets) > octets.length) return;
        this.bus.clock.at(now + wait, () => this.handOver(this.held.splice(0)));
    }

    private handOver(octets: Iterable<number>): void {
        const isLate = this.isLooking || this.bus.clock.now() < this.stalledUntil || this.unread.length > 0;
        if (isLate && this.adapter.readsAfterMs) return void this.unread.push(...octets);
        this.arrived.push(...octets);
        this.wake();
    }

    private readOn(): void {
        const { clock } = this.bus;
        if (this.unread.length === 0 || this.readsAt > clock.now()) return;
        this.readsAt = clock.now() + this.adapter.readsAfterMs!;
        clock.at(this.readsAt, () => this.handOver(this.unread.splice(0)));
    }

    private readonly port = {
        take: () => {
            this.onStep();
            const octets = Uint8Array.from(this.arrived.splice(0));
            this.onStep();
            return octets;
        },
        write: (frame: Uint8Array) => {
            const endsAt = this.bus.send(this.name, frame);
            const { echoes, garble = octets => octets } = this.adapter;
            if (echoes) this.bus.clock.at(endsAt, () => this.arrive(garble(frame)));
        },
    };

    private readonly wake = () => {
        if (this.isLooking) return;
        if (this.bus.clock.now() >= this.stalledUntil) {
            this.isLooking = true;
            this.lookout.look();
            this.isLooking = false;
            this.readOn();
        }
        this.plan();
    };

    private plan(): void {
        this.cancel?.();
        const now = this.bus.clock.now();
        const dueAt = this.arrived.length > 0 ? now : Math.min(this.lookout.dueAt, now + LONGEST_SLEEP_MS);
        this.cancel = this.bus.clock.at(Math.max(dueAt, now + NEXT_LOOK_MS, this.stalledUntil), this.wake);
    }
}
