/** Objects, properties, dates and addresses as short texts. What has nothing to say gives the empty text. */
import { ListOf, Member, ToNumber, ValueMember, type PacketNode } from '../../../Common/Packet';
import { enumerationName } from '../../../Enumerations/Lookup';
import { FormatBACnetDate } from '../../../Common/BACnetDateFormat';
import { BACnetEnumerations } from '../../bridge';
import { OctetsToIpAddress } from '../Values/IpAddressOctets';
import { Join, LowerWords, SentenceWords, textOf } from './Words';

/**
 * Lets callers pass the result of Member straight on, even when the member is absent.
 */
export type MaybeNode = PacketNode | null | undefined;

/** The decoder's mark for what it can't take apart, such as a maker's own constructed value, and how it reads. */
export const UNDECODED_MEMBER = 'UnknownAPDU';
export const UNDECODED = '(value not decoded)';

/**
 * Recognizes the text that stands in for a name when an enumeration value has none; PropertyLabel
 * then shows the number.
 */
export const UNKNOWN_ENUMERATION_TEXT = /^\s*unknown enumeration value/i;

export const Text = (node: MaybeNode, ...path: string[]): string => textOf(Member(node, ...path)?._text);

/**
 * Prefers the raw value and falls back to the text, where Text reads the text alone.
 */
export function Value(node: MaybeNode, ...path: string[]): string {
    const leaf = Member(node, ...path);
    return textOf(leaf?._value ?? leaf?._text);
}

/** How many elements a list holder has. */
export const Count = (node: MaybeNode): number => ToNumber(node?._count) ?? ValueMember(node)?.nodes.length ?? 0;

export function FormatObjectTypeName(type: number | string | undefined): string {
    if (type === undefined || type === '') return '';
    const table = 'BACnetObjectType';
    // Tries the bridge's table, then the one in Enumerations, and ends with the type as it was
    // given. Type 0 is looked up like the others, since just undefined and the empty string count
    // as missing.
    return LowerWords(BACnetEnumerations.GetNameByValue(type, table) || (enumerationName(table, Number(type)) ?? type));
}

export function FormatObjectId(type: number | string | undefined, instance: number | string | undefined): string {
    const name = FormatObjectTypeName(type);
    return name ? `${name} (${textOf(instance)})` : textOf(instance);
}

export function ObjectLabel(node: MaybeNode): string {
    // Both parts must be present, and 0 counts as present. A node without them is labelled by its
    // text.
    const isIdentifier = node?._objectType !== undefined && node._objectInstance !== undefined;
    return isIdentifier ? FormatObjectId(node._objectType, node._objectInstance) : LowerWords(Text(node));
}

/**
 * A property without a known name is shown by its number, such as "property 512".
 */
export function PropertyLabel(node: MaybeNode): string {
    const name = Text(node);
    if (name && !UNKNOWN_ENUMERATION_TEXT.test(name)) return SentenceWords(name);
    return Labelled('property', Value(node));
}

/** The word and the text, or nothing without a text. */
export const Labelled = (word: string, text: string): string => (text ? Join([word, text], ' ') : '');

/** Of a device behind a router; empty for the local network. */
export const FormatDestination = (network: unknown, address: unknown): string =>
    Number(network ?? 0) === 0 ? '' : [network, address].map(textOf).filter(Boolean).join(' / ');

/**
 * A leading "Any" is put in lower case because the label may stand in the middle of a sentence.
 */
export const DateLabel = (node: MaybeNode): string => FormatBACnetDate(node).replace(/^Any /, 'any ');

/**
 * 255 is BACnet's wildcard in a time; hour and minute together decide, whatever the seconds say.
 */
export const TimeLabel = (node: MaybeNode): string => (node?._hour === '255' && node._minute === '255' ? 'any time' : Text(node));

export const DateTimeLabel = (node: MaybeNode): string =>
    Join([DateLabel(Member(node, 'Date')), TimeLabel(Member(node, 'Time'))], ' ');

export const DateRangeLabel = (node: MaybeNode): string =>
    Join([DateLabel(Member(node, 'StartDate')), DateLabel(Member(node, 'EndDate'))], ' to ');

/**
 * A timestamp is a sequence number, a date with time, or a time alone. The preposition goes before
 * the last two and not before a sequence number. The date with time is looked up under two
 * spellings.
 */
export function TimestampLabel(node: MaybeNode, preposition = ''): string {
    if (Member(node, 'SequenceNumber')) return `sequence ${Value(node, 'SequenceNumber')}`;
    const dateTime = Member(node, 'Datetime') ?? Member(node, 'DateTime');
    return Labelled(preposition, dateTime ? DateTimeLabel(dateTime) : TimeLabel(Member(node, 'Time')));
}

/**
 * Device, then object with property, then array index. Index 0 is shown, because "0" is a text and
 * not empty.
 */
export function ReferenceLabel(node: MaybeNode): string {
    const device = Member(node, 'DeviceIdentifier');
    return Join([
        Labelled('device', device?._objectInstance ?? Text(device)),
        Join([ObjectLabel(Member(node, 'ObjectIdentifier')), PropertyLabel(Member(node, 'PropertyIdentifier'))], ' '),
        Labelled('index', Value(node, 'PropertyArrayIndex')),
    ]);
}

export const IpAddressLabel = (node: MaybeNode): string => OctetsToIpAddress(Text(node));

/** Six octets read as a BACnet/IP address. One is a station's number, of which some fields want the hex. */
export function MacLabel(hex: string): string {
    if (/^[\dA-F]{2}$/i.test(hex)) return `${Number.parseInt(hex, 16)} (0x${hex})`;
    const isIpAndPort = /^[\dA-F]{12}$/i.test(hex);
    return isIpAndPort ? `${OctetsToIpAddress(hex.slice(0, 8))}:${Number.parseInt(hex.slice(8), 16)}` : hex && `0x${hex}`;
}

export function AddressLabel(node: MaybeNode): string {
    const network = Value(node, 'NetworkNumber');
    // Network 0 is the local one and goes unnamed. A 0x in front is removed first, because
    // MacLabel's patterns expect bare hex and it adds its own.
    return Join([network === '0' ? '' : Labelled('network', network), MacLabel(Text(node, 'MacAddress').replace(/^0x/i, ''))]);
}

export function HostNPortLabel(node: MaybeNode): string {
    const host = Member(node, 'Host');
    // A missing host and the choice "None" read the same, and the port is left out for both.
    if (!host || ListOf(host, 'None').length > 0) return 'none';
    // A host name goes before an IP address; the port follows after a colon.
    return Join([Text(host, 'Name') || IpAddressLabel(Member(host, 'IpAddress')), Value(node, 'Port')], ':');
}
