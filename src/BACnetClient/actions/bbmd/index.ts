import type { ActionTable } from '../../contracts';
import * as bvllRequests from './BvllRequests';
import * as ownTables from './OwnTables';

export const bbmdActions = {
    'bacnetClient:SendRegisterForeignDevice': bvllRequests.SendRegisterForeignDevice,
    'bacnetClient:SendReadBroadcastDistributionTable': bvllRequests.SendReadBroadcastDistributionTable,
    'bacnetClient:SendReadForeignDeviceTable': bvllRequests.SendReadForeignDeviceTable,
    'bacnetClient:SendWriteBroadcastDistributionTable': bvllRequests.SendWriteBroadcastDistributionTable,
    'bacnetClient:SendDeleteForeignDeviceTableEntry': bvllRequests.SendDeleteForeignDeviceTableEntry,
    'bacnetClient:SetBBMD': ownTables.SetBBMD,
    'bacnetClient:AddBroadcastDistributionTableEntry': ownTables.AddBDTEntry,
    'bacnetClient:GetBroadcastDistributionTableEntry': ownTables.GetBDTEntry,
    'bacnetClient:GetForeignDeviceTableEntry': ownTables.GetFDTEntry,
    'bacnetClient:DeleteBroadcastDistributionTableEntry': ownTables.DeleteBDTEntry,
    'bacnetClient:DeleteForeignDeviceTableEntry': ownTables.DeleteFDTEntry,
    'bacnetClient:ClearBroadcastDistributionTable': ownTables.ClearBroadcastDistributionTable,
    'bacnetClient:ClearForeignDeviceTable': ownTables.ClearForeignDeviceTable,
} satisfies ActionTable;
