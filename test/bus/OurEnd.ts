import { Line, type KeptFrame, type LineSettings } from '../../src/Platform/MSTPThread/Line';
import type { Request } from '../../src/Platform/MSTPThread/SendQueue';
import type { Frame } from '../../src/Platform/MSTPThread/Frame';
import type { Bus } from './Bus';

export interface AdapterTraits {
    /** It hands back what is sent through it. */
    echoes?: boolean;
    /** It gathers octets for so long. */
    holdsMs?: number;
}

/** Our line on a played bus, in the bus's own time. */
export class OurEnd {
    readonly line: Line;
    readonly received: Frame[] = [];
    readonly left: Request[] = [];
    readonly kept: KeptFrame[] = [];
    outcome = '';
    private held: number[] = [];
    private stalledUntil = 0;
    private cancel?: () => void;

    constructor(
        private readonly bus: Bus,
        settings: Partial<LineSettings> & { address: number },
        private readonly adapter: AdapterTraits = {},
        private readonly onFrame: (frame: Frame, end: OurEnd) => void = () => {},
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
        bus.plug('ours', { hear: octets => this.arrive(octets), piecesFrom: 0 });
        this.plan();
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
        const { holdsMs = 0 } = this.adapter;
        if (this.held.push(...octets) === octets.length && holdsMs) this.bus.clock.at(this.bus.clock.now() + holdsMs, this.wake);
        else if (!holdsMs) this.wake();
    }

    private readonly wake = () => {
        const now = this.bus.clock.now();
        if (now < this.stalledUntil) return this.plan();
        if (this.held.length > 0) this.line.take(Uint8Array.from(this.held.splice(0)), now);
        const frame = this.line.run(now);
        if (frame) {
            const endsAt = this.bus.send('ours', frame);
            if (this.adapter.echoes) this.bus.clock.at(endsAt, () => this.arrive(frame));
        }
        this.plan();
    };

    private plan(): void {
        this.cancel?.();
        const at = Math.max(this.line.dueAt, this.stalledUntil);
        if (at < Infinity) this.cancel = this.bus.clock.at(at, this.wake);
    }
}
