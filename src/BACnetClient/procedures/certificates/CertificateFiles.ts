import type { X509Certificate } from 'node:crypto';
import { ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { CsrPublicKey, PemBlocks, PemOctets } from '../../../Common/Host/SigningRequestKey';
import { CheckPath } from '../StartParameters';
import { ReadLocalFile } from '../LocalFiles';
import { Stop } from '../Procedure';

/** The largest that the protocol layer reads or writes. */
const MAX_CERTIFICATE_BYTES = 65_536;

/** The octets of a file that the user chose, unchanged. `label` such as "current issuer certificate". */
export function ReadCertificate(path: unknown, label: string): Buffer {
    const octets = ReadLocalFile(CheckPath(path, `Choose the ${label} file.`), MAX_CERTIFICATE_BYTES, {
        failure: `Couldn't read the ${label} file.`,
        tooLarge: size => `The ${label} file is ${size} bytes; at most ${MAX_CERTIFICATE_BYTES} can be written.`,
    });
    return octets.length > 0 ? octets : Stop(`The ${label} file is empty.`);
}

/** Anyone can read what is written to a device: a private key is never among it. */
export function ReadCertificateToWrite(path: unknown, label: string): { octets: Buffer; certificate: X509Certificate } {
    const octets = ReadCertificate(path, label);
    if (octets.includes('PRIVATE KEY'))
        Stop(`The ${label} file holds a private key, which must not reach the device. Choose the certificate alone.`);
    const [certificate] = ReadCertificates(octets);
    if (!certificate) return Stop(`The ${label} file holds no certificate.`);
    // Last year's fits the same request, when the device has kept its key.
    if (Date.parse(certificate.validTo) < Date.now())
        Stop(`The ${label} expired on ${certificate.validTo}, by this computer's clock. Choose the one that holds now.`);
    return { octets, certificate };
}

/** Whether the certificate was made from the request: any other would cut the device off its hub. */
export function AnswersRequest(certificate: X509Certificate, request: Buffer): boolean {
    const [block] = PemBlocks(request.toString('latin1'));
    const key = CsrPublicKey(block ? PemOctets(block.body) : request);
    return key?.equals(certificate.publicKey.export({ format: 'der', type: 'spki' })) ?? false;
}
