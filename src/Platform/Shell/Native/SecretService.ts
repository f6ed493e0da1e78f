/*
 * Fetches the program's key from the secret service through libsecret, or makes 32 random bytes,
 * stores them as base64 and returns that text. Lookup and storing share one schema and one
 * attribute: if either changes, a key stored before is no longer found.
 */
import { randomBytes } from 'node:crypto';
import koffi from 'koffi';

/**
 * The C struct holds a fixed array of this length, so the layout needs all the entries, used or
 * not.
 */
const ATTRIBUTES = 32;
const attribute = koffi.struct({ name: 'const char *', type: 'int' });
koffi.struct('SecretSchema', {
    name: 'const char *',
    flags: 'int',
    attributes: koffi.array(attribute, ATTRIBUTES),
    reserved: koffi.array('void *', 8),
});
koffi.struct('GError', { domain: 'uint32_t', code: 'int', message: 'const char *' });

/** The program's own key in the desktop's secret service, made at the first call. */
export function serviceKey(program: string): string {
    const library = koffi.load('libsecret-1.so.0');
    const lookUp = library.func('const char *secret_password_lookup_sync(SecretSchema *, void *, _Out_ GError **, ...)');
    const store = library.func(
        'bool secret_password_store_sync(SecretSchema *, const char *, const char *, const char *, void *, _Out_ GError **, ...)',
    );
    const schema = {
        name: program,
        flags: 0,
        attributes: Array.from({ length: ATTRIBUTES }, (_, index) => ({ name: index === 0 ? 'use' : null, type: 0 })),
        reserved: Array.from({ length: 8 }, () => null),
    };
    // Pairs of type and value for koffi; the null pointer ends libsecret's attribute list.
    const attributes = ['const char *', 'use', 'const char *', 'secrets', 'void *', null];
    const failure: unknown[] = [null];
    const check = () => {
        if (failure[0]) throw new Error((koffi.decode(failure[0], 'GError') as { message: string }).message);
    };
    const found = lookUp(schema, null, failure, ...attributes) as string | null;
    // The lookup returns null both for a missing key and for a failure. Without this check a
    // failure would lead to a new key being stored over the old one.
    check();
    if (found) return found;
    const key = randomBytes(32).toString('base64');
    const stored = store(schema, 'default', `${program} key`, key, null, failure, ...attributes) as boolean;
    check();
    if (!stored) throw new Error('the secret service did not keep the key');
    return key;
}
