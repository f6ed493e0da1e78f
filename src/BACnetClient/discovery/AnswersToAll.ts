import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../Common/NetworkKey';
import type { TaskMeta } from '../../Common/Tasks';
import { AgedMap } from '../requests/AgedMap';
import { BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST, BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME } from './DiscoveryCapabilities';
import { LEFT_OUT_PHASE, type FollowUps } from './FollowUps';
import { ObjectOfKey, ReadByName, type Reader } from './PropertyReads';

/** A forgotten one is found out again by its next answer. */
const MAX_ABRIDGING_DEVICES = 10_000;

/** Reads what a device has left out of its answer to ALL, and remembers which devices do so. */
export class AnswersToAll {
    /** Their keys. */
    private readonly abridging = new AgedMap<string, true>(MAX_ABRIDGING_DEVICES);

    constructor(
        private readonly core: Reader,
        private readonly followUps: FollowUps,
    ) {}

    /** Every Device has an Object_List. One that ALL leaves out may not be the only one, there and in the device's other objects. */
    complete(objectNetworkKey: string, given: readonly number[], answered: TaskMeta): void {
        const object = ObjectOfKey(objectNetworkKey);
        // Without its name it is no object, but an Error about one.
        if (!object || !given.includes(BACNET_PROPERTY_IDENTIFIER_OBJECT_NAME) || !this.followUps.mayFollow(answered)) return;
        const isDevice = object.objectType === BACNET_OBJECT_TYPE_DEVICE;
        if (isDevice && given.includes(BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST)) this.abridging.delete(object.networkKey);
        else if (isDevice || this.abridging.has(networkKeyDecoder.GetDeviceNetworkKey(object.networkKey) || ''))
            ReadByName(object, given, this.followUps.metaFor('property-all-to-left-out', answered), this.core);
    }

    noteValue(objectNetworkKey: string, { discoveryPhase }: TaskMeta): void {
        const deviceKey = discoveryPhase === LEFT_OUT_PHASE && networkKeyDecoder.GetDeviceNetworkKey(objectNetworkKey);
        if (deviceKey) this.abridging.set(deviceKey, true);
    }
}
