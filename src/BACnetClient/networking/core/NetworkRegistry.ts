import { loggerObj } from '../../../Common/Host/Logger';
import type { NetworkTypeNumber } from '../../../Common/NetworkKey';
import { NETWORKS } from '../../../Common/Networks';
import type { KnownNetworkName } from '../../../Common/Records/Network';
import type { Gap, NetworkAdapterContract, SentRequest } from '../types/NetworkAdapterContract';

const logger = loggerObj.child({ label: 'NetworkRegistry' });

interface NetworkDefinition {
    portName: string;
    implemented: boolean;
    /** The stack refuses a confirmed request on a link without its Network Port object. */
    enableNetworkPort: boolean;
    enabledStatsPath: readonly string[];
    networkType: NetworkTypeNumber;
}

/** By which the hosted device makes the links' Network Port objects. */
const portNames: Record<KnownNetworkName, string> = { BACnetIP: 'BACnetIP', BACnetMSTP: 'MSTP', BACnetSC: 'BACnetSC' };

/** In the order of the network types, which is that in which the adapters are polled. */
const networkDefinitions = new Map<string, NetworkDefinition>(
    NETWORKS.map(({ name, type, typeNumber }) => [
        name,
        {
            portName: portNames[name],
            implemented: true,
            enableNetworkPort: true,
            enabledStatsPath: [type, 'Enabled'],
            networkType: typeNumber,
        },
    ]),
);

export type NetworkAdapters = Partial<Record<string, NetworkAdapterContract>>;

/** What the adapters report, with the name of the network. */
export interface NetworkListener {
    frameWaiting?(): void;
    requestLeft?(request: SentRequest): void;
    answersLost?(): void;
    linkLost?(networkName: string, reason: string): void;
    linkInterrupted?(networkName: string, reason: string): void;
    linkResumed?(networkName: string): void;
    linkMoved?(mayBeElsewhere?: boolean): void;
    turnsChanged?(networkName: string, problem?: string): void;
    connectRefused?(networkName: string, reason: string): void;
}

/** The three transports. One without an adapter keeps its row: nothing is sent on it, and a connect of it fails. */
export class NetworkRegistry {
    readonly networkTypeCallbacks = new Map<NetworkTypeNumber, NetworkAdapterContract>();
    private readonly networkAdapters = new Map<string, NetworkAdapterContract>();
    private readonly listeners: NetworkListener[] = [];

    constructor(adapters: NetworkAdapters = {}) {
        for (const [name, { networkType }] of networkDefinitions) {
            const adapter = adapters[name];
            if (!adapter) continue;
            this.networkAdapters.set(name, adapter);
            this.networkTypeCallbacks.set(networkType, adapter);
            adapter.ReportTo({
                frameWaiting: () => this.listeners.forEach(listener => listener.frameWaiting?.()),
                requestLeft: request => this.listeners.forEach(listener => listener.requestLeft?.(request)),
                answersLost: () => this.listeners.forEach(listener => listener.answersLost?.()),
                linkLost: reason => this.listeners.forEach(listener => listener.linkLost?.(name, reason)),
                linkInterrupted: reason => this.listeners.forEach(listener => listener.linkInterrupted?.(name, reason)),
                linkResumed: () => this.listeners.forEach(listener => listener.linkResumed?.(name)),
                linkMoved: mayBeElsewhere => this.listeners.forEach(listener => listener.linkMoved?.(mayBeElsewhere)),
                turnsChanged: problem => this.listeners.forEach(listener => listener.turnsChanged?.(name, problem)),
                connectRefused: reason => this.listeners.forEach(listener => listener.connectRefused?.(name, reason)),
            });
        }
    }

    listen(listener: NetworkListener): void {
        this.listeners.push(listener);
    }

    getNetworkAdapter(networkName: string): NetworkAdapterContract | undefined {
        return this.networkAdapters.get(networkName);
    }

    getNetworkAdapterByType(networkType: number): NetworkAdapterContract | undefined {
        return this.networkTypeCallbacks.get(networkType as NetworkTypeNumber);
    }

    /** Whether the link that is in use can send nothing just now. */
    getGap(): Gap | undefined {
        for (const adapter of this.networkAdapters.values()) {
            const gap = adapter.GetGap?.();
            if (gap) return gap;
        }
        return undefined;
    }

    /** Whether that link reaches nobody, though all devices may be well. */
    reachesNobody(): boolean {
        const isUnheard = (adapter: NetworkAdapterContract) => adapter.IsConnected() && adapter.HearsNobody?.();
        return this.getGap() !== undefined || [...this.networkAdapters.values()].some(isUnheard);
    }

    lookForReturn(): void {
        for (const adapter of this.networkAdapters.values()) adapter.LookForReturn?.();
    }

    /** Answers how to ask whether all that the links were given until now has left. */
    noteGiven(): () => boolean {
        const haveLeft = [...this.networkAdapters.values()].flatMap(adapter => adapter.NoteGiven?.() ?? []);
        return () => haveLeft.every(hasLeft => hasLeft());
    }

    /** Whether others know us by this address; on BACnet/SC that is the virtual one. */
    isOwnAddress(networkType: number, address: Uint8Array): boolean {
        const adapter = this.getNetworkAdapterByType(networkType);
        const own = adapter?.GetLocalVmac?.() ?? adapter?.GetOwnConnectionString?.();
        if (own?.length !== address.length) return false;
        return Buffer.compare(own, address) === 0 || adapter?.IsOwnConnectionString?.(address) === true;
    }

    /** Without a network there is nobody to ask. */
    isAlone(networkType: number = NaN): boolean {
        return this.getNetworkAdapterByType(networkType)?.IsAlone?.() ?? false;
    }

    ownHosts(networkType: number): string[] {
        return this.getNetworkAdapterByType(networkType)?.GetOwnHosts?.() ?? [];
    }

    /** Where a plain broadcast doesn't lead, though we are heard there. */
    noteSubnets(networkType: number): Uint8Array[] {
        return this.getNetworkAdapterByType(networkType)?.NoteSubnets?.() ?? [];
    }

    hasAsked(networkType: number, peer: Uint8Array): boolean {
        return this.getNetworkAdapterByType(networkType)?.HasAsked?.(peer) ?? true;
    }

    getNetworkPortName(networkName: string): string | undefined {
        return networkDefinitions.get(networkName)?.portName;
    }

    isNetworkImplemented(networkName: string): boolean {
        return networkDefinitions.get(networkName)?.implemented ?? false;
    }

    shouldEnableNetworkPort(networkName: string): boolean {
        return networkDefinitions.get(networkName)?.enableNetworkPort ?? false;
    }

    getNetworkEnabledStatsPath(networkName: string): readonly string[] | null {
        return networkDefinitions.get(networkName)?.enabledStatsPath ?? null;
    }

    getAvailableNetworks(): string[] {
        return [...networkDefinitions.keys()];
    }

    describeConnectionStringByType(networkType: number, connectionString: Uint8Array): string | false {
        const adapter = this.getNetworkAdapterByType(networkType);
        if (adapter) return adapter.DescribeConnectionString(connectionString);
        logger.debug(`No connection string descriptor registered for network type: ${networkType}`);
        return false;
    }
}
