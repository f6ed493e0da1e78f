/*
 * Connects the requests that windows send to the main process with the program's services.
 * RegisterRequestHandlers lets each group of channels register itself and adds the few that belong
 * to no group. Where a window asks and waits, the handlers for updates and feedback turn a failure
 * into part of the answer; where it only sends, ListenOrTell lets the user hear of the failure.
 * The services must be in place before registration, because the cloud push is subscribed to on
 * the way.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import { SendToWindow } from '../../Common/Link';
import type { FeedbackOutcome } from '../../Common/Records/MainProcess';
import { messageOf } from '../../Common/Unknown';
import { OpenExternalIfSafe } from './OpenElsewhere';
import type { Program } from '../Program';
import { RegisterClientStartupErrorHandler } from './RequestHandlersClientStartupError';
import { RegisterCloudPushHandlers } from './RequestHandlersCloudPush';
import { RegisterFileHandlers } from './RequestHandlersFiles';
import { RegisterMapHandlers } from './RequestHandlersMap';
import { RegisterReferenceGuideHandlers } from './RequestHandlersReferenceGuide';
import { BringMainWindowForward, fieldsOf, ListenOrTell } from './RequestHandlersShared';

/** What the windows may ask of the main process itself; no payload is trusted. Messages between windows are the broker's. */
export function RegisterRequestHandlers(program: Program): void {
    RegisterFileHandlers(program);
    RegisterWindowHandlers(program);
    RegisterMapHandlers(program);
    RegisterCloudPushHandlers(program);
    RegisterReferenceGuideHandlers(program);
    RegisterClientStartupErrorHandler(program);

    const { shell } = program;
    ListenOrTell(program, BrokerNames.EVENT_MAIN_OPEN_WEB, 'Failed to open a link', address =>
        OpenExternalIfSafe(address, 'EVENT_MAIN_OPEN_WEB'),
    );
    shell.handle(BrokerNames.EVENT_MAIN_CHECK_FOR_UPDATES, async () => {
        try {
            // The await matters: a promise returned without it would reject outside this try, and
            // the window would get a rejection instead of an error field.
            return await program.services.updates.CheckForUpdates();
        } catch (error) {
            return { error: messageOf(error) };
        }
    });
    shell.handle(BrokerNames.EVENT_MAIN_SUBMIT_FEEDBACK, async (_, feedback): Promise<FeedbackOutcome> => {
        try {
            return await program.services.feedback.SubmitFeedback(feedback);
        } catch (error) {
            // Whatever is thrown gets this one code, while an outcome that the service returns
            // itself passes through unchanged.
            return { ok: false, error: messageOf(error), code: 'SUBMIT_FAILED' };
        }
    });
}

function RegisterWindowHandlers(program: Program): void {
    const { shell, state } = program;

    shell.listen(BrokerNames.EVENT_MAIN_OPEN_DIALOG, (from, address) => {
        if (typeof address !== 'string') return;
        const { frontend } = state.windows;
        SendToWindow(frontend, BrokerNames.EVENT_FRONTEND_OPEN_DIALOG, address);
        if (from !== frontend) void BringMainWindowForward(program); // the dialog would open out of sight
    });
    // The broker passes these on. With the main window minimised, the user would see nothing come of his click.
    for (const channel of [BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT, BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE])
        shell.listen(channel, () => {
            // A main window that is merely behind others is left where it is, and without a main
            // window nothing happens.
            if (state.windows.frontend?.minimized) void BringMainWindowForward(program);
        });
    const openFailure = 'Failed to open monitorList from main:openWindow';
    ListenOrTell(program, BrokerNames.EVENT_MAIN_OPEN_WINDOW, openFailure, async name => {
        // Any other name does nothing and gives no message.
        if (name === 'monitorList') await program.services.monitorList.RequestOpenMonitorListWindow();
    });
    ListenOrTell(program, BrokerNames.EVENT_MONITOR_LIST_OPEN_WINDOW, 'Failed to open the monitor list', payload => {
        // Only the boolean true counts, so a request without a payload opens the window in the
        // ordinary way.
        const background = fieldsOf(payload).background === true;
        return program.services.monitorList.RequestOpenMonitorListWindow({ background });
    });
}
