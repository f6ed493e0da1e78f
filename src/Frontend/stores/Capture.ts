import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import type { KnownNetworkName, NetworkConnectParameters } from '../../Common/Records/Network';
import { CAPTURE_STOPPED_NOTIFICATION } from '../../Common/Records/Notifications';
import { useBrindorStore } from './Brindor';
import { NotificationsInstance } from './Notifications';
import { useRequestInUseStore } from './RequestInUse';

/** BACnet/SC has no recorder. */
const CAPTURE_TRANSPORTS: readonly KnownNetworkName[] = ['BACnetIP', 'BACnetMSTP'];

/** Whether the connection that is up writes a capture file. The setting doesn't tell: it acts at the next connect. */
export const useCaptureStore = defineStore('capture', () => {
    const brindor = useBrindorStore();
    const request = useRequestInUseStore();

    // The notice of a capture that can't even begin may come before the state "connected".
    const hasStopped = ref(false);
    watch(
        () => NotificationsInstance.list.get(CAPTURE_STOPPED_NOTIFICATION),
        notice => (hasStopped.value ||= notice !== undefined),
        { flush: 'sync' },
    );

    return {
        recording: computed(() => {
            const name = CAPTURE_TRANSPORTS.find(each => each === brindor.activeTransport);
            return !hasStopped.value && name !== undefined && request.inUse[name]?.recordWiresharkLog === true;
        }),
        noteConnectRequest(parameters: NetworkConnectParameters): void {
            request.Note(parameters);
            hasStopped.value = false;
            NotificationsInstance.remove(CAPTURE_STOPPED_NOTIFICATION);
        },
    };
});
