/*
 * Keeps a reactive picture of each network from two sources: state reports, which go through
 * applyStateChange, and the keys of replies, which go through observeNetworkKey. A report is
 * completed and filed under a normalized network name, may set the connection flag, and goes to
 * the head of a bounded history. An observed key stamps the time of the network's latest activity;
 * a BACnet/IP host in it also marks that network as connected and is remembered. Diagnostic lines
 * and discovery flags are kept beside these and leave the connection state alone.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { Ipv4Octets, LIMITED_BROADCAST_ADDRESS } from '../../Common/Ipv4';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { NetworkOf } from '../../Common/Networks';
import type { NetworkErrorInfo, NetworkState } from '../../Common/Records/Network';
import { IsKeyWithin } from '../Common/Values/KeyParts';
import { TroubleOf } from '../Common/Wording/LinkTroubles';

export type NetworkLifecycleState = NetworkState;

export interface NetworkStateRecord {
    networkName: string;
    enabled: boolean;
    success: boolean;
    /**
     * The intersection lets any string through while editors still suggest the known states; a
     * plain string would swallow the union.
     */
    state: NetworkLifecycleState | (string & {});
    error: NetworkErrorInfo | null;
    timestamp: string;
}

export interface NetworkDiagnosticRecord {
    networkName: string;
    message: string;
    status: 'info' | 'success' | 'error';
    timestamp: string;
}

const MAX_HISTORY_ENTRIES = 50;
const MAX_DIAGNOSTIC_ENTRIES = 200;
const MAX_OBSERVED_IP_TARGETS = 10_000;
const RECENT_ACTIVITY_MS = 30_000;

/**
 * Compared with the lower-cased state. A state that is neither here nor 'connected' leaves the
 * connection flag as it was, so a network in between keeps its last known answer.
 */
const DOWN_STATES = ['disabled', 'disconnected', 'disconnecting', 'failed'];

const now = () => new Date().toISOString();

/** The network name of a key's type; empty for any other text. */
export const mapPhysicalLayerToNetworkName = (value: string | false): string =>
    NetworkOf((value || '').trim().toUpperCase())?.name ?? '';

/** "BACnet/IP", "bacnet-ip" and "IP" all give "BACnetIP". */
export const normalizeNetworkName = (value: string | null | undefined): string =>
    mapPhysicalLayerToNetworkName((value ?? '').replace(/[^a-z\d]/gi, '').replace(/^bacnet/i, '')) || (value ?? '').trim();

/** The IPv4 host of a BACnet/IP key; empty for a broadcast and for every other key. */
export function parseIpFromNetworkKey(networkKey: string): string {
    const [, host = ''] = /^\/IP\/([^:/]*)(?::[^/]*)?\//i.exec(networkKey.trim()) ?? [];
    const isHost = host !== LIMITED_BROADCAST_ADDRESS && host !== '0.0.0.0' && Ipv4Octets(host);
    return isHost ? host : '';
}

/**
 * Answers null when no name is left, and callers must then drop the report. An empty state counts
 * as 'disconnected', just as a missing one does.
 */
export function normalizePayload(payload: Partial<NetworkStateRecord>): NetworkStateRecord | null {
    const networkName = normalizeNetworkName(payload.networkName);
    if (networkName === '') return null;
    const { enabled = false, success = false, state, error, timestamp = now() } = payload;
    return { networkName, enabled, success, state: state || 'disconnected', error: error || null, timestamp };
}

