import { DEFAULT_IP_PORT, networkKeyDecoder } from '../../../Common/NetworkKey';
import { Datatype, DatatypeOf, Member, MembersOf, NumberOf, ObjectIdOf, ToNumber, type PacketNode } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { twoDigits, UNSPECIFIED } from '../../../Common/BACnetDateFormat';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { ApplicationSettings } from '../../bridge';
import { DateParameter, TimeParameter } from '../../Common/Values/ScheduleEditing';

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

/** A date with an unspecified part has no such form: the field stays empty. */
function dateText(leaf: PacketNode): string {
    const [year = UNSPECIFIED, month = 0, day = 0] = [leaf._year, leaf._month, leaf._day].map(ToNumber);
    if (year === UNSPECIFIED || month < 1 || month > 12 || day < 1 || day > 31) return '';
    return [year + 1900, month, day].map(twoDigits).join('-');
}

/** A value as the write page takes it, which for dates and object identifiers is not how the decoder words it. */
function typedText(leaf: PacketNode): string {
    const object = ObjectIdOf(leaf);
    if (object) return `${object.type},${object.instance}`;
    return DatatypeOf(leaf) === Datatype.Date ? dateText(leaf) : String(leaf._value ?? leaf._text ?? '');
}

export interface WriteContext {
    property?: PropertyNode;
    /** The property's identifier, where its node has none. */
    key?: string | number;
    priority?: number;
}

export function BuildWritePrefill(objectKey: string, { property, key, priority }: WriteContext) {
    const identifier = property?.PropertyIdentifier;
    // The first element of a list, sent as the whole property, would wipe out the others.
    const members = MembersOf(property?.PropertyValue).flatMap(({ nodes }) => (nodes.length > 1 ? [] : nodes));
    const [first] = members;
    const dateTime = Member(property?.PropertyValue, 'DateTime');
    const typed = dateTime && `${DateParameter(Member(dateTime, 'Date'))} ${TimeParameter(Member(dateTime, 'Time'))}`;
    return {
        objectType: networkKeyDecoder.GetObjectType(objectKey),
        objectInstance: networkKeyDecoder.GetObjectInstance(objectKey),
        propertyIdentifier:
            (typeof identifier === 'object' ? NumberOf(identifier) : ToNumber(identifier)) ??
            ToNumber(key) ??
            PROPERTY.PRESENT_VALUE,
        dataType: typed ? 'dateTime' : members.map(DatatypeOf).find(datatype => datatype !== undefined),
        value: typed ?? (first ? typedText(first) : ''),
        ...(priority !== undefined && { priority }),
    };
}
