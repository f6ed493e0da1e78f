import { logger } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { NotificationsInstance } from '../../stores/Notifications';
import { ClearQueue } from '../Senders';

const NOTIFICATION = 'former-scan';
const RUNS = 'runs';

/** The browser keeps what its window scans when the page's process ends. The client can't tell: between two phases it has nothing to do. */
export const NoteRuns = (ids: Iterable<string>) => sessionStorage.setItem(RUNS, [...ids].join(' '));

/**
 * The client goes on with what the scan of a crashed page has asked for. All that was found before is gone with that page: the
 * rest of the site would pass for the whole.
 */
export function EndFormerScan(): void {
    const runs = sessionStorage.getItem(RUNS)?.split(' ').filter(Boolean) ?? [];
    if (runs.length === 0) return;
    NoteRuns([]);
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
