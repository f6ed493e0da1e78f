/*
 * Brings failures into one record of code, message and optional details, and defines the error for
 * a UDP port that is already taken.
 */
import type { NetworkErrorCode, NetworkErrorInfo } from '../../../Common/Records/Network';
import { isRecord } from '../../../Common/Unknown';

/**
 * Leaves the key out when there are no details, rather than setting it to undefined.
 */
export const fromMessage = (code: NetworkErrorCode, message: string, details?: string): NetworkErrorInfo =>
    details === undefined ? { code, message } : { code, message, details };

/** The record of whatever was thrown. */
export function toNetworkError(error: unknown, fallbackCode: NetworkErrorCode, fallbackMessage: string): NetworkErrorInfo {
    // A thrown string becomes the message itself; null, 0 or an empty string leads to the
    // fallback.
    const { message, stack } = isRecord(error) ? error : { message: error || undefined, stack: undefined };
    return fromMessage(
        fallbackCode,
        typeof message === 'string' ? message : fallbackMessage,
        typeof stack === 'string' ? stack : undefined,
    );
}

/** By these words a port that another program holds is told from other failures, also behind a process border. */
export const PORT_CONFLICT = 'BACnet IP port conflict detected';

/**
 * ConnectionNotices finds PORT_CONFLICT in the message and the address before "is already in use",
 * so change those words in both places.
 */
export class BacnetIpPortInUse extends Error {
    override readonly name = 'BacnetIpPortInUse';
    readonly code = 'BACNET_IP_PORT_IN_USE';

    constructor(port: number, address: string | null) {
        const label = address ? `${address}:${port}` : `port ${port}`;
        super(
            `${PORT_CONFLICT}: ${label} is already in use by another application. Close that application first, then connect again. Another UDP port is no way out unless you then register with a BBMD: broadcasts go to that port too, so a scan finds no device that uses this one.`,
        );
    }
}
