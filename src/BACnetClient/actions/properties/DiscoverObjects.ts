import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../../Common/NetworkKey';
import type { TaskMeta } from '../../../Common/Tasks';
import { BACNET_PROPERTY_IDENTIFIER_ALL, BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST } from '../../discovery/DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED } from '../../discovery/DiscoveryCapabilities';
import { GetReadPropertyMultipleSupport, ParseReadMode } from '../../discovery/DiscoveryCapabilities';
import { ObjectOfKey, ReadOneByOne } from '../../discovery/PropertyReads';
import { DefineAction, KnownDeviceProperty, Refuse } from '../frame';

/**
 * Queues the reads of an object's properties; for a device, those of its Device object and its Object_List. The discovery
 * scheduler carries on from their answers and refusals.
 */
export const DiscoverObjects = DefineAction('DiscoverObjects', ({ fields, task, context }) => {
    const { networkKey: givenKey } = fields.given;
    const networkKey = typeof givenKey === 'string' && networkKeyDecoder.UpdateNetworkKey(givenKey);
    const object = (networkKey && ObjectOfKey(networkKey)) || Refuse(`Invalid Network Key. networkKey: ${String(givenKey)}`);
    const { discoveryRunId, alsoFor, discoveryPhase, priority, origin, reference, retryCount } = task.parameters._meta ?? {};
    const meta = { discoveryRunId, alsoFor, discoveryPhase, priority, origin, reference, retryCount };
    const read = (propertyIdentifier: number, objectRead: TaskMeta['objectRead']) =>
        context.messenger.SendReadProperty(object.networkKey, [object.target(propertyIdentifier)], { ...meta, objectRead });

    // A device that hasn't told yet is asked the quick way: its Reject leads to the slow one.
    const services = KnownDeviceProperty(object.networkKey, BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED, context);
    const isDevice = object.objectType === BACNET_OBJECT_TYPE_DEVICE;
    if (ParseReadMode(fields.given.readMode) !== 'auto' || GetReadPropertyMultipleSupport(services) === 'unsupported') {
        ReadOneByOne(object, meta, context);
    } else {
        read(BACNET_PROPERTY_IDENTIFIER_ALL, 'all');
    }
    // Asked for by itself: a device may leave a long one out of ALL.
    if (isDevice) read(BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST, 'object-list');
    return { ok: true };
});
