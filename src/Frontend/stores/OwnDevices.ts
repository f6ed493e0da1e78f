import { defineStore } from 'pinia';
import { shallowReactive, watchEffect } from 'vue';
import { globalSettings, NetworkKeyDecoder } from '../bridge';
import { OctetsToIpAddress } from '../Common/Values/IpAddressOctets';
import { useBrindorStore } from './Brindor';

/**
 * Knows the program's own devices among those in the tree. The instance alone doesn't say: a controller on the site may have the
 * same one, and must not pass for something that is harmless to write to.
 */
export const useOwnDevicesStore = defineStore('ownDevices', () => {
    const brindor = useBrindorStore();
    /** All that this computer has had since the start: an adapter that loses its cable leaves the list. */
    const addresses = shallowReactive(new Set<string>());
    watchEffect(() => Object.values(globalSettings.networks.interfaces).forEach(({ address }) => addresses.add(address)));

    const IsAtThisComputer = (networkKey: string): boolean =>
        addresses.has((NetworkKeyDecoder.GetConnectionString(networkKey) || '').replace(/:.*/, ''));

    function HostedKindOf(networkKey: string): 'own' | 'routed' | 'virtual' | undefined {
        const { physicalLayer, deviceInstance, destinationNetwork, destinationAddress } =
            NetworkKeyDecoder.GetNetworkObject(networkKey);
        const role = brindor.hostedDevices.find(({ instance }) => instance === deviceInstance)?.role;
        if (!role) return undefined;
        const isRouted = role !== 'virtual' && destinationNetwork > 0;
        // A router names the station it heard the I-Am from: four octets of address, two of port.
        const isHere = isRouted
            ? addresses.has(OctetsToIpAddress((destinationAddress || '').replace(/....$/, '')))
            : IsAtThisComputer(networkKey);
        if (physicalLayer === 'IP' && addresses.size > 0 && !isHere) return undefined;
        if (isRouted) return 'routed';
        return role === 'virtual' ? 'virtual' : 'own';
    }

    return { IsAtThisComputer, HostedKindOf };
});
