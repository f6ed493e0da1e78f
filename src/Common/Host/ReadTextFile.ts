import { readFileSync } from 'node:fs';

/** Editors on Windows also save UTF-16, or in the system's own characters: read as UTF-8, the next save would lose each "ü". */
function decode(octets: Buffer): string {
    if (octets[0] === 0xff && octets[1] === 0xfe) return new TextDecoder('utf-16le').decode(octets);
    try {
        return new TextDecoder('utf-8', { fatal: true }).decode(octets);
    } catch {
        return new TextDecoder('windows-1252').decode(octets);
    }
}

/** The text of a file without its byte-order mark, or nothing when there is none. A file that can't be read throws. */
export function ReadTextFile(path: string): string | undefined {
    try {
        return decode(readFileSync(path));
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
    }
}
