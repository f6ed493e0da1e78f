import type { Task } from '../Common/Tasks';
import { isRecord } from '../Common/Unknown';

/** A sender may put `_meta` and `reference` beside the parameters. Behind this door they stand in `parameters._meta` alone. */
export function WithOneMeta(sent: unknown): unknown {
    if (!isRecord(sent)) return sent;
    const { _meta: outer, reference, ...task } = sent;
    if (outer === undefined && reference === undefined) return sent;
    const fieldsOf = (value: unknown) => (isRecord(value) ? value : {});
    const parameters = fieldsOf(sent.parameters);
    return { ...task, parameters: { ...parameters, _meta: { reference, ...fieldsOf(outer), ...fieldsOf(parameters._meta) } } };
}

export function isTask(value: unknown): value is Task {
    return (
        isRecord(value) &&
        typeof value.action === 'string' &&
        isRecord(value.parameters) &&
        typeof value.parameters.networkKey === 'string'
    );
}
