import { PemBlocks, PemOctets } from './SigningRequestKey';

/**
 * A file with a password says itself how many hash rounds it takes to try one, and OpenSSL does them all before anything else
 * of the program has its turn. This is a few seconds; the usual number is some thousands.
 */
const MAX_ROUNDS = 3_000_000;
/** Files that hold more or lie deeper are no credentials. */
const MAX_ELEMENTS = 100_000;
const MAX_DEPTH = 200;

const [INTEGER, OCTET_STRING, SEQUENCE, CONSTRUCTED, LONG_TAG] = [0x02, 0x04, 0x30, 0x20, 0x1f];

/** Of BER, which has more forms than DER: OpenSSL reads them too. */
interface Element {
    tag: number;
    octets: Buffer;
    /** Of a constructed element. */
    parts?: Element[];
}

class TooMuch extends Error {}

class Reader {
    private elements = 0;

    /** As many elements as there are before the end or the first fault: what is behind that, OpenSSL doesn't read either. */
    read(octets: Buffer, depth: number, start = 0, endsAtZeros = false): { elements: Element[]; end: number } {
        if (depth > MAX_DEPTH) throw new TooMuch();
        const elements: Element[] = [];
        let at = start;
        while (at + 2 <= octets.length) {
            if (++this.elements > MAX_ELEMENTS) throw new TooMuch();
            const tag = octets[at]!;
            if ((tag & LONG_TAG) === LONG_TAG) while (octets[++at]! & 0x80);
            const first = octets[at + 1] ?? 0;
            if (endsAtZeros && tag === 0 && first === 0) return { elements, end: at + 2 };
            const count = first > 0x80 ? first & 0x7f : 0;
            const content = at + 2 + count;
            if (count > 6 || content > octets.length) break;
            if (first === 0x80) {
                const inside = this.read(octets, depth + 1, content, true);
                at = inside.end;
                elements.push({ tag: tag & ~CONSTRUCTED, octets: octets.subarray(content, at), parts: inside.elements });
                continue;
            }
            at = content + (count === 0 ? first : octets.readUIntBE(at + 2, count));
            const own = octets.subarray(content, at);
            const parts = tag & CONSTRUCTED ? this.read(own, depth + 1).elements : undefined;
            elements.push({ tag: tag & ~CONSTRUCTED, octets: own, parts });
        }
        return { elements, end: octets.length };
    }
}

const joined = ({ octets, parts }: Element): Buffer => (parts ? Buffer.concat(parts.map(joined)) : octets);

/** Every way to derive a key from a password states its salt and behind it the rounds. OpenSSL takes no number of over 8 octets. */
function roundsIn(octets: Buffer, reader: Reader, depth = 0): number {
    const sum = (elements: readonly Element[], level: number): number => {
        let rounds = 0;
        for (const [index, element] of elements.entries()) {
            if (element.parts && element.tag !== OCTET_STRING) rounds += sum(element.parts, level + 1);
            if (element.tag !== OCTET_STRING) continue;
            const held = joined(element);
            if (held[0] === SEQUENCE) rounds += roundsIn(held, reader, level + 1);
            const next = elements[index + 1];
            if (next?.tag === INTEGER && next.octets.length <= 8) rounds += Number(`0x0${next.octets.toString('hex')}`);
        }
        return rounds;
    };
    return sum(reader.read(octets, depth).elements, depth);
}

/** Whether a key or a PKCS#12 file would stop the program for longer than its user waits. */
export function TakesTooManyRounds(file: Buffer): boolean {
    const reader = new Reader();
    const blocks = PemBlocks(file.toString('latin1')).map(({ body }) => PemOctets(body));
    try {
        return [file, ...blocks].reduce((rounds, octets) => rounds + roundsIn(octets, reader), 0) > MAX_ROUNDS;
    } catch (error) {
        if (error instanceof TooMuch) return true;
        throw error;
    }
}
