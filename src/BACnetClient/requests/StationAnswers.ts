import { AgedMap } from './AgedMap';

/** A station that lets more requests than these time out in a row doesn't lose frames: it is gone. */
const MAX_LOST_IN_A_ROW = 16;
/** Whoever announces devices that aren't there makes stations. A forgotten one costs a resend at most. */
const MAX_STATIONS = 50_000;

/** Remembers which stations answer, and which have fallen silent. */
export class StationAnswers {
    /** Stations that let the last request that ended time out. */
    private readonly silent = new AgedMap<string, true>(MAX_STATIONS);
    /** The last run that a station has answered in, and its timeouts since it last answered. */
    private readonly last = new AgedMap<string, { discoveryRunId: string; lost: number }>(MAX_STATIONS);

    noteAnswer(station: string, runId?: string): void {
        this.silent.delete(station);
        const discoveryRunId = runId ?? this.last.get(station)?.discoveryRunId;
        if (discoveryRunId) this.last.set(station, { discoveryRunId, lost: 0 });
    }

    noteTimeout(station: string): void {
        this.silent.set(station, true);
        const last = this.last.get(station);
        if (last) last.lost++;
    }

    isSilent(station: string): boolean {
        return this.silent.has(station);
    }

    /** Whether it has answered in that run, and has not fallen silent for good since. */
    answersIn(station: string, discoveryRunId: string): boolean {
        const last = this.last.get(station);
        return last?.discoveryRunId === discoveryRunId && last.lost <= MAX_LOST_IN_A_ROW;
    }

    clear(): void {
        this.silent.clear();
        this.last.clear();
    }
}
