import { createPrivateKey, pbkdf2Sync, X509Certificate } from 'node:crypto';
import type { asn1, pkcs12 } from 'node-forge';
import { FirstToSucceed } from '../../../Common/FirstToSucceed';

/** The library's own takes thirty times as long, and the client stands still meanwhile. */
function keyFrom(secret: string, salt: string, rounds: number, length: number, { algorithm }: { algorithm: string }): string {
    const [password, grain] = [secret, salt].map(text => Buffer.from(text, 'latin1')) as [Buffer, Buffer];
    return pbkdf2Sync(password, grain, rounds, length, algorithm).toString('latin1');
}

/**
 * Reads what OpenSSL keeps to itself of a PKCS#12 file, and those with ciphers that it has given up, such as RC2. Undefined when
 * this isn't one. The password has been checked: OpenSSL still knows how.
 */
export async function OpenPkcs12(file: Buffer, password: string): Promise<{ cert: string; key: string } | undefined> {
    const { default: forge } = await import('node-forge'); // seldom needed, and large
    Object.assign(forge.pkcs5, { pbkdf2: keyFrom });
    const { certBag = '', keyBag = '', pkcs8ShroudedKeyBag = '' } = forge.pki.oids as Record<string, string>;
    const der = (node: asn1.Asn1) => Buffer.from(forge.asn1.toDer(node).getBytes(), 'latin1');
    // It reads RSA only, and leaves others as they are.
    const certificateIn = ({ cert, asn1 }: pkcs12.Bag) =>
        new X509Certificate(der(cert ? forge.pki.certificateToAsn1(cert) : asn1));
    const keyIn = ({ key, asn1 }: pkcs12.Bag) =>
        createPrivateKey({
            key: der(key ? forge.pki.wrapRsaPrivateKey(forge.pki.privateKeyToAsn1(key)) : asn1),
            format: 'der',
            type: 'pkcs8',
        });
    const open = (passphrase: string) => {
        const pfx = forge.asn1.fromDer(file.toString('latin1'));
        // Without the check value: newer ciphers take the password as UTF-8, and it never.
        pfx.value = (pfx.value as asn1.Asn1[]).slice(0, 2);
        return forge.pkcs12.pkcs12FromAsn1(pfx, false, passphrase);
    };
    try {
        const opened = FirstToSucceed([() => open(password), () => open(Buffer.from(password).toString('latin1'))]);
        const bagsOf = (bagType: string) => opened.getBags({ bagType })[bagType] ?? [];
        const [key] = [pkcs8ShroudedKeyBag, keyBag].flatMap(bagsOf).map(keyIn);
        if (!key) return undefined;
        const certificates = bagsOf(certBag).map(certificateIn);
        const own = certificates.filter(certificate => certificate.checkPrivateKey(key));
        const others = certificates.filter(certificate => !own.includes(certificate));
        return own.length === 0
            ? undefined
            : { cert: [...own, ...others].join(''), key: key.export({ format: 'pem', type: 'pkcs8' }).toString() };
    } catch {
        return undefined;
    }
}
