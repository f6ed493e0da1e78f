import { hash } from 'node:crypto';
import type { Task } from '../../Common/Tasks';

/** The same text for equal values: in whatever order the fields stand, and whether a field is absent or undefined. */
function canonicalText(value: unknown): string {
    if (typeof value === 'string') return JSON.stringify(value);
    if (typeof value !== 'object' || value === null) return String(value);
    if (Array.isArray(value)) return `[${value.map(canonicalText).join()}]`;
    const record = value as Record<string, unknown>;
    let text = '{';
    for (const name of Object.keys(record).sort()) {
        if (record[name] !== undefined) text += `${JSON.stringify(name)}:${canonicalText(record[name])},`;
    }
    return `${text}}`;
}

/**
 * Two waiting tasks with one identity ask for the same: the newer replaces the older. `properties` says what a task asks for,
 * and without it all the parameters do. A digest, because 100,000 such texts would fill more memory than their tasks.
 */
export function GetTaskIdentity({ action, parameters }: Task): string {
    const { _meta, ...all } = parameters;
    const asked = parameters.properties?.length ? parameters.properties : all;
    return hash('sha1', canonicalText([action, parameters.networkKey, asked]), 'base64');
}
