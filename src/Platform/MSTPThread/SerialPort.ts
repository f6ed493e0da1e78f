import { readSync, writeSync } from 'node:fs';
import type { LinuxPortBinding, WindowsPortBinding } from '@serialport/bindings-cpp';

export interface SerialPort {
    /** What came while this process stood still is handed over some time after it: a thread reads the port. */
    readonly isBehind: boolean;
    /** All octets that have arrived since the last call. */
    take(): Uint8Array;
    /** At once, and whole. */
    write(octets: Uint8Array): void;
}

export interface PortListener {
    arrived(): void;
    /** The adapter was pulled out, or its driver has failed. */
    lost(reason: string): void;
}

/** The codes of `GetLastConfigureError`, by what the library or the system says. */
const openErrors: [RegExp, number][] = [
    [/No such (file|device)|File not found/i, -1],
    [/Permission denied|Access denied|Cannot lock port|busy/i, -2],
    [/GetCommState/, -3],
    [/SetCommState|baud rate/, -5],
    [/SetCommTimeouts/, -6],
];

export const openErrorCode = (text: string) => openErrors.find(([pattern]) => pattern.test(text))?.[1] ?? 0;

const WINDOWS_DEVICE = /^\\\\\.\\/;
/** Some 90 ms at the highest rate. */
const READ_SIZE = 1024;

export async function openPort(name: string, baudRate: number, listener: PortListener): Promise<SerialPort> {
    const { autoDetect } = await import('@serialport/bindings-cpp');
    const path = name.replace(WINDOWS_DEVICE, ''); // the library adds its own
    const port = await autoDetect().open({ path, baudRate, dataBits: 8, parity: 'none', stopBits: 1, lock: true });
    if (!('poller' in port)) return windowsPort(port as WindowsPortBinding, listener);
    // The modem lines as the system has set them; a driver that can't do it keeps its usual delay.
    const lines = { brk: false, cts: false, dsr: false, dtr: true, rts: true };
    await (port as LinuxPortBinding).set({ ...lines, lowLatency: true }).catch(() => undefined);
    return unixPort(port as LinuxPortBinding, listener);
}

/** The library's own `read` spins for ever on a port that has hung up. */
function unixPort({ fd, poller }: LinuxPortBinding, { arrived, lost }: PortListener): SerialPort {
    const buffer = Buffer.alloc(READ_SIZE);
    let isLost = false;
    const lose = (reason: string) => {
        if (!isLost) setImmediate(lost, reason); // whoever is using the port comes to an end first
        isLost = true;
    };
    const attempt = (work: () => number, onEnd: string): number => {
        try {
            return isLost ? 0 : work() || (lose(onEnd), 0);
        } catch (error) {
            if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') lose((error as Error).message);
            return 0;
        }
    };
    const watch = () => {
        poller.once('readable', (error: Error | null) => {
            if (error) return lose(error.message);
            arrived();
            if (!isLost) watch();
        });
    };
    watch();
    return {
        isBehind: false,
        take() {
            const parts: Buffer[] = [];
            for (let count = READ_SIZE; count === READ_SIZE;) {
                count = attempt(() => readSync(fd!, buffer), 'the port has hung up');
                parts.push(Buffer.from(buffer.subarray(0, count)));
            }
            return Buffer.concat(parts);
        },
        write: octets => void attempt(() => writeSync(fd!, octets), 'the port takes nothing'),
    };
}

function windowsPort(port: WindowsPortBinding, { arrived, lost }: PortListener): SerialPort {
    let waiting: Buffer[] = [];
    const read = async () => {
        for (;;) {
            const { buffer, bytesRead } = await port.read(Buffer.alloc(READ_SIZE), 0, READ_SIZE);
            waiting.push(buffer.subarray(0, bytesRead));
            arrived();
        }
    };
    const fail = (error: Error) => lost(error.message);
    read().catch(fail);
    return {
        isBehind: true,
        take() {
            const octets = Buffer.concat(waiting);
            waiting = [];
            return octets;
        },
        write: octets => void port.write(Buffer.from(octets)).catch(fail),
    };
}
