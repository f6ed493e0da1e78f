import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { MonitorItem, MovedKeys } from '../../Common/Records/MonitorList';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { extractNumericValue, IsOverdue, ReadAt } from '../Values/Readings';
import { MoveKeys } from './MoveKeys';

export interface BufferSample {
    /** When the value was read, in milliseconds since 1970. */
    ts: number;
    /** Null is a gap in the trace. */
    value: number | null;
    /** Polls before it brought nothing. */
    endsSilence?: boolean;
}

export const MAX_SAMPLES = 10_000;
/** A shorter history is soon there again. */
const WORTH_KEEPING_MS = 60_000;

/** The history of the graphed objects, oldest first. Views watch `version`: nobody follows the samples themselves. */
export const useMonitorBufferStore = defineStore('monitorBuffer', () => {
    const buffers = new Map<string, BufferSample[]>();
    /** When the last exported sample was read. */
    const exported = new Map<string, number>();
    const version = ref(0);

    /** Those that the device itself has given, once another one has its address. */
    function keepProven(key: string, provenAt: number): void {
        const samples = buffers.get(key) ?? [];
        const proven = samples.filter(({ ts }) => ts <= provenAt);
        if (proven.length === samples.length) return;
        if (proven.length > 0) buffers.set(key, proven);
        else buffers.delete(key);
        version.value++;
    }

    return {
        version,
        getBuffer: (key: string): readonly BufferSample[] => buffers.get(key) ?? [],
        /** One sample for each read: a value that merely comes by again is none. */
        pushSample(key: string, item: MonitorItem, pollingRateMs = Infinity): void {
            const provenAt = item[PROPERTY.PRESENT_VALUE]?.PropertyAccessError?._provenAt;
            if (typeof provenAt === 'number') return keepProven(key, provenAt);
            const samples = buffers.get(key) ?? [];
            const ts = ReadAt(item, PROPERTY.PRESENT_VALUE);
            if (ts === null || ts === samples.at(-1)?.ts) return;
            const endsSilence = IsOverdue(samples.at(-1)?.ts ?? null, ts, pollingRateMs);
            if (samples.push({ ts, value: extractNumericValue(item), endsSilence }) > MAX_SAMPLES) samples.shift();
            buffers.set(key, samples);
            version.value++;
        },
        moveKeys(moved: MovedKeys): void {
            for (const map of [buffers, exported]) MoveKeys<unknown>(map, moved);
            version.value++;
        },
        removeKey(key: string): void {
            buffers.delete(key);
            exported.delete(key);
            version.value++;
        },
        noteExport: (key: string, lastTs: number): void => void exported.set(key, lastTs),
        /** Of how many histories something would be missed. */
        countUnsaved: (): number =>
            [...buffers].filter(([key, samples]) => {
                const unsaved = samples.find(({ ts }) => ts > (exported.get(key) ?? -Infinity));
                return unsaved && samples.at(-1)!.ts - unsaved.ts > WORTH_KEEPING_MS;
            }).length,
    };
});
