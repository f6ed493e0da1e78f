/** Where the links and the program's own device meet: neither imports the other. */
import type { ConnectionState } from '../../Common/Records/Network';

/** The Network Port objects of the Brindor device, as the connection manager and the links use them. */
export interface NetworkPorts {
    /** Fills the network's port from its settings block and puts it in service. False after a logged failure. */
    EnableNetworkPort(networkName: string, parameters: object | undefined): Promise<boolean>;
    /** Marks the port Out_Of_Service. False for a port that was never enabled in this run. */
    DisableNetworkPort(networkName: string): boolean;
    /** What the BACnet/IP port says of itself; its defaults until it has been enabled. */
    IpPort(): { address: string; broadcastAddress: string; udpPort: number };
}

/** What the connection manager tells of the active transport and the session. */
export interface ConnectionReports {
    GetConnectionState(): ConnectionState;
    /** Listeners are called in the order in which they came. Answers the function that removes the listener. */
    OnConnectionStateChanged(listener: (state: ConnectionState) => void): () => void;
}
