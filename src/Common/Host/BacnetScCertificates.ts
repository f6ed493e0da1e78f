import { X509Certificate } from 'node:crypto';
import {
    BACNET_SC_CERTIFICATE_ROLE_LABELS,
    type BacnetScCertificateRole,
    type BacnetScCertificateSummary,
} from '../Records/BacnetSc';
import { messageOf } from '../Unknown';

type Contents = Uint8Array | string;

const latin1 = (contents: Contents) => (typeof contents === 'string' ? contents : Buffer.from(contents).toString('latin1'));

export const IsPem = (contents: Contents): boolean => latin1(contents).includes('-----BEGIN');

/** PEM comes back unchanged, with all that it holds. TLS takes a DER file as a trusted CA without trusting it. */
export function CertificateToPem(contents: Uint8Array, fileLabel: string): Uint8Array {
    if (IsPem(contents)) return contents;
    try {
        return Buffer.from(new X509Certificate(contents).toString());
    } catch (error) {
        throw new Error(`${fileLabel} is not a certificate (PEM or DER).`, { cause: error });
    }
}

/** Of a PEM file's certificates all that can be read, in its order. */
export function ReadCertificates(contents: Contents): X509Certificate[] {
    const blocks = latin1(contents).match(/-----BEGIN CERTIFICATE-----[^]*?-----END CERTIFICATE-----/g) ?? [contents];
    return blocks.flatMap(block => {
        try {
            return [new X509Certificate(block)];
        } catch {
            return [];
        }
    });
}

/** The reader gives a name as lines. */
export const flattened = (name: string) =>
    name
        .split('\n')
        .map(line => line.trim())
        .filter(Boolean)
        .join(', ');

const commonName = (name: string) => /^CN=(.*)$/m.exec(name)?.[1]?.trim() || flattened(name);

export function isSignedBy(certificate: X509Certificate, issuer: X509Certificate): boolean {
    try {
        return certificate.checkIssued(issuer) && certificate.verify(issuer.publicKey);
    } catch {
        return false;
    }
}

/** The trusted CA at which the chain of the first certificate ends. The others may lie between, as TLS has it. */
function findTrustAnchor([first, ...between]: X509Certificate[], trusted: X509Certificate[]): X509Certificate | undefined {
    let current = first;
    while (current) {
        const certificate = current;
        const anchor = trusted.find(ca => ca.raw.equals(certificate.raw) || isSignedBy(certificate, ca));
        if (anchor) return anchor;
        current = between.find(issuer => issuer.ca && isSignedBy(certificate, issuer));
        between = between.filter(issuer => issuer !== current);
    }
    return undefined;
}

/** Whether a hub that has sent these certificates, its own first, is one of the trusted CA's. */
export const EndsAtTrustedCa = (chain: Contents, trustedCa: Contents): boolean =>
    findTrustAnchor(ReadCertificates(chain), ReadCertificates(trustedCa)) !== undefined;

function compareToTrustedCa(trustedCa: Contents | undefined, certificates: X509Certificate[]) {
    const trusted = trustedCa ? ReadCertificates(trustedCa) : [];
    const anchor = findTrustAnchor(certificates, trusted);
    const named = anchor ?? trusted[0];
    return {
        issuedByTrustedCa: trusted.length === 0 ? null : anchor !== undefined,
        trustedCaName: named ? commonName(named.subject) : '',
    };
}

const isoDate = (text: string) => (Number.isNaN(Date.parse(text)) ? text : new Date(text).toISOString());

/** Of the first certificate; those behind it are its issuers, as a hub sends them and a PEM file may hold them. */
export function summarizeCertificate(
    role: BacnetScCertificateRole,
    contents: Contents | undefined,
    trustedCa?: Contents,
): BacnetScCertificateSummary {
    const summary: BacnetScCertificateSummary = {
        role,
        roleLabel: BACNET_SC_CERTIFICATE_ROLE_LABELS[role],
        subject: '',
        issuer: '',
        subjectAltName: '',
        validFrom: '',
        validTo: '',
        serialNumber: '',
        isCertificateAuthority: false,
        isSelfSigned: false,
        expired: false,
        notYetValid: false,
        error: '',
    };
    if (!contents?.length) return { ...summary, error: 'No certificate configured.' };
    try {
        const certificate = new X509Certificate(contents);
        const { subject, issuer, subjectAltName = '', validFrom, validTo, serialNumber, ca } = certificate;
        const now = Date.now();
        return {
            ...summary,
            subject: flattened(subject),
            issuer: flattened(issuer),
            subjectAltName: flattened(subjectAltName),
            validFrom: isoDate(validFrom),
            validTo: isoDate(validTo),
            serialNumber,
            isCertificateAuthority: ca,
            isSelfSigned: subject === issuer,
            expired: Date.parse(validTo) < now,
            notYetValid: Date.parse(validFrom) > now,
            ...compareToTrustedCa(trustedCa, ReadCertificates(contents)),
        };
    } catch (error) {
        return { ...summary, error: `Could not read this as a certificate: ${messageOf(error)}` };
    }
}

/** One sentence, or ''. A hub that shows the very certificate which it is checked by is trusted, CA or not. */
export function describeTrustAnchorProblem(summary?: BacnetScCertificateSummary, hub?: BacnetScCertificateSummary): string {
    if (summary?.role !== 'configuredCa' || summary.error) return '';
    if (!summary.isCertificateAuthority && !hub?.issuedByTrustedCa)
        return "This file is not a CA certificate, so nothing can chain to it. It should be the CA that signed the hub's certificate, not a device's own certificate.";
    return summary.expired ? `This CA certificate expired on ${summary.validTo}.` : '';
}
