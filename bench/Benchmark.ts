/** One measured figure; `ratio` compares it with its yardstick, measured in the same run. */
export interface BenchmarkResult {
    name: string;
    figure: number;
    unit: string;
    ratio?: number;
    yardstick?: string;
}

/** "small" only shows that the benchmark still runs. */
export type BenchmarkLoad = 'full' | 'small';

/** What each file `bench/<name>.bench.ts` exports as default. */
export type Benchmark = (load: BenchmarkLoad) => BenchmarkResult[] | Promise<BenchmarkResult[]>;

/** A figure beside the most that it may be. */
export const bar = (name: string, figure: number, unit: string, allowed: number): BenchmarkResult => ({
    name,
    figure,
    unit,
    ratio: figure / allowed,
    yardstick: `the ${Math.round(allowed)} ${unit} allowed`,
});

export const median = (figures: readonly number[]): number => figures.toSorted((a, b) => a - b)[figures.length >> 1] ?? 0;
