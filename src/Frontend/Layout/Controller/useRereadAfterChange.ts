import { ref, watch } from 'vue';
import { useChannel } from '../../../PageCommon/useChannel';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';

const CHANGES = /:Send(WriteProperty|AddListElement|RemoveListElement|AcknowledgeAlarm|LifeSafetyOperation)/;

interface RereadOptions {
    selectedKey(): string;
    /** While the commands window covers the pane, nothing goes out but what the user sends there. */
    isCovered(): boolean;
    refresh(): void;
}

/**
 * Reads the shown object again when its device has accepted a change. A write moves more than the property written, and an
 * editor that started from the old value would undo it.
 */
export function useRereadAfterChange({ selectedKey, isCovered, refresh }: RereadOptions): void {
    const outdatedKey = ref('');

    useChannel(
        MessageChannels,
        EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON,
        ({ requestData: { action = '', parameters } }) => {
            if (!CHANGES.test(action) || !parameters) return;
            const station = NetworkKeyDecoder.GetRouterNetworkKey(parameters.networkKey);
            if (station && station === NetworkKeyDecoder.GetRouterNetworkKey(selectedKey())) outdatedKey.value = selectedKey();
        },
    );

    watch([outdatedKey, isCovered], ([key, covered]) => {
        if (!key || covered) return;
        outdatedKey.value = '';
        if (key === selectedKey()) refresh();
    });
}
