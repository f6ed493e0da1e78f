import { PduOf, PropertyResultsOf, type BACnetJSONPacket } from '../../Common/Packet';
import { logger } from '../bridge';
import type { RequestData } from '../../Common/Records/Replies';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import type { PropertyMap } from '../stores/PropertyMap';
import type { ReplyQueueItem } from '../stores/Queue';
import { ReadPropertyACK, ReadPropertyMultipleACK } from './Acknowledgements';
import { AnnouncedBy, IAmACK } from './IAm';
import { RefusedRead } from './RefusedRead';

type Handler = (
    networkKey: string,
    packet: BACnetJSONPacket,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
    request: RequestData,
) => void;

const VALID_PACKET_TYPES = new Map<string | false, Handler>([
    ['iAm', IAmACK],
    ['readProperty', ReadPropertyACK],
    ['readPropertyMultiple', ReadPropertyMultipleACK],
    ['errorPDU', RefusedRead],
    ['abortPDU', RefusedRead],
    ['rejectPDU', RefusedRead],
]);

export function GetPacketType(packet: BACnetJSONPacket | undefined): string | false {
    const { name, pdu } = PduOf(packet?.BACnetPacket) ?? {};
    switch (name) {
        case 'UnconfirmedRequestPDU':
            return pdu?._serviceChoice === 'iAm' && 'iAm';
        case 'ComplexAckPDU':
            return pdu?._serviceChoice ?? false;
        case 'ErrorPDU':
            return 'errorPDU';
        case 'AbortPDU':
            return 'abortPDU';
        case 'RejectPDU':
            return 'rejectPDU';
        default:
            return false;
    }
}

export const IsPacketValid = (type: string | false): boolean => VALID_PACKET_TYPES.has(type);

/** Applies one reply to the map and the tree. False for a packet that says nothing about them. */
export function MapPacketDataToPropertiesList(item: ReplyQueueItem, properties: PropertyMap, tree: DeviceTreeDatabase): boolean {
    const type = GetPacketType(item.payload);
    if (type && !IsPacketValid(type)) logger.debug(`unsupported packet type: ${type}`, { networkKey: item.networkKey });
    const handle = AnnouncedBy(item.payload, item.requestData) ? IAmACK : VALID_PACKET_TYPES.get(type);
    handle?.(item.networkKey, item.payload, properties, tree, item.requestData);
    return IsPacketValid(type);
}

/** The keys of the objects that an acknowledgement of a read names, each once; a Device object's as the tree writes it. */
export function ExtractNetworkKeysFromPacket({ networkKey, payload }: ReplyQueueItem): string[] {
    const deviceKey = DeviceNetworkKey(networkKey);
    return [
        ...new Set(PropertyResultsOf(payload.BACnetPacket).map(({ object }) => `${deviceKey}/${object.type}/${object.instance}`)),
    ];
}
