/** Stands for no particular adapter: all interfaces. */
export const NETWORK_ADAPTER_UNBOUND = 'unbound';

/** One IPv4 adapter of the host. */
export interface AdapterInfo {
    address: string;
    netmask: string;
    family: 'IPv4';
    mac: string;
    internal: boolean;
    cidr: string | null;
    broadcastIpAddress: string;
    /** Null without a default route. */
    ipDefaultGateway: string | null;
    /** The system's, the same in every entry; ["0.0.0.0"] when there is none. */
    dnsServers: string[];
    /** Bits per second; a fixed figure. */
    linkSpeed: number;
}

/** By name, in the order of the operating system, with "unbound" last. */
export type AdapterMap = Record<string, AdapterInfo>;
