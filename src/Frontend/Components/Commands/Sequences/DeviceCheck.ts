/** A saved step goes to an address. Another device may have that by now: in the next building, or after an exchange. */
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../../Common/NetworkKey';
import { DescribeBroadcastDestination, ToDeviceInstance } from '../../../../Common/RequestEnvelope';
import type { PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { DeviceCheckParameters } from '../../../BACnetActions/Senders';
import { IsStepAllowed, StepParameters, type TestStep } from '../../../Common/Commands';

/** The key of the one device that the step was saved for. None for a broadcast, the wildcard or an address alone. */
export function DeviceOf(step: TestStep): string | undefined {
    if (!IsStepAllowed(step)) return undefined;
    const { networkKey, broadcast, properties = [] } = StepParameters(step) as TaskParameters;
    const instance = networkKeyDecoder.GetDeviceInstance(networkKey);
    if (instance === false || ToDeviceInstance(instance) === null) return undefined;
    if (broadcast || DescribeBroadcastDestination(networkKey)) return undefined;

    // The key of an address alone takes its instance from the Device object that is asked for, which need not exist.
    const isItself = ({ objectType, objectInstance }: PropertyElement) =>
        Number(objectType) === BACNET_OBJECT_TYPE_DEVICE && Number(objectInstance) === instance;
    const { formParameters, expectation } = step;
    const isAddressAlone = formParameters
        ? !formParameters.destinationDevice
        : expectation?.kind === 'error' && properties.length > 0 && properties.every(isItself);
    return isAddressAlone ? undefined : networkKeyDecoder.GetDeviceNetworkKey(networkKey) || undefined;
}

/** Asks the device for its own Device object. It passes where another one answers, which has none of that instance. */
export function DeviceCheck(networkKey: string, { payload }: TestStep): TestStep {
    const { timeoutMs, retryCount } = (payload as TaskParameters)._meta ?? {};
    return {
        // No page's name, so that no page shows it among the user's own requests.
        commandName: 'DeviceCheck',
        title: '',
        action: 'bacnetClient:SendReadProperty',
        payload: { ...DeviceCheckParameters(networkKey, { timeoutMs, retryCount }) },
        expectation: { kind: 'error', errorCode: 'unknownObject' },
    };
}
