/** The name under which a File object is offered for saving. */

const MIME_EXTENSIONS = new Map(
    Object.entries({
        'text/plain': '.txt',
        'text/csv': '.csv',
        'text/html': '.html',
        'text/xml': '.xml',
        'text/markdown': '.md',
        'application/xml': '.xml',
        'application/json': '.json',
        'application/pdf': '.pdf',
        'application/zip': '.zip',
        'application/gzip': '.gz',
        'application/x-gzip': '.gz',
        'application/x-tar': '.tar',
        'application/octet-stream': '.bin',
        'application/pem-certificate': '.pem',
        'application/x-pem-file': '.pem',
        'application/pkcs10': '.csr',
        'application/pkcs8': '.key',
        'application/pkix-cert': '.cer',
        'application/x-x509-ca-cert': '.crt',
        'application/x-pkcs12': '.p12',
        'application/pkcs12': '.p12',
        'image/png': '.png',
        'image/jpeg': '.jpg',
        'image/gif': '.gif',
        'image/bmp': '.bmp',
        'image/svg+xml': '.svg',
    }),
);

/**
 * Looked up before the bare extension is tried, or "text" would become ".text" and "binary"
 * ".binary".
 */
const WORD_EXTENSIONS = new Map(Object.entries({ text: '.txt', binary: '.bin', jpeg: '.jpg' }));

/** A File_Type is a MIME type, a bare extension or a description. Empty where it names no format. */
export function FileExtensionForType(fileType: string): string {
    const text = fileType.trim().toLowerCase();
    // Drops parameters: "text/plain; charset=utf-8" is looked up as "text/plain".
    const mime = text.replace(/\s*;.*/s, '');
    const listed = MIME_EXTENSIONS.get(mime) ?? WORD_EXTENSIONS.get(text);
    // An unlisted type can still tell its format by its suffix: "application/ld+json" gives
    // ".json". Otherwise the whole text must look like an extension, with or without its dot, as
    // "tar.gz" does. A description with spaces matches neither.
    const [, bare] =
        /^[a-z]+\/[a-z\d.+-]*\+(xml|json|zip)$/.exec(mime) ?? /^\.?([a-z\d]{1,8}(?:\.[a-z\d]{1,4})?)$/.exec(text) ?? [];
    return listed ?? (bare ? `.${bare}` : '');
}

export function SuggestedFileName(objectName: string, fileInstance: number, fileType: string): string {
    // A blank name falls back on the instance, such as "file-3". A run of characters that file
    // names can't hold becomes one underscore: "a:/b" gives "a_b".
    const base = (objectName.trim() || `file-${fileInstance}`).replace(/[\\/:*?"<>|\p{Cc}]+/gu, '_');
    const extension = FileExtensionForType(fileType);
    // Any name ends with an empty extension, so an unknown format adds nothing. "Log.TXT" isn't
    // given a second ".txt".
    return base.toLowerCase().endsWith(extension) ? base : base + extension;
}
