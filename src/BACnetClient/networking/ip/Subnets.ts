import { BroadcastAddressOf, HasBroadcastAddress } from '../../../Common/Ipv4';
import { SubnetsByAdapter } from './LocalAddresses';

/** The system takes its time to tell, and a busy site asks for each of its frames. */
const LIST_KEPT_MS = 200;

interface Subnet {
    address: string;
    netmask: string;
}

const isLoopback = ({ address }: Subnet) => address.startsWith('127.');

const holds = ({ address, netmask }: Subnet, host: string) =>
    BroadcastAddressOf(host, netmask) === BroadcastAddressOf(address, netmask);

const isMeant = ({ address, netmask }: Subnet, host: string | undefined) =>
    host === address || host === BroadcastAddressOf(address, netmask);

/** Where a socket that is bound to all adapters is heard, and which of that our questions have gone to. */
export class Subnets {
    private asked: Subnet[] = [];
    /** Those for which something has left since they were noted. */
    private reached = new Set<Subnet>();
    /** Whether a BBMD distributes our questions beyond our subnets. */
    areDistributed = false;
    private list: { subnets: Subnet[]; readAt: number } = { subnets: [], readAt: -Infinity };

    constructor(private readonly look = SubnetsByAdapter) {}

    /** Besides the computer's own. */
    HasAny = (): boolean => this.present().some(subnet => !isLoopback(subnet));

    /** All that there are now will be asked. Answers their broadcast addresses, but for the one that broadcasts leave from. */
    Note(ownAddress: string | undefined): string[] {
        this.list.readAt = -Infinity;
        this.reached.clear();
        this.areDistributed = false;
        this.asked = this.present().filter(subnet => !isLoopback(subnet) && HasBroadcastAddress(subnet.netmask));
        const others = this.asked.filter(subnet => ownAddress === undefined || !holds(subnet, ownAddress));
        return [...new Set(others.map(({ address, netmask }) => BroadcastAddressOf(address, netmask)))];
    }

    /** Something has left for this broadcast address, or from this address of ours for everybody. */
    NoteSent(host: string | undefined): void {
        for (const subnet of this.asked) if (isMeant(subnet, host)) this.reached.add(subnet);
    }

    /** Nothing leaves there. Our questions go first: a later failure, as of a route that is away for a moment, takes none back. */
    NoteFailure(host: string | undefined): void {
        this.asked = this.asked.filter(subnet => this.reached.has(subnet) || !isMeant(subnet, host));
    }

    /** A host in none of our subnets is behind the default route. */
    HasAsked(host: string, ownAddress: string | undefined): boolean {
        const isAsked = (address: string) => this.asked.some(subnet => holds(subnet, address));
        if (isAsked(host)) return true;
        const here = this.present().find(subnet => holds(subnet, host));
        if (here) return isLoopback(here);
        // A tunnel has no broadcasts of its own.
        return this.areDistributed || (ownAddress === undefined ? this.asked.length > 0 : isAsked(ownAddress));
    }

    private present(): Subnet[] {
        if (performance.now() - this.list.readAt >= LIST_KEPT_MS) {
            const subnets = [...(this.look()?.values() ?? [])].flat().map(subnet => {
                const [address = '', netmask = ''] = subnet.split('/');
                return { address, netmask };
            });
            this.list = { subnets, readAt: performance.now() };
        }
        return this.list.subnets;
    }
}
