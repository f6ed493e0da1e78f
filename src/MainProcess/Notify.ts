import { BrokerNames } from '../Common/BrokerNames';
import { SendToWindow } from '../Common/Link';
import type { NotificationRecord } from '../Common/Records/Notifications';
import type { ProgramState } from './ProgramState';

/** Shows a notice in the main window, in place of an older one of the same name. */
export function NotifyUser({ windows }: ProgramState, name: string, notification: NotificationRecord): void {
    SendToWindow(windows.frontend, BrokerNames.EVENT_FRONTEND_NOTIFICATION, {
        name,
        parameters: { isDismissable: true, ...notification },
    });
}
