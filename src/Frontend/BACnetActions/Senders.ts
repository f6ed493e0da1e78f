import { LIMITED_BROADCAST_ADDRESS } from '../../Common/Ipv4';
import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { ObjectTypeDefinesProperty } from '../../Common/ObjectTypeProperties';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import {
    IsBackgroundOrigin,
    type NumberOrText,
    type PropertyElement,
    type Task,
    type TaskMeta,
    type TaskParameters,
} from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { EventNames, IsLogging, logger, MessageChannels, NetworkKeyDecoder } from '../bridge';
import { MaskPasswords } from '../Common/Commands/MaskPasswords';
import { NetworkSession } from '../stores/Brindor';
import { DeviceReadMode } from '../stores/DeviceSettings';

/** The one door through which this window sends tasks to the client's queue. */

/** For the user, when a task was not taken. */
export const NOT_TAKEN = "The Brindor's backend isn't available.";

export const GLOBAL_BROADCAST_IP_ADDRESS = LIMITED_BROADCAST_ADDRESS;

/** Every object has them, and no Property_List names them (clause 12.1.1.4). */
const PROPERTIES_NOT_IN_PROPERTY_LIST = [
    PROPERTY.OBJECT_IDENTIFIER,
    PROPERTY.OBJECT_NAME,
    PROPERTY.OBJECT_TYPE,
    PROPERTY.PROPERTY_LIST,
];

/** Completes `_meta` with what the caller left out. */
export function WithDefaultMeta(parameters: TaskParameters, defaultReference: string): TaskParameters {
    const { reference = defaultReference, priority = TASK_PRIORITY.USER, origin = 'user', ...meta } = parameters._meta ?? {};
    return { ...parameters, _meta: { ...meta, reference, priority, origin } };
}

/**
 * Marks a change as meant for the present network: should the client have come to another one by the time it gets the task, or
 * one that follows from it, it refuses that, whether or not this window has heard of it.
 */
export const ForThisNetwork = (parameters: TaskParameters): TaskParameters => ({
    ...parameters,
    _meta: { ...parameters._meta, sessionId: NetworkSession.value },
});

/** False: the task was not taken, and no result will come of it. */
export function SendBACnetAction(action: Task['action'], given: TaskParameters, referencePrefix: string): boolean {
    const parameters = WithDefaultMeta(given, given.networkKey ? `${referencePrefix}-${given.networkKey}` : referencePrefix);
    // A line for each task of a scan and each background read would push all else out of the log files.
    const isBulk = Boolean(given._meta?.discoveryRunId) || IsBackgroundOrigin(given._meta?.origin);
    const level = isBulk ? 'silly' : 'debug';
    if (IsLogging(level)) logger[level](`Sending ${action}, Parameters: ${JSON.stringify(MaskPasswords(parameters))}`);
    const sent = isBulk || parameters._meta?.sessionId !== undefined ? parameters : ForThisNetwork(parameters);
    return MessageChannels.send(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH, { action, parameters: sent });
}

/** Adds the `readMode` of a device that the user has set to single reads, unless the caller chose one. */
export const WithDeviceReadMode = (parameters: TaskParameters): TaskParameters =>
    parameters.readMode === undefined && DeviceReadMode(parameters.networkKey) === 'readProperty'
        ? { ...parameters, readMode: 'readProperty' }
        : parameters;

export function SendDiscoverDevices(parameters: TaskParameters): boolean {
    logger.debug('Sending Discover Devices');
    return SendBACnetAction(EventNames.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, parameters, 'DiscoverDevices');
}

export const SendDiscoverObjects = (parameters: TaskParameters): boolean =>
    SendBACnetAction(EventNames.EVENT_BACNET_CLIENT_DISCOVER_OBJECTS, WithDeviceReadMode(parameters), 'DiscoverObjects');

/**
 * A read that only the device of this very instance answers: another one at its address has no such Device object. As with a
 * procedure, whoever asks tells what came of it: a failure is no news.
 */
export const DeviceCheckParameters = (networkKey: string, { retryCount = 0, ...meta }: TaskMeta = {}): TaskParameters => ({
    networkKey,
    properties: [
        {
            objectType: BACNET_OBJECT_TYPE_DEVICE,
            objectInstance: Number(NetworkKeyDecoder.GetDeviceInstance(networkKey)),
            propertyIdentifier: PROPERTY.SYSTEM_STATUS,
        },
    ],
    // One lost frame must not decide.
    _meta: { ...meta, retryCount: Math.max(1, Number(retryCount)), procedureReplyId: 'device-check' },
});

export function SendReadProperty(parameters: TaskParameters): void {
    SendBACnetAction(EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, WithDeviceReadMode(parameters), 'ReadProperty');
}

export function SendReadPropertyMultiple(parameters: TaskParameters): void {
    SendBACnetAction(
        EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY_MULTIPLE,
        WithDeviceReadMode(parameters),
        'ReadPropertyMultiple',
    );
}

/** Without a key, for every device. */
export const ClearDiscoveryCache = (parameters: Partial<TaskParameters> = {}): boolean =>
    SendBACnetAction(
        EventNames.EVENT_BACNET_CLIENT_CLEAR_DISCOVERY_CACHE,
        { ...parameters, networkKey: parameters.networkKey ?? '' },
        'ClearDiscoveryCache',
    );

/** Has the client throw away every waiting task, or those of one scan. */
export function ClearQueue(discoveryRunId?: string): void {
    MessageChannels.send(EventNames.EVENT_BROKER_BACNET_QUEUE_CLEAR, discoveryRunId ? { discoveryRunId } : undefined);
}

/** Has the client forget one request: what of it hasn't left won't, and nothing is sent again. */
export const DropRequest = (requestId: string): void =>
    void MessageChannels.send(EventNames.EVENT_BROKER_BACNET_REQUEST_DROP, requestId);

/** The read of one whole property: `index` is its identifier. */
export function CleanupReadParametersFromContext({ path, index }: { path: string; index: NumberOrText }): TaskParameters {
    // A key without an object gives false for both, and the client refuses the read.
    const element = { ...NetworkKeyDecoder.GetNetworkObject(path), propertyIdentifier: index } as PropertyElement;
    return { networkKey: path, properties: [element], _meta: { priority: TASK_PRIORITY.REFRESH } };
}

/** One read for each watched object, of those headings that the object has: any other would only draw an error. */
export function SetupReadPropertyMultiplePayloadFromMonitoringList(
    networkKeys: readonly string[],
    headings: readonly NumberOrText[] | Readonly<Record<string, NumberOrText>>,
    getPropertyList?: (networkKey: string) => readonly number[] | null | undefined,
): TaskParameters[] {
    return [...new Set(networkKeys)].flatMap(networkKey => {
        const { objectType, objectInstance } = NetworkKeyDecoder.GetNetworkObject(networkKey);
        if (objectType === false || objectInstance === false) return [];
        const listed = getPropertyList?.(networkKey);
        const properties = [...new Set(Object.values(headings))]
            .filter(heading =>
                listed?.length
                    ? [...PROPERTIES_NOT_IN_PROPERTY_LIST, ...listed].includes(Number(heading))
                    : ObjectTypeDefinesProperty(objectType, heading),
            )
            .map(propertyIdentifier => ({ objectType, objectInstance, propertyIdentifier }));
        const _meta: TaskMeta = {
            reference: `monitorList-refresh-${networkKey}`,
            priority: TASK_PRIORITY.MONITOR,
            origin: 'monitor',
        };
        return properties.length > 0 ? { networkKey, properties, _meta } : [];
    });
}
