/*
 * Turns the octets of a private key, with or without a passphrase, into a KeyObject.
 */
import { createPrivateKey, type KeyObject } from 'node:crypto';
import { FirstToSucceed } from '../FirstToSucceed';
import { IsPem } from './BacnetScCertificates';

/** From PEM, or from DER in any of its forms. */
export function ReadPrivateKey(key: Buffer, passphrase?: string): KeyObject {
    if (IsPem(key)) return createPrivateKey({ key, passphrase });
    const asDer = (type: 'pkcs8' | 'pkcs1' | 'sec1') => createPrivateKey({ key, format: 'der', type, passphrase });
    // DER has no label to tell its kind, so each is a separate attempt.
    return FirstToSucceed([() => asDer('pkcs8'), () => asDer('pkcs1'), () => asDer('sec1')]);
}
