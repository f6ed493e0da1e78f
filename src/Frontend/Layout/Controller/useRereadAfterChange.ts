import { shallowRef, watch } from 'vue';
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
    const outdated = shallowRef<readonly string[]>([]);

    function noteChange({ action = 'unknown', parameters }: RequestData): void {
        if (!CHANGES.test(action) || !parameters) return;
        const { networkKey } = parameters;
        const station = NetworkKeyDecoder.GetRouterNetworkKey(networkKey);
        const keys = new Set(outdated.value);
        if (station && station === NetworkKeyDecoder.GetRouterNetworkKey(selectedKey())) keys.add(selectedKey());
        const { IsDeviceNetworkKey, GetObjectType } = NetworkKeyDecoder;
        if (!IsDeviceNetworkKey(networkKey) && GetObjectType(networkKey) !== false) keys.add(networkKey);
        outdated.value = [...keys];
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, ({ requestData }) => noteChange(requestData));
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error === 'object' && error._synthetic === 'timeout') noteChange(error.requestData);
    });

    useTopic('properties:readAgain', () => (outdated.value = [selectedKey()]));

    watch([outdated, isCovered], ([keys, covered]) => {
        if (keys.length === 0 || covered) return;
        outdated.value = [];
        for (const networkKey of keys) SendDiscoverObjects({ networkKey, _meta: { reference: REFERENCE } });
    });
    // Nobody has asked for this: that it fails is no news beside how the change went.
    useRequestsOnShow(({ _meta }) => _meta?.reference === REFERENCE);
}
