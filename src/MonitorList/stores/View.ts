import { defineStore } from 'pinia';

export const TRACE_PALETTE = [
    '#3b82f6',
    '#10b981',
    '#f59e0b',
    '#ef4444',
    '#8b5cf6',
    '#ec4899',
    '#06b6d4',
    '#f97316',
    '#84cc16',
    '#6366f1',
] as const;

/** What is graphed, and how. */
export const useMonitorViewStore = defineStore('monitorView', {
    state: () => ({
        /** Of the graphed keys, in the order in which they were graphed. */
        traceColors: new Map<string, string>(),
        paletteCursor: 0,
        graphOptions: { timeframeSec: 600, paused: false },
    }),
    getters: {
        graphedKeys: ({ traceColors }) => [...traceColors.keys()],
    },
    actions: {
        isGraphed(key: string): boolean {
            return this.traceColors.has(key);
        },
        colorFor(key: string): string {
            return this.traceColors.get(key) ?? TRACE_PALETTE[0];
        },
        toggleGraph(key: string): void {
            if (this.isGraphed(key)) this.removeKey(key);
            else this.traceColors.set(key, TRACE_PALETTE[this.paletteCursor++ % TRACE_PALETTE.length]!);
        },
        /** A pause ends with the last trace: the next graph would stand still from its start. */
        removeKey(key: string): void {
            if (this.traceColors.delete(key) && this.traceColors.size === 0) this.graphOptions.paused = false;
        },
        setTimeframe(seconds: number): void {
            this.graphOptions.timeframeSec = seconds;
        },
        togglePause(): void {
            this.graphOptions.paused = !this.graphOptions.paused;
        },
    },
});
