import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { EnvelopeToNetworkKey } from '../../../../Common/RequestEnvelope';
import { IsFiniteNumber } from '../../../../Common/taskParameters';
import type { CommandForm } from '../Conditions';
import { BuildDestinationPickerEnvelope } from '../DestinationPicker';
import { MapValues, NormalizeCell, NormalizeListRows, Without, type Form } from './Values';

/** They become the network key and the task's meta, or are the stack's own business. */
const ENVELOPE_KEYS = [
    ...['destinationDevice', 'networkType', 'connectionString', 'destinationAddress'],
    ...[
        'destinationNetwork',
        'destinationNetworkBroadcast',
        'destinationNetworkAll',
        'hopCount',
        'npduPriority',
        'expectingReply',
    ],
    ...['invokeId', 'timeoutMs', 'retryCount', 'maxApduAccepted', 'maxSegmentsAccepted', 'segmentedResponseAccepted'],
];

/**
 * The key of a form's destination, with the object in the fields of that stem. A device chosen in the picker gives its instance,
 * so that the answer isn't filed under a Device object that the tree left in the form.
 */
export function GetNetworkKey(form: Form, toOneDevice: boolean, stem: string | null = 'object'): string | undefined {
    if (typeof form.networkKey === 'string' && form.networkKey !== '') return form.networkKey;
    const [type, instance] = ['Type', 'Instance']
        .map(part => form[`${stem}${part}`])
        .map(value => (IsFiniteNumber(value) ? Number(value) : null));
    const route = EnvelopeToNetworkKey(BuildDestinationPickerEnvelope(form, { toOneDevice }));
    const chosen = String(form.destinationDevice ?? '');
    const isChosen =
        route !== false && networkKeyDecoder.GetRouterNetworkKey(chosen) === networkKeyDecoder.GetRouterNetworkKey(route);
    const deviceInstance = isChosen ? String(networkKeyDecoder.GetDeviceInstance(chosen)) : null;
    return (
        EnvelopeToNetworkKey(BuildDestinationPickerEnvelope(form, { toOneDevice, deviceInstance }), type, instance) || undefined
    );
}

/** Every field under its own key, also those that the page hides at the moment. */
export const BuildDirectParametersPayload = (form: Form): CommandForm =>
    MapValues(Without(form, ...ENVELOPE_KEYS), (value, key) =>
        Array.isArray(value) ? NormalizeListRows(value) : NormalizeCell(value, key),
    );
