import type { X509Certificate } from 'node:crypto';
import { readTlv } from '../../../Common/Host/SigningRequestKey';

const EXTENSIONS = 0xa3;
/** 2.5.29.35 */
const AUTHORITY_KEY_IDENTIFIER = Buffer.from('0603551d23', 'hex');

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

/** Which key of its issuer has signed the certificate, as that says itself. Undefined when it doesn't. */
export function AuthorityKeyOf({ raw }: X509Certificate): Buffer | undefined {
    const [signed = raw] = elementsIn(raw);
    const wrapped = [...elementsIn(signed)].find(([tag]) => tag === EXTENSIONS);
    const [extensions] = wrapped ? elementsIn(wrapped) : [];
    const extension = [...(extensions ? elementsIn(extensions) : [])].find(each => {
        const [name] = elementsIn(each);
        return name?.equals(AUTHORITY_KEY_IDENTIFIER);
    });
    return extension && [...elementsIn(extension)].at(-1);
}
