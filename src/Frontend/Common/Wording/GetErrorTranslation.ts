import errors from './errors.json';

/** One plain sentence for a Reject reason, an Abort reason or an Error. */

type Name = string | null | undefined;

/** "unknown-property", "unknownProperty" and "Unknown Property" are one key. */
const NormalizeKey = (name: Name): string => (name ?? '').toLowerCase().replace(/[^a-z\d]/g, '');

function lookUp(table: Record<string, string>, name: Name): string | undefined {
    const key = NormalizeKey(name);
    return Object.hasOwn(table, key) ? table[key] : undefined;
}

export const TranslateRejectReason = (rejectReason: Name): string =>
    lookUp(errors.rejectReasons, rejectReason) ?? errors._fallback;

export const TranslateAbortReason = (abortReason: Name): string => lookUp(errors.abortReasons, abortReason) ?? errors._fallback;

/** The codes "abort-…" and "reject-…" pass on what a third device said, and mean what that reason means. */
function passedOn(errorCode: Name): string | undefined {
    const [, kind, reason] = /^(abort|reject)(.+)/.exec(NormalizeKey(errorCode)) ?? [];
    return kind && lookUp(kind === 'abort' ? errors.abortReasons : errors.rejectReasons, reason);
}

export const TranslateError = (errorClass: Name, errorCode: Name): string =>
    lookUp(errors.errorCodes, errorCode) ?? passedOn(errorCode) ?? lookUp(errors.errorClasses, errorClass) ?? errors._fallback;
