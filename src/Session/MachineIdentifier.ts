/*
 * Derives a lasting identifier of the computer and gives out only its hash. The raw id comes from
 * the registry on Windows and from the first machine-id file with content elsewhere; the host name
 * takes its place when these yield nothing.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const MACHINE_ID_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id'];
const REGISTRY_VALUE = ['query', String.raw`HKLM\SOFTWARE\Microsoft\Cryptography`, '/v', 'MachineGuid'];
const REGISTRY_LIMIT_MS = 5_000;

async function readRegistry(): Promise<string> {
    const tool = join(process.env.SystemRoot || String.raw`C:\Windows`, 'System32', 'reg.exe');
    const { stdout } = await promisify(execFile)(tool, REGISTRY_VALUE, { windowsHide: true, timeout: REGISTRY_LIMIT_MS });
    // The pattern takes the first unbroken text after REG_SZ; output without one counts as empty.
    return /REG_SZ\s+(\S+)/.exec(stdout)?.[1] ?? '';
}

async function readMachineId(): Promise<string> {
    const sources = process.platform === 'win32' ? [readRegistry] : MACHINE_ID_FILES.map(file => () => readFile(file, 'utf8'));
    for (const read of sources) {
        // A source that fails counts as empty, so the next one gets its turn.
        const id = await read().catch(() => '');
        if (id.trim()) return id.trim();
    }
    return hostname();
}

/** The same at each close, another one for each application; what the system calls the computer can't be read from it. */
export async function GetMachineIdentifier(application: string, read = readMachineId): Promise<string> {
    return createHash('sha256')
        .update(`${application}\n${await read()}`)
        .digest('hex');
}
