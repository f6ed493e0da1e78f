import type { Address, LinkPort } from './Contracts';

/** A router as its link reaches it. */
export interface Router {
    connection: Uint8Array;
    /** Virtual address behind the hub on BACnet/SC, else empty. */
    address: Uint8Array;
}

/** Far more networks than one site has. */
export const MAX_ROUTES = 2000;

/** Which router leads to which network, learned from what comes in. The router that spoke last counts. */
export class Routes {
    private readonly routers = new Map<string, Router>();

    learn(port: LinkPort, network: number, router: Router): void {
        const key = `${port}/${network}`;
        this.routers.delete(key);
        this.routers.set(key, router);
        if (this.routers.size > MAX_ROUTES) this.routers.delete(this.routers.keys().next().value!);
    }

    /** Behind another hub the routers may be others. */
    forget(port: LinkPort): void {
        for (const key of this.routers.keys()) if (key.startsWith(`${port}/`)) this.routers.delete(key);
    }

    forgetAll(): void {
        this.routers.clear();
    }

    find(port: LinkPort, network: number): Router | undefined {
        return this.routers.get(`${port}/${network}`);
    }
}

/**
 * One peer, told apart from all others: an invoke id is open toward it once. A node with an address of its own is the same
 * whichever router or hub its frames come through.
 */
export function peerKey({ port, connection, network, address }: Address): string {
    const octets = address.length > 0 ? address : connection;
    return `${port}/${network}/${Buffer.from(octets.buffer, octets.byteOffset, octets.length).toString('latin1')}`;
}
