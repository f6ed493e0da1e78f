import { execFileSync } from 'node:child_process';
import { chmodSync, closeSync, constants, mkdtempSync, openSync, rmSync, symlinkSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ReadStream } from 'node:tty';
import koffi from 'koffi';
import { DATA_CRC_LENGTH, HEADER_LENGTH } from '../../src/Platform/MSTPThread/Frame';
import type { Bus } from './Bus';
import type { AdapterTraits } from './OurEnd';

const TURNAROUND_OCTETS = 4;
/** The line waits some 35 ms for the use of a token: a frame that began within that time but came later, and whole, would seem lost. */
const LONGEST_WHOLE_MS = 25;

function frameLength(octets: Uint8Array): number {
    const data = (octets[5] ?? 0) * 256 + (octets[6] ?? 0);
    return HEADER_LENGTH + (data > 0 ? data + DATA_CRC_LENGTH : 0);
}

interface Terminal {
    /** What the program at the other end writes. */
    said: ReadStream;
    write(octets: Uint8Array): void;
    close(): void;
}

/** A terminal in this very process: each further one between the bus and the program would cost both their timing. */
function openTerminal(link: string): Terminal {
    const system = koffi.load('libc.so.6');
    const mode = constants.O_RDWR | constants.O_NOCTTY;
    // No child gets it: the port hangs up when this process closes it. While nobody reads the port, this process must not wait.
    const own = openSync('/dev/ptmx', mode | constants.O_NONBLOCK);
    system.func('int unlockpt(int)')(own);
    const path = system.func('const char *ptsname(int)')(own) as string;
    execFileSync('stty', ['-F', path, 'raw', '-echo']);
    chmodSync(path, 0o666);
    symlinkSync(path, link);
    const held = openSync(path, mode); // or our end would fail whenever the program closes the other
    const said = new ReadStream(own);
    return {
        said,
        write(octets) {
            try {
                writeSync(own, octets);
            } catch (error) {
                if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error; // nobody reads the port
            }
        },
        close() {
            rmSync(link);
            said.destroy();
            closeSync(held);
        },
    };
}

/** What the system says while the adapter is plugged in. */
const udevadm = (path: string) => `#!/bin/sh
[ -e ${path} ] && cat <<END
P: /devices/usb1/1-1/ttyUSB0
N: ttyUSB0
E: DEVNAME=${path}
E: ID_VENDOR_ENC=Played\\x20Adapters

END
exit 0
`;

/** A serial port of this computer that leads to a played bus. */
export class PtyAdapter {
    /** With this folder first in its PATH, a program finds the port in the system's list. */
    readonly folder = mkdtempSync(join(tmpdir(), 'bus-'));
    readonly path = join(this.folder, 'ttyUSB0');
    /** The trunk's cable: without it the port is there, and nobody is heard. */
    isOnTrunk = true;
    private terminal?: Terminal;
    private unplug?: () => void;

    constructor(
        private readonly bus: Bus,
        private readonly traits: AdapterTraits = {},
    ) {
        chmodSync(this.folder, 0o755); // the program runs as another user
        writeFileSync(join(this.folder, 'udevadm'), udevadm(this.path), { mode: 0o755 });
    }

    /** The processes that have the port open, but for the one that plays it. */
    get holders(): number[] {
        const found = execFileSync('fuser', [this.path], { encoding: 'utf8', stdio: 'pipe' });
        return found
            .trim()
            .split(/\s+/)
            .map(Number)
            .filter(id => id !== process.pid);
    }

    plugIn(): this {
        const { bus, traits } = this;
        const terminal = openTerminal(this.path);
        const held: Uint8Array[] = [];
        const arrive = (octets: Uint8Array) => {
            if (held.push(octets) > 1) return;
            const handOver = () => this.terminal?.write(Buffer.concat(held.splice(0)));
            if (traits.holdsMs) bus.clock.at(bus.clock.now() + traits.holdsMs, handOver);
            else handOver();
        };
        let [unsent, freeAt] = [Buffer.alloc(0), 0];
        // A port says one after the other.
        terminal.said.on('data', (octets: Buffer) => {
            unsent = Buffer.concat([unsent, octets]);
            for (let length; (length = frameLength(unsent)) <= unsent.length; unsent = unsent.subarray(length)) {
                const frame = unsent.subarray(0, length);
                bus.clock.at(freeAt, () => {
                    // The line could not hear the frame that this process has played late: it must not harm it.
                    if (this.isOnTrunk && (!bus.isBusy || !bus.clock.hasStalled())) bus.send('ours', frame);
                });
                freeAt = Math.max(freeAt, bus.clock.now()) + bus.timeOf(length + TURNAROUND_OCTETS);
                if (traits.echoes) bus.clock.at(freeAt, () => arrive(frame));
            }
        });
        this.terminal = terminal;
        // On a busy machine this process may be late in the middle of a frame, and the line would give it up.
        const hear = (octets: Uint8Array) => this.isOnTrunk && arrive(octets);
        this.unplug = bus.plug('ours', { hear, piecesFrom: LONGEST_WHOLE_MS });
        return this;
    }

    /** As when it is pulled out of the computer. */
    pullOut(): void {
        this.unplug?.();
        this.terminal?.close();
        this.terminal = undefined;
    }

    remove(): void {
        this.pullOut();
        rmSync(this.folder, { recursive: true, force: true });
    }
}
