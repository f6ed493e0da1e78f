import { renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { queryObjects } from 'node:v8';

// Loaded into every Node process of the program: on SIGUSR2 it writes down what it holds after a collection.
const own = setTimeout(() => undefined, 0);
const { constructor: Timeout } = own;
process.on('SIGUSR2', () => {
    const timers = queryObjects(Timeout, { format: 'count' });
    const resources = process.getActiveResourcesInfo().filter(name => name !== 'Timeout' && name !== 'Immediate');
    const { heapUsed, external } = process.memoryUsage();
    const noted = { timers, handles: resources.length, 'MB of heap': (heapUsed + external) / 1e6 };
    const file = join(tmpdir(), `gauge-${process.pid}.json`);
    writeFileSync(`${file}.part`, JSON.stringify(noted));
    renameSync(`${file}.part`, file);
});
