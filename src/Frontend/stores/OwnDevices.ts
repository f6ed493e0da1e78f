import { globalSettings, NetworkKeyDecoder } from '../bridge';
import { useBrindorStore } from './Brindor';

/** The IPv4 address in a BACnet/IP key. */
export const HostOfKey = (networkKey: string): string =>
    (NetworkKeyDecoder.GetConnectionString(networkKey) || '').replace(/:.*/, '');

/** True also where it can't be told: on other networks than BACnet/IP, and before the adapters are known. */
function IsAtThisComputer(networkKey: string): boolean {
    const { physicalLayer } = NetworkKeyDecoder.GetNetworkObject(networkKey);
    const adapters = Object.values(globalSettings.networks.interfaces);
    const host = HostOfKey(networkKey);
    return physicalLayer !== 'IP' || adapters.length === 0 || adapters.some(({ address }) => address === host);
}

/**
 * Which of the program's own devices a key lies in, if any. The instance alone doesn't say: a controller on the site may have
 * the same one, and must not pass for something that is harmless to write to.
 */
export function HostedKindOf(networkKey: string): 'own' | 'routed' | 'virtual' | undefined {
    const { deviceInstance, destinationNetwork } = NetworkKeyDecoder.GetNetworkObject(networkKey);
    const role = useBrindorStore().hostedDevices.find(({ instance }) => instance === deviceInstance)?.role;
    if (role && role !== 'virtual' && destinationNetwork) return 'routed';
    if (!role || !IsAtThisComputer(networkKey)) return undefined;
    return role === 'virtual' ? 'virtual' : 'own';
}
