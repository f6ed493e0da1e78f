import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { DialogBackend } from './Dialogs';
import { ShellError, within } from './ShellError';

const algorithm = 'aes-256-gcm';
/** Form of a sealed text: this mark, the nonce, the text's octets, the tag. */
const mark = Buffer.from('v1');
const NONCE = 12;
const TAG = 16;
/** The desktop may ask the user to unlock its key store. */
const KEY_LIMIT_MS = 60_000;

/** Short texts sealed for this user of this computer, under a key that the system keeps. */
export class Secrets {
    constructor(private readonly key: Buffer | undefined) {}

    get available(): boolean {
        return this.key !== undefined;
    }

    encrypt(text: string): Buffer {
        const nonce = randomBytes(NONCE);
        const cipher = createCipheriv(algorithm, this.requireKey(), nonce);
        return Buffer.concat([mark, nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    }

    decrypt(sealed: Buffer): string {
        const key = this.requireKey();
        const start = mark.length + NONCE;
        try {
            if (sealed.length < start + TAG || !sealed.subarray(0, mark.length).equals(mark)) throw new Error('no sealed text');
            const decipher = createDecipheriv(algorithm, key, sealed.subarray(mark.length, start), { authTagLength: TAG });
            decipher.setAuthTag(sealed.subarray(-TAG));
            return decipher.update(sealed.subarray(start, -TAG), undefined, 'utf8') + decipher.final('utf8');
        } catch {
            throw new ShellError('refused', 'The text was not sealed by this program for this user');
        }
    }

    private requireKey(): Buffer {
        if (!this.key) throw new ShellError('secrets-unavailable', 'This system keeps no key for the program');
        return this.key;
    }
}

/** Without a key store on this system the result says so, and the program keeps its own plain form. */
export async function openSecrets(backend: DialogBackend, program: string, folder: string): Promise<Secrets> {
    const asked = backend.ask({ kind: 'key', program, file: join(folder, `${program}.key`) });
    const key = await within(asked, KEY_LIMIT_MS, 'The key store').catch(() => undefined);
    return new Secrets(key === undefined ? undefined : Buffer.from(String(key), 'base64'));
}
