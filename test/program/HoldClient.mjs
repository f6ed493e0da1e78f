import { existsSync } from 'node:fs';

// Loaded into every process of the program: holds the client process back until the test has seen what comes before it.
if (process.argv[1]?.endsWith('BACnetClient.js')) {
    const cell = new Int32Array(new SharedArrayBuffer(4));
    while (!existsSync(process.env.HOLD_CLIENT_UNTIL)) Atomics.wait(cell, 0, 0, 20);
}
