/** What the pages and the client tell each other about joining and leaving a network. */

import type { SettingsRecord } from '../Settings';
import type { TaskMeta } from '../Tasks';

export type KnownNetworkName = keyof SettingsRecord['network'];
/** The keys of the settings' `network` block. Any other text may arrive too: it names an unknown network. */
export type NetworkName = KnownNetworkName | (string & {});

/** A "failed" network may still hold its link. */
export type NetworkState = 'disabled' | 'disconnected' | 'connecting' | 'connected' | 'disconnecting' | 'failed';

export type NetworkErrorCode =
    | 'NONE'
    | 'UNKNOWN_NETWORK'
    | 'NOT_IMPLEMENTED'
    | 'ADAPTER_NOT_FOUND'
    | 'INVALID_CONFIGURATION'
    | 'CONNECTION_FAILED'
    /** The network was up, and went without anybody's asking. */
    | 'CONNECTION_LOST'
    /** The link is up, and can send nothing: nobody gives us our turn on it, or an adapter has lost its network. */
    | 'NO_TOKEN'
    /** The link is up and can send, but nobody is there any more. */
    | 'UNHEARD'
    /** The link is up, and reaches only those at the failover hub. */
    | 'FAILOVER_HUB'
    | 'DISCONNECTION_FAILED'
    | 'INTERNAL_ERROR';

export interface NetworkErrorInfo {
    code: NetworkErrorCode;
    /** A sentence for the user. */
    message: string;
    /** The trace of a caught failure. */
    details?: string;
}

export interface NetworkResult {
    networkName: NetworkName;
    /** True for the network that was to be connected, false for one taken down or skipped. */
    enabled: boolean;
    success: boolean;
    state: NetworkState;
    error?: NetworkErrorInfo;
}

/** Only results with `enabled` are counted. */
export interface NetworkConnectSummary {
    results: NetworkResult[];
    enabledCount: number;
    successCount: number;
    failureCount: number;
}

/** The settings' blocks, of which at most one is enabled; a missing block counts as not enabled. */
export type NetworkConnectParameters = { [Name in KnownNetworkName]?: Partial<SettingsRecord['network'][Name]> } & {
    _meta?: TaskMeta;
};

export interface NetworkConnectRequest {
    action: 'bacnetClient:NetworkConnect';
    parameters: NetworkConnectParameters;
}

export type NetworkDisconnectRequest = NetworkName;

/**
 * One for each network that a request touched. A connect always ends in "connected" or "failed" for its enabled network,
 * also when it is refused; a link that is lost later sends "failed" again, with the id of the request that brought it up. One
 * that tries by itself to come back sends "connecting" with the reason, and "connected" when it has. While a
 * link that is up can send nothing, or reaches nobody, its "connected" has an error.
 */
export interface NetworkStatePayload extends Omit<NetworkResult, 'error'> {
    error: NetworkErrorInfo | null;
    requestId: string;
    /** ISO 8601, UTC. */
    timestamp: string;
}

export interface ConnectionState {
    activeTransport: KnownNetworkName | null;
    /** Grows by one whenever what was asked on the link before has become void. */
    sessionId: number;
}

/** Ends a connect request whose network came up, or that enabled none. */
export interface NetworkConnectedPayload extends ConnectionState {
    requestId: string;
    summary: NetworkConnectSummary;
}
