import { AgedMap } from './AgedMap';

/** A station that lets more requests than these time out in a row doesn't lose frames: it is gone. */
const MAX_LOST_IN_A_ROW = 16;
/** What is out at a time, twice. After that many it gets no short questions in place of the long ones either. */
const MAX_LONG_LOST_IN_A_ROW = 20;
/** The two reads of a device that its user has selected. */
const MAX_LOST_BY_USER = 2;
/**
 * One that has never answered may merely be slow. Ten are out at once, so that by then the first of them has had five times its
 * timeout to be answered.
 */
const MAX_LOST_BY_UNHEARD = 50;
/** Whoever announces devices that aren't there makes stations. A forgotten one costs a resend at most. */
const MAX_STATIONS = 50_000;

interface Station {
    /** "unheard" has never answered, "silent" has let the last request that ended time out. */
    state: 'unheard' | 'answering' | 'silent';
    /** The last run that it has answered in. */
    discoveryRunId?: string;
    /** Its timeouts since it last answered, of one that is unheard since the last scan began. */
    lost: number;
}

/** Remembers which stations answer, which have fallen silent, and which have never been heard. */
export class StationAnswers {
    private readonly stations = new AgedMap<string, Station>(MAX_STATIONS);

    noteAnswer(station: string, runId?: string): void {
        const discoveryRunId = runId ?? this.stations.get(station)?.discoveryRunId;
        this.stations.set(station, { state: 'answering', discoveryRunId, lost: 0 });
    }

    /** After the timeout: it is there, and slow. */
    noteLateAnswer(station: string): void {
        const known = this.stations.get(station);
        if (known?.state === 'unheard') known.state = 'silent';
    }

    noteTimeout(station: string): void {
        const known = this.stations.get(station);
        if (!known) return void this.stations.set(station, { state: 'unheard', lost: 1 });
        known.lost++;
        if (known.state === 'answering') known.state = 'silent';
    }

    /** Who was switched off may be there by now. */
    noteScan(): void {
        for (const known of this.stations.values()) if (known.state === 'unheard') known.lost = 0;
    }

    isSilent(station: string): boolean {
        const state = this.stations.get(station)?.state;
        return state === 'unheard' || state === 'silent';
    }

    /** Whether nobody seems to be there: it has never answered, however long it had. */
    isVacant(station: string): boolean {
        const known = this.stations.get(station);
        return known?.state === 'unheard' && known.lost >= MAX_LOST_BY_UNHEARD;
    }

    /** Whether it has answered in that run, and has not fallen silent for good since. */
    answersIn(station: string, discoveryRunId: string): boolean {
        const known = this.stations.get(station);
        return known?.discoveryRunId === discoveryRunId && known.lost <= MAX_LOST_IN_A_ROW;
    }

    /** Whether it has answered in that run, or outside any, and has let so few requests time out since that only long answers may be lost. */
    mayLoseLong(station: string, discoveryRunId: string): boolean {
        const known = this.stations.get(station);
        if (!known || known.state === 'unheard') return false;
        if (!discoveryRunId) return known.lost <= MAX_LOST_BY_USER;
        return known.discoveryRunId === discoveryRunId && known.lost <= MAX_LONG_LOST_IN_A_ROW;
    }

    clear(): void {
        this.stations.clear();
    }
}
