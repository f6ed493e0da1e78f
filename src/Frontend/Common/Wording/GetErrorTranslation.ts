import type { TaskParameters } from '../../../Common/Tasks';
import errors from './errors.json';
import { FormatRequestPriority } from './RequestPriority';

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

/** Nobody may write at it: a device holds an output there until its minimum on or off time is over (clause 19.2). */
const PRIORITY_OF_THE_DEVICE = '6';
const DEVICE_COMMANDS =
    'Nobody can write at priority 6: the device keeps it for minimum on and off times. Choose another priority.';

const isAtDevicePriority = ({ properties = [] }: Partial<TaskParameters> = {}): boolean =>
    properties.length > 0 && properties.every(element => FormatRequestPriority(element) === PRIORITY_OF_THE_DEVICE);

/** With the request that was refused, the sentence can be about what it asked for. */
export function TranslateError(errorClass: Name, errorCode: Name, request?: Partial<TaskParameters>): string {
    if (NormalizeKey(errorCode) === 'writeaccessdenied' && isAtDevicePriority(request)) return DEVICE_COMMANDS;
    return (
        lookUp(errors.errorCodes, errorCode) ?? passedOn(errorCode) ?? lookUp(errors.errorClasses, errorClass) ?? errors._fallback
    );
}
