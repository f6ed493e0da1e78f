/*
 * Converts connection strings and destination addresses to octets and back, with one form for each
 * network type. IP uses four address octets and two port octets, MS/TP a single octet, and
 * BACnet/SC the text itself in UTF-8. Both writers of IP connections go through the same parser,
 * so they accept the same texts. Input that does not fit gives false rather than a shortened or
 * guessed result.
 */
import {
    DEFAULT_IP_PORT,
    NETWORK_TYPE_IP_ENUMERATION,
    NETWORK_TYPE_MSTP_ENUMERATION,
    NETWORK_TYPE_SC_ENUMERATION,
} from '../../Common/NetworkKey';
import type { Octets, Text } from './Octets';
import { BufferToString, HexStringToBuffer, StringToBuffer } from './Octets';
import { logger, refuse, refuseParameters } from './Refusals';

/** Connections and addresses between their text, as network keys hold it, and the octets of the protocol stack. */

export const MAX_UDP_PORT = 65535;
/**
 * Four octets of address and two of port.
 */
const IP_CONNECTION_LENGTH = 6;

type NetworkType = number | null | undefined;

/** NaN for anything but decimal digits. */
function readDecimal(text: string): number {
    // Number alone would read '' as 0 and accept signs and hexadecimal forms. NaN fails every
    // comparison, and the range checks of the callers rely on that.
    return /^\d+$/.test(text) ? Number(text) : NaN;
}

function readIPConnection(operation: string, text: string): number[] | false {
    const [ipAddress = '', port = ''] = text.split(':');
    if (ipAddress === '') return refuse(`${operation}: Invalid IP address. ipAddress=${ipAddress}`);

    const octets = ipAddress.split('.').map(readDecimal);
    if (octets.length !== 4) {
        return refuse(`${operation}: Invalid IP address format. ipAddress=${ipAddress}, count=${octets.length}`);
    }
    // An empty part, as in '1..2.3', is NaN and fails here as well.
    if (!octets.every(octet => octet <= 255)) return refuse(`${operation}: Invalid IP address octets. ipAddress=${ipAddress}`);

    // A missing port and an empty one after the colon both mean the default port.
    const portNumber = port === '' ? DEFAULT_IP_PORT : readDecimal(port);
    // Written as a negated comparison so that NaN is refused; portNumber > MAX_UDP_PORT would let
    // it through.
    if (!(portNumber <= MAX_UDP_PORT)) return refuse(`${operation}: Invalid port number. port=${port}`);
    return [...octets, portNumber >> 8, portNumber & 0xff];
}

/**
 * The network type is compared with null, not tested for truth, so a type of 0 would reach the
 * switch.
 */
export function GetConnectionBuffer(networkType: NetworkType, connectionString: Text): Uint8Array | false {
    if (networkType == null || !connectionString) return refuseParameters('GetConnectionBuffer');
    switch (networkType) {
        case NETWORK_TYPE_IP_ENUMERATION: {
            const octets = readIPConnection('GetConnectionBuffer', connectionString);
            return octets && Uint8Array.from(octets);
        }
        case NETWORK_TYPE_MSTP_ENUMERATION: {
            const address = readDecimal(connectionString);
            // NaN fails this comparison too, so text that is not a decimal number falls through to
            // the refusal.
            if (address <= 255) return Uint8Array.of(address);
            return refuse(`GetConnectionBuffer: Invalid MSTP address. mstpAddress=${connectionString}`);
        }
        case NETWORK_TYPE_SC_ENUMERATION:
            return StringToBuffer(connectionString);
        default:
            return refuse(`GetConnectionBuffer: Unknown network type. networkType=${networkType}`);
    }
}

/** Writes a BACnet/IP connection to the start of the caller's octets. */
export function ConnectionStringToConnectionBuffer(networkType: NetworkType, connectionString: Text, target: Octets): boolean {
    const operation = 'ConnectionStringToConnectionBuffer';
    // The length is checked first because set throws when the octets do not fit.
    if (networkType == null || !connectionString || !target || target.length < IP_CONNECTION_LENGTH) {
        return refuseParameters(operation);
    }
    if (networkType !== NETWORK_TYPE_IP_ENUMERATION) {
        return refuse(`${operation}: Unknown network type. networkType=${networkType}`);
    }
    const octets = readIPConnection(operation, connectionString);
    // Only the first six octets change; anything after them in a longer target stays. After a
    // refusal the target is untouched.
    if (octets) target.set(octets);
    return octets !== false;
}

/**
 * The length has to match exactly for IP and MS/TP, so trailing octets are refused and not
 * ignored. The port is always written out, even when it is the default one.
 */
export function ConnectionBufferToConnectionString(networkType: NetworkType, octets: Octets): string | false {
    const operation = 'ConnectionBufferToConnectionString';
    if (networkType == null || !octets) return refuseParameters(operation);
    const wrongLength = () => refuse(`${operation}: Invalid buffer length. bufferLength=${octets.length}`);
    switch (networkType) {
        case NETWORK_TYPE_IP_ENUMERATION: {
            if (octets.length !== IP_CONNECTION_LENGTH) return wrongLength();
            const [a, b, c, d, high = 0, low = 0] = octets;
            return `${a}.${b}.${c}.${d}:${high * 256 + low}`;
        }
        case NETWORK_TYPE_MSTP_ENUMERATION:
            return octets.length === 1 ? String(octets[0]) : wrongLength();
        case NETWORK_TYPE_SC_ENUMERATION:
            return BufferToString(octets);
        default:
            logger.debug(`${operation}: Invalid network type`);
            return false;
    }
}

export function GetDestinationAddressBuffer(networkType: NetworkType, address: Text): Uint8Array | false {
    if (networkType == null) return refuseParameters('GetDestinationAddressBuffer');
    // No address gives false without a refusal of its own; the caller decides what that means.
    if (!address) return false;
    // The address is hexadecimal text for each type in this range, unlike the connection strings,
    // whose form depends on the type.
    if (networkType >= NETWORK_TYPE_IP_ENUMERATION && networkType <= NETWORK_TYPE_SC_ENUMERATION)
        return HexStringToBuffer(address);
    return refuse(`GetDestinationAddressBuffer: Unknown network type. networkType=${networkType}`);
}
