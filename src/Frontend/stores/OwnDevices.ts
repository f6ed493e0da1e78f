import { defineStore } from 'pinia';
import { shallowReactive, shallowRef, watch, watchEffect } from 'vue';
import type { NetworkConnectParameters } from '../../Common/Records/Network';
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
    // At once, since the next I-Am of our own device comes from there.
    watch(
        () => brindor.state?.ownHosts,
        hosts => hosts?.forEach(host => addresses.add(host)),
        { immediate: true, flush: 'sync' },
    );
    /** Behind a hub devices differ by their virtual addresses alone. After a new ID the last one may be another computer's. */
    const hubNode = shallowRef('');
    watch(
        () => brindor.state?.ownHosts?.find(host => /^[\dA-F]{12}$/.test(host)),
        node => (hubNode.value = node ?? hubNode.value),
        { immediate: true, flush: 'sync' },
    );
    /** On MS/TP it has the address that it has joined with. */
    const macs = shallowReactive(new Set<string>());

    function IsAtThisComputer(networkKey: string): boolean {
        const { physicalLayer, connectionString } = NetworkKeyDecoder.GetNetworkObject(networkKey);
        return (physicalLayer === 'MSTP' ? macs : addresses).has((connectionString || '').replace(/:.*/, ''));
    }

    /** As a router names the station it heard the I-Am from: by its MAC address, or by four octets of address and two of port. */
    const isOurStation = (address: string): boolean =>
        address.length === 2
            ? macs.has(String(Number.parseInt(address, 16)))
            : addresses.has(OctetsToIpAddress(address.replace(/....$/, '')));

    /** Whether what is sent to a MAC address, in hex, may come here: one of ours, or that of everybody on some network. */
    function MayComeHere(mac: string, network: number | undefined): boolean {
        const host = OctetsToIpAddress(mac.slice(0, 8));
        const broadcasts = Object.values(globalSettings.networks.interfaces).map(({ broadcastIpAddress }) => broadcastIpAddress);
        const isBroadcast = /^(FF)*$/i.test(mac) || (mac.length === 12 && (host.endsWith('.255') || broadcasts.includes(host)));
        return isBroadcast || isOurStation(mac) || addresses.has(mac.toUpperCase()) || network === brindor.virtualNetworkNumber;
    }

    function HostedKindOf(networkKey: string): 'own' | 'routed' | 'virtual' | undefined {
        const { physicalLayer, deviceInstance, destinationNetwork, destinationAddress } =
            NetworkKeyDecoder.GetNetworkObject(networkKey);
        const role = brindor.hostedDevices.find(({ instance }) => instance === deviceInstance)?.role;
        if (!role) return undefined;
        const isRouted = role !== 'virtual' && destinationNetwork > 0;
        if (physicalLayer === 'SC' && hubNode.value) {
            if (role === 'virtual') return destinationNetwork === brindor.virtualNetworkNumber ? role : undefined;
            if (destinationAddress && destinationAddress !== hubNode.value) return undefined;
        }
        const isHere = isRouted ? isOurStation(destinationAddress || '') : IsAtThisComputer(networkKey);
        const hasAddresses = (physicalLayer === 'IP' && addresses.size > 0) || (physicalLayer === 'MSTP' && macs.size > 0);
        if (hasAddresses && !isHere) return undefined;
        if (isRouted) return 'routed';
        return role === 'virtual' ? 'virtual' : 'own';
    }

    function NoteConnect({ BACnetMSTP: mstp }: NetworkConnectParameters): void {
        if (mstp?.enabled) macs.add(String(mstp.MSTPAddress));
    }

    return { IsAtThisComputer, MayComeHere, HostedKindOf, NoteConnect };
});
