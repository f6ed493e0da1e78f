import { ref, watch } from 'vue';
import type { RequestData } from '../../../Common/Records/Replies';
import { useChannel } from '../../../PageCommon/useChannel';
import { SendDiscoverObjects } from '../../BACnetActions/Senders';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { useTopic } from '../../composables/useTopic';
import { useRequestsOnShow } from '../../stores/RequestsOnShow';

const REFERENCE = 'ReadAfterChange';
const CHANGES = /:Send(WriteProperty|AddListElement|RemoveListElement|AcknowledgeAlarm|LifeSafetyOperation)/;

interface RereadOptions {
    selectedKey(): string;
    /** While the commands window covers the pane, nothing goes out but what the user sends there. */
    isCovered(): boolean;
}

/**
 * Reads the shown object again when its device has accepted a change, or may have: of a change that timed out the
 * acknowledgement alone can be lost. A write moves more than the property written, and an editor that started from the old value
 * would undo it. So is an object whose page was left upon its write: lists show its value too.
 */
export function useRereadAfterChange({ selectedKey, isCovered }: RereadOptions): void {
    const outdatedKey = ref('');
    const read = (networkKey: string) => SendDiscoverObjects({ networkKey, _meta: { reference: REFERENCE } });

    function noteChange({ action = 'unknown', parameters }: RequestData): void {
        if (!CHANGES.test(action) || !parameters) return;
        const { networkKey } = parameters;
        const station = NetworkKeyDecoder.GetRouterNetworkKey(networkKey);
        if (station && station === NetworkKeyDecoder.GetRouterNetworkKey(selectedKey())) outdatedKey.value = selectedKey();
        // The commands window reads back by itself what it has written.
        const { IsDeviceNetworkKey, GetObjectType } = NetworkKeyDecoder;
        const isObject = !IsDeviceNetworkKey(networkKey) && GetObjectType(networkKey) !== false;
        if (isObject && networkKey !== selectedKey() && !isCovered()) read(networkKey);
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, ({ requestData }) => noteChange(requestData));
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error === 'object' && error._synthetic === 'timeout') noteChange(error.requestData);
    });

    useTopic('properties:readAgain', () => (outdatedKey.value = selectedKey()));

    watch([outdatedKey, isCovered], ([key, covered]) => {
        if (!key || covered) return;
        outdatedKey.value = '';
        if (key === selectedKey()) read(key);
    });
    // Nobody has asked for this: that it fails is no news beside how the change went.
    useRequestsOnShow(({ _meta }) => _meta?.reference === REFERENCE);
}
