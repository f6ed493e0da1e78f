/*
 * Files the replies to ReadProperty and ReadPropertyMultiple in the property map and the device
 * tree. Both entry points bring their reply into the same form, an object with a list of results,
 * and pass it to ProcessReadAccessResult. That settles which device and object the results belong
 * to, or drops them, and tells the health poller when a device has answered for itself. Only then
 * does ProcessProperty store each value or refusal.
 */
import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { ListOf, Member, MembersOf, NumberOf, ObjectIdOf, TextOf, ValueMember } from '../../Common/Packet';
import type { BACnetJSONPacket, PacketNode } from '../../Common/Packet';
import type { RequestData } from '../../Common/Records/Replies';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { DeviceHealthPoller } from '../BACnetActions/DeviceHealthPoller';
import { IsReadInTurn } from '../BACnetActions/ReadsInTurn';
import { logger } from '../bridge';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import { IsHeard } from '../stores/FromBefore';
import type { PropertyMap } from '../stores/PropertyMap';
import { CheckOwnObject, DeviceKeyOf, FileObject, IsOwnObject, IsUnknownObject, type FiledObject } from './Filing';
import { ReviewDuplicates } from './IAm';
import { ProcessObjectList } from './ObjectList';
import { CreatePropertyNode } from './PropertyNode';
import { ReviewRouters } from './SecondWays';

/** The held array with one element replaced; none when the value is no array of that kind of element. */
function withElement(held: PacketNode, index: number, read: PacketNode): PacketNode | undefined {
    // A held value must consist of one member alone: with several, it would be unclear which of
    // them the index counts in.
    const [array, ...others] = MembersOf(held);
    const element = ValueMember(read);
    if (!array || !element || others.length > 0) return undefined;
    // A priority array wraps its slots once more, so the same replacement is made one level down
    // and the wrapper put back around it.
    if (array.name === 'PriorityArray') {
        const slots = withElement(array.node, index, read);
        return slots && { ...held, PriorityArray: slots };
    }
    // The index counts from 1 and may be one past the end, which appends: with three elements
    // held, 4 adds a fourth, while 5 would leave a gap and is turned down. An element of another
    // type than the list is turned down too.
    if (!array.isList || element.isList || array.name !== element.name || index > array.nodes.length + 1) return undefined;
    return { ...held, [array.name]: array.nodes.toSpliced(index - 1, 1, element.node) };
}

/**
 * Where the results of one reply go. They share one timestamp, so all whole properties read
 * together have the same age.
 */
interface Destination {
    properties: PropertyMap;
    tree: DeviceTreeDatabase;
    lastUpdated: string;
}

/** One property's value or refusal, from either service. */
function ProcessProperty(object: FiledObject, result: PacketNode, { properties, tree, lastUpdated }: Destination): void {
    const identifier = Member(result, 'PropertyIdentifier');
    const property = NumberOf(identifier);
    if (property === undefined) return;
    const index = NumberOf(result, 'PropertyArrayIndex');
    const value = Member(result, 'PropertyValue');
    const error = Member(result, 'PropertyAccessError');
    const node = CreatePropertyNode(property, Member(result, 'ObjectIdentifier'), identifier, value, error, lastUpdated);
    const entry = properties.Ensure(object.key);

    // Comes before the test of the index, since a device's object list is handled by
    // ProcessObjectList whether it arrives whole, as a size or by element.
    if (property === PROPERTY.OBJECT_LIST && object.type === BACNET_OBJECT_TYPE_DEVICE) {
        ProcessObjectList(object, node, index, properties, tree);
    } else if (index === undefined) {
        // A refusal of the whole property is stored as well, in place of any value held before. It
        // carries no name, so the tree keeps the one it has.
        entry[property] = node;
        const name = property === PROPERTY.OBJECT_NAME ? TextOf(value, 'CharacterString') : undefined;
        if (name !== undefined) tree.UpdateName(object.deviceKey, object.type, object.instance, name);
    } else {
        // An element, a size or the refusal of an index must never pass for the whole property. The array keeps its age.
        const held = entry[property];
        // Index 0 is the array's size, not an element. Without a held value there is nothing to
        // put the element into, and the entry stays as it is.
        const PropertyValue = index > 0 && value && held?.PropertyValue && withElement(held.PropertyValue, index, value);
        if (PropertyValue) entry[property] = { ...held, PropertyValue };
    }
}

/**
 * Files the results under the object that the reply itself names, whatever object the request's key names. Those of a device that
 * merely has the address of the one in the tree are nobody's there.
 */
