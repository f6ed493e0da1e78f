import type { ChildProcess } from 'node:child_process';
import { Endpoint } from './Endpoint';
import { shellChannel } from './Page/Setup';
import { processTransport, takeBatch } from './ProcessTransport';

const LAST_WORK_MS = 10_000;

const transport = processTransport(process as unknown as ChildProcess);

/** The channels of a process that the shell has started in place of a window's page. */
export const channels = new Endpoint(transport);

let lastWork: (limitMs: number) => unknown = () => undefined;

/** What this process still has to do when the main process has died under it. It ends with that, or when the time is over. */
export function BeforeLonelyEnd(work: typeof lastWork): void {
    lastWork = work;
}

process.on('message', batch => takeBatch(channels, batch));
process.on('exit', transport.flush); // its last words say why it ends
// The main process decides when this one ends; a terminal's Ctrl+C reaches both.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => undefined);
process.on('disconnect', () => {
    const end = () => process.exit(0); // nobody is left to serve
    setTimeout(end, LAST_WORK_MS);
    (async () => lastWork(LAST_WORK_MS))().then(end, end);
});
// said once the whole script has run without a fault
setImmediate(() => channels.send(`${shellChannel}loaded`));
