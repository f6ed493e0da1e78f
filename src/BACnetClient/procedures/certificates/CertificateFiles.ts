import type { X509Certificate } from 'node:crypto';
import { EndsAtTrustedCa, flattened, ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { CsrPublicKey, PemBlocks, PemOctets } from '../../../Common/Host/SigningRequestKey';
import { CheckPath } from '../StartParameters';
import { ReadLocalFile } from '../LocalFiles';
import type { HeldCertificates } from '../../../Platform/BACnetStack';
import { Stop } from '../Procedure';
import { AuthorityKeyOf } from './AuthorityKey';

/** The largest that the protocol layer reads or writes. */
const MAX_CERTIFICATE_BYTES = 65_536;
/** Between the clocks of the authority, the device and this computer. */
const CLOCK_DIFFERENCE_MS = 300_000;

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

/** What a device wants signed, and the certificates that it has now. */
export interface SigningRequest extends HeldCertificates {
    octets: Buffer;
}

/** The issuers that the device trusts. Undefined unless each of its files could be read. */
export function IssuersOf({ issuers }: HeldCertificates): X509Certificate[] | undefined {
    const read = (issuers ?? []).filter(({ length }) => length > 0).map(ReadCertificates);
    return read.length > 0 && read.every(({ length }) => length > 0) ? read.flat() : undefined;
}

function isMadeFrom(certificate: X509Certificate, request: Buffer): boolean {
    const [block] = PemBlocks(request.toString('latin1'));
    const key = CsrPublicKey(block ? PemOctets(block.body) : request);
    return key?.equals(certificate.publicKey.export({ format: 'der', type: 'spki' })) ?? false;
}

/** A device may trust the root alone, and leave it to its hub to know the authorities between. */
function hasIssuerOf(certificate: X509Certificate, present: X509Certificate | undefined): boolean {
    const key = AuthorityKeyOf(certificate);
    return key !== undefined && present?.issuer === certificate.issuer && AuthorityKeyOf(present)?.equals(key) === true;
}

/** Any other than the right one would cut the device off its hub. */
export function ReadSignedCertificate(path: unknown, request: SigningRequest | undefined): Buffer {
    const { octets, certificate } = ReadCertificateToWrite(path, 'signed certificate');
    if (Date.parse(certificate.validFrom) > Date.now() + CLOCK_DIFFERENCE_MS)
        Stop(
            `The signed certificate only begins on ${certificate.validFrom}, by this computer's clock. Choose one that holds now.`,
        );
    if (!request) return octets;
    const isForDevice = (each: X509Certificate) => isMadeFrom(each, request.octets);
    if (!isForDevice(certificate))
        Stop(
            ReadCertificates(octets).some(isForDevice)
                ? "The device's certificate must come first in the file, before those of its authorities."
                : "This certificate wasn't made from the device's signing request: it is for another key. Choose the one that was.",
        );
    const issuers = IssuersOf(request);
    const [present] = ReadCertificates(request.operational ?? '');
    if (issuers && !hasIssuerOf(certificate, present) && !EndsAtTrustedCa(octets, issuers.join('')))
        Stop(
            `This certificate leads to no issuer that the device trusts (${issuers.map(({ subject }) => flattened(subject)).join('; ')}). Choose one that does, in one file with the certificates of any authorities between. For a new authority, cancel, and add its issuer first.`,
        );
    return octets;
}
