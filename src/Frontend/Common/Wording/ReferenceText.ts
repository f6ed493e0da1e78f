/** Objects, properties and addresses as the tables of references and recipients name them. */
import { HexOf, Member, NumberOf, ObjectIdOf } from '../../../Common/Packet';
import { BACnetEnumerations } from '../../bridge';
import { MacLabel, Text, UNKNOWN_ENUMERATION_TEXT, Value, type MaybeNode } from './BasicLabels';
import { ToWords } from './CommandValueLabel';
import { Join } from './Words';

/** "Analog output 1". */
export function FormatObject(identifier: MaybeNode): string {
    const object = ObjectIdOf(identifier);
    if (!object) return Text(identifier) || 'Unknown';
    const name = ToWords(BACnetEnumerations.GetNameByValue(object.type, 'BACnetObjectType'));
    return `${name || `Type ${object.type}`} ${object.instance}`;
}

/** The decoder's name for a property, else that of the tables, which users can add to; empty without either. */
export function PropertyNameOf(identifier: MaybeNode): string {
    if (Text(identifier) && !UNKNOWN_ENUMERATION_TEXT.test(Text(identifier))) return Text(identifier);
    return BACnetEnumerations.GetNameByValue(Value(identifier), 'BACnetPropertyIdentifier') || '';
}

export const IndexText = (reference: MaybeNode): string =>
    Member(reference, 'PropertyArrayIndex') ? `index ${Value(reference, 'PropertyArrayIndex')}` : '';

/** "Present value (85), index 3"; empty for a reference to an object alone. */
export function FormatProperty(reference: MaybeNode): string {
    const identifier = Member(reference, 'PropertyIdentifier');
    if (!identifier) return '';
    const name = ToWords(PropertyNameOf(identifier));
    return Join([name ? `${name} (${Value(identifier)})` : `Property ${Value(identifier)}`, IndexText(reference)]);
}

/** "Device 1514"; empty without an identifier. */
export const FormatDevice = (identifier: MaybeNode): string =>
    identifier?._objectInstance === undefined ? '' : `Device ${identifier._objectInstance}`;

export const FormatReference = (reference: MaybeNode): string =>
    Join([
        FormatDevice(Member(reference, 'DeviceIdentifier')),
        FormatObject(Member(reference, 'ObjectIdentifier')),
        FormatProperty(reference),
    ]);

/** The MAC of a BACnetAddress, as its kind of network writes it. One of no octets is the broadcast (clause 21). */
export function FormatMacAddress(address: MaybeNode): string {
    const hex = HexOf(address, 'MacAddress');
    if (hex === undefined) return 'Unknown';
    const octets = hex.match(/../g) ?? [];
    return octets.length === 1 || octets.length === 6 ? MacLabel(hex) : octets.join(' ') || 'Broadcast';
}

/** Network 0 is the device's own. */
export function FormatAddress(address: MaybeNode): string {
    const network = NumberOf(address, 'NetworkNumber');
    return Join([network ? `Network ${network}` : '', FormatMacAddress(address)]);
}

export const FormatRecipient = (recipient: MaybeNode): string =>
    FormatDevice(Member(recipient, 'Device')) || FormatAddress(Member(recipient, 'Address'));
