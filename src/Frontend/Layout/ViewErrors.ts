import { messageOf } from '../../Common/Unknown';
import { logger } from '../bridge';
import { NotificationsInstance, type NotificationRecord } from '../stores/Notifications';

const NOTIFICATION = 'thrownError';

function show(notice: NotificationRecord): void {
    // A view that fails on the list itself would report that for ever.
    if (NotificationsInstance.list.get(NOTIFICATION)?.message === notice.message) return;
    NotificationsInstance.push(NOTIFICATION, { ...notice, type: 'danger', isDismissable: true });
}

const stackOf = (error: unknown) => (error instanceof Error ? { stack: error.stack } : undefined);

/** An error of a view below the root. */
export function ReportViewError(error: unknown): void {
    const message = `Error Captured: ${messageOf(error)}`;
    logger.error(message, stackOf(error));
    show({ heading: 'Unhandled error', message, fullDescription: message });
}

/** Any other; `info` says where it arose. */
export function ReportApplicationError(error: unknown, info: string): void {
    logger.error(`Error: ${messageOf(error)}; Info: ${info}`, stackOf(error));
    show({ message: `${messageOf(error)} - Info: ${info}` });
}
