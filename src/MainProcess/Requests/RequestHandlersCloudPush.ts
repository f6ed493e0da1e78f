/*
 * Links the windows with the cloud push service in both directions. A request listed in the
 * operations table runs one call of the service and answers with the resulting state, or with the
 * failure's text instead of a rejection. Switching a key and opening the cloud site give no
 * answer, so their failures go through ListenOrTell. The other way, each state that the service
 * publishes is sent to the main window and the monitor list.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import { type Answers, SendToWindow } from '../../Common/Link';
import { messageOf } from '../../Common/Unknown';
import { OpenExternalIfSafe } from './OpenElsewhere';
import type { Program } from '../Program';
import { fieldsOf, ListenOrTell, textOf } from './RequestHandlersShared';
import type { CloudPushOutcome, CloudPushState } from '../../Common/Records/MainProcess';
import type { PushToCloud } from '../Services';

type Operation = (cloudPush: PushToCloud, payload: unknown) => CloudPushState | Promise<CloudPushState>;

/**
 * Picks the channels whose answer is a CloudPushOutcome. The table below is a Record over them, so
 * a new channel of this kind does not compile until it has an operation.
 */
type OperationChannel = { [C in keyof Answers]: Answers[C] extends CloudPushOutcome ? C : never }[keyof Answers];

const operations: Record<OperationChannel, Operation> = {
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_REGISTER_ANONYMOUS]: (push, name) => push.RegisterAnonymous(textOf(name)),
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_CREATE_AUTH_SITE]: (push, name) => push.CreateAuthenticatedSite(textOf(name)),
    // The service is handed the way to open an address, so a login address passes the same check
    // as any other link.
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGIN]: push => push.Login(address => OpenExternalIfSafe(address, 'PushToCloud login')),
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGOUT]: push => push.Logout(),
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE]: (push, siteId) => {
        // The loose comparison lets null and undefined through as "no site"; a number or an object
        // is refused here, and the window gets this sentence as the error.
        if (siteId != null && typeof siteId !== 'string') throw new Error('The site could not be selected.');
        // An empty text also becomes null, so the service sees either a real id or null.
        return push.SelectSite(siteId || null);
    },
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_REFRESH_REMOTE_SITES]: push => push.RefreshRemoteSites(),
    [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED]: (push, enabled) => push.SetEnabled(enabled === true),
};

export function RegisterCloudPushHandlers(program: Program): void {
    const { shell, state, services } = program;

    shell.handle(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE, () => program.services.cloudPush.GetPublicState());
    for (const [channel, run] of Object.entries(operations) as [OperationChannel, Operation][]) {
        shell.handle(channel, async (_, payload): Promise<CloudPushOutcome> => {
            try {
                // Awaiting inside the try covers operations that throw at once as well as those
                // that reject later.
                return { ok: true, state: await run(program.services.cloudPush, payload) };
            } catch (error) {
                return { ok: false, error: messageOf(error) };
            }
        });
    }
    ListenOrTell(program, BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY, 'Failed to switch a pushed value', payload => {
        const { networkKey, enabled } = fieldsOf(payload);
        if (typeof networkKey === 'string') program.services.cloudPush.ToggleKey(networkKey, enabled === true);
    });
    ListenOrTell(program, BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE, 'Failed to open the cloud site', () =>
        OpenExternalIfSafe(program.services.cloudPush.GetCloudSiteUrl(), 'PushToCloud cloud site'),
    );

    services.cloudPush.Subscribe(function BroadcastPushToCloudState(publicState) {
        // The windows are looked up for each state, so a monitor list opened after registration is
        // reached too.
        for (const window of [state.windows.frontend, state.windows.monitorList])
            SendToWindow(window, BrokerNames.EVENT_FRONTEND_PUSH_TO_CLOUD_STATE, publicState);
    });
}
