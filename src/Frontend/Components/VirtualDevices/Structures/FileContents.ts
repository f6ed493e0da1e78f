/** A File's contents as text, and back with the marks that a text field drops. */

const BYTE_ORDER_MARK = '\uFEFF';

/** What is no base64 counts as nothing. */
export function BytesOf(content: string): Uint8Array {
    try {
        return Uint8Array.from(atob(content), letter => letter.charCodeAt(0));
    } catch {
        return new Uint8Array();
    }
}

const Base64Of = (bytes: Uint8Array): string => {
    let letters = '';
    for (const octet of bytes) letters += String.fromCharCode(octet);
    return btoa(letters);
};

/** None for octets that are no UTF-8. */
export function TextOf(bytes: Uint8Array): string | undefined {
    try {
        return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    } catch {
        return undefined;
    }
}

/** A text field knows LF alone, and shows no byte-order mark: what the file had before is put back. */
export function ContentWithText(text: string, before: string): string {
    const endsLinesInCrLf = /\r\n/.test(before) && !/[^\r]\n/.test(before);
    const lines = text.replaceAll('\r\n', '\n');
    const mark = before.startsWith(BYTE_ORDER_MARK) && !lines.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
    return Base64Of(new TextEncoder().encode(mark + (endsLinesInCrLf ? lines.replaceAll('\n', '\r\n') : lines)));
}

/** As a text field holds it: with anything else it would set its value anew at each key, and lose the cursor. */
export const ShownText = (text: string): string =>
    (text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text).replace(/\r\n?/g, '\n');
