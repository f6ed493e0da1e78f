import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AdapterTraits } from './OurEnd';
import type { Bus } from './Bus';

/** A serial port that leads to a played bus. */
export interface PtyAdapter {
    path: string;
    /** Of the process behind it. */
    pid: number;
    /** As when the cable is pulled out of the computer. */
    pullOut(): Promise<void>;
}

/** Every chunk that comes through the pseudo-terminal is one frame: the line writes each at once. */
export async function plugAdapter(bus: Bus, { echoes, holdsMs = 0 }: AdapterTraits = {}, path?: string): Promise<PtyAdapter> {
    const folder = mkdtempSync(join(tmpdir(), 'bus-'));
    const link = path ?? join(folder, 'ttyUSB0');
    const pty = spawn('socat', [`pty,raw,echo=0,mode=666,link=${link}`, '-'], { stdio: ['pipe', 'pipe', 'inherit'] });
    const hasEnded = new Promise<void>(resolve => pty.once('exit', () => resolve()));
    while (!existsSync(link)) await new Promise(resolve => setTimeout(resolve, 5));
    pty.stdin.on('error', () => undefined); // pulled out

    let held: Uint8Array[] = [];
    const arrive = (octets: Uint8Array) => {
        if (held.push(octets) > 1) return;
        const handOver = () => pty.stdin.write(Buffer.concat(held.splice(0)));
        if (holdsMs) bus.clock.at(bus.clock.now() + holdsMs, handOver);
        else handOver();
    };
    const unplug = bus.plug('ours', { hear: arrive });
    pty.stdout.on('data', (frame: Buffer) => {
        const endsAt = bus.send('ours', frame);
        if (echoes) bus.clock.at(endsAt, () => arrive(frame));
    });
    return {
        path: link,
        pid: pty.pid!,
        async pullOut() {
            unplug();
            held = [];
            pty.kill();
            await hasEnded;
            rmSync(folder, { recursive: true, force: true });
        },
    };
}
