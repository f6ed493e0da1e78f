import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';
import { ErrorOf, NumberOf, PropertyResultsOf, type BACnetJSONPacket, type PacketNode } from '../../../Common/Packet';
import type { TaskParameters } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { GivenProperties } from '../../stores/GivenProperties';
import type { PropertyMap } from '../../stores/PropertyMap';
import { UNKNOWN_OBJECT, UNKNOWN_PROPERTY } from '../DeviceHealthPoller';

/** Who has announced these isn't asked for them again. */
const IN_I_AM = [PROPERTY.MAX_APDU_LENGTH_ACCEPTED, PROPERTY.SEGMENTATION_SUPPORTED, PROPERTY.VENDOR_IDENTIFIER];

const denies = (error: PacketNode): boolean => [UNKNOWN_OBJECT, UNKNOWN_PROPERTY].includes(NumberOf(error, 'ErrorCode') ?? 0);

/**
 * What the devices have answered since a scan began, whoever asked: the client reads nothing twice. What they have left out, or
 * don't know, is of a controller that has been exchanged or programmed anew.
 */
export class Answers {
    private readonly given = new GivenProperties();

    /** Answers whether the device has said that it doesn't know an object, in an Error or inside an answer. */
    Take({ networkKey, properties = [] }: TaskParameters, { BACnetPacket }: BACnetJSONPacket): boolean {
        const deviceKey = DeviceNetworkKey(networkKey);
        const results = BACnetPacket.ComplexAckPDU
            ? PropertyResultsOf(BACnetPacket)
            : properties.map(({ objectType, objectInstance, propertyIdentifier }) => ({
                  object: { type: Number(objectType), instance: Number(objectInstance) },
                  property: Number(propertyIdentifier),
                  error: ErrorOf(BACnetPacket),
              }));
        for (let start = 0, end = 0; start < results.length; start = end) {
            const { object } = results[start]!;
            while (results[end]?.object.type === object.type && results[end]?.object.instance === object.instance) end++;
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
        return results.some(({ error }) => NumberOf(error, 'ErrorCode') === UNKNOWN_OBJECT);
    }

    /** Of a device that has answered every read. */
    DropTheRest(deviceKey: string, map: PropertyMap): void {
        const own = NetworkKeyDecoder.GetDeviceInstance(deviceKey);
        for (const { type, instance, properties } of this.given.Of(deviceKey)) {
            if (type !== BACNET_OBJECT_TYPE_DEVICE) map.KeepOnly(`${deviceKey}/${type}/${instance}`, properties);
            else if (instance === own) map.KeepOnly(deviceKey, [...properties, ...IN_I_AM]);
        }
    }
}
