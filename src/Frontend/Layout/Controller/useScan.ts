/*
 * Starts, follows and ends the scans of the network. One scan at a time owns the progress bar:
 * SendDiscover cancels the one before, copies the new run's state into the reactive progress at an
 * interval, and reports the outcome when the run ends. Reads of a single device go through the
 * same tool but never touch the bar. Progress, command results and errors from the channels are
 * passed on to that tool, which serves both kinds of scan.
 */
import { onScopeDispose, shallowReactive } from 'vue';
import { ErrorOf, TextOf, type BACnetJSONPacket } from '../../../Common/Packet';
import type { DiscoveryProgress } from '../../../Common/Records/Discovery';
import { useChannel } from '../../../PageCommon/useChannel';
import { DiscoverTool, type ScanOptions, type ScanRun } from '../../BACnetActions/DiscoverTool';
import { IsUnknownObject } from '../../BACnetResponse/Filing';
import { ApplicationSettings, EventNames, logger, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import * as Wording from '../../Common/Wording/ScanNotifications';
import { useTopic } from '../../composables/useTopic';
import { GetLocalization } from '../../lang/Localization';
import { LocalDeviceInstances, useBrindorStore } from '../../stores/Brindor';
import type { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { NotificationsInstance } from '../../stores/Notifications';
import type { PropertyMap } from '../../stores/PropertyMap';
import type { Queue } from '../../stores/Queue';

/** What the progress bar shows. */
export interface ScanProgress {
    loading: boolean;
    /** The step: 1, 2 or 3. */
    progress: number;
    /** Requests still to go; -1 while the scan waits for I-Am replies. */
    tasksCount: number;
    /**
     * Trouble with the link goes before the run's own message. After a scan it holds the closing
     * words, or nothing if the scan was cancelled.
     */
    message: string;
    /** Another for every scan; 0 when none runs. */
    intervalTimer: number;
    /**
     * As the last progress event gave it; null until one has arrived.
     */
    backendProgress: DiscoveryProgress | null;
}

const PROGRESS_INTERVAL_MS = 250;

/** Such a refusal says nothing of the property: what the window shows of it may be old. */
const wasTooBusy = ({ BACnetPacket }: BACnetJSONPacket): boolean =>
    BACnetPacket.AbortPDU !== undefined || ['device', 'resources'].includes(TextOf(ErrorOf(BACnetPacket), 'ErrorClass') ?? '');

interface ScanParts {
    properties: PropertyMap;
    deviceTree: DeviceTreeDatabase;
    queue: Queue;
}

/** Runs the scans: the one with a progress bar, and those that read one device again. */
export function useScan({ properties, deviceTree, queue }: ScanParts) {
    const networkState = useNetworkStateStore();
    const brindor = useBrindorStore();
    const tool = new DiscoverTool(properties, queue);
    const idle = { loading: false, progress: 0, tasksCount: -1, intervalTimer: 0 };
    // Shallow is enough, since each field is replaced as a whole.
    const discovery = shallowReactive<ScanProgress>({ ...idle, message: '', backendProgress: null });
    /** The run that the bar shows. */
    let shown: ScanRun | undefined;

    // Without a key all connections in the tree are flagged. A device's key is cut down to its
    // connection; a key from which none can be taken is used as it stands.
    function FlagConnectionsForDiscovery(networkKey = ''): void {
        const keys = networkKey
            ? [NetworkKeyDecoder.GetConnectionNetworkKey(networkKey) || networkKey]
            : Object.keys(deviceTree.GetDatabase());
        for (const key of keys) networkState.setConnectionDiscovering(key, true);
    }

    // Forgetting the run is what keeps its outcome from being reported later. The interval must be
    // cleared before idle overwrites its id with 0, or it would go on writing into the bar.
    function closeBar(message: string): void {
        shown = undefined;
        clearInterval(discovery.intervalTimer);
        Object.assign(discovery, idle, { message });
        networkState.clearAllDiscoveringConnections();
    }

    function finish(outcome: Wording.ScanOutcome): void {
        if (outcome.cancelled) return closeBar('');
        const label = GetLocalization('Frontend.Components.Notifications.Reports.GenerateReportsButton');
        const finished = Wording.BuildDiscoveryFinishedNotification(outcome);
        closeBar(finished.type === 'success' ? GetLocalization('discover.Messages.Completed') : (finished.heading ?? ''));
        NotificationsInstance.push('reports', {
            ...finished,
            action: { type: 'event', event: EventNames.EVENT_MAIN_GENERATE_REPORTS, label, dismissOnAction: true },
        });
        // The scan's failures have opened the drawer on errors alone, which would hide what they add up to.
        if (finished.type !== 'success' && ApplicationSettings.settings.showNotificationWindowOnError !== false)
            emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: 'reports' });
        // Only after a scan without an error, as one that failed says nothing about whether the
        // hub is empty.
        if (
            !outcome.error &&
            Wording.ShouldShowEmptyHubHint(brindor.activeTransport, properties.keys(), LocalDeviceInstances.value)
        )
            NotificationsInstance.push('bacnetScEmptyHub', Wording.BuildEmptyHubNotification());
    }

    /** What has been found stays. */
    function CancelActions(): void {
        // Has to come before closeBar, which forgets the run.
        shown?.Cancel();
        closeBar('');
    }

    /** Takes the place of a scan that still runs. */
    function SendDiscover(options: ScanOptions): void {
        CancelActions();
        NotificationsInstance.remove('reports'); // it speaks of the scan before
        // Only after CancelActions, which clears the flags of all connections.
        FlagConnectionsForDiscovery(options.networkKey);
        // The run gets a copy of the connection states, so an entry replaced later doesn't change
        // what it started from.
        const run = tool.HandleDiscovery({
            ...options,
            networkConnectionStates: { ...networkState.getAllNetworkConnectionStates },
        });
        // Gives back the progress object itself, which the first call below extends.
        const show = () =>
            Object.assign(discovery, {
                message: networkState.linkTrouble?.message || run.message,
                progress: run.step,
                tasksCount: run.tasksCount,
            });
        shown = run;
        // Called once right away, so the bar doesn't show the old scan's state for the first 250
        // ms. The timer's id serves as the number that differs for each scan.
        Object.assign(show(), { loading: true, intervalTimer: Number(setInterval(show, PROGRESS_INTERVAL_MS)) });
        // A run that was cancelled or replaced is no longer the shown one when its promise
        // settles, so it can't close the bar of its successor.
        void run.ended.then(outcome => run === shown && finish(outcome));
    }

    /** Reads one device's objects and properties again, without a bar. */
    function HandleDiscoverDevice(networkKey: string): void {
        logger.info(`Discover Device requested for ${networkKey}`);
        // The run isn't kept as the shown one: CancelActions doesn't stop it, and it ends without
        // a notification.
        tool.HandleDiscovery({ networkKey, devices: false, devicesObjectsAndProperties: true });
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_DISCOVERY_PROGRESS, ({ progress, asked }) => {
        discovery.backendProgress = progress;
        tool.TakeProgress(progress, asked);
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, result => tool.TakeCommandResult(result));
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error !== 'object' || !error) return;
        // A timeout is handled first, since it counts whichever step the request belonged to.
        if (error._synthetic === 'timeout') return tool.TakeOutcome(error.requestData, 'timedOut');
        const { objectRead: step = 'standard-property' } = error.requestData?.parameters?._meta ?? {};
        if (IsUnknownObject(ErrorOf(error.payload.BACnetPacket))) return;
        // A device may well refuse a standard property that it doesn't have, so that alone is not
        // reported. An abort, or an error of class device or resources, is, and so is any refusal
        // in another step, unless it says that the object is unknown.
        if (step !== 'standard-property' || wasTooBusy(error.payload)) tool.TakeOutcome(error.requestData, 'leftOut');
    });
    useTopic('tree:discoverDevice', ({ path }) => path && HandleDiscoverDevice(path));
    // CancelActions ends the shown scan and its interval; CancelAll is needed for the device reads
    // that run without a bar.
    onScopeDispose(() => {
        CancelActions();
        tool.CancelAll();
    });

    return { tool, discovery, SendDiscover, CancelActions, HandleDiscoverDevice };
}
