import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { IsFiniteNumber } from '../../../../Common/taskParameters';
import type { CommandForm } from '../Conditions';
import { DestinationOf, KeyOf } from '../Destination';
import { MapValues, NormalizeCell, NormalizeListRows, Without, type Form } from './Values';

/** They become the network key and the task's meta, or are the stack's own business. */
const ENVELOPE_KEYS = [
    ...['destination', 'destinationDevice', 'networkType', 'connectionString', 'destinationAddress'],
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

/** The key of a form's destination, with the object in the fields of that stem. A device keeps its own instance. */
export function GetNetworkKey(form: Form, toOneDevice: boolean, stem: string | null = 'object'): string | undefined {
    if (typeof form.networkKey === 'string' && form.networkKey !== '') return form.networkKey;
    const key = KeyOf(DestinationOf(form, toOneDevice));
    const [type, instance] = ['Type', 'Instance']
        .map(part => form[`${stem}${part}`])
        .map(value => (IsFiniteNumber(value) ? Number(value) : null));
    const { GetDeviceInstance, UpdateNetworkKey } = networkKeyDecoder;
    return (key && UpdateNetworkKey(key, null, null, null, null, GetDeviceInstance(key), type, instance)) || undefined;
}

/** Every field under its own key, also those that the page hides at the moment. */
export const BuildDirectParametersPayload = (form: Form): CommandForm =>
    MapValues(Without(form, ...ENVELOPE_KEYS), (value, key) =>
        Array.isArray(value) ? NormalizeListRows(value) : NormalizeCell(value, key),
    );
