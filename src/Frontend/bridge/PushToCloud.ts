import { BrokerNames } from '../../Common/BrokerNames';
import type { CloudPushState } from '../../Common/Records/MainProcess';
import { MessageChannels } from './MessageChannels';

const { invoke, send, on } = MessageChannels;

/** The cloud push client of the main process. Tokens never come here. */
export const PushToCloud = {
    GetState: () => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE),
    SetEnabled: (isEnabled: boolean) => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED, isEnabled),
    /** Answers when the user has signed in through his browser, or after 5 minutes. */
    Login: () => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGIN),
    Logout: () => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGOUT),
    SelectSite: (siteId: string | null) => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE, siteId),
    RefreshRemoteSites: () => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_REFRESH_REMOTE_SITES),
    CreateAuthSite: (name: string) => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_CREATE_AUTH_SITE, name),
    RegisterAnonymous: (name: string) => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_REGISTER_ANONYMOUS, name),
    OpenCloudSite: () => send(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE),
    /** Answers the function that ends it. */
    OnStateChange: (listener: (state: CloudPushState) => void) => on(BrokerNames.EVENT_FRONTEND_PUSH_TO_CLOUD_STATE, listener),
};
