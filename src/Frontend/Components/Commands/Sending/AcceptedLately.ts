import type { Task } from '../../../../Common/Tasks';
import { ElementIdentity, StationOf } from '../../../Common/Values/Elements';
import { IsSameValue, type Lines } from './HeldValue';

/** Gateways, and controllers with program rounds, acknowledge a write first and carry it out some seconds later. */
export const CARRIED_OUT_MS = 10_000;

/** By what is looked at before a change: the value itself or, of an array that is to grow, its size. */
const placeOf = ({ parameters: { networkKey, properties = [] } }: Task) =>
    [StationOf(networkKey), ...properties.map(ElementIdentity)].join(' ');

/**
 * The changes of one place go one after another: whoever started from what a device shows while it may still carry out an earlier one
 * would undo that. It is kept beyond the window that has sent them, which its user may open again.
 */
class AcceptedLately {
    /** The last one of each place that isn't over. */
    private readonly turns = new Map<string, Promise<void>>();
    /** The values that each place goes through, the newest last. From `until` on its device has had its time. */
    private readonly courses = new Map<string, { values: Lines[]; until: number }>();

    /** `change` answers what stood there before it and what is to stand there now; nothing if it hasn't been accepted. */
    InTurn(look: Task, change: () => Promise<Lines[] | undefined>): void {
        const place = placeOf(look);
        const last = this.turns.get(place);
        const turn = (last ? last.then(change, change) : change())
            .then(values => {
                if (!values) return;
                const earlier = this.courseOf(place);
                this.courses.set(place, { values: [...earlier, ...values], until: Date.now() + CARRIED_OUT_MS });
            })
            .finally(() => {
                if (this.turns.get(place) === turn) this.turns.delete(place);
            });
        this.turns.set(place, turn);
    }

    /** Whether the device still shows what a later change has replaced. */
    MayChange(look: Task, shown: Lines): boolean {
        const values = this.courseOf(placeOf(look));
        const at = values.findLastIndex(value => IsSameValue(value, shown));
        return at >= 0 && at < values.length - 1;
    }

    /** What is to stand there once the earlier changes are carried out. */
    Awaited(look: Task, shown: Lines): Lines {
        return (this.MayChange(look, shown) && this.courseOf(placeOf(look)).at(-1)) || shown;
    }

    /** On the next network others have the addresses. */
    Clear(): void {
        this.turns.clear();
        this.courses.clear();
    }

    private courseOf(place: string): Lines[] {
        const { values = [], until = 0 } = this.courses.get(place) ?? {};
        return Date.now() < until ? values : [];
    }
}

export const Accepted = new AcceptedLately();
