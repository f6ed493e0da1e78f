import { inflateSync } from 'fflate';

/**
 * The browser takes nothing into a page but scripts. As string literals the messages would be escaped, scanned and interned among
 * the page's long-lived objects; as the comment of an empty function they are skipped, and read from the function's source.
 */
export const OPENING = '()=>{/*';
export const CLOSING = '*/}';
/** Begins the comment of a compressed batch, and no JSON text. */
export const COMPRESSED = '=';
/** In a compressed batch. */
export const MOST_CHARACTERS = 256 * 1024;

/** As many as a call takes for its arguments. A TextDecoder is slower here: its texts lie outside the page's heap. */
const PIECE = 8192;

/** Serves all batches: a new one costs more than the unpacking. Characters that are escaped make a text up to six times as long. */
let area: Uint8Array | undefined;

export function unpackBatch(batch: () => void): string[] {
    const content = String(batch).slice(OPENING.length, -CLOSING.length);
    return (content.startsWith(COMPRESSED) ? inflate(content.slice(COMPRESSED.length)) : content).split('\n');
}

/** At once, so that no later batch overtakes it: the browser's own decompression works in the background. */
function inflate(base64: string): string {
    const characters = atob(base64);
    const octets = new Uint8Array(characters.length);
    for (let at = 0; at < octets.length; at++) octets[at] = characters.charCodeAt(at);
    const unpacked = inflateSync(octets, { out: (area ??= new Uint8Array(6 * MOST_CHARACTERS)) });
    let text = '';
    for (let at = 0; at < unpacked.length; at += PIECE)
        text += String.fromCharCode.apply(null, unpacked.subarray(at, at + PIECE) as unknown as number[]);
    return text;
}
