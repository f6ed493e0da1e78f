import { DEFAULT_IP_PORT, networkKeyDecoder } from '../../../Common/NetworkKey';
import { DatatypeOf, Member, MembersOf, NumberOf, ToNumber, type PacketNode } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { ApplicationSettings } from '../../bridge';
import { CalendarDateParameter, TimeParameter, ValueParameter } from '../../Common/Values/ScheduleEditing';

/** Where the commands window sends to when it is opened on a key. What the key doesn't say is left out. */
export function BuildCommandCatalogContext(key: string): Record<string, string | number> {
    if (!key) return {};
    const parts = networkKeyDecoder.GetNetworkObject(key);
    const context = {
        contextPath: key,
        networkType: parts.physicalLayer || '',
        connectionString: parts.connectionString || '',
        destinationNetwork: parts.destinationNetwork,
        destinationAddress: parts.destinationAddress || '',
        sourceNetwork: parts.destinationNetwork,
        sourceAddress: parts.destinationAddress || '',
        deviceInstance: parts.deviceInstance,
        objectType: parts.objectType,
        objectInstance: parts.objectInstance,
        networkKeyType: networkKeyDecoder.GetNetworkKeyType(key) || '',
        bacnetIpPort: Number(ApplicationSettings.settings.network.BACnetIP.udp_port) || DEFAULT_IP_PORT,
    };
    return Object.fromEntries(Object.entries(context).filter((entry): entry is [string, string | number] => entry[1] !== false));
}

export interface WriteContext {
    property?: PropertyNode;
    /** The property's identifier, where its node has none. */
    key?: string | number;
    priority?: number;
    /** Of an array: `property` is that element alone. */
    arrayIndex?: number;
}

/** Of a choice of datatypes the one that is held. What has a context tag is no plain value. */
function chosenIn(value: PacketNode | undefined): PacketNode | undefined {
    const [choice, ...others] = MembersOf(value);
    const isPlain = choice && others.length === 0 && DatatypeOf(choice.node) !== undefined && !('_context' in choice.node);
    return isPlain ? choice.node : value;
}

export function BuildWritePrefill(objectKey: string, { property, key, priority, arrayIndex }: WriteContext) {
    const identifier = property?.PropertyIdentifier;
    const [member, ...others] = MembersOf(property?.PropertyValue);
    // The first of several values, sent as the whole property, would wipe out the others.
    const value = others.length > 0 || (member && member.nodes.length > 1) ? undefined : chosenIn(member?.node);
    const isDateTime = value && member?.name === 'DateTime';
    // The page parts the two at the first blank.
    const dateTimeText = () =>
        `${CalendarDateParameter(Member(value, 'Date')).replace(' ', '')} ${TimeParameter(Member(value, 'Time'))}`;
    return {
        objectType: networkKeyDecoder.GetObjectType(objectKey),
        objectInstance: networkKeyDecoder.GetObjectInstance(objectKey),
        propertyIdentifier:
            (typeof identifier === 'object' ? NumberOf(identifier) : ToNumber(identifier)) ??
            ToNumber(key) ??
            PROPERTY.PRESENT_VALUE,
        dataType: isDateTime ? 'dateTime' : DatatypeOf(value),
        value: isDateTime ? dateTimeText() : ValueParameter(value),
        ...(priority !== undefined && { priority }),
        ...(arrayIndex !== undefined && { propertyArrayIndex: arrayIndex }),
    };
}
