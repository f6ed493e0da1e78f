import { Ipv4Octets, SubnetMaskOctets } from '../../../Common/Ipv4';
import { DEFAULT_IP_PORT } from '../../../Common/NetworkKey';
import { IsPresent, MAX_UINT16, QuotedValue } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import type { TaskFields } from '../frame';

/** More don't fit one BVLL message. */
const MAX_BDT_ENTRIES = 149;

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const quoted = (value: unknown) => `"${QuotedValue(value ?? '')}"`;

/** Four decimal numbers, none left out: "192.168.1." is no address. */
export function ParseOctets(value: unknown): Uint8Array | undefined {
    const octets = Ipv4Octets(textOf(value));
    return octets && Uint8Array.from(octets);
}

export function ParseMaskOctets(value: unknown): Uint8Array | undefined {
    const octets = SubnetMaskOctets(textOf(value));
    return octets && Uint8Array.from(octets);
}

/** Annex J.1.2. */
export const BipAddress = (ipAddress: Uint8Array, udpPort: number) => Uint8Array.of(...ipAddress, udpPort >> 8, udpPort & 0xff);

export function ParseBipAddress(fields: TaskFields, value: unknown, what: string): Uint8Array {
    const [, host = '', port = DEFAULT_IP_PORT] = /^([\d.]+)(?::(\d{1,5}))?$/.exec(textOf(value)) ?? [];
    const ipAddress = ParseOctets(host);
    if (ipAddress && Number(port) >= 1 && Number(port) <= MAX_UINT16) return BipAddress(ipAddress, Number(port));
    return fields.invalid(`${what}: ${quoted(value)} is not an IPv4 address with an optional port, such as 10.20.0.5:47808`);
}

function ParseMask(fields: TaskFields, value: unknown, what: string): Uint8Array {
    const allOnes = '255.255.255.255';
    const given = IsPresent(value) ? value : allOnes;
    return ParseMaskOctets(given) ?? fields.invalid(`${what}: ${quoted(value)} is not a mask such as ${allOnes}`);
}

export function ParseBdtEntries(fields: TaskFields): { address: Uint8Array; mask: Uint8Array }[] {
    const { entries } = fields.given;
    if (!Array.isArray(entries) || entries.length === 0) {
        return fields.invalid('entries: a broadcast distribution table needs at least one entry, usually the BBMD itself');
    }
    if (entries.length > MAX_BDT_ENTRIES) fields.invalid(`entries: at most ${MAX_BDT_ENTRIES} fit one message`);
    return entries.map((entry: unknown, at) => {
        const row: Record<string, unknown> = isRecord(entry) ? entry : {};
        return {
            address: ParseBipAddress(fields, row.address, `entries row ${at + 1} address`),
            mask: ParseMask(fields, row.mask, `entries row ${at + 1} mask`),
        };
    });
}
