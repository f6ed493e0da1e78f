/** A file that holds a certificate together with its key. A name that is nothing but the extension has none. */
export const isPkcs12FilePath = (path: unknown): boolean =>
    typeof path === 'string' && /[^\\/]\.(p12|pfx)[\\/]*$/i.test(path.trim());
