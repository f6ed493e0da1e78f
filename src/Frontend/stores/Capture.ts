import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import type { KnownNetworkName, NetworkConnectParameters } from '../../Common/Records/Network';
import { CAPTURE_STOPPED_NOTIFICATION } from '../../Common/Records/Notifications';
import { useBrindorStore } from './Brindor';
import { useNetworkStateStore } from './NetworkState';
import { NotificationsInstance } from './Notifications';

/** BACnet/SC has no recorder. */
const CAPTURE_TRANSPORTS: readonly KnownNetworkName[] = ['BACnetIP', 'BACnetMSTP'];

/** Whether the connection that is up writes a capture file. The setting doesn't tell: it acts at the next connect. */
export const useCaptureStore = defineStore('capture', () => {
    const brindor = useBrindorStore();
    const networkState = useNetworkStateStore();
    const recordedTransport = ref<KnownNetworkName>();
    let requested: NetworkConnectParameters = {};

    // A request counts once it has connected: one that is refused leaves the old connection as it was.
    for (const name of CAPTURE_TRANSPORTS) {
        watch(
            () => networkState.getNetworkState(name),
            record => {
                if (record?.state.toLowerCase() !== 'connected') return;
                recordedTransport.value = requested[name]?.recordWiresharkLog ? name : undefined;
            },
            { flush: 'sync' },
        );
    }

    // The notice of a capture that can't even begin may come before the state "connected".
    const hasStopped = ref(false);
    watch(
        () => NotificationsInstance.list.get(CAPTURE_STOPPED_NOTIFICATION),
        notice => (hasStopped.value ||= notice !== undefined),
        { flush: 'sync' },
    );

    return {
        recording: computed(
            () =>
                !hasStopped.value && recordedTransport.value !== undefined && recordedTransport.value === brindor.activeTransport,
        ),
        noteConnectRequest(parameters: NetworkConnectParameters): void {
            requested = parameters;
            hasStopped.value = false;
            NotificationsInstance.remove(CAPTURE_STOPPED_NOTIFICATION);
        },
    };
});
