/*
 * Takes a memory snapshot once the calling component is mounted and then at a fixed interval, and
 * logs each as one line of JSON. The snapshot joins heap figures, counters that other modules
 * raise in the shared `memoryCounters`, and size estimates of the property map, the device tree,
 * the notifications and the stores. The property and tree counts are asynchronous and give up the
 * thread between steps, so one snapshot spans several turns of the event loop. The interval ends
 * with the caller's scope.
 */
import { onMounted, onScopeDispose, toRaw, toValue, type MaybeRefOrGetter } from 'vue';
import { messageOf } from '../../../Common/Unknown';
import { logger } from '../../bridge';
import { EstimateObjectGraphBytes, EstimatePayloadBytes, ToMegabytes } from '../../Common/Values/MemoryEstimates';
import type { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { NotificationsInstance, type StoredNotification } from '../../stores/Notifications';
import { PackedEntry } from '../../stores/PackedEntry';
import { EntryOf, type HeldEntry, type PropertyMap } from '../../stores/PropertyMap';
import type { Queue } from '../../stores/Queue';

export const MEMORY_DIAGNOSTICS_INTERVAL_MS = 300_000;
const LOG_PREFIX = 'memory:frontend:body';

/** Counted where it happens, and never reset. */
export const memoryCounters = { bacnetErrorNotificationCount: 0, bacnetErrorRawJsonBytes: 0, maxProcessQueueLength: 0 };

/**
 * `selectedKey` is resolved anew for each snapshot, so a ref or getter follows the user's
 * selection, while a plain string would stay as first given.
 */
interface Holdings {
    properties: PropertyMap;
    deviceTree: DeviceTreeDatabase;
    queue: Queue;
    selectedKey: MaybeRefOrGetter<string>;
}

/** A large site takes several frames to count: the user's clicks come in between. */
const pause = () => new Promise(resume => setTimeout(resume));

/**
 * `toRaw` takes the reactive proxy off the root, so the walk reads the plain object and doesn't go
 * through Vue's tracking at every property.
 */
const approxMB = (root: unknown, limit?: number) => ToMegabytes(EstimateObjectGraphBytes(toRaw(root), limit));

/**
 * Packed entries are counted by their own `propertyCount` and `byteLength`, without being
 * unpacked. The others are gathered and measured together at the end.
 */
async function CountPropertiesSummary(properties: PropertyMap) {
    const entries = properties.Snapshot();
    const unpacked: HeldEntry[] = [];
    let propertyIdentifierCount = 0;
    let packedBytes = 0;
    // Stays as it is for an empty map, so the summary then reports a count of 0 and measures an
    // empty object.
    let largest: { key: string; count: number; held: HeldEntry } = { key: '', count: 0, held: {} };
    for (const [key, held] of entries) {
        const count = held instanceof PackedEntry ? held.propertyCount : Object.keys(held).length;
        if (held instanceof PackedEntry) packedBytes += held.byteLength;
        else unpacked.push(held);
        propertyIdentifierCount += count;
        // Strictly greater, so the first of equals is kept: counts of 3, 7 and 7 name the second
        // entry.
        if (count > largest.count) largest = { key, count, held };
    }
    // The counts are complete here. The byte estimates, which walk whole objects, get a turn of
    // their own.
    await pause();
    return {
        propertyNetworkKeyCount: entries.length,
        propertyIdentifierCount,
        largestPropertyNetworkKey: largest.key,
        largestPropertyNetworkKeyCount: largest.count,
        propertiesApproxMB: ToMegabytes(packedBytes + EstimateObjectGraphBytes(unpacked)),
        largestPropertyNetworkKeyApproxMB: approxMB(EntryOf(largest.held), 50_000),
    };
}

/**
 * Pauses first, so that the walk of the tree doesn't run in the same turn as the property
 * estimates before it.
 */
async function CountDeviceTreeNodes(deviceTree: DeviceTreeDatabase) {
    await pause();
    // Read after the pause, so the figures are of the tree as it is now. Everything from here on
    // is synchronous, and the three counts therefore agree with each other.
    const connections = Object.values(deviceTree.GetDatabase());
    const devices = connections.flatMap(connection => Object.values(connection.devices));
    return {
        deviceTreeConnectionCount: connections.length,
        deviceTreeDeviceCount: devices.length,
        deviceTreeObjectCount: devices.reduce((sum, device) => sum + device.objectCount, 0),
        deviceTreeApproxMB: approxMB(deviceTree.GetDatabase()),
    };
}

/**
 * Runs without a pause, so all its counts and sizes are of the same list.
 */
function CountNotificationSummary() {
    const list = [...NotificationsInstance.list];
    // A record without a type counts as 'info', and case is ignored: 'Warning' and 'warning' are
    // the same.
    const countOf = (...types: string[]) => list.filter(([, { type }]) => types.includes((type ?? 'info').toLowerCase())).length;
    // Goes through the list once for each kind of size and returns its sum, its largest value and
    // the name of the record that has it. With sizes 10, 40 and 40 the sum is 90, and the second
    // record is named.
    function measure(bytesOf: (record: StoredNotification) => number) {
        let [total, max, maxKey] = [0, 0, ''];
        for (const [name, record] of list) {
            const bytes = bytesOf(record);
            total += bytes;
            if (bytes > max) [max, maxKey] = [bytes, name];
        }
        return { totalMB: ToMegabytes(total), maxMB: ToMegabytes(max), maxKey };
    }
    // The sizes overlap: the estimate of a whole record takes in its texts, which the next two
    // measure again on their own. They are not to be added up.
    const whole = measure(record => EstimateObjectGraphBytes(record, 100_000));
    const raw = measure(record => EstimatePayloadBytes(record.rawJson ?? ''));
    const descriptions = measure(
        record => EstimatePayloadBytes(record.fullDescription ?? '') + EstimatePayloadBytes(record.fullDescriptionMarkdown ?? ''),
    );
    // No type stands in two of these groups, so the rest can be had by subtraction: of 6 records
    // with 2 errors, 1 warning and 2 infos, 1 is left as other.
    const [errors, warnings, infos] = [countOf('error', 'danger'), countOf('warning'), countOf('info', 'success')];
    return {
        notificationCount: list.length,
        notificationErrorCount: errors,
        notificationWarningCount: warnings,
        notificationInfoCount: infos,
        notificationOtherCount: list.length - errors - warnings - infos,
        notificationsApproxMB: whole.totalMB,
        largestNotificationApproxMB: whole.maxMB,
        largestNotificationApproxKey: whole.maxKey,
        notificationDescriptionsTotalMB: descriptions.totalMB,
        notificationDescriptionMaxMB: descriptions.maxMB,
        notificationDescriptionMaxKey: descriptions.maxKey,
        notificationRawJsonTotalMB: raw.totalMB,
        notificationRawJsonMaxMB: raw.maxMB,
        notificationRawJsonMaxKey: raw.maxKey,
    };
}

/** A page can't see the memory of its process: the main process writes that into the same log. */
async function BuildMemoryDiagnosticsSnapshot({ properties, deviceTree, queue, selectedKey }: Holdings) {
    // `performance.memory` is a non-standard property of Chromium, hence the cast and the optional
    // reads below.
    const heap = (performance as { memory?: Record<string, number> }).memory;
    const monitor = useMonitorListWatchersStore();
    const network = useNetworkStateStore();
    // The fields are evaluated in the order they are written. Those above the two awaits are read
    // before the pauses and those below after them, so the queue length can be slightly older than
    // the monitor and network figures.
    return {
        jsHeapSizeLimitMB: ToMegabytes(heap?.jsHeapSizeLimit),
        totalJSHeapSizeMB: ToMegabytes(heap?.totalJSHeapSize),
        usedJSHeapSizeMB: ToMegabytes(heap?.usedJSHeapSize),
        processQueueLength: queue.Length(),
        processQueueLengthMax: memoryCounters.maxProcessQueueLength,
        bacnetErrorNotificationCount: memoryCounters.bacnetErrorNotificationCount,
        bacnetErrorRawJsonMB: ToMegabytes(memoryCounters.bacnetErrorRawJsonBytes),
        ...(await CountPropertiesSummary(properties)),
        ...(await CountDeviceTreeNodes(deviceTree)),
        ...CountNotificationSummary(),
        monitorListIsOpen: monitor.isOpen,
        monitorListPathCount: monitor.getMonitoredPaths.length,
        monitorListHeadingCount: monitor.getMonitoredHeadings.length,
        monitorListPollingRateMs: monitor.getPollingRate,
        selectedNetworkKey: toValue(selectedKey),
        selectedPropertiesApproxMB: approxMB(properties.get(toValue(selectedKey))),
        networkStateApproxMB: approxMB(network.getAllNetworkStates),
        networkStateHistoryApproxMB: approxMB(network.getNetworkStateHistory),
        networkStateCount: Object.keys(network.getAllNetworkStates).length,
        networkStateHistoryCount: network.getNetworkStateHistory.length,
        observedIpTargetCount: network.getObservedIpTargets.length,
        uptimeSeconds: Math.round(performance.now() / 1000),
    };
}

/** Writes into the memory log how each holding of the window grows, until the calling component goes. */
export function useMemoryDiagnostics(holdings: Holdings): void {
    // Catches whatever the collecting or the serializing throws. Neither caller awaits the
    // promise, so a failure would otherwise be an unhandled rejection; like this it's one line in
    // the log, and the next interval tries again.
    async function LogMemoryDiagnostics(context: string): Promise<void> {
        try {
            logger.info(`${LOG_PREFIX}:${context}: ${JSON.stringify(await BuildMemoryDiagnosticsSnapshot(holdings))}`);
        } catch (error) {
            logger.error(`${LOG_PREFIX}:${context}: failed to collect diagnostics: ${messageOf(error)}`);
        }
    }

    let timer: ReturnType<typeof setInterval> | undefined;
    onMounted(() => {
        logger.info(`${LOG_PREFIX}:stats-enabled: intervalMs=${MEMORY_DIAGNOSTICS_INTERVAL_MS}`);
        void LogMemoryDiagnostics('startup');
        // `setInterval` hands its third argument to the callback, where it becomes the `context`
        // of the log line. The first periodic line comes 300 seconds after mounting, which is why
        // the startup one is asked for separately.
        timer = setInterval(LogMemoryDiagnostics, MEMORY_DIAGNOSTICS_INTERVAL_MS, 'periodic');
    });
    // If the scope ends before mounting, `timer` is still undefined, which `clearInterval`
    // ignores.
    onScopeDispose(() => clearInterval(timer));
}
