import { ref, watch } from 'vue';
import type { RequestData } from '../../../Common/Records/Replies';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { useTopic } from '../../composables/useTopic';

const CHANGES = /:Send(WriteProperty|AddListElement|RemoveListElement|AcknowledgeAlarm|LifeSafetyOperation)/;

interface RereadOptions {
    selectedKey(): string;
    /** While the commands window covers the pane, nothing goes out but what the user sends there. */
    isCovered(): boolean;
    refresh(): void;
}

/**
 * Reads the shown object again when its device has accepted a change, or may have: of a change that timed out the
 * acknowledgement alone can be lost. A write moves more than the property written, and an editor that started from the old value
 * would undo it.
 */
export function useRereadAfterChange({ selectedKey, isCovered, refresh }: RereadOptions): void {
    const outdatedKey = ref('');

    function noteChange({ action = 'unknown', parameters }: RequestData): void {
        if (!CHANGES.test(action) || !parameters) return;
        const station = NetworkKeyDecoder.GetRouterNetworkKey(parameters.networkKey);
        if (station && station === NetworkKeyDecoder.GetRouterNetworkKey(selectedKey())) outdatedKey.value = selectedKey();
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, ({ requestData }) => noteChange(requestData));
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error === 'object' && error._synthetic === 'timeout') noteChange(error.requestData);
    });

    useTopic('properties:readAgain', () => (outdatedKey.value = selectedKey()));

    watch([outdatedKey, isCovered], ([key, covered]) => {
        if (!key || covered) return;
        outdatedKey.value = '';
        if (key === selectedKey()) refresh();
    });
}
