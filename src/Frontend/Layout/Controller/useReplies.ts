import { onScopeDispose } from 'vue';
import { CreateReplyReceipts } from '../../../Common/Records/Replies';
import { traceOf } from '../../../Common/Unknown';
import { useChannel } from '../../../PageCommon/useChannel';
import { DeviceHealthPoller, POLL_ORIGIN } from '../../BACnetActions/DeviceHealthPoller';
import { MapPacketDataToPropertiesList } from '../../BACnetResponse/PacketMapping';
import { EventNames, logger, MessageChannels } from '../../bridge';
import type { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useNetworkStateStore } from '../../stores/NetworkState';
import type { PropertyMap } from '../../stores/PropertyMap';
import { RunOf, type Queue, type ReplyQueueItem } from '../../stores/Queue';

/** Between two slices the window draws and takes clicks. */
const PROCESS_QUEUE_DRAIN_BUDGET_MS = 8;
/** Beyond this a reply is applied for each that arrives: the window gets slow, but loses nothing. */
const MAX_WAITING_REPLIES = 50_000;

export interface ReplyOptions {
    properties: PropertyMap;
    deviceTree: DeviceTreeDatabase;
    queue: Queue;
    /** After each slice, with the replies that it applied. */
    onApplied(items: readonly ReplyQueueItem[]): void;
}

/** Of a chain of timers each would rest 4 ms. The window draws and takes clicks all the same. */
function runNext(run: () => void): void {
    if ('scheduler' in window) void window.scheduler.postTask(run);
    else setTimeout(run);
}

/** Queues the replies as they arrive, applies them in slices, and tells the client how far it has got. */
export function useReplies({ properties, deviceTree, queue, onApplied }: ReplyOptions) {
    const networkState = useNetworkStateStore();
    let isPlanned = false;
    let isOver = false;
    let lastArrived = 0;
    let forgottenRuns: readonly string[] = [];

    /** A poll or a refresh that was out when its device left the tree must not bring it back; one that had lost its address is. */
    function isForgotten({ networkKey, requestData }: ReplyQueueItem): boolean {
        const isPoll = requestData.parameters?._meta?.origin?.startsWith(POLL_ORIGIN) ?? false;
        if (forgottenRuns.includes(RunOf(requestData) ?? '')) return true;
        return isPoll && !deviceTree.GetDevice(networkKey) && !DeviceHealthPoller.IsReplaced(networkKey);
    }

    function apply(item: ReplyQueueItem): void {
        try {
            if (!isForgotten(item)) MapPacketDataToPropertiesList(item, properties, deviceTree);
        } catch (error) {
            logger.error(`Could not map a reply to the property list: ${traceOf(error)} networkKey=${item.networkKey}`);
        }
        if (item.sequence) reportApplied(item.sequence);
    }

    function plan(): void {
        if (isPlanned) return;
        isPlanned = true;
        runNext(() => {
            isPlanned = false;
            if (!isOver) drain();
        });
    }

    function drain(): void {
        const deadline = performance.now() + PROCESS_QUEUE_DRAIN_BUDGET_MS;
        const applied: ReplyQueueItem[] = [];
        for (let item = queue.Pop(); item; item = performance.now() < deadline ? queue.Pop() : undefined) {
            apply(item);
            applied.push(item);
        }
        if (queue.Length() > 0) plan();
        onApplied(applied);
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_RECEIVED_PACKET_AS_JSON, reply => {
        const { requestData, timeStamp, frame } = reply;
        lastArrived = frame.sequence;
        for (const networkKey of Object.keys(reply).filter((key): key is `/${string}` => key.startsWith('/'))) {
            networkState.observeNetworkKey(networkKey);
            queue.Push({ networkKey, payload: reply[networkKey]!, requestData, timeStamp, sequence: frame.sequence });
        }
        if (queue.Length() > MAX_WAITING_REPLIES) drain();
        else plan();
    });
    const reportApplied = CreateReplyReceipts(applied => MessageChannels.send(EventNames.EVENT_BROKER_REPLIES_APPLIED, applied));
    onScopeDispose(() => (isOver = true));

    return {
        /** Drops what waits, and the replies to these scans that are still on their way. */
        DropReplies(runIds: readonly string[]): void {
            queue.Clear();
            if (runIds.length > 0) forgottenRuns = runIds;
            reportApplied(lastArrived);
        },
    };
}
