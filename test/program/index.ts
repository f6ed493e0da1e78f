import { onTestFinished } from 'vitest';
import { Driver, type DriverOptions } from './Driver';

export { until } from '../shell/Parts';
export { Driver } from './Driver';
export { ADAPTER, canIsolate } from './Namespace';

/** Starts the program for the running test, and ends it with that test. */
export async function StartProgram(options?: DriverOptions): Promise<Driver> {
    const starting = Driver.start(options);
    onTestFinished(async () => (await starting.catch(() => undefined))?.end());
    return starting;
}
