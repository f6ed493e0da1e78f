import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import koffi from 'koffi';
import { WriteFileAtomically } from '../../../Common/Host/WriteFileAtomically';

const NO_QUESTIONS = 1;

/** DATA_BLOB: a length and a pointer. */
function blobOf(data: Buffer): Buffer {
    const blob = Buffer.alloc(16);
    blob.writeUInt32LE(data.length, 0);
    blob.writeBigUInt64LE(koffi.address(data), 8);
    return blob;
}

function convert(call: 'CryptProtectData' | 'CryptUnprotectData', data: Buffer): Buffer {
    const convertData = koffi
        .load('crypt32.dll')
        .func(`bool __stdcall ${call}(void *, void *, void *, void *, void *, uint32_t, void *)`);
    const free = koffi.load('kernel32.dll').func('intptr_t __stdcall LocalFree(intptr_t)');
    const result = Buffer.alloc(16);
    if (!convertData(blobOf(data), null, null, null, null, NO_QUESTIONS, result)) throw new Error('the system refused the key');
    const address = result.readBigUInt64LE(8);
    const converted = Buffer.from(koffi.decode(address, 'uint8_t', result.readUInt32LE(0)) as number[]);
    free(address);
    return converted;
}

/** The program's own key in a file that the system has sealed for this user of this computer. */
export function sealedKey(file: string): string {
    if (existsSync(file)) return convert('CryptUnprotectData', readFileSync(file)).toString('base64');
    const key = randomBytes(32);
    mkdirSync(dirname(file), { recursive: true });
    // Half a file would be there for good.
    WriteFileAtomically(file, convert('CryptProtectData', key), { orInPlace: false });
    return key.toString('base64');
}
