import { isSame } from '../../Codec/Octets';
import type { Address } from '../../Engine/Contracts';
import { GLOBAL_BROADCAST, type NetworkAddress } from '../../Frame/Npdu';
import type { HostedDevice } from './Device';

const LONGEST_MAC = 3;
/** Alone it stands for every node of a remote MS/TP network, and no client sends a confirmed request there. */
const BROADCAST_OCTET = 0xff;

/** The address of a device on the virtual network: its instance, big-endian in the fewest whole octets, but 255 in two. */
export function virtualAddress(network: number, instance: number): NetworkAddress {
    const octets = Buffer.alloc(LONGEST_MAC);
    octets.writeUIntBE(instance, 0, LONGEST_MAC);
    const first = octets.findIndex(octet => octet > 0);
    const length = instance === BROADCAST_OCTET ? 2 : first < 0 ? 1 : LONGEST_MAC - first;
    return { network, address: octets.subarray(LONGEST_MAC - length) };
}

/** By their instances: one device at the links' own addresses, the others on the virtual network behind it. */
export class HostedDevices extends Map<number, HostedDevice> {
    /** Stays the one at the links' addresses, whatever is renumbered. */
    atLink: HostedDevice | undefined;
    virtualNetwork: number | undefined;

    at(destination: NetworkAddress | undefined, peer?: Address): HostedDevice | undefined {
        if (!destination) return this.atLink;
        const { network, address } = destination;
        if (address.length === 0 || address.length > LONGEST_MAC) return undefined;
        const device = this.get(Buffer.from(address).readUIntBE(0, address.length));
        const isThere = device?.behind?.network === network && isSame(device.behind.address, address);
        return isThere && device.voice(peer) === 'speaks' ? device : undefined;
    }

    /** Nobody is led to a network on which all are silent. */
    routedNetworks(peer?: Address): number[] {
        if (this.virtualNetwork === undefined) return [];
        for (const device of this.values()) if (device.behind && device.voice(peer) === 'speaks') return [this.virtualNetwork];
        return [];
    }

    /** Everybody whom a message to this destination reaches. */
    reached(destination: NetworkAddress | undefined, peer: Address): HostedDevice[] {
        if (destination?.network === GLOBAL_BROADCAST) return this.speaking(peer);
        if (destination?.address.length === 0) return this.speaking(peer).filter(({ behind }) => behind !== undefined);
        const device = this.at(destination, peer);
        return device ? [device] : [];
    }

    private speaking(peer: Address): HostedDevice[] {
        return [...this.values()].filter(device => device.voice(peer) === 'speaks');
    }
}
