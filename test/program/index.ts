import { onTestFinished } from 'vitest';
import { until } from '../shell/Parts';
import { Driver, type DriverOptions } from './Driver';

export { until } from '../shell/Parts';
export { Driver } from './Driver';
export { ADAPTER, canIsolate } from './Namespace';

/** Sends each second until that holds: nobody repeats an unconfirmed message that is lost, as some are on a busy trunk. */
export function sendUntil(what: string, send: () => void, condition: () => boolean): Promise<boolean> {
    let sentAt = 0;
    return until(what, () => {
        if (Date.now() - sentAt > 1000) {
            sentAt = Date.now();
            send();
        }
        return condition();
    });
}

/** Starts the program for the running test, and ends it with that test. */
export async function StartProgram(options?: DriverOptions): Promise<Driver> {
    const starting = Driver.start(options);
    onTestFinished(async () => (await starting.catch(() => undefined))?.end());
    return starting;
}
