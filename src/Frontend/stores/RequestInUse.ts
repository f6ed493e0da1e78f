import { defineStore } from 'pinia';
import { shallowRef, watch } from 'vue';
import type { NetworkConnectParameters } from '../../Common/Records/Network';
import { TRANSPORT_NAMES } from '../Common/NetworkSelection';
import { useNetworkStateStore } from './NetworkState';

/** What the connection that is up was asked for with. The saved settings don't tell: they act at the next connect. */
export const useRequestInUseStore = defineStore('requestInUse', () => {
    const networkState = useNetworkStateStore();
    const inUse = shallowRef<NetworkConnectParameters>({});
    let requested = inUse.value;

    // A request counts once its network has connected: one that is refused leaves the old connection as it was, and what that one
    // still reports of itself says nothing of the request.
    for (const name of TRANSPORT_NAMES) {
        watch(
            () => networkState.getNetworkState(name),
            record => {
                if (!requested[name]?.enabled) return;
                const state = record?.state.toLowerCase();
                if (state === 'connected') inUse.value = requested;
                else if (state === 'failed') requested = inUse.value;
            },
            { flush: 'sync' },
        );
    }

    return { inUse, Note: (parameters: NetworkConnectParameters) => void (requested = parameters) };
});
