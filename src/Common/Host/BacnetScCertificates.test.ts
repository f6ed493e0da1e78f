/*
 * Tests the certificate summaries against real certificates, which small authorities write to a
 * temporary folder. The root signs an issuing CA, so chains with and without a link in between can
 * be built, and a second authority of the root's name but with another key shows that names alone
 * don't count. The authorities are made as the module loads and shared by all the tests.
 */
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { CertificateAuthority } from '../../../test/site/CertificateAuthority';
import { CertificateToPem, describeTrustAnchorProblem, summarizeCertificate } from './BacnetScCertificates';

const folder = mkdtempSync(join(tmpdir(), 'certificates-'));
afterAll(() => rmSync(folder, { recursive: true }));

const root = new CertificateAuthority(join(folder, 'root'));
const issuing = new CertificateAuthority(join(folder, 'issuing'), 'Issuing CA', root);
/** As the name says, but another key. */
const imitation = new CertificateAuthority(join(folder, 'imitation'));
/**
 * Joins PEM files in the given order. For a presented chain the order matters, because the first
 * certificate is the one that is judged.
 */
const contents = (...files: { certificate: string }[]) =>
    Buffer.concat(files.map(({ certificate }) => readFileSync(certificate)));

test('a certificate is judged by the chain to the trusted CA, as TLS judges it', () => {
    const hub = issuing.issue('hub');
    const own = root.issue('own');
    // The hub's certificate reaches the root only if the issuing CA is sent along, but ends at
    // once when the issuing CA itself is trusted. A certificate that is its own anchor matches by
    // its bytes. With no trusted CA the answer is null, not false; with a wrong one, the first
    // trusted certificate is still named.
    for (const [certificate, trusted, issuedByTrustedCa, trustedCaName] of [
        [contents(own), contents(root), true, 'Test CA'],
        [contents(own), contents(imitation, issuing, root), true, 'Test CA'],
        [contents(own), contents(imitation), false, 'Test CA'],
        [contents(hub, issuing), contents(root), true, 'Test CA'],
        [contents(hub), contents(root), false, 'Test CA'],
        [contents(hub), contents(issuing), true, 'Issuing CA'],
        [contents(own), contents(own), true, 'own'],
        [contents(own), undefined, null, ''],
    ] as const)
        expect(summarizeCertificate('hubPresented', certificate, trusted)).toMatchObject({ issuedByTrustedCa, trustedCaName });
});

test('DER and PEM say the same; what is no certificate says so', () => {
    const pem = contents(root.issue('device', { algorithm: 'RSA' }));
    const der = new X509Certificate(pem).raw;
    expect(summarizeCertificate('deviceIdentity', der)).toEqual(summarizeCertificate('deviceIdentity', pem));
    expect(CertificateToPem(der, 'certificate').toString()).toBe(pem.toString());
    expect(() => CertificateToPem(Buffer.of(1, 2), 'certificate')).toThrow('certificate is not a certificate (PEM or DER).');
    // A private key is readable PEM too, so this reaches the parser and its error, unlike the
    // absent contents below.
    expect(summarizeCertificate('deviceIdentity', readFileSync(root.key)).error).toMatch(
        /^Could not read this as a certificate: /,
    );
    expect(summarizeCertificate('deviceIdentity', undefined).error).toBe('No certificate configured.');
});

test('dates and the trust anchor are checked', () => {
    // The offsets count from now: -9 to -2 lies wholly in the past, and a start of 2 is still to
    // come.
    const old = contents(root.issue('old', { from: -9, to: -2 }));
    const early = contents(root.issue('early', { from: 2 }));
    expect(summarizeCertificate('deviceIdentity', old)).toMatchObject({ expired: true, notYetValid: false });
    expect(summarizeCertificate('deviceIdentity', early)).toMatchObject({ expired: false, notYetValid: true });
    const problem = (anchor: Buffer) => describeTrustAnchorProblem(summarizeCertificate('configuredCa', anchor));
    expect(problem(contents(root))).toBe('');
    // This one has expired as well, but the missing CA flag is reported first.
    expect(problem(old)).toContain('is not a CA certificate');
    // Trusting the very certificate that the hub presents makes issuedByTrustedCa true, which
    // lifts the demand for a CA.
    const [asAnchor, asHub] = [summarizeCertificate('configuredCa', old), summarizeCertificate('hubPresented', old, old)];
    expect(describeTrustAnchorProblem(asAnchor, asHub)).not.toContain('is not a CA certificate');
    // Being an authority, it passes the CA check and gets as far as the expiry date, given in ISO
    // form.
    expect(problem(contents(root.issue('old ca', { from: -9, to: -2, isAuthority: true })))).toMatch(/expired on \d{4}-.*Z\.$/);
});
