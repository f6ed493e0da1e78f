/** Octet strings that people write otherwise than in hex: the addresses of a port. */
import { IsSubnetMask } from '../../../Common/Ipv4';
import { HexToOctets } from '../../../Common/taskParameters';
import type { NumberOrText } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { NOT_A_MASK } from '../Validators/TypedValue';
import { MacLabel } from '../Wording/BasicLabels';
import { IpAddressToOctets, IsIpAddressProperty, OctetsToIpAddress } from './IpAddressOctets';

interface Notation {
    /** Hex in upper case; null for what can't be meant. */
    read: (text: string) => string | null;
    /** Of hex as it is held; what has no other form comes back as it is. */
    write: (hex: string) => string;
    problem: string;
    /** The example in the empty field, and the line under it. */
    hints: string[];
}

const ipAddress: Notation = {
    read: IpAddressToOctets,
    write: OctetsToIpAddress,
    problem: 'Must be an IP address like 192.168.1.10, or hex octets',
    hints: ['e.g. 192.168.1.10', 'Written as the four octets BACnet uses. Hex (0xC0A8010A) works too.'],
};

const subnetMask: Notation = {
    ...ipAddress,
    read(text) {
        const hex = IpAddressToOctets(text);
        return hex?.length === 8 && IsSubnetMask(HexToOctets(hex)!) ? hex : null;
    },
    problem: NOT_A_MASK,
    hints: ['e.g. 255.255.255.0', 'Written as the four octets BACnet uses. Hex (0xFFFFFF00) works too.'],
};

const toHex = (octets: Iterable<number>) =>
    Array.from(octets, octet => octet.toString(16).padStart(2, '0').toUpperCase()).join('');

/** One octet is a station's number, as everywhere where stations are told apart. */
const macAddress: Notation = {
    read(typed) {
        const text = typed.trim();
        const octets = /^\d{1,3}$/.test(text) ? [Number(text)] : HexToOctets(text.replace(/^0?x/i, ''));
        return octets?.every(octet => octet <= 255) ? toHex(octets) : null;
    },
    write: hex => (/^(0?x)?[\da-f]{2}$/i.test(hex) ? String(Number.parseInt(hex.slice(-2), 16)) : hex),
    problem: 'Must be a station number up to 255, or hex octets',
    hints: ['e.g. 14', "On MS/TP, the station's number. In hex it begins with 0x: 14 is 0x0E."],
};

const NOTATIONS: Partial<Record<number, Notation>> = {
    [PROPERTY.IP_SUBNET_MASK]: subnetMask,
    [PROPERTY.MAC_ADDRESS]: macAddress,
};

/** None for a property whose octets are typed in hex. */
export const NotationOf = (propertyIdentifier: NumberOrText): Notation | undefined =>
    NOTATIONS[Number(propertyIdentifier)] ?? (IsIpAddressProperty(propertyIdentifier) ? ipAddress : undefined);

/** As people write them where they have a way of their own, else as hex that nobody takes for a decimal number. */
export function OctetsLabel(propertyIdentifier: NumberOrText, given: string): string {
    const hex = given.replace(/^0?x/i, '').replace(/\s/g, '');
    if (Number(propertyIdentifier) === PROPERTY.MAC_ADDRESS) return MacLabel(hex);
    const text = NotationOf(propertyIdentifier)?.write(hex) ?? hex;
    return text === hex && hex ? `0x${hex}` : text;
}
