const PEM_BLOCK = /-----BEGIN ([A-Z0-9 ]+)-----([^]*?)-----END \1-----/g;

/** The blocks of a PEM file. */
export const PemBlocks = (text: string): { label: string; body: string }[] =>
    [...text.matchAll(PEM_BLOCK)].map(([, label = '', body = '']) => ({ label, body }));

/** Header lines hold a colon. */
export function PemOctets(body: string): Buffer {
    const lines = body.split(/\r?\n/).filter(line => !line.includes(':'));
    return Buffer.from(lines.join(''), 'base64');
}

/** The content of the DER element at `start`, and where it ends. Undefined when it runs past the end. */
export function readTlv(der: Buffer, start: number, limit: number): { content: number; end: number } | undefined {
    const first = der[start + 1] ?? 0;
    const count = first < 0x80 ? 0 : first & 0x7f;
    const content = start + 2 + count;
    if (content > limit || count > 4) return undefined;
    const end = content + (count === 0 ? first : der.readUIntBE(start + 2, count));
    return end > limit ? undefined : { content, end };
}

/** The SubjectPublicKeyInfo of a request, whole, or nothing when it is no request. */
export function CsrPublicKey(der: Buffer): Buffer | undefined {
    const request = readTlv(der, 0, der.length);
    const information = request && readTlv(der, request.content, request.end);
    const version = information && readTlv(der, information.content, information.end);
    const subject = version && readTlv(der, version.end, information.end);
    const key = subject && readTlv(der, subject.end, information.end);
    return key && der.subarray(subject.end, key.end);
}
