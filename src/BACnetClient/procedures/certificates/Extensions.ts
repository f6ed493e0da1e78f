import type { X509Certificate } from 'node:crypto';
import { readTlv } from '../../../Common/Host/SigningRequestKey';

const EXTENSIONS = 0xa3;
/** 2.5.29.35 and 2.5.29.15 */
const AUTHORITY_KEY_IDENTIFIER = Buffer.from('0603551d23', 'hex');
const KEY_USAGE = Buffer.from('0603551d0f', 'hex');
const KEY_IDENTIFIER = 0x80;
/** MD5 and SHA-1 with RSA, and SHA-1 with an elliptic key. */
const OLD_SIGNATURES = ['06092a864886f70d010104', '06092a864886f70d010105', '06072a8648ce3d0401'];
/** Tag, length and the count of unused bits stand before them. */
const FIRST_BITS = 3;

/** The elements within the one that begins at `start`, whole. */
function* elementsIn(der: Buffer, start = 0): Generator<Buffer> {
    const outer = readTlv(der, start, der.length);
    for (let at = outer?.content ?? 0; outer && at < outer.end;) {
        const element = readTlv(der, at, outer.end);
        if (!element) return;
        yield der.subarray(at, element.end);
        at = element.end;
    }
}

/** What the certificate says under that name. */
function extensionOf({ raw }: X509Certificate, name: Buffer): Buffer | undefined {
    const [signed = raw] = elementsIn(raw);
    const wrapped = [...elementsIn(signed)].find(([tag]) => tag === EXTENSIONS);
    const [extensions] = wrapped ? elementsIn(wrapped) : [];
    const extension = [...(extensions ? elementsIn(extensions) : [])].find(each => elementsIn(each).next().value?.equals(name));
    const octets = extension && [...elementsIn(extension)].at(-1);
    const [value] = octets ? elementsIn(octets) : [];
    return value;
}

/**
 * Which key of its issuer has signed the certificate, as that says itself. Undefined when it doesn't. An issuer's name and serial
 * number, which may stand beside it, change when that is renewed.
 */
export function AuthorityKeyOf(certificate: X509Certificate): Buffer | undefined {
    const identifier = extensionOf(certificate, AUTHORITY_KEY_IDENTIFIER);
    return identifier && [...elementsIn(identifier)].find(([tag]) => tag === KEY_IDENTIFIER);
}

/** The first eight bits, digitalSignature the highest. Undefined when its key is for all. */
export const KeyUsageOf = (certificate: X509Certificate): number | undefined => extensionOf(certificate, KEY_USAGE)?.[FIRST_BITS];

export function HasOldSignature({ raw }: X509Certificate): boolean {
    const [, algorithm] = elementsIn(raw);
    const [name] = algorithm ? elementsIn(algorithm) : [];
    return OLD_SIGNATURES.includes(name?.toString('hex') ?? '');
}
