/*
 * Has OpenSSL make real credentials in a temporary folder and asks TakesTooManyRounds about each
 * of them twice: as written, and with its round count raised in place. DER files go through the
 * same check again after being rewritten in BER's looser form. The last test feeds in octets that
 * are no credential, or that go past the reader's limits.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { CertificateAuthority, openssl } from '../../../test/site/CertificateAuthority';
import { TakesTooManyRounds } from './PasswordRounds';

const folder = mkdtempSync(join(tmpdir(), 'rounds-'));
afterAll(() => rmSync(folder, { recursive: true }));
const { certificate, key } = new CertificateAuthority(folder).issue('own');
/**
 * Each call writes over the same file, which works because the octets are read back before the
 * next call.
 */
const make = (...command: string[]) => {
    const file = join(folder, 'made');
    openssl(...command, '-passout', 'pass:x', '-out', file);
    return readFileSync(file);
};
const bundle = (...more: string[]) => make('pkcs12', '-export', '-in', certificate, '-inkey', key, ...more);
const encrypted = (...more: string[]) => make('pkcs8', '-topk8', '-in', key, ...more);

/** The number that OpenSSL has written wherever it stands, grown to what an attacker would write. */
function grown(file: Buffer): Buffer {
    const text = file.toString('latin1');
    const pem = /-----BEGIN [^-]*-----\n([^-]*)/.exec(text);
    // Both branches give a new buffer, so the caller's file stays as it was and can be compared
    // with the grown one.
    const octets = pem ? Buffer.from(pem[1]!, 'base64') : Buffer.from(file);
    // An INTEGER of three octets: 00 ffff is 65535. It becomes 7fffff, which is 8388607 and over
    // the limit of 3000000. The length stays three, so the lengths of the enclosing elements still
    // hold.
    const written = Buffer.from('020300ffff', 'hex');
    expect(octets.includes(written)).toBe(true);
    for (let at = octets.indexOf(written); at >= 0; at = octets.indexOf(written)) octets.set([0x02, 0x03, 0x7f, 0xff, 0xff], at);
    return pem ? Buffer.from(text.replace(pem[1]!, `${octets.toString('base64')}\n`)) : octets;
}

/** As BER may have it too: no element tells its length, and the strings come in pieces. */
function inPieces(der: Buffer): Buffer {
    const parts: Buffer[] = [];
    for (let at = 0; at < der.length;) {
        const [tag = 0, first = 0] = der.subarray(at);
        // Below 0x80 the octet is the length itself. Otherwise its low seven bits count the length
        // octets: 30 82 01 0a has two of them, so the content starts four octets in and is 266
        // long.
        const count = first < 0x80 ? 0 : first & 0x7f;
        const content = at + 2 + count;
        const end = content + (count === 0 ? first : der.readUIntBE(at + 2, count));
        const own = der.subarray(content, end);
        const half = own.length >> 1;
        const piece = (octets: Buffer) =>
            Buffer.concat([Buffer.from([0x04, 0x82, octets.length >> 8, octets.length & 255]), octets]);
        // A string of five octets becomes 24 80, then pieces of two and three octets, each with
        // its own header.
        if (tag === 0x04) parts.push(Buffer.from([0x24, 0x80]), piece(own.subarray(0, half)), piece(own.subarray(half)));
        else if (tag & 0x20) parts.push(Buffer.from([tag, 0x80]), inPieces(own));
        else parts.push(der.subarray(at, end));
        // Two zero octets close what was opened with the length 0x80.
        if (tag === 0x04 || tag & 0x20) parts.push(Buffer.alloc(2));
        at = end;
    }
    return Buffer.concat(parts);
}

it.each<[string, () => Buffer]>([
    ['PKCS#12', () => bundle('-iter', '65535')],
    ['PKCS#12 whose password is checked with more', () => bundle('-noiter', '-maciter', '-iter', '65535')],
    ['an encrypted key', () => encrypted('-iter', '65535')],
    ['an encrypted key in DER', () => encrypted('-iter', '65535', '-outform', 'der')],
    ['an encrypted key of an older kind', () => encrypted('-iter', '65535', '-v1', 'PBE-SHA1-3DES')],
])('%s is opened with the usual rounds, and refused with millions', (_, write) => {
    const file = write();
    expect([file, grown(file)].map(each => TakesTooManyRounds(each))).toEqual([false, true]);
    // PEM is text, and inPieces can walk only DER.
    if (file.includes('-----')) return;
    expect([file, grown(file)].map(inPieces).map(each => TakesTooManyRounds(each))).toEqual([false, true]);
    expect(TakesTooManyRounds(Buffer.concat([grown(file), Buffer.from('rest')]))).toBe(true);
});

it('takes what is no credential for none, and refuses what is endlessly nested', () => {
    // Headers cut short, and a long tag that runs off the end: reading must stop there without an
    // error.
    const plain = ['', 'hello', '\x30', '\x30\x80', '\x1f\xff\xff'].map(text => Buffer.from(text, 'latin1'));
    expect([readFileSync(key), readFileSync(certificate), ...plain].filter(TakesTooManyRounds)).toEqual([]);
    // Each 30 80 opens a level inside the one before, so the depth limit of 200 ends it.
    expect(TakesTooManyRounds(Buffer.alloc(1_000_000, '\x30\x80', 'latin1'))).toBe(true);
    // Here 500000 empty strings lie side by side, so the limit of 100000 elements ends it, not the
    // depth.
    expect(TakesTooManyRounds(Buffer.alloc(1_000_000, '\x04\x00', 'latin1'))).toBe(true);
});
