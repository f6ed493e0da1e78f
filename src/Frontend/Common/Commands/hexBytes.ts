import { ParseHexBuffer } from '../../../Common/taskParameters';

/** By the client's own rule, so that the page stops exactly what the client would refuse. */
export const CountHexBytes = (value: unknown): number | null => ParseHexBuffer(String(value ?? ''), Infinity)?.length ?? null;

export function DescribeHexProblem(value: unknown, maxBytes?: number | null): string {
    const count = CountHexBytes(value);
    if (count === null) return 'Whole bytes of hex only (0-9, A-F, two digits a byte)';
    return maxBytes != null && count > maxBytes ? `At most ${maxBytes} bytes; this is ${count}` : '';
}
