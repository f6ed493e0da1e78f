import type { NetworkTypeNumber } from '../../../Common/NetworkKey';
import { BACnetConstants } from '../../contracts';

/** The system knows a data link by its network type, the stack by the instance of its Network Port object. */

export const BACNET_IP_NETWORK_PORT_INSTANCE = 56;
export const BACNET_SC_NETWORK_PORT_INSTANCE = 57;
export const BACNET_MSTP_NETWORK_PORT_INSTANCE = 58;
/** A stack's only port. With three data links it names none. */
export const BACNET_NETWORK_PORT_DEFAULT = 4194303;

const { NETWORK_TYPE_BACNET_IP: IP, NETWORK_TYPE_BACNET_MSTP: MSTP, NETWORK_TYPE_BACNET_SC: SC } = BACnetConstants;

const ports = [
    [IP, BACNET_IP_NETWORK_PORT_INSTANCE],
    [MSTP, BACNET_MSTP_NETWORK_PORT_INSTANCE],
    [SC, BACNET_SC_NETWORK_PORT_INSTANCE],
] as const;

export type NetworkPortInstance = (typeof ports)[number][1];

const instances = new Map<unknown, NetworkPortInstance>(ports);
/** No data link's port has the instance 0, 1 or 2, so a type in the place of an instance is understood too. */
const types = new Map<unknown, NetworkTypeNumber>(
    ports.flatMap(([type, instance]) => [[instance, type] as const, [type, type] as const]),
);

/** Throws for anything but the three network types: no port is ever guessed. */
export function NetworkTypeToPortInstance(networkType: unknown): NetworkPortInstance {
    const instance = instances.get(typeof networkType === 'string' && networkType.trim() ? Number(networkType) : networkType);
    if (instance !== undefined) return instance;
    throw new RangeError(
        `NetworkTypeToPortInstance: unknown network type ${JSON.stringify(networkType)} (expected ${IP} IP, ${MSTP} MS/TP or ${SC} SC)`,
    );
}

export function PortInstanceToNetworkType(portInstance: number): NetworkTypeNumber | undefined {
    return types.get(portInstance);
}
