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
