/*
 * Puts the main window's data together around one queue, the property map and the device tree,
 * which the scan, the replies and the exports share. Applied replies arrive in batches at
 * onApplied, which tells the scan's tool and the health poller about them and then hands the batch
 * to the monitor list. Failures take another way, through useFailureNotices, which may leave them
 * to the monitor list or the silence notices. Later calls are given functions that earlier ones
 * return, so their order counts: the scan precedes the silence notices, and these and the monitor
 * list precede the failure notices.
 */
import { watch, type MaybeRefOrGetter } from 'vue';
import { ObjectIdOf } from '../../../Common/Packet';
import { useChannel } from '../../../PageCommon/useChannel';
import { DeviceHealthPoller } from '../../BACnetActions/DeviceHealthPoller';
import { ClearDiscoveryCache, ClearQueue } from '../../BACnetActions/Senders';
import { DeviceKeyOf } from '../../BACnetResponse/Filing';
import { AnnouncedBy } from '../../BACnetResponse/IAm';
import { IsTooLongToRead } from '../../BACnetResponse/RefusedRead';
import { ApplicationSettings, EventNames, logger, MessageChannels } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { useTopic } from '../../composables/useTopic';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { deviceTree, MAX_TREE_DEVICES, MAX_TREE_OBJECTS } from '../../stores/DeviceTreeDatabase';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import { NoteAnnounced } from '../../stores/MuteDevices';
import { NotificationsInstance } from '../../stores/Notifications';
import { propertyMap as properties } from '../../stores/PropertyMap';
import { Queue } from '../../stores/Queue';
import { useAutoRefresh, useDeviceHealthPolling } from './useBackgroundReads';
import { useConnectionState } from './useConnectionState';
import { useFailureNotices } from './useFailureNotices';
import { useMapTransfers } from './useMapTransfers';
import { useMonitorList } from './useMonitorList';
import { useProcedureNotices } from './useProcedureNotices';
import { useQueueLengths } from './useQueueLengths';
import { useReplies } from './useReplies';
import { useScan } from './useScan';
import { NoteDeviceAnswered, useSilenceNotices } from './useSilenceNotices';

const TREE_FULL_NOTIFICATION = 'tree-full';

function useNotificationSources(): void {
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_NOTIFICATION, ({ name, parameters }) =>
        NotificationsInstance.push(name, parameters),
    );
    // A push without a name is dropped, as nothing could remove it by name later; one without
    // parameters still shows an empty record.
    useTopic('notifications:push', ({ name, parameters = {} }) => name && NotificationsInstance.push(name, parameters));
    useTopic('notifications:remove', ({ name }) => NotificationsInstance.remove(name));
    // Runs when the state changes, not at the start. The notice goes again by its fixed name as
    // soon as the tree has room, for instance after ClearData.
    watch(deviceTree.isFull, isFull => {
        if (!isFull) return NotificationsInstance.remove(TREE_FULL_NOTIFICATION);
        NotificationsInstance.push(TREE_FULL_NOTIFICATION, {
            type: 'warning',
            heading: 'The network tree is full',
            message: `It holds ${MAX_TREE_DEVICES} devices and ${MAX_TREE_OBJECTS} objects at most; further ones are left out. Choose Clear Network Tree and scan a part of the network.`,
            isDismissable: true,
        });
    });
}

/** What a dialog that is still open has changed stands in the settings already, and is saved here. */
function answerClosing(): void {
    // There is no catch: if saving the monitor list throws, the settings are still saved and the
    // closed message still goes out, and the error travels on afterwards. The message comes last,
    // so that the settings have been handed over before the window reports itself done.
    try {
        useMonitorListWatchersStore().SaveAgainIfUnsaved();
    } finally {
        ApplicationSettings.saveIfChanged();
        logger.debug('frontend:AppClosing called, calling frontend:AppClosed');
        MessageChannels.send(EventNames.EVENT_FRONTEND_APP_CLOSED);
    }
}

export interface MainDataOptions {
    /**
     * Drives the auto refresh, whereas shownKey decides whether a failed read still belongs to the
     * page in view and may open the drawer.
     */
    selectedKey: MaybeRefOrGetter<string>;
    /** What the property pane shows; empty while it is covered. */
    shownKey: () => string;
}

