import { deflateRawSync } from 'node:zlib';
import { CLOSING, COMPRESSED, MOST_CHARACTERS, OPENING } from './Page/Batch';

/** On its way to the page the browser copies and checks each character several times. Compressing a shorter batch costs more. */
const LEAST_CHARACTERS = 8 * 1024;

/** Of JSON texts: those hold no line feed, and a slash only inside a string, where it may be escaped. So none ends the comment. */
export function packBatch(texts: readonly string[]): string {
    const content = texts.join('\n');
    const isCompressed = content.length >= LEAST_CHARACTERS && content.length <= MOST_CHARACTERS;
    return OPENING + (isCompressed ? compress(content) : content.replaceAll('*/', '*\\/')) + CLOSING;
}

/** With an octet for each character: the others stand inside strings, where they may be escaped. */
function compress(text: string): string {
    const plain = text.replace(/[^\0-\xff]/g, character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`);
    return COMPRESSED + deflateRawSync(Buffer.from(plain, 'latin1'), { level: 1 }).toString('base64');
}
