/*
 * Calls the network adapters, turns what they do into results and remembers the last state of each
 * network it has handled. Connecting and disconnecting follow the same path: look the adapter up,
 * set a state for the time of waiting, await the adapter, and end in `succeed` or `fail`, which
 * record the state and build the result in one go. Each state is passed to the `onStateChanged`
 * hook as it is set. Overlapping calls for one network aren't put in order here, so the caller has
 * to do that.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import type { NetworkConnectSummary, NetworkErrorInfo, NetworkResult, NetworkState } from '../../../Common/Records/Network';
import type { NetworkParameters } from '../../../Common/Tasks';
import { fromMessage, toNetworkError } from '../errors/NetworkErrors';
import type { NetworkAdapterContract } from '../types/NetworkAdapterContract';

const logger = loggerObj.child({ label: 'NetworkOrchestrator' });

export interface NetworkDependencies {
    getNetworkAdapter(networkName: string): NetworkAdapterContract | undefined;
    isNetworkImplemented(networkName: string): boolean;
    /**
     * A rejection counts as a failed connect, and the adapter's `Connect` isn't called.
     */
    onBeforeConnect?(networkName: string, parameters: NetworkParameters): Promise<void>;
    /** Gets the block with what the adapter has written into it. */
    onConnected?(networkName: string, parameters: NetworkParameters): Promise<void>;
    onStateChanged?(networkName: string, state: NetworkState): void;
}

const unknownNetwork = (name: string) => fromMessage('UNKNOWN_NETWORK', `Unknown network adapter: ${name}`);

/**
 * Builds the result without recording a state, so a request that is refused beforehand leaves the
 * network's state as it was.
 */
export const FailedResult = (networkName: string, enabled: boolean, error: NetworkErrorInfo): NetworkResult => ({
    networkName,
    enabled,
    success: false,
    state: 'failed',
    error,
});

/** Connects and disconnects networks of any kind, and keeps their states. A network's failure is its result, never thrown. */
export class NetworkOrchestrator {
    private readonly states = new Map<string, NetworkState>();

    constructor(private readonly dependencies: NetworkDependencies) {}

    /** Networks that nothing has happened to yet are absent. */
    getStateSnapshot(): Record<string, NetworkState> {
        return Object.fromEntries(this.states);
    }

    /** Side by side; a network that isn't enabled is taken down. */
    async connectAll(blocks: Record<string, NetworkParameters>): Promise<NetworkConnectSummary> {
        const results = await Promise.all(
            Object.entries(blocks).map(([name, block]) =>
                block.enabled ? this.connectNetwork(name, block) : this.disconnectNetwork(name, true),
            ),
        );
        // Networks that were taken down are in the results but not in the counts. With one enabled
        // block that fails and one disabled block, there are two results, an `enabledCount` of 1,
        // a `successCount` of 0 and a `failureCount` of 1.
        const enabled = results.filter(result => result.enabled);
        const successCount = enabled.filter(result => result.success).length;
        return { results, enabledCount: enabled.length, successCount, failureCount: enabled.length - successCount };
    }

    disconnectAll(networkNames: readonly string[]): Promise<NetworkResult[]> {
        // The results come in the order of the names, whichever adapter finishes first. An unknown
        // name gives a failed result here, whereas `connectAll` skips it.
        return Promise.all(networkNames.map(name => this.disconnectNetwork(name, false)));
    }

    /** Also for a link that fails after it has come up. */
    fail(networkName: string, enabled: boolean, error: NetworkErrorInfo): NetworkResult {
        this.setNetworkState(networkName, 'failed');
        return FailedResult(networkName, enabled, error);
    }

    /** For a link that was up, and tries by itself to come back. */
    interrupt(networkName: string, error: NetworkErrorInfo): NetworkResult {
        this.setNetworkState(networkName, 'connecting');
        return { networkName, enabled: true, success: false, state: 'connecting', error };
    }

    resume = (networkName: string): NetworkResult => this.succeed(networkName, 'connected');

    private succeed(networkName: string, state: NetworkState): NetworkResult {
        this.setNetworkState(networkName, state);
        return { networkName, enabled: state === 'connected', success: true, state };
    }

    private setNetworkState(name: string, state: NetworkState): void {
        this.states.set(name, state);
        this.dependencies.onStateChanged?.(name, state);
    }

    private async connectNetwork(name: string, block: NetworkParameters): Promise<NetworkResult> {
        const { dependencies } = this;
        const adapter = dependencies.getNetworkAdapter(name);
        const isImplemented = dependencies.isNetworkImplemented(name);
        // Having neither an adapter nor an implementation means an unknown name; having just one
        // of them means not implemented. Both end before the state `connecting` is set.
        if (!adapter && !isImplemented) return this.fail(name, true, unknownNetwork(name));
        if (!adapter || !isImplemented) {
            logger.warn(`${name} is not implemented. Connect rejected.`);
            return this.fail(name, true, fromMessage('NOT_IMPLEMENTED', `${name} is not implemented`));
        }
        this.setNetworkState(name, 'connecting');
        const fallback = `Failed to connect to ${name}`;
        try {
            await dependencies.onBeforeConnect?.(name, block);
            // An adapter can fail in two ways: a false answer gets the general text, while a
            // thrown error goes through `toNetworkError`.
            if (!(await adapter.Connect(block))) return this.fail(name, true, fromMessage('CONNECTION_FAILED', fallback));
            // Awaited before the state becomes `connected`, so nobody is told of the link until
            // this work is done. If it rejects, the network is recorded as failed although its
            // adapter had connected.
            await dependencies.onConnected?.(name, block);
            return this.succeed(name, 'connected');
        } catch (error) {
            return this.fail(name, true, toNetworkError(error, 'CONNECTION_FAILED', fallback));
        }
    }

    private async disconnectNetwork(name: string, skipsUnknown: boolean): Promise<NetworkResult> {
        const adapter = this.dependencies.getNetworkAdapter(name);
        const isImplemented = this.dependencies.isNetworkImplemented(name);
        if (!adapter && !isImplemented) {
            if (!skipsUnknown) return this.fail(name, false, unknownNetwork(name));
            logger.debug(`Skipping disconnect for unknown network: ${name}`);
            return this.succeed(name, 'disabled');
        }
        if (!adapter || !isImplemented) {
            logger.debug(`${name} is not implemented. Skipping disconnect.`);
            return this.succeed(name, 'disabled');
        }
        this.setNetworkState(name, 'disconnecting');
        try {
            await adapter.Disconnect();
            return this.succeed(name, 'disconnected');
        } catch (error) {
            // The state becomes `failed` and not `disconnected`, since the link may still be up.
            return this.fail(name, false, toNetworkError(error, 'DISCONNECTION_FAILED', `Failed to disconnect ${name}`));
        }
    }
}
