import { AddressesByAdapter } from './LocalAddresses';

const LOOK_INTERVAL_MS = 2000;
/** A switch that renegotiates takes the link away for a moment, and the sockets outlive that. */
const MISSES = 2;

/**
 * A UDP socket whose address has gone reports nothing: it just never receives again. So the system's list is looked at.
 * Tells once, with a sentence for the user; answers the function that ends the watch.
 */
export function WatchAdapter(
    name: string,
    address: string,
    onLost: (reason: string) => void,
    look = AddressesByAdapter,
): () => void {
    let misses = 0;
    const timer = setInterval(() => {
        const adapters = look();
        const isThere = !adapters || [...adapters.values()].some(addresses => addresses.includes(address));
        misses = isThere ? 0 : misses + 1;
        if (misses < MISSES) return;
        clearInterval(timer);
        const other = adapters?.get(name)?.at(-1);
        onLost(
            other
                ? `The address of the network adapter ${name} has changed from ${address} to ${other}: connect again to use the new one.`
                : `The network adapter ${name} has lost its connection: check its cable or Wi-Fi, then connect again.`,
        );
    }, LOOK_INTERVAL_MS).unref();
    return () => clearInterval(timer);
}