/** The window's picture of the networks: what the client reports of each, and what the replies show. */
export const useNetworkStateStore = defineStore('networkState', () => {
    const networkStates = ref<Record<string, NetworkStateRecord>>({});
    /** The newest first. */
    const networkStateHistory = shallowRef<NetworkStateRecord[]>([]);
    const hosts = ref(new Set<string>());
    const observedIpTargets = computed(() => [...hosts.value]);
    const networkDiagnostics = ref<Record<string, NetworkDiagnosticRecord[]>>({});
    /** When the latest reply came; empty when none has since the transport went down. */
    const observedTransportActivity = ref<Record<string, string>>({});
    /** No entry: nothing is known yet. */
    const networkConnectionStates = ref<Record<string, boolean>>({});
    // Holds true or no entry, never false: isDiscoveringConnection looks at related keys only when
    // the key's own entry is missing, and a stored false would end that search too early.
    const discoveringConnections = ref<Record<string, true>>({});
    const linkRemark = computed(() => Object.values(networkStates.value).map(TroubleOf).find(Boolean));

    function setNetworkConnectionState(networkName: string, connected: boolean): void {
        const name = normalizeNetworkName(networkName);
        if (name) networkConnectionStates.value[name] = connected;
    }

    function applyStateChange(payload: Partial<NetworkStateRecord>): void {
        const record = normalizePayload(payload);
        if (!record) return;
        const state = record.state.toLowerCase();
        networkStates.value[record.networkName] = record;
        if (state === 'connected' || DOWN_STATES.includes(state))
            setNetworkConnectionState(record.networkName, state === 'connected');
        // An empty time parses to NaN, so hasRecentTransportActivity turns false at once instead
        // of after its time limit. 'failed' and 'disconnecting' keep the last time.
        if (state === 'disabled' || state === 'disconnected') observedTransportActivity.value[record.networkName] = '';
        // The ref is shallow, so a new array has to be assigned: changing the old one in place
        // would not wake those who watch it.
        networkStateHistory.value = [record, ...networkStateHistory.value].slice(0, MAX_HISTORY_ENTRIES);
    }

    // A BACnet/IP key with a broadcast address has no host: it still stamps the activity of its
    // network, but proves no connection. Keys of the other networks likewise stamp the time alone.
    function observeNetworkKey(networkKey: string): void {
        const host = parseIpFromNetworkKey(networkKey);
        const name = host ? 'BACnetIP' : mapPhysicalLayerToNetworkName(networkKeyDecoder.GetNetworkType(networkKey));
        if (name) observedTransportActivity.value[name] = now();
        if (!host) return;
        networkConnectionStates.value[name] = true;
        // When the set is full, new hosts are passed over and the known ones stay.
        if (hosts.value.size < MAX_OBSERVED_IP_TARGETS) hosts.value.add(host);
    }

    // A line without a name or a message, after trimming, is dropped. Lines stand oldest first,
    // unlike the state history, so the cut keeps the end of the list.
    function appendNetworkDiagnostic(line: Partial<NetworkDiagnosticRecord>): void {
        const [networkName, message] = [line.networkName?.trim(), line.message?.trim()];
        if (!networkName || !message) return;
        const record = { networkName, message, status: line.status ?? 'info', timestamp: line.timestamp ?? now() };
        const lines = [...(networkDiagnostics.value[networkName] ?? []), record];
        networkDiagnostics.value[networkName] = lines.slice(-MAX_DIAGNOSTIC_ENTRIES);
    }

    /** A flag covers the keys above and below its own. */
    function isDiscoveringConnection(connectionKey: string): boolean {
        const key = connectionKey.trim();
        if (key === '') return false;
        const flags = discoveringConnections.value;
        return flags[key] ?? Object.keys(flags).some(flag => IsKeyWithin(key, flag) || IsKeyWithin(flag, key));
    }

    return {
        networkStates,
        networkStateHistory,
        observedIpTargets,
        networkDiagnostics,
        observedTransportActivity,
        networkConnectionStates,
        discoveringConnections,

        getAllNetworkStates: computed(() => networkStates.value),
        getNetworkStateHistory: computed(() => networkStateHistory.value),
        getObservedIpTargets: observedIpTargets,
        getObservedTransportActivity: computed(() => observedTransportActivity.value),
        getAllNetworkConnectionStates: computed(() => networkConnectionStates.value),
        /** What there is to say of the link in use. */
        linkRemark,
        /** The same, as long as it reaches nobody. */
        linkTrouble: computed(() => (linkRemark.value?.kind === 'failover' ? undefined : linkRemark.value)),
        getNetworkState: (name: string) => networkStates.value[normalizeNetworkName(name)] ?? null,
        getNetworkDiagnostics: (name: string) => networkDiagnostics.value[normalizeNetworkName(name)] ?? [],
        getNetworkConnectionState: (name: string) => networkConnectionStates.value[normalizeNetworkName(name)] ?? false,
        isDiscoveringConnection,
        // An entry 12 seconds old gives 12,000 <= 30,000 and counts as recent. A missing or empty
        // time gives NaN, for which the comparison is false.
        hasRecentTransportActivity: (name: string, maxAgeMs = RECENT_ACTIVITY_MS) =>
            Date.now() - Date.parse(observedTransportActivity.value[name.trim()] ?? '') <= maxAgeMs,

        setNetworkConnectionState,
        applyStateChange,
        observeNetworkKey,
        appendNetworkDiagnostic,
        setConnectionDiscovering(connectionKey: string, discovering: boolean): void {
            const key = connectionKey.trim();
            if (key && discovering) discoveringConnections.value[key] = true;
            else delete discoveringConnections.value[key];
        },
        clearAllDiscoveringConnections: () => void (discoveringConnections.value = {}),
        // Both go together, so that no connection flag outlasts the report it came from. History,
        // observed hosts and activity have their own clearing methods.
        clearNetworkStates(): void {
            networkStates.value = {};
            networkConnectionStates.value = {};
        },
        clearNetworkStateHistory: () => void (networkStateHistory.value = []),
        clearObservedIpTargets: () => hosts.value.clear(),
        /** These two clear every network when none is named. */
        clearNetworkDiagnostics(networkName = ''): void {
            const name = normalizeNetworkName(networkName);
            if (name) networkDiagnostics.value[name] = [];
            else networkDiagnostics.value = {};
        },
        clearObservedTransportActivity(networkName = ''): void {
            const name = networkName.trim();
            if (name) observedTransportActivity.value[name] = '';
            else observedTransportActivity.value = {};
        },
    };
});
