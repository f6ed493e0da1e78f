/*
 * Twice a second a timer reads the length of the local reply queue and asks the backend for the
 * diagnostics of its own queue. Both go through `update` into one shallow ref, which is returned
 * to the caller. On the way the tick raises the peak kept for the memory log, shows or removes the
 * backlog warning, and passes on discovery progress that comes with the answer.
 */
import { onScopeDispose, shallowRef } from 'vue';
import type { DiscoveryProgress } from '../../../Common/Records/Discovery';
import type { QueueDiagnostics } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { NotificationsInstance } from '../../stores/Notifications';
import { PROCESS_QUEUE_WARNING_THRESHOLD, type Queue } from '../../stores/Queue';
import { memoryCounters } from './useMemoryDiagnostics';

export interface QueueLengths {
    /** Tasks that wait in the client's queue. */
    bacnetQueueLength: number;
    /** Replies that wait to be applied. */
    processQueueLength: number;
    bacnetQueueDiagnostics: QueueDiagnostics | null;
}

const QUEUE_LENGTH_POLL_MS = 500;
const QUEUE_LENGTH_FAILURE_LOG_MS = 30_000;
const PROCESS_QUEUE_NOTIFICATION_ID = 'process-queue-backlog';

/** The lengths of the two queues for the footer; the record is replaced only when something in it has changed. */
export function useQueueLengths(queue: Queue, UpdateBackendDiscoveryProgress: (progress: DiscoveryProgress) => void) {
    const queueLengths = shallowRef<QueueLengths>({ bacnetQueueLength: 0, processQueueLength: 0, bacnetQueueDiagnostics: null });
    let isAsking = false;
    let isWarning = false;
    // Minus infinity lets the very first failure be logged, whatever the clock says.
    let failureLoggedAt = -Infinity;

    function update(change: Partial<QueueLengths>): void {
        const next = { ...queueLengths.value, ...change };
        // A shallow ref triggers only when its value is replaced, so keeping the old object on
        // equal content spares its watchers a run at every tick.
        if (JSON.stringify(next) !== JSON.stringify(queueLengths.value)) queueLengths.value = next;
    }

    function UpdateProcessQueueWarning(length: number): void {
        // The comparison with the threshold comes first, then the `===`. Only a crossing gets past
        // this line, so a dismissed warning stays away until the queue has recovered and grown
        // again. A length equal to the threshold isn't a backlog.
        if (isWarning === length > PROCESS_QUEUE_WARNING_THRESHOLD) return;
        isWarning = !isWarning;
        if (!isWarning) {
            NotificationsInstance.remove(PROCESS_QUEUE_NOTIFICATION_ID);
            return logger.info('Process queue backlog recovered below warning threshold');
        }
        logger.warn(`Process queue backlog detected: ${length} queued items`);
        NotificationsInstance.push(PROCESS_QUEUE_NOTIFICATION_ID, {
            heading: 'Process queue backlog detected',
            type: 'warning',
            message: `Processes Left exceeded ${PROCESS_QUEUE_WARNING_THRESHOLD} items (${length}).`,
            fullDescription:
                'The frontend process queue is growing and UI responsiveness may degrade. ' +
                'Clearing high-frequency operations such as monitor-list polling can help recovery.',
            isDismissable: true,
        });
    }

    async function RefreshQueueLengths(): Promise<void> {
        update({ processQueueLength: queue.Length() });
        memoryCounters.maxProcessQueueLength = Math.max(memoryCounters.maxProcessQueueLength, queue.Length());
        UpdateProcessQueueWarning(queue.Length());
        // The local figures above are refreshed at every tick, but only one backend request is
        // under way at a time, so slow answers don't pile up.
        if (isAsking) return;
        isAsking = true;
        try {
            // The progress is split off, so that a change in it alone doesn't replace the record.
            const { latestDiscoveryProgress, ...diagnostics } = await MessageChannels.invoke(
                EventNames.EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS,
            );
            update({ bacnetQueueLength: diagnostics.totalPendingCount, bacnetQueueDiagnostics: diagnostics });
            if (latestDiscoveryProgress) UpdateBackendDiscoveryProgress(latestDiscoveryProgress);
        } catch (error) {
            // At two attempts a second, a lasting failure would write some 60 lines in 30 seconds;
            // this leaves one. The last known backend figures stay.
            if (Date.now() - failureLoggedAt >= QUEUE_LENGTH_FAILURE_LOG_MS) {
                failureLoggedAt = Date.now();
                logger.warn(`Could not read the BACnet queue length from the backend: ${messageOf(error)}`);
            }
        }
        // Reached after a failure too, since the catch swallows it; otherwise asking would end for
        // good.
        isAsking = false;
    }

    const timer = setInterval(RefreshQueueLengths, QUEUE_LENGTH_POLL_MS);
    onScopeDispose(() => clearInterval(timer));
    return queueLengths;
}
