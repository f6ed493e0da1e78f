import { LocalTimeFormat } from '../../Common/time';
import type { BufferSample } from '../stores/Buffers';

export interface LegendEntry {
    key: string;
    label: string;
    color: string;
}

export interface Trace extends LegendEntry {
    samples: readonly BufferSample[];
}

/** All that the chart shows at one moment. Times are milliseconds since 1970. */
export interface Frame {
    from: number;
    to: number;
    traces: readonly Trace[];
}

export function BuildFrame(
    legend: readonly LegendEntry[],
    samplesOf: (key: string) => readonly BufferSample[],
    timeframeSec: number,
    to: number,
): Frame {
    const from = to - timeframeSec * 1000;
    const inView = ({ ts }: BufferSample) => ts >= from && ts <= to;
    return { from, to, traces: legend.map(entry => ({ ...entry, samples: samplesOf(entry.key).filter(inView) })) };
}

export interface Reading extends LegendEntry, BufferSample {}

/** Of each trace the point nearest to that time, and the time of the nearest of them all. */
export function ReadingsAt({ traces }: Frame, time: number): { ts: number; readings: Reading[] } | undefined {
    const nearer = <Point extends BufferSample>(a: Point, b: Point) => (Math.abs(b.ts - time) < Math.abs(a.ts - time) ? b : a);
    const readings = traces.flatMap(({ samples, ...entry }) => (samples.length ? { ...entry, ...samples.reduce(nearer) } : []));
    return readings.length > 0 ? { ts: readings.reduce(nearer).ts, readings } : undefined;
}

/** The chart finds no steps for an axis that leads much further. */
const MOST_ON_SCALE = 1e15;

/** Broken sensors report the largest number there is: it must not flatten all other values. */
export function ValueRange({ traces }: Frame): [low: number, high: number] {
    const onScale = traces.flatMap(({ samples }) =>
        samples.flatMap(({ value }) => (value !== null && Math.abs(value) <= MOST_ON_SCALE ? value : [])),
    );
    if (onScale.length === 0) return [0, 1];
    const low = onScale.reduce((a, b) => Math.min(a, b));
    const high = onScale.reduce((a, b) => Math.max(a, b));
    // A flat line needs room too.
    const room = Math.max((high - low) * 0.1, Math.abs(high) * 1e-3, high === low ? 0.5 : 0);
    return [low - room, high + room];
}

/** Of the samples that fall on one column of the screen only the ends, the extremes and a gap can be seen. */
export function Thinned(samples: readonly BufferSample[], msPerColumn: number): BufferSample[] {
    const kept: BufferSample[] = [];
    const columnOf = (index: number) => Math.floor(samples[index]!.ts / msPerColumn);
    for (let first = 0, last = 0; first < samples.length; first = ++last) {
        let [low, high, gap] = [first, first, first];
        while (last + 1 < samples.length && columnOf(last + 1) === columnOf(first)) {
            const { value } = samples[++last]!;
            if (value === null) gap = last;
            else if (value < (samples[low]!.value ?? Infinity)) low = last;
            if (value !== null && value > (samples[high]!.value ?? -Infinity)) high = last;
        }
        for (const index of new Set([first, low, high, gap, last].sort((a, b) => a - b))) kept.push(samples[index]!);
    }
    return kept;
}

const timeFormat = LocalTimeFormat({ hour: '2-digit', minute: '2-digit', second: '2-digit' });
export const TimeOfDay = (ts: number): string => timeFormat(new Date(ts));
