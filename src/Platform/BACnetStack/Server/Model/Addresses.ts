import type { Address, LinkPort, Transport } from '../../Engine/Contracts';
import type { HostedDevices } from './HostedDevices';

/** More devices than any site's alarms go to. */
const MOST_ADDRESSES = 5000;
const SECURE_CONNECT = 57;

/** Where devices are: our own, and others as their I-Am has told. Whoever spoke longest ago makes room. */
export class Addresses {
    private readonly heard = new Map<number, Address>();

    constructor(
        private readonly devices: HostedDevices,
        private readonly transport: Transport,
    ) {}

    learn(instance: number, from: Address): void {
        this.heard.delete(instance);
        this.heard.set(instance, from);
        if (this.heard.size > MOST_ADDRESSES) this.heard.delete(this.heard.keys().next().value!);
    }

    /** Nobody answers there; whoever has spoken from there since is left alone. */
    forget(address: Address): void {
        for (const [instance, from] of this.heard) if (from === address) this.heard.delete(instance);
    }

    forgetAll(): void {
        this.heard.clear();
    }

    find(instance: number, link: LinkPort): Address | undefined {
        const hosted = this.devices.get(instance);
        // Behind a hub our own virtual address shows in our frames alone.
        const own = hosted && link !== SECURE_CONNECT ? this.transport.ownAddress(link) : undefined;
        if (hosted?.behind) {
            const place = this.transport.locate(link, hosted.behind.network, hosted.behind.address);
            // A router may lead to another network of the same number.
            return own ? { ...place, connection: own, broadcast: false } : place;
        }
        return own ? this.transport.locate(link, 0, own) : this.heard.get(instance);
    }
}
