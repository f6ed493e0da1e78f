import { isRecord } from '../../Common/Unknown';

export const MASKED_PASSWORD = '********';

/** A task as it may leave the client window: itself, or a copy without its password. */
export function WithMaskedPassword<T>(task: T): T {
    if (!isRecord(task) || !isRecord(task.parameters)) return task;
    const { password } = task.parameters;
    if (password == null || password === '') return task;
    return { ...task, parameters: { ...task.parameters, password: MASKED_PASSWORD } };
}

const BULK_FIELDS = new Set(['fileDataHex', 'recordsHex', 'records']);

function countOctets(value: unknown): number {
    if (Array.isArray(value)) return value.reduce((sum: number, each) => sum + countOctets(each), 0);
    if (value instanceof Uint8Array) return value.length;
    return typeof value === 'string' ? Math.ceil(value.replace(/^0x|[^\da-f]/gi, '').length / 2) : 0;
}

/** A task as JSON for the log: no password, and of a file's content, which may be a key or a backup, only the size. */
export function TaskForLog(task: unknown): string {
    const masked = WithMaskedPassword(task);
    if (!isRecord(masked) || !isRecord(masked.parameters)) return String(JSON.stringify(masked));
    const parameters = { ...masked.parameters };
    for (const field of BULK_FIELDS) {
        if (parameters[field] != null) parameters[field] = `${countOctets(parameters[field])} octets`;
    }
    return JSON.stringify({ ...masked, parameters });
}
