/*
 * Asks the main process, over the page's channels, to check for updates.
 */
import { BrokerNames } from '../../Common/BrokerNames';
import { MessageChannels } from './MessageChannels';

export const AutoUpdate = {
    CheckForUpdates: () => MessageChannels.invoke(BrokerNames.EVENT_MAIN_CHECK_FOR_UPDATES),
};
