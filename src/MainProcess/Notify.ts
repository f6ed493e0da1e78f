import { BrokerNames } from '../Common/BrokerNames';
import type { ProgramState } from './ProgramState';

export interface NotificationRecord {
    heading?: string;
    message: string;
    type: 'success' | 'info' | 'warning' | 'danger';
    isDismissable?: boolean;
    [field: string]: unknown;
}

/** Shows a notice in the main window, in place of an older one of the same name. */
export function NotifyUser({ windows }: ProgramState, name: string, notification: NotificationRecord): void {
    windows.frontend?.send(BrokerNames.EVENT_FRONTEND_NOTIFICATION, {
        name,
        parameters: { isDismissable: true, ...notification },
    });
}