function ProcessReadAccessResult(
    replyKey: string,
    holder: PacketNode,
    results: PacketNode[],
    into: Destination,
): FiledObject | undefined {
    const id = ObjectIdOf(holder, 'ObjectIdentifier');
    if (!id) logger.warn(`Invalid ReadAccessResult: it names no object. networkKey=${replyKey}`);
    const deviceKey = DeviceKeyOf(replyKey, into.tree);
    // An empty list must not count as unknown, though `every` is true of it.
    const isUnknown = results.length > 0 && results.every(result => IsUnknownObject(Member(result, 'PropertyAccessError')));
    if (id && deviceKey && isUnknown) {
        CheckOwnObject(deviceKey, id, into.tree);
        // A refusal must not bring an object into the tree that isn't there. One that the tree
        // does show goes on, and has its errors filed.
        if (!into.tree.GetDeviceObjects(deviceKey)?.[`${id.type}/${id.instance}`]) return undefined;
    }
    const isDevice = id?.type === BACNET_OBJECT_TYPE_DEVICE;
    // Once another device has taken the address, values of ordinary objects can't be told apart
    // from those of the one in the tree, and are dropped. A Device object names its instance
    // itself, so it may pass.
    if (deviceKey && !isDevice && DeviceHealthPoller.IsReplaced(deviceKey)) return undefined;
    const object = id && FileObject(replyKey, deviceKey, id, into.properties, into.tree);
    // One value from its own Device object is proof that the device itself answers; a reply of
    // errors alone is not.
    if (deviceKey && id && IsOwnObject(deviceKey, id) && results.some(result => Member(result, 'PropertyValue'))) {
        // Asked before NoteItself records the answer, so that routers and duplicates are reviewed
        // only for a device that didn't count as heard until now.
        const isNews = !IsHeard(into.tree.GetDevice(deviceKey));
        DeviceHealthPoller.NoteItself(deviceKey);
        if (isNews) {
            ReviewRouters(deviceKey, into.tree);
            ReviewDuplicates(id.instance, into.tree);
        }
    }
    if (!object) return undefined;
    for (const result of results) ProcessProperty(object, result, into);
    if (!isDevice) {
        // Holds the identifiers of refused properties too, not only of those with a value.
        const given = results.flatMap(result => NumberOf(result, 'PropertyIdentifier') ?? []);
        into.properties.unproven.Note(object.deviceKey, object, given);
    }
    return object;
}

export function ReadPropertyACK(
    networkKey: string,
    packet: BACnetJSONPacket,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
): void {
    const ack = Member(packet.BACnetPacket.ComplexAckPDU, 'ReadPropertyAck');
    const property = NumberOf(ack, 'PropertyIdentifier');
    if (!ack || property === undefined) return logger.warn(`ReadPropertyAck missing from packet. networkKey=${networkKey}`);
    // The ack names both the object and the property, so it serves as holder and as the only
    // result.
    const object = ProcessReadAccessResult(networkKey, ack, [ack], { properties, tree, lastUpdated: new Date().toISOString() });
    // The health poller hears of a status only if the result was filed; a refused or dropped one
    // gives no object here or never arrives as an ack.
    if (property === PROPERTY.SYSTEM_STATUS && object?.type === BACNET_OBJECT_TYPE_DEVICE)
        DeviceHealthPoller.HandleSystemStatusResponse(
            object.deviceKey,
            NumberOf(ValueMember(Member(ack, 'PropertyValue'))?.node),
        );
}

export function ReadPropertyMultipleACK(
    networkKey: string,
    packet: BACnetJSONPacket,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
    { parameters }: RequestData,
): void {
    const list = Member(packet.BACnetPacket.ComplexAckPDU, 'ReadPropertyMultipleAck', 'ListOfReadAccessResults');
    if (!list) return logger.warn(`Invalid Read Multiple Property ACK packet. networkKey=${networkKey}`);
    const into = { properties, tree, lastUpdated: new Date().toISOString() };
    // Whoever asks for what the standard allows, or for what a write may have moved, learns nothing from an Error that the object lacks it.
    const isGuess = parameters?._meta?.objectRead === 'standard-property' || IsReadInTurn(parameters);
    // Of a guess that brings one value and two unknownProperty errors, only the value is filed.
    // Errors with another code are kept even then.
    const isNews = (result: PacketNode) =>
        !isGuess || TextOf(Member(result, 'PropertyAccessError'), 'ErrorCode') !== 'unknownProperty';
    // Each object is settled on its own: one that is dropped doesn't keep the rest of the reply
    // from being filed.
    for (const access of ListOf(list, 'ReadAccessResult'))
        ProcessReadAccessResult(networkKey, access, ListOf(access, 'ListOfResults', 'ReadResult').filter(isNews), into);
}
