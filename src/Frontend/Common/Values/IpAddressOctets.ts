/** Between IPv4 addresses as people type them and the octet strings that BACnet carries them in. */
import { Ipv4Octets } from '../../../Common/Ipv4';
import type { NumberOrText } from '../../../Common/Tasks';
import { GetPropertyIdentifierRenderer } from './PropertyRenderTypes';

const withoutPrefix = (text: string) => text.trim().replace(/^0?x/i, '');

export function IsIpAddressProperty(propertyIdentifier: NumberOrText | undefined): boolean {
    const row = GetPropertyIdentifierRenderer(propertyIdentifier);
    return row && row.renderType === 'IPAddress';
}

/** Hex in upper case, of a dotted address or of any number of octets; null for anything else. */
export function IpAddressToOctets(text?: string | null): string | null {
    const groups = Ipv4Octets(text?.trim());
    const hex = groups?.map(group => group.toString(16).padStart(2, '0')).join('') ?? withoutPrefix(text ?? '');
    return /^(?:[\dA-F]{2})+$/i.test(hex) ? hex.toUpperCase() : null;
}

/** What isn't four octets comes back as it is. */
export function OctetsToIpAddress(text?: string | null): string {
    const octets = /^([\dA-F]{2})([\dA-F]{2})([\dA-F]{2})([\dA-F]{2})$/i.exec(withoutPrefix(text ?? ''))?.slice(1);
    return octets?.map(octet => Number.parseInt(octet, 16)).join('.') ?? text ?? '';
}
