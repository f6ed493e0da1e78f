import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { ErrorOf, TextOf, type BACnetJSONPacket } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { IsFlagSet } from '../../Common/taskParameters';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import type { PropertyMap } from '../stores/PropertyMap';
import { EndObjectList } from './ObjectList';

/** What the refusal of a read says of the property. The client tells the user of the refusal itself. */
export function RefusedRead(
    networkKey: string,
    { BACnetPacket }: BACnetJSONPacket,
    properties: PropertyMap,
    request: RequestData,
): void {
    const [element, ...others] = request.parameters?.properties ?? [];
    if (!element || others.length > 0) return;
    const isListEntry =
        Number(element.objectType) === BACNET_OBJECT_TYPE_DEVICE &&
        Number(element.propertyIdentifier) === PROPERTY.OBJECT_LIST &&
        IsFlagSet(element.usePropertyArrayIndex);
    if (isListEntry && TextOf(ErrorOf(BACnetPacket), 'ErrorCode') === 'invalidArrayIndex')
        EndObjectList(DeviceNetworkKey(networkKey), Number(element.propertyArrayIndex), properties);
}
