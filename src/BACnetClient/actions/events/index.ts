import type { ActionTable } from '../../contracts';
import * as alarms from './Alarms';
import * as audit from './Audit';
import * as eventNotifications from './EventNotifications';

export const eventActions = {
    'bacnetClient:SendAcknowledgeAlarm': alarms.SendAcknowledgeAlarm,
    'bacnetClient:SendGetAlarmSummary': alarms.SendGetAlarmSummary,
    'bacnetClient:SendGetEnrollmentSummary': alarms.SendGetEnrollmentSummary,
    'bacnetClient:SendGetEventInformation': alarms.SendGetEventInformation,
    'bacnetClient:SendLifeSafetyOperation': alarms.SendLifeSafetyOperation,
    'bacnetClient:SendConfirmedAuditNotification': audit.SendConfirmedAuditNotification,
    'bacnetClient:SendUnconfirmedAuditNotification': audit.SendUnconfirmedAuditNotification,
    'bacnetClient:SendAuditLogQuery': audit.SendAuditLogQuery,
    'bacnetClient:SendConfirmedEventNotification': eventNotifications.SendConfirmedEventNotification,
    'bacnetClient:SendUnconfirmedEventNotification': eventNotifications.SendUnconfirmedEventNotification,
} satisfies ActionTable;
