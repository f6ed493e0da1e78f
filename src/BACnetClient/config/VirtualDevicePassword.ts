import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';

export interface PasswordDigest {
    /** Both in base64. */
    salt: string;
    digest: string;
}

/** Clauses 16.1.1.1.3 and 16.4.1.1.2. */
export const MAX_PASSWORD_LENGTH = 20;
const SALT_OCTETS = 16;
const DIGEST_OCTETS = 32;
/** About 2 ms. The test runs inside the stack's tick: at the usual cost, one peer's wrong guesses would stop all traffic. */
const COST = { N: 1024, r: 8, p: 1 };

const hash = (password: string, salt: Buffer) => scryptSync(password, salt, DIGEST_OCTETS, COST);

export function MakePasswordDigest(password: string): PasswordDigest {
    const salt = randomBytes(SALT_OCTETS);
    return { salt: salt.toString('base64'), digest: hash(password, salt).toString('base64') };
}

function octetsOf(text: unknown, length: number): Buffer | undefined {
    const octets = typeof text === 'string' ? Buffer.from(text, 'base64') : undefined;
    // Node passes over what isn't base64.
    return octets?.length === length && octets.toString('base64') === text ? octets : undefined;
}

/** Whether a request that carried these octets may go ahead. A damaged digest matches no password. */
export function CheckVirtualDevicePassword(device: { passwordDigest?: PasswordDigest }, presented?: Uint8Array | null): boolean {
    if (device.passwordDigest === undefined) return true;
    const password = Buffer.from(presented ?? []).toString('utf8');
    const salt = octetsOf(device.passwordDigest?.salt, SALT_OCTETS);
    const digest = octetsOf(device.passwordDigest?.digest, DIGEST_OCTETS);
    if (!salt || !digest || password.length > MAX_PASSWORD_LENGTH) return false;
    return timingSafeEqual(hash(password, salt), digest);
}

/** Turns the clear password of an older file into a digest. True when the record has changed. */
export function UpgradeVirtualDevicePassword(device: { password?: unknown; passwordDigest?: PasswordDigest }): boolean {
    if (!('password' in device)) return false;
    if (typeof device.password === 'string' && device.password !== '')
        device.passwordDigest = MakePasswordDigest(device.password);
    delete device.password;
    return true;
}
