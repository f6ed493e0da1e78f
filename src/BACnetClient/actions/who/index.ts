import type { ActionTable } from '../../contracts';
import { DiscoverDevices } from './DiscoverDevices';
import { SendIAm, SendWhoAmI, SendYouAre } from './Identity';
import { SendIHave, SendWhoHasWithObjectIdentifier, SendWhoHasWithObjectName } from './WhoHas';

export const whoActions = {
    'bacnetClient:DiscoverDevices': DiscoverDevices,
    'bacnetClient:SendWhoIs': DiscoverDevices,
    'bacnetClient:SendIAm': SendIAm,
    'bacnetClient:SendWhoHasWithObjectIdentifier': SendWhoHasWithObjectIdentifier,
    'bacnetClient:SendWhoHasWithObjectName': SendWhoHasWithObjectName,
    'bacnetClient:SendIHave': SendIHave,
    'bacnetClient:SendWhoAmI': SendWhoAmI,
    'bacnetClient:SendYouAre': SendYouAre,
} satisfies ActionTable;
