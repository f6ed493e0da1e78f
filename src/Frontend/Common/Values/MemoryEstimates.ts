const BYTES_BY_KIND: Record<string, number> = { number: 8, bigint: 8, boolean: 4 };
const LIST_BYTES = 24;
const RECORD_BYTES = 32;

export const ToMegabytes = (bytes = 0): number => Math.round((bytes / 2 ** 20) * 100) / 100;

/** Of the value's JSON text in UTF-8; 0 when it has none. */
export function EstimatePayloadBytes(value: unknown): number {
    try {
        return new TextEncoder().encode(JSON.stringify(value)).length;
    } catch {
        return 0;
    }
}

/** A rough size of all that hangs on `root`, each object once, from the first `limit` items met. */
export function EstimateObjectGraphBytes(root: unknown, limit = 250_000): number {
    const visited = new Set<object>();
    const stack = [root];
    let bytes = 0;
    for (let taken = 0; stack.length > 0 && taken < limit; taken++) {
        const item = stack.pop();
        if (typeof item === 'string') bytes += 2 * item.length;
        else if (typeof item !== 'object' || item === null) bytes += BYTES_BY_KIND[typeof item] ?? 0;
        else if (!visited.has(item)) {
            visited.add(item);
            if (Array.isArray(item)) {
                bytes += LIST_BYTES;
                for (const element of item) stack.push(element);
                continue;
            }
            bytes += RECORD_BYTES;
            for (const [key, value] of item instanceof Map ? item : Object.entries(item)) {
                bytes += 2 * String(key).length;
                stack.push(value);
            }
        }
    }
    return bytes;
}
