import type { ChildProcess } from 'node:child_process';
import { Endpoint } from './Endpoint';
import { shellChannel } from './Page/Setup';
import { processTransport } from './ProcessTransport';

/** The channels of a process that the shell has started in place of a window's page. */
export const channels = new Endpoint(processTransport(process as unknown as ChildProcess));

process.on('message', text => channels.take(text as string));
// The main process decides when this one ends; a terminal's Ctrl+C reaches both.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => undefined);
process.on('disconnect', () => process.exit(0)); // nobody is left to serve
// said once the whole script has run without a fault
setImmediate(() => channels.send(`${shellChannel}loaded`));
