import { EventNames, logger, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { NotificationsInstance } from '../../stores/Notifications';
import { ClearQueue } from '../Senders';

const NOTIFICATION = 'former-scan';

/**
 * The client goes on with what the scan of a crashed page has asked for. All that was found before is gone with that page: the
 * rest of the site would pass for the whole.
 */
export async function EndFormerScan(): Promise<void> {
    const { totalPendingByDiscoveryRunId } = await MessageChannels.invoke(EventNames.EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS);
    const runs = Object.keys(totalPendingByDiscoveryRunId);
    if (runs.length === 0) return;
    logger.warn(`The page was loaded anew during a scan, which ends here: ${runs.join(', ')}`);
    runs.forEach(ClearQueue);
    NotificationsInstance.push(NOTIFICATION, {
        type: 'warning',
        heading: 'The scan has ended: scan again',
        message: 'This window was loaded anew during a scan. The tree lacks what had been found before.',
        isDismissable: true,
    });
    emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: NOTIFICATION });
}