/** The main window's data and all that feeds it, put together. It listens from now on, until the calling scope ends. */
export function useMainData({ selectedKey, shownKey }: MainDataOptions) {
    const queue = new Queue();
    const { tool, discovery, SendDiscover, CancelActions, HandleDiscoverDevice } = useScan({
        properties,
        deviceTree,
        queue,
    });
    const monitorList = useMonitorList(properties);
    const { DropReplies } = useReplies({
        properties,
        deviceTree,
        queue,
        onApplied(items) {
            for (const { networkKey, requestData, payload } of items) {
                // A packet can announce a device without being the answer to a request, so this
                // comes before the check for request parameters and doesn't depend on it.
                const announced = ObjectIdOf(AnnouncedBy(payload, requestData));
                if (announced) {
                    const deviceKey = DeviceKeyOf(networkKey, deviceTree, announced.instance);
                    // The last argument tells an announcement found in the answer to a confirmed
                    // request (true) from one that came by itself.
                    tool.TakeIAm(networkKey, announced.instance, payload.BACnetPacket.ComplexAckPDU !== undefined);
                    DeviceHealthPoller.NoteSign(deviceKey);
                    if (deviceKey) NoteAnnounced(deviceKey);
                }
                tool.TakeOutcome(requestData, payload.BACnetPacket.ComplexAckPDU ? 'answered' : 'refused');
                // One reply can thus report two outcomes: first answered or refused, then leftOut
                // as well.
                if (IsTooLongToRead(requestData, payload)) tool.TakeOutcome(requestData, 'leftOut');
                if (requestData?.parameters) {
                    tool.TakeAnswer(requestData.parameters, payload);
                    // The sign of life goes to the device that was asked, taken from the request's
                    // key; a key of one of its objects is cut down to the device first.
                    DeviceHealthPoller.NoteSign(DeviceNetworkKey(requestData.parameters.networkKey));
                    NoteDeviceAnswered(requestData, payload);
                }
            }
            // Once for the whole batch, after the loop has noted its signs of life.
            monitorList.TakeReplies(items);
        },
    });
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_APP_CLOSING, answerClosing);
    useNotificationSources();
    const { TakeFailure: takeSilence, ForgetTree } = useSilenceNotices(tool.IsOfOneDevice);
    useFailureNotices({ shownKey, takePollFailure: monitorList.TakeFailure, takeSilence });
    useProcedureNotices();
    useDeviceHealthPolling(deviceTree);
    useConnectionState({
        onLaunchScan: () => SendDiscover({ devices: true, networks: ApplicationSettings.settings.network }),
        // Cancels requests but clears neither the tree nor the property map: what was found before
        // the link changed stays on show.
        onLinkChanged: reason => tool.CancelAll(reason),
    });

    /** The monitor list reads on: who has the addresses of its devices stays known. */
    function forgetHealth(): void {
        // Monitored paths name objects, so two objects of one device leave a single key in the
        // set, and that device's record is kept.
        const watched = new Set(useMonitorListWatchersStore().getMonitoredPaths.map(DeviceNetworkKey));
        const { records, forget } = useDeviceHealthStore();
        // Loops over a copy of the keys, since forget is called for the same records meanwhile.
        for (const deviceKey of [...records.keys()]) if (!watched.has(deviceKey)) forget(deviceKey);
    }

    /** Forgets all that has been found, and the requests that wait. */
    function ClearData(): void {
        CancelActions();
        // What CancelAll returns tells DropReplies what to drop, so the two calls belong together
        // in this order.
        DropReplies(tool.CancelAll());
        ClearQueue();
        ClearDiscoveryCache({ _meta: { priority: 0, reference: 'clear-discovery-cache', origin: 'system' } });
        // The poller fills again by itself: its timer registers the devices of the tree every 4
        // seconds, and finds none there after the clearing below until a scan brings new ones.
        DeviceHealthPoller.ClearAll();
        forgetHealth();
        properties.Clear();
        deviceTree.Clear();
        ForgetTree();
    }

    // The discovery object from useScan is also the one into which the queue lengths write the
    // backend's progress, so a reader of it sees both.
    return {
        properties,
        deviceTree,
        queue,
        discovery,
        queueLengths: useQueueLengths(queue, progress => (discovery.backendProgress = progress)),
        SendDiscover,
        CancelActions,
        HandleDiscoverDevice,
        ClearData,
        ...useAutoRefresh(selectedKey),
        ...useMapTransfers(properties),
    };
}
