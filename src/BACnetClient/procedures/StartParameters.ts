/*
 * Checks the parameters of a start task before a run is made from them. Each check takes an
 * unknown value and either returns it in usable form or throws a ProcedureStop through Stop, whose
 * message the Runner passes back as the reason for the refusal.
 */
import { isAbsolute } from 'node:path';
import { TRANSFER_SETTINGS } from '../../Common/Records/Procedures';
import { IsIntegerInRange, IsPresent, IsUnsignedIntegerInRange, MAX_BACNET_OBJECT_INSTANCE } from '../../Common/taskParameters';
import type { TaskParameters } from '../../Common/Tasks';
import { Stop } from './Procedure';

/** The checks that all start tasks share. Each answers the value, or stops with its sentence. */

export function CheckNetworkKey(key: unknown, purpose: string): string {
    return typeof key === 'string' && key !== '' ? key : Stop(`Choose the device to ${purpose}.`);
}

export function CheckInstance(value: unknown, of: 'device' | 'File object'): number {
    if (IsUnsignedIntegerInRange(value, MAX_BACNET_OBJECT_INSTANCE)) return Number(value);
    return Stop(`The ${of} instance must be 0 to ${MAX_BACNET_OBJECT_INSTANCE}.`);
}

export function CheckPath(value: unknown, refusal: string): string {
    const path = typeof value === 'string' ? value.trim() : '';
    // An empty path, or a value that is no string, isn't absolute either and gets the same
    // refusal. A relative one would depend on the working directory of the process.
    return isAbsolute(path) ? path : Stop(refusal);
}

export type TransferSettings = Record<keyof typeof TRANSFER_SETTINGS, number>;

export function CheckSettings(given: TaskParameters): TransferSettings {
    function setting(name: keyof TransferSettings, subject: string, unit: string): number {
        const { min, max, usual } = TRANSFER_SETTINGS[name];
        const value = given[name];
        // A timeout that was no number at all arrives as null, and must not pass for the usual one.
        const isGiven = IsPresent(value) || (value === null && name === 'apduTimeoutMs');
        if (!isGiven) return usual;
        // A value out of range is refused, not moved to the nearest limit, so the user learns that
        // the setting didn't apply.
        return IsIntegerInRange(value, min, max) ? Number(value) : Stop(`${subject} must be ${min} to ${max}${unit}.`);
    }
    return {
        apduTimeoutMs: setting('apduTimeoutMs', 'The request timeout', ' milliseconds'),
        chunkBytes: setting('chunkBytes', 'The chunk size', ' bytes'),
        requestRetries: setting('requestRetries', 'Retries', ''),
    };
}
