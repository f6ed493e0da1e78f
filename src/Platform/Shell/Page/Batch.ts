/**
 * The browser takes nothing into a page but scripts. As string literals the messages would be escaped, scanned and interned among
 * the page's long-lived objects; as the comment of an empty function they are skipped, and read from the function's source.
 */

const OPENING = '()=>{/*';
const CLOSING = '*/}';

/** Of JSON texts: those hold no line feed, and a slash only inside a string, where it may be escaped. So none ends the comment. */
export const packBatch = (texts: readonly string[]): string => OPENING + texts.join('\n').replaceAll('*/', '*\\/') + CLOSING;

export const unpackBatch = (batch: () => void): string[] => String(batch).slice(OPENING.length, -CLOSING.length).split('\n');
