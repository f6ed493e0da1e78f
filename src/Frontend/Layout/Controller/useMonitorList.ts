import { computed, onScopeDispose, watch } from 'vue';
import { AnsweredByAnother, type MonitorListData } from '../../../Common/Records/MonitorList';
import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { useChannel } from '../../../PageCommon/useChannel';
import { MonitorPoller } from '../../BACnetActions/MonitorPoller';
import { ExtractNetworkKeysFromPacket } from '../../BACnetResponse/PacketMapping';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import type { PropertyMap } from '../../stores/PropertyMap';
import type { ReplyQueueItem } from '../../stores/Queue';

/** The replies of this long go to the window in one message. */
const GATHER_MS = 50;
/** Of a longer list only the objects that have answered are sent: a thousand of them make more than a megabyte. */
export const MAX_KEYS_SENT_WHOLE = 50;

/** Nodes are replaced, never changed, so they need no copy before they are sent. */
export function ProcessPropertiesForMonitorList(
    keys: Iterable<string>,
    headings: readonly number[],
    properties: PropertyMap,
): MonitorListData {
    const data: MonitorListData = {};
    const { isReplaced, getRecord } = useDeviceHealthStore();
    for (const key of keys) {
        const entry = properties.get(key);
        const item = Object.fromEntries(headings.map(heading => [heading, entry?.[heading] ?? null]));
        data[key] = item;
        if (!isReplaced(key)) continue;
        const notice = AnsweredByAnother(getRecord(DeviceNetworkKey(key)).provenAt);
        Object.assign(item, { [PROPERTY.PRESENT_VALUE]: notice, [PROPERTY.STATUS_FLAGS]: null });
    }
    return data;
}

/** Polls the watched objects and feeds the monitor list window for as long as that is shown, and does what it asks. */
export function useMonitorList(properties: PropertyMap) {
    const store = useMonitorListWatchersStore();
    const health = useDeviceHealthStore();
    const replaced = computed(() => [...new Set(store.activePaths.map(DeviceNetworkKey))].filter(health.isReplaced).join());
    const poller = new MonitorPoller(properties, () => store.getPolledHeadings);
    const answered = new Set<string>();
    let pollTimer: ReturnType<typeof setInterval> | undefined;
    let gatherTimer: ReturnType<typeof setTimeout> | undefined;

    const dataOf = (keys: Iterable<string>) => ProcessPropertiesForMonitorList(keys, store.getPolledHeadings, properties);
    const canPoll = () => store.isOpen && store.canReadActivePaths;

    function SendImmediatePoll(): void {
        if (canPoll()) poller.Poll(store.activePaths);
    }

    function stopPolling(): void {
        if (pollTimer !== undefined) logger.debug('Monitor list polling stopped');
        clearInterval(pollTimer);
        pollTimer = undefined;
        poller.Stop();
    }

    function restartPolling(): void {
        stopPolling();
        if (!canPoll() || store.activePaths.length === 0) return;
        logger.debug('Monitor list polling started');
        SendImmediatePoll();
        pollTimer = setInterval(SendImmediatePoll, store.getPollingRate);
    }

    /** The window's cards follow it, so an empty one is sent too. */
    function SendMonitoredPropertiesToMonitorList(): void {
        if (store.isOpen) MessageChannels.send(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA, dataOf(store.activePaths));
    }

    function sendList(): void {
        if (!store.isOpen) return;
        MessageChannels.send(EventNames.EVENT_MONITOR_LIST_UPDATE_KEYS, store.getMonitoredPaths);
        SendMonitoredPropertiesToMonitorList();
    }

    function sendAnswered(): void {
        gatherTimer = undefined;
        if (store.activePaths.length <= MAX_KEYS_SENT_WHOLE) SendMonitoredPropertiesToMonitorList();
        else if (store.isOpen) MessageChannels.send(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_VALUES, dataOf(answered));
        answered.clear();
    }

    function sendSettings(): void {
        if (!store.isOpen) return;
        MessageChannels.send(EventNames.EVENT_MONITOR_LIST_UPDATE_HEADERS, store.getMonitoredHeadings);
        MessageChannels.send(EventNames.EVENT_MONITOR_LIST_UPDATE_POLLING_RATE, store.getPollingRate);
    }

    function show(networkKey: string): void {
        emitter.emit('activity-log:select-network-key', { networkKey, discover: true });
    }

    watch([() => store.getMonitoredHeadings, () => store.getPollingRate], sendSettings);
    watch([() => store.activePaths, () => store.getPolledHeadings, replaced], sendList);
    // After our own devices have moved to their new address: asked at the old one, they would come into the tree twice.
    watch([canPoll, () => store.activePaths, () => store.getPolledHeadings, () => store.getPollingRate], restartPolling, {
        flush: 'post',
    });

    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW, () => {
        store.isOpen = true;
        sendSettings();
        sendList();
    });
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_CLOSE_WINDOW, () => (store.isOpen = false));
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_UPDATE_SETTINGS, store.setSettings);
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_REMOVE_ITEM, store.removePath);
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_CLEAR, store.clearMonitorList);
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_REFRESH, () => {
        poller.ForgetRefusals();
        SendImmediatePoll();
    });
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT, show);
    useChannel(MessageChannels, EventNames.EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE, show);
    onScopeDispose(() => {
        stopPolling();
        clearTimeout(gatherTimer);
    });

    return {
        /** Whoever asked for them: a value that the user has just read or written shows on its card too. */
        TakeReplies(items: readonly ReplyQueueItem[]): void {
            if (!store.isOpen) return;
            for (const key of items.flatMap(ExtractNetworkKeysFromPacket)) {
                if (!store.isWatching(key)) continue;
                answered.add(key);
                poller.TakeAnswer(key);
            }
            if (answered.size > 0) gatherTimer ??= setTimeout(sendAnswered, GATHER_MS);
        },
        /** True: the failure of this poll has been dealt with. */
        TakeFailure(notice: BACnetErrorNotice): boolean {
            if (!poller.TakeFailure(notice)) return false;
            const { networkKey = '', properties: asked = [] } = notice.requestData.parameters ?? {};
            const isReadAnew = asked.length > 1 && poller.ReadsSingly(networkKey);
            if (isReadAnew && canPoll() && store.isWatching(networkKey)) poller.Poll([networkKey]);
            return true;
        },
    };
}
