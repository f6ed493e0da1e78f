import { SubnetsByAdapter } from './LocalAddresses';

const LOOK_INTERVAL_MS = 2000;
/** A switch that renegotiates takes the link away for a moment, and the sockets outlive that. */
const MISSES = 2;

interface Listener {
    /** With a sentence for the user; told once. */
    lost(reason: string): void;
    /** It may be another cable. */
    moved(): void;
}

/**
 * A UDP socket whose address has gone reports nothing: it just never receives again. With another mask, broadcasts go
 * astray. So the system's list is looked at. Answers the function that ends the watch.
 */
export function WatchAdapter(name: string, address: string, { lost, moved }: Listener, look = SubnetsByAdapter): () => void {
    const isOurs = (subnet: string) => subnet.startsWith(`${address}/`);
    // The adapter's own last, as its last one counts at the connect: a tunnel may have the same address with another mask.
    const subnetsOf = (adapters = look()) => [...(adapters?.values() ?? []), adapters?.get(name) ?? []].flat();
    let subnet = subnetsOf().findLast(isOurs);
    let misses = 0;
    const timer = setInterval(() => {
        const adapters = look();
        const subnets = subnetsOf(adapters);
        subnet ??= subnets.findLast(isOurs);
        const isThere = !adapters || (subnet !== undefined && subnets.includes(subnet));
        if (isThere && misses > 0) moved();
        misses = isThere ? 0 : misses + 1;
        if (misses < MISSES) return;
        clearInterval(timer);
        const own = adapters?.get(name) ?? [];
        const other = own.at(-1)?.split('/')[0];
        if (own.some(isOurs))
            lost(`The subnet mask of the network adapter ${name} has changed: connect again to use the new one.`);
        else if (other)
            lost(
                `The address of the network adapter ${name} has changed from ${address} to ${other}: connect again to use the new one.`,
            );
        else lost(`The network adapter ${name} has lost its connection: check its cable or Wi-Fi, then connect again.`);
    }, LOOK_INTERVAL_MS).unref();
    return () => clearInterval(timer);
}

/** A socket that is bound to all adapters goes on with whatever they lead to. One without an IPv4 address leads nowhere. */
export function WatchAllAdapters(moved: () => void, look = SubnetsByAdapter): () => void {
    const subnets = () => JSON.stringify([...(look()?.values() ?? [])].filter(({ length }) => length > 0));
    let last = subnets();
    const timer = setInterval(() => {
        const before = last;
        last = subnets();
        if (last !== before) moved();
    }, LOOK_INTERVAL_MS).unref();
    return () => clearInterval(timer);
}
