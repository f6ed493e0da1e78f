/** What the BACnet/SC link runs with, and its Network Port reports. */

export const MAX_BVLC_OCTETS = 1600;
export const MAX_NPDU_OCTETS = 1497;
export const HEARTBEAT_SECONDS = 30;

const DEFAULT_CONNECT_TIMEOUT_MS = 10_000;
const SHORTEST_CONNECT_TIMEOUT_MS = 1000;

/** In milliseconds. An empty setting is none. */
export function ConnectTimeoutOf(setting: unknown): number {
    const given = Number(setting);
    return Number.isFinite(given) && given > 0 ? Math.max(SHORTEST_CONNECT_TIMEOUT_MS, given) : DEFAULT_CONNECT_TIMEOUT_MS;
}
