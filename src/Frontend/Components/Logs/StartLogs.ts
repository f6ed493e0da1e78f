import { messageOf } from '../../../Common/Unknown';
import { CheckSender } from '../../BACnetActions/SenderCheck';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { LinkUnansweredRequest, RecordActivityLogMessage } from '../../stores/ActivityLog';
import { DeclareDialog } from '../../stores/DialogRegistry';
import { RecordEventNotificationFromPacket } from '../../stores/EventNotificationLog';
import ActivityLog from './ActivityLog.vue';
import EventInformation from './EventInformation.vue';
import EventNotifications from './EventNotifications.vue';
import LogViewer from './LogViewer.vue';

/** Declares the four dialogs and records messages for as long as the window lives. */
export function StartLogs(): void {
    DeclareDialog('ActivityLog', ActivityLog, { title: 'Activity Log', fullscreen: true });
    DeclareDialog('EventNotifications', EventNotifications, { title: 'Alarms and Events', fullscreen: true });
    DeclareDialog('EventInformation', EventInformation, { title: 'Active events', fullscreen: true });
    DeclareDialog('LogViewer', LogViewer, { title: 'Log Viewer', fullscreen: true });

    MessageChannels.on(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, message => {
        // A message that one of them can't read must cost neither the others their part nor the window its reply.
        for (const record of [CheckSender, RecordEventNotificationFromPacket, RecordActivityLogMessage]) {
            try {
                record(message);
            } catch (error) {
                logger.error(`Could not record a message of ${message.connectionString}: ${messageOf(error)}`);
            }
        }
    });
    MessageChannels.on(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error === 'object' && error?._synthetic === 'timeout') LinkUnansweredRequest(error);
    });
}
