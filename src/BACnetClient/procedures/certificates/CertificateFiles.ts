import { ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { ReadLocalFile } from '../LocalFiles';
import { Stop } from '../Procedure';
import { CheckPath } from '../StartParameters';
import { RefuseExpired } from './HubAccess';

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
export function ReadCertificateToWrite(path: unknown, label: string): Buffer {
    const octets = ReadCertificate(path, label);
    if (octets.includes('PRIVATE KEY'))
        Stop(`The ${label} file holds a private key, which must not reach the device. Choose the certificate alone.`);
    return ReadCertificates(octets).length > 0
        ? octets
        : Stop(
              `The ${label} file holds no certificate as PEM or DER. Choose one that was saved as .pem, .crt, .cer or .der, not as .p7b or .pfx.`,
          );
}

export function ReadNewIssuer(path: unknown): Buffer {
    const octets = ReadCertificateToWrite(path, 'new issuer certificate');
    const [certificate] = ReadCertificates(octets);
    RefuseExpired(certificate!, 'new issuer certificate');
    // Old root certificates don't say that they are one.
    if (!certificate!.ca && certificate!.subject !== certificate!.issuer)
        Stop("The new issuer certificate file holds a device's certificate, not an authority's (CA).");
    return octets;
}
