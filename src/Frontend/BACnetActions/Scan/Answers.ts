import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';
import { ErrorOf, ListOf, NumberOf, ObjectIdOf, PropertyResultsOf } from '../../../Common/Packet';
import type { BACnetJSONPacket, ObjectId, PacketNode } from '../../../Common/Packet';
import type { PropertyEntry } from '../../../Common/Records/Properties';
import type { TaskParameters } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { objectProperties } from '../../../Enumerations/Lookup';
import { NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { GivenProperties } from '../../stores/GivenProperties';
import type { PropertyMap } from '../../stores/PropertyMap';
import { UNKNOWN_OBJECT, UNKNOWN_PROPERTY } from '../DeviceHealthPoller';

/** Who has announced these isn't asked for them again. */
const IN_I_AM = [PROPERTY.MAX_APDU_LENGTH_ACCEPTED, PROPERTY.SEGMENTATION_SUPPORTED, PROPERTY.VENDOR_IDENTIFIER];

const isUnknownObject = (error: PacketNode | undefined): boolean => NumberOf(error, 'ErrorCode') === UNKNOWN_OBJECT;
const denies = (error: PacketNode): boolean => [UNKNOWN_OBJECT, UNKNOWN_PROPERTY].includes(NumberOf(error, 'ErrorCode') ?? 0);

const keyOf = (deviceKey: string, id?: ObjectId): string => `${deviceKey}/${id?.type}/${id?.instance}`;

const beyondStandard = (type: number, entry: Readonly<PropertyEntry> = {}): number[] =>
    Object.keys(entry)
        .map(Number)
        .filter(property => !objectProperties(type)?.has(property));

/**
 * What the devices have answered since a scan began, whoever asked: the client reads nothing twice. What they have left out, or
 * don't know, is of a controller that has been exchanged or programmed anew.
 */
export class Answers {
    private readonly given = new GivenProperties();
    /** The keys of the objects that devices have called unknown. */
    private readonly unknown = new Set<string>();
    /** And of those that have a Property_List but refused it: what the standard doesn't name was never asked for. */
    private readonly unlisted = new Set<string>();

    /** Answers whether the device has said that it doesn't know an object of the tree, in an Error or inside an answer. */
    Take({ networkKey, properties = [] }: TaskParameters, { BACnetPacket }: BACnetJSONPacket): boolean {
        const deviceKey = DeviceNetworkKey(networkKey);
        const results = BACnetPacket.ComplexAckPDU
            ? PropertyResultsOf(BACnetPacket)
            : properties.map(({ objectType, objectInstance, propertyIdentifier }) => ({
                  object: { type: Number(objectType), instance: Number(objectInstance) },
                  property: Number(propertyIdentifier),
                  error: ErrorOf(BACnetPacket),
              }));
        const [first] = results;
        const isRefused = !BACnetPacket.ComplexAckPDU && !(first?.error && denies(first.error));
        if (first?.property === PROPERTY.PROPERTY_LIST && isRefused) this.unlisted.add(keyOf(deviceKey, first.object));
        for (let start = 0, end = 0; start < results.length; start = end) {
            const { object } = results[start]!;
            while (results[end]?.object.type === object.type && results[end]?.object.instance === object.instance) end++;
            if (results.slice(start, end).some(({ error }) => isUnknownObject(error))) this.unknown.add(keyOf(deviceKey, object));
            // Any other refusal, such as a Reject, says nothing of the value that is there.
            const known = results
                .slice(start, end)
                .filter(({ property, error }) => property !== PROPERTY.ALL && (!error || !denies(error)));
            this.given.Note(
                deviceKey,
                object,
                known.map(({ property }) => property),
            );
        }
        const shown = deviceTree.GetDeviceObjects(deviceKey);
        return results.some(({ object, error }) => isUnknownObject(error) && shown?.[`${object.type}/${object.instance}`]);
    }

    /**
     * Of a device that has answered every read. An object that it calls unknown and yet has in its Object_List is still there: the
     * device has just started, or what it speaks for is off.
     */
    DropTheRest(deviceKey: string, map: PropertyMap): void {
        const own = NetworkKeyDecoder.GetDeviceInstance(deviceKey);
        const list = this.unknown.size > 0 ? map.Peek(deviceKey)?.[PROPERTY.OBJECT_LIST]?.PropertyValue : undefined;
        const listed = new Set(ListOf(list, 'ObjectIdentifier').map(element => keyOf(deviceKey, ObjectIdOf(element))));
        for (const { type, instance, properties } of this.given.Of(deviceKey)) {
            const object = keyOf(deviceKey, { type, instance });
            const isDevice = type === BACNET_OBJECT_TYPE_DEVICE;
            if ((isDevice && instance !== own) || (this.unknown.has(object) && listed.has(object))) continue;
            const key = isDevice ? deviceKey : object;
            const announced = isDevice ? IN_I_AM : [];
            const unasked = this.unlisted.has(object) ? beyondStandard(type, map.Peek(key)) : [];
            map.KeepOnly(key, [...properties, ...announced, ...unasked]);
        }
    }
}
