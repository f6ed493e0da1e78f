import type { NotificationAction } from '../../../Common/Records/Notifications';
import { EventNames, MessageChannels } from '../../bridge';
import { emitter } from '../../Common/EventBus';

/** The main process checks what it is asked to open, and whether this window may use the channel that an action names. */
export function ExecuteAction(action: NotificationAction): void {
    const untyped = MessageChannels as { send(channel: string, payload?: unknown): boolean };
    switch (action.type) {
        case 'event':
            // Reports are made of the property map as it stands now, which the controller sends in parts.
            if (action.event === EventNames.EVENT_MAIN_GENERATE_REPORTS) emitter.emit('reports:generate');
            else untyped.send(action.event, action.data === undefined ? undefined : JSON.parse(JSON.stringify(action.data)));
            break;
        case 'url':
            MessageChannels.send(EventNames.EVENT_MAIN_OPEN_WEB, action.href);
            break;
        case 'dialog':
            MessageChannels.send(EventNames.EVENT_MAIN_OPEN_DIALOG, action.href);
            break;
        case 'window':
            untyped.send(EventNames.EVENT_MAIN_OPEN_WINDOW, action.window);
            break;
        case 'shell':
            MessageChannels.send(EventNames.EVENT_MAIN_OPEN_DOCUMENTS, { window: action.window, folder: action.folder });
            break;
        case 'activityLog':
            emitter.emit('activityLog:open', { filter: action.filter });
    }
}
