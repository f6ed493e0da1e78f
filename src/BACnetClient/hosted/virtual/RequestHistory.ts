import { loggerObj } from '../../../Common/Host/Logger';
import type { ServiceEvent } from '../../../Common/Records/BrindorState';
import { TimeStampOf, type Clock } from '../../contracts';

export const log = loggerObj.child({ label: 'VirtualDeviceServices' });

export const MAX_EVENTS_PER_DEVICE = 100;

interface Entry {
    event: ServiceEvent;
    /** What a device was only told, or a peer's next piece of a file. It makes room for the rest. */
    isMinor: boolean;
}

/** What peers have asked of each virtual device in this run. */
export class RequestHistory {
    private readonly entries = new Map<number, Entry[]>();
    private readonly revisions = new Map<number, number>();
    private revision = 0;

    constructor(
        private readonly clock: Pick<Clock, 'now'>,
        /** Somebody may be looking. */
        private readonly recorded: () => void,
    ) {}

    /** Oldest first. */
    ServiceEvents = (instance: number): ServiceEvent[] => (this.entries.get(instance) ?? []).map(({ event }) => event);

    /** Another one for another history, also for that of a device which has taken the instance over. */
    Revision = (instance: number): number => this.revisions.get(instance) ?? 0;

    /** A reason makes it a refusal. */
    Record(instance: number, service: string, detail: string, reason?: string): void {
        this.add(instance, service, detail, reason, false);
        if (reason === undefined) log.info(`Virtual device ${instance}: ${service} ${detail}, accepted.`);
        else log.warn(`Virtual device ${instance}: ${service} ${detail}, refused: ${reason}`);
        this.recorded();
    }

    /** There may be a lot of it: it is shown with the next news, unless it was meant for that device alone. */
    RecordMinor(instances: readonly number[], service: string, detail: string, isForOne = false): void {
        if (instances.length === 0) return;
        if (isForOne) this.recorded();
        for (const instance of instances) this.add(instance, service, detail, undefined, true);
        const whom = instances.length === 1 ? `Virtual device ${instances[0]}` : `${instances.length} virtual devices`;
        log.debug(`${whom}: ${service} ${detail}`);
    }

    Forget(instance: number): void {
        this.entries.delete(instance);
        this.revisions.delete(instance);
    }

    private add(instance: number, service: string, detail: string, reason: string | undefined, isMinor: boolean): void {
        const entries = this.entries.get(instance) ?? [];
        this.entries.set(instance, entries);
        this.revisions.set(instance, ++this.revision);
        const event = { time: TimeStampOf(this.clock), service, detail, accepted: reason === undefined };
        entries.push({ event: reason === undefined ? event : { ...event, reason }, isMinor });
        if (entries.length > MAX_EVENTS_PER_DEVICE)
            entries.splice(
                Math.max(
                    0,
                    entries.findIndex(entry => entry.isMinor),
                ),
                1,
            );
    }
}
