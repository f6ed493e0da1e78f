import type { ActionTable } from '../../contracts';
import * as control from './Control';
import * as hostedSettings from './HostedSettings';
import * as messages from './Messages';
import * as rawRequests from './RawRequests';

export const managementActions = {
    'bacnetClient:SendReinitializeDevice': control.SendReinitializeDevice,
    'bacnetClient:SendDeviceCommunicationControl': control.SendDeviceCommunicationControl,
    'bacnetClient:SendTimeSynchronization': control.SendTimeSynchronization,
    'bacnetClient:SendUTCTimeSynchronization': control.SendUTCTimeSynchronization,
    'bacnetClient:SetMaxActiveCOVSubscriptions': hostedSettings.SetMaxActiveCOVSubscriptions,
    'bacnetClient:SetPropertySubscribable': hostedSettings.SetPropertySubscribable,
    'bacnetClient:SetPropertyByObjectTypeSubscribable': hostedSettings.SetPropertyByObjectTypeSubscribable,
    'bacnetClient:SetObjectTypeSupported': hostedSettings.SetObjectTypeSupported,
    'bacnetClient:UpdateDeviceInstance': hostedSettings.UpdateDeviceInstance,
    'bacnetClient:SendConfirmedTextMessage': messages.SendConfirmedTextMessage,
    'bacnetClient:SendUnconfirmedTextMessage': messages.SendUnconfirmedTextMessage,
    'bacnetClient:SendConfirmedPrivateTransfer': messages.SendConfirmedPrivateTransfer,
    'bacnetClient:SendUnconfirmedPrivateTransfer': messages.SendUnconfirmedPrivateTransfer,
    'bacnetClient:SendRawConfirmedRequest': rawRequests.SendRawConfirmedRequest,
    'bacnetClient:SendRawUnconfirmedRequest': rawRequests.SendRawUnconfirmedRequest,
} satisfies ActionTable;
