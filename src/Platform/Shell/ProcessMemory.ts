/*
 * Measures the memory of one process and brings the figures of two systems into the same form, in
 * kB. Outside Windows the summary under /proc is read, and a system without it gives undefined
 * like any other failure.
 */
import { readFile } from 'node:fs/promises';
import type { ProcessMemory } from './Types';

async function linuxMemory(processId: number): Promise<ProcessMemory> {
    const text = await readFile(`/proc/${processId}/smaps_rollup`, 'utf8');
    // A line "Rss: 5120 kB" gives 5120; a figure that is not listed counts as 0.
    const kB = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(text)?.[1] ?? 0);
    return {
        processId,
        residentKB: kB('Rss'),
        privateKB: kB('Private_Clean') + kB('Private_Dirty'),
        sharedKB: kB('Shared_Clean') + kB('Shared_Dirty'),
    };
}

const QUERY_INFORMATION = 0x1000 | 0x10;
/** PROCESS_MEMORY_COUNTERS_EX: its size, and where two of its figures stand. */
const counterSize = 80;
const workingSetAt = 16;
/**
 * The last field: 72 and its 8 octets make up the 80.
 */
const privateUsageAt = 72;

async function windowsMemory(processId: number): Promise<ProcessMemory | undefined> {
    const { default: koffi } = await import('koffi');
    const kernel = koffi.load('kernel32.dll');
    const open = kernel.func('intptr_t __stdcall OpenProcess(uint32_t, bool, uint32_t)');
    const read = kernel.func('bool __stdcall K32GetProcessMemoryInfo(intptr_t, void *, uint32_t)');
    const close = kernel.func('bool __stdcall CloseHandle(intptr_t)');
    const handle = open(QUERY_INFORMATION, false, processId);
    if (!handle) return undefined;
    const counters = Buffer.alloc(counterSize);
    // The structure has to state its own size in its first field.
    counters.writeUInt32LE(counterSize, 0);
    const done = read(handle, counters, counterSize);
    // Closed before the result is looked at, so a failed reading leaves no handle open.
    close(handle);
    if (!done) return undefined;
    const residentKB = Number(counters.readBigUInt64LE(workingSetAt)) / 1024;
    const privateKB = Number(counters.readBigUInt64LE(privateUsageAt)) / 1024;
    // Private memory may be paged out and so exceed the resident part: 50000 resident and 60000
    // private give 0 shared.
    return { processId, residentKB, privateKB, sharedKB: Math.max(0, residentKB - privateKB) };
}

/** Nothing when the process is gone or the system does not tell. */
export async function memoryOf(processId: number): Promise<ProcessMemory | undefined> {
    try {
        // The awaits keep a rejection inside this try.
        return process.platform === 'win32' ? await windowsMemory(processId) : await linuxMemory(processId);
    } catch {
        return undefined;
    }
}
