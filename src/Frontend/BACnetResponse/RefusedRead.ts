import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { ErrorOf, TextOf, type BACnetJSONPacket, type PacketNode } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { IsFlagSet } from '../../Common/taskParameters';
import type { PropertyElement } from '../../Common/Tasks';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { BACnetEnumerations, EventNames } from '../bridge';
import { TOO_LONG } from '../Common/Values/TooLong';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import type { PropertyMap } from '../stores/PropertyMap';
import { DeviceHealthPoller, POLL_ORIGIN } from '../BACnetActions/DeviceHealthPoller';
import { CheckOwnObject, DeviceKeyOf, FileObject, IsUnknownObject } from './Filing';
import { EndObjectList } from './ObjectList';
import { CreatePropertyNode } from './PropertyNode';

/** What is too long of these the client reads in pieces. */
const READ_IN_PIECES: number[] = [PROPERTY.ALL, PROPERTY.OBJECT_LIST, PROPERTY.PROPERTY_LIST];

/** The property of a refused read, if it was one alone. */
function elementOf({ action, parameters }: RequestData): PropertyElement | undefined {
    const [element, ...others] = parameters?.properties ?? [];
    const isRead = action === EventNames.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
    return isRead && others.length === 0 ? element : undefined;
}

/** The property that the device has, but can't send whole. */
function tooLong(request: RequestData, { BACnetPacket }: BACnetJSONPacket): PropertyElement | undefined {
    const element = TOO_LONG.has(BACnetPacket.AbortPDU?._abortReason ?? '') ? elementOf(request) : undefined;
    if (!element || IsFlagSet(element.usePropertyArrayIndex)) return undefined;
    return READ_IN_PIECES.includes(Number(element.propertyIdentifier)) ? undefined : element;
}

export const IsTooLongToRead = (request: RequestData, packet: BACnetJSONPacket): boolean =>
    tooLong(request, packet) !== undefined;

const enumerated = (name: string, table: string): PacketNode => ({
    _text: name,
    _value: String(BACnetEnumerations.GetValueByName(name, table)),
});

/** What the refusal of a read says of the property. The client tells the user of the refusal itself. */
export function RefusedRead(
    networkKey: string,
    packet: BACnetJSONPacket,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
    request: RequestData,
): void {
    const deviceKey = DeviceKeyOf(networkKey, tree);
    const unsent = tooLong(request, packet);
    if (unsent && deviceKey) {
        if (DeviceHealthPoller.IsReplaced(deviceKey)) return;
        const id = { type: Number(unsent.objectType), instance: Number(unsent.objectInstance) };
        const object = FileObject(networkKey, deviceKey, id, properties, tree);
        if (!object) return;
        const property = Number(unsent.propertyIdentifier);
        const error = {
            ErrorClass: enumerated('communication', 'BACnetErrorClass'),
            ErrorCode: enumerated(TOO_LONG.get(packet.BACnetPacket.AbortPDU?._abortReason ?? '')!, 'BACnetErrorCode'),
        };
        properties.Ensure(object.key)[property] = CreatePropertyNode(property, undefined, undefined, undefined, error);
        if (id.type !== BACNET_OBJECT_TYPE_DEVICE) properties.unproven.Note(object.deviceKey, id, [property]);
        return;
    }
    const element = elementOf(request);
    if (!element || !deviceKey) return;
    const error = ErrorOf(packet.BACnetPacket);
    // The poll's own refusal is dealt with where it was sent.
    if (IsUnknownObject(error) && request.parameters?._meta?.origin !== POLL_ORIGIN)
        CheckOwnObject(deviceKey, { type: Number(element.objectType), instance: Number(element.objectInstance) }, tree);
    const isListEntry =
        Number(element.objectType) === BACNET_OBJECT_TYPE_DEVICE &&
        Number(element.propertyIdentifier) === PROPERTY.OBJECT_LIST &&
        IsFlagSet(element.usePropertyArrayIndex);
    if (isListEntry && TextOf(error, 'ErrorCode') === 'invalidArrayIndex')
        EndObjectList(deviceKey, Number(element.propertyArrayIndex), properties);
}
