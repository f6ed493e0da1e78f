/*
 * Builds a certificate signing request by hand as a tree of ASN.1 nodes, signs the encoded inner
 * part with the given key, and wraps both in an outer sequence. CsrToPem then turns those octets
 * into text. Strings that go into node-forge carry one octet per character, hence the latin1
 * conversions.
 */
import { sign, type KeyObject } from 'node:crypto';
import type { asn1 as Asn1 } from 'node-forge';

const ECDSA_WITH_SHA256 = '1.2.840.10045.4.3.2';
const COMMON_NAME = '2.5.4.3';

/** A PKCS#10 request without extensions, in DER, for an EC key. */
export async function BuildCsrDer(privateKey: KeyObject, publicKeyDer: Buffer, commonName: string): Promise<Buffer> {
    const { asn1 } = (await import('node-forge')).default; // seldom needed, and large
    const { SEQUENCE, SET, INTEGER, OID, UTF8, BITSTRING } = asn1.Type;
    const { UNIVERSAL, CONTEXT_SPECIFIC } = asn1.Class;
    const list = (type: Asn1.Type, ...parts: Asn1.Asn1[]) => asn1.create(UNIVERSAL, type, true, parts);
    const value = (type: Asn1.Type, octets: string) => asn1.create(UNIVERSAL, type, false, octets);
    const oid = (name: string) => value(OID, asn1.oidToDer(name).getBytes());
    const toDer = (node: Asn1.Asn1) => Buffer.from(asn1.toDer(node).getBytes(), 'latin1');

    // UTF-8 first, then latin1: "é" goes in as two characters, one for each of its octets.
    const name = list(SEQUENCE, oid(COMMON_NAME), value(UTF8, Buffer.from(commonName).toString('latin1')));
    const information = list(
        SEQUENCE,
        value(INTEGER, '\0'),
        list(SEQUENCE, list(SET, name)),
        asn1.fromDer(publicKeyDer.toString('latin1')),
        asn1.create(CONTEXT_SPECIFIC, 0 as Asn1.Type, true, []),
    );
    const signature = sign('sha256', toDer(information), privateKey).toString('latin1');
    const algorithm = list(SEQUENCE, oid(ECDSA_WITH_SHA256));
    // A bit string starts with the number of unused bits in its last octet, here 0.
    return toDer(list(SEQUENCE, information, algorithm, value(BITSTRING, `\0${signature}`)));
}

export function CsrToPem(der: Buffer): string {
    const lines = der.toString('base64').match(/.{1,64}/g) ?? [];
    return ['-----BEGIN CERTIFICATE REQUEST-----', ...lines, '-----END CERTIFICATE REQUEST-----', ''].join('\n');
}
