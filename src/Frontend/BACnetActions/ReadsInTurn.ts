import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import type { CommandResult, PropertyElement, TaskParameters } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { ElementIdentity, StationOf } from '../Common/Values/Elements';
import { SendReadProperty } from './Senders';

const REFERENCE = 'ReadAfterChange';
/** Their answer has to fit the frames of a trunk. */
const MOST_VALUES = 10;
/** A device that takes one at a time would be sent as many requests at once. */
const VALUES_AT_FIRST = 2;
const LONGEST_WAIT_MS = 15_000;
/** The values of a list are wanted one after the other, and read together. */
const GATHERING_MS = 10;

/** Nobody has asked for these: that one fails is no news beside how the change went. */
export const IsReadInTurn = ({ _meta }: Partial<TaskParameters> = {}): boolean => _meta?.reference === REFERENCE;

const STATE: readonly number[] = [PROPERTY.PRESENT_VALUE, PROPERTY.PRIORITY_ARRAY, PROPERTY.CURRENT_COMMAND_PRIORITY];

/** What most writes move on their object, and its page and the lists go by: it is read before all else. */
export const IsOfState = ({ propertyIdentifier }: PropertyElement): boolean => STATE.includes(Number(propertyIdentifier));

/** A property of a device. */
export interface Wanted {
    networkKey: string;
    element: PropertyElement;
}

interface Station {
    waiting: Map<string, Wanted>;
    /** What it is being asked. */
    open: Map<string, Wanted>;
    requestId?: string;
    /** Of the next one. None: nothing is wanted. */
    timer?: ReturnType<typeof setTimeout>;
    /** So many values it is asked for at a time. */
    most: number;
}

export const IdentityOf = ({ networkKey, element }: Wanted): string => `${StationOf(networkKey)}|${ElementIdentity(element)}`;

/**
 * Reads by the program's own will. A station has one of them open at a time, and equal ones that wait become one: a device that is
 * slow to answer still has to answer its user.
 */
export class ReadsInTurn {
    private readonly stations = new Map<string, Station>();

    Ask(wanted: Wanted): void {
        const key = StationOf(wanted.networkKey) || '';
        const station: Station = this.stations.get(key) ?? {
            waiting: new Map(),
            open: new Map(),
            most: VALUES_AT_FIRST,
        };
        this.stations.set(key, station);
        station.waiting.set(IdentityOf(wanted), wanted);
        station.timer ??= setTimeout(() => this.next(station), GATHERING_MS);
    }

    /** For each reply to a request of this window. */
    TakeReply({ networkKey, properties = [], _meta }: TaskParameters, isRefused: boolean): void {
        const station = IsReadInTurn({ _meta }) && this.stations.get(StationOf(networkKey) || '');
        if (!station) return;
        const answered = properties
            .map(element => IdentityOf({ networkKey, element }))
            .flatMap(identity => station.open.get(identity) ?? []);
        if (answered.length > 1) station.most = isRefused ? 1 : MOST_VALUES;
        else if (station.open.size > 1 && answered.length > 0) station.most = 1;
        // One by one it may tell them all the same.
        if (isRefused && answered.length > 1) for (const wanted of answered) station.waiting.set(IdentityOf(wanted), wanted);
        for (const wanted of answered) station.open.delete(IdentityOf(wanted));
        if (answered.length > 0 && station.open.size === 0) this.next(station);
    }

    /** It hasn't left, or nobody has answered. */
    TakeResult({ requestId, ok }: CommandResult): void {
        if (ok) return;
        for (const station of this.stations.values()) if (station.requestId === requestId) this.next(station);
    }

    Clear(): void {
        for (const { timer } of this.stations.values()) clearTimeout(timer);
        this.stations.clear();
    }

    private next(station: Station): void {
        clearTimeout(station.timer);
        station.timer = undefined;
        station.open.clear();
        const rank = ({ element }: Wanted) => Number(!IsOfState(element));
        const [first, ...others] = [...station.waiting.values()].sort((one, other) => rank(one) - rank(other));
        if (!first) return;
        const { networkKey } = first;
        const together = others.filter(other => other.networkKey === networkKey);
        const chosen = [first, ...together.slice(0, station.most - 1)];
        for (const wanted of chosen) {
            station.waiting.delete(IdentityOf(wanted));
            station.open.set(IdentityOf(wanted), wanted);
        }
        station.requestId = crypto.randomUUID();
        // One can end without a word.
        station.timer = setTimeout(() => this.next(station), LONGEST_WAIT_MS);
        const _meta = { priority: TASK_PRIORITY.REFRESH, reference: REFERENCE, requestId: station.requestId };
        SendReadProperty({ networkKey, properties: chosen.map(({ element }) => element), _meta });
    }
}
