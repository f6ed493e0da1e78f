/** B/IP addresses: the four octets of the IP address, then the UDP port (Annex J.1.2). */
import { isSame } from '../Codec/Octets';

export const isSameHost = (one: Uint8Array, other: Uint8Array) => isSame(one.subarray(0, 4), other.subarray(0, 4));

/** With every bit set that the mask leaves to the host; the port stays. */
export const broadcastOf = (address: Uint8Array, mask: Uint8Array) => address.map((octet, at) => octet | ~(mask[at] ?? 0xff));
