import type { ChildProcess } from 'node:child_process';
import { Endpoint } from './Endpoint';
import { shellChannel } from './Page/Setup';
import { processTransport, takeBatch } from './ProcessTransport';

const transport = processTransport(process as unknown as ChildProcess);

/** The channels of a process that the shell has started in place of a window's page. */
export const channels = new Endpoint(transport);

process.on('message', batch => takeBatch(channels, batch));
process.on('exit', transport.flush); // its last words say why it ends
// The main process decides when this one ends; a terminal's Ctrl+C reaches both.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => undefined);
process.on('disconnect', () => process.exit(0)); // nobody is left to serve
// said once the whole script has run without a fault
setImmediate(() => channels.send(`${shellChannel}loaded`));
