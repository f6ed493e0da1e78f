import { crc32 } from 'node:zlib';

/** What is taken of a folder, an archive or a package. */
export const MAX_FILE_BYTES = 262_144;
export const MAX_FILES = 500;

export interface ZipEntry {
    /** With "/" between its levels. */
    name: string;
    /** As the archive states it; reading stops where an entry has more. */
    size: number;
    isFolder: boolean;
    read(): Promise<Buffer>;
}

export const IsZip = (octets: Buffer): boolean => octets.subarray(0, 4).equals(Buffer.from('PK\x03\x04'));

/** Lists all entries, those of equal names too, and unpacks none. Fails with the reader's words. */
export async function ReadZipEntries(octets: Buffer): Promise<ZipEntry[]> {
    const { fromBufferPromise, getFileNameLowLevel } = await import('yauzl');
    const zip = await fromBufferPromise(octets, { lazyEntries: true, decodeStrings: false });
    const entries: ZipEntry[] = [];
    for await (const entry of zip.eachEntry()) {
        const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, false);
        entries.push({
            name,
            size: entry.uncompressedSize,
            isFolder: name.endsWith('/'),
            async read() {
                if (entry.isEncrypted())
                    throw new Error('The archive is locked with a password. Unpack it first, then choose the folder.');
                const pieces: Buffer[] = [];
                for await (const piece of await zip.openReadStreamPromise(entry)) pieces.push(piece as Buffer);
                const content = Buffer.concat(pieces);
                if (crc32(content) !== entry.crc32) throw new Error(`The archive is damaged: ${name} has another checksum.`);
                return content;
            },
        });
    }
    return entries;
}

/** Content by name, in that order; a name that ends in "/" is a folder. */
export async function WriteZip(files: Record<string, string | Uint8Array>): Promise<Buffer> {
    const { zipSync } = await import('fflate');
    // It takes plain octets only, of the realm that it runs in.
    const entries = Object.entries(files).map(([name, content]) => [name, Uint8Array.from(Buffer.from(content))]);
    return Buffer.from(zipSync(Object.fromEntries(entries) as Record<string, Uint8Array>));
}
