import type { ActionTable } from '../../contracts';
import * as networkMessages from './NetworkMessages';

export const networkActions = {
    'bacnetClient:SendWhoIsRouterToNetwork': networkMessages.SendWhoIsRouterToNetwork,
    'bacnetClient:SendIAmRouterToNetwork': networkMessages.SendIAmRouterToNetwork,
    'bacnetClient:SendICouldBeRouterToNetwork': networkMessages.SendICouldBeRouterToNetwork,
    'bacnetClient:SendRejectMessageToNetwork': networkMessages.SendRejectMessageToNetwork,
    'bacnetClient:SendRouterBusyToNetwork': networkMessages.SendRouterBusyToNetwork,
    'bacnetClient:SendRouterAvailableToNetwork': networkMessages.SendRouterAvailableToNetwork,
    'bacnetClient:SendInitializeRoutingTable': networkMessages.SendInitializeRoutingTable,
    'bacnetClient:SendInitializeRoutingTableQuery': networkMessages.SendInitializeRoutingTableQuery,
    'bacnetClient:SendEstablishConnectionToNetwork': networkMessages.SendEstablishConnectionToNetwork,
    'bacnetClient:SendDisconnectConnectionToNetwork': networkMessages.SendDisconnectConnectionToNetwork,
    'bacnetClient:SendWhatIsNetworkNumber': networkMessages.SendWhatIsNetworkNumber,
    'bacnetClient:SendNetworkNumberIs': networkMessages.SendNetworkNumberIs,
    'bacnetClient:SendRawNetworkMessage': networkMessages.SendRawNetworkMessage,
} satisfies ActionTable;
