export const LIMITED_BROADCAST_ADDRESS = '255.255.255.255';

/** The octets of four decimal numbers with dots between them, none left out and no blanks around; else none. */
export function Ipv4Octets(text: string | null | undefined): number[] | undefined {
    const octets = text && /^\d{1,3}(\.\d{1,3}){3}$/.test(text) ? text.split('.').map(Number) : undefined;
    return octets?.every(octet => octet <= 255) ? octets : undefined;
}

export function IsMulticast(address: string): boolean {
    const [first = 0] = Ipv4Octets(address) ?? [];
    return first >= 224 && first < 240;
}

/** Ones, then zeros. */
export const IsSubnetMask = (octets: Iterable<number>): boolean =>
    /^1*0*$/.test(Array.from(octets, octet => octet.toString(2).padStart(8, '0')).join(''));

export function SubnetMaskOctets(text: string | null | undefined): number[] | undefined {
    const octets = Ipv4Octets(text);
    return octets && IsSubnetMask(octets) ? octets : undefined;
}

const MASK_OF_TWO_NODES = '255.255.255.254';

/** A subnet of one node or of two has no address for all of them (RFC 3021). */
export const HasBroadcastAddress = (netmask: string): boolean => netmask !== MASK_OF_TWO_NODES && netmask !== '255.255.255.255';

/** Where broadcasts go: of two nodes to the other one, and of a single one to itself. */
export function BroadcastAddressOf(address: string, netmask: string): string {
    const mask = netmask.split('.');
    return address
        .split('.')
        .map((octet, index) => {
            const hostBits = ~Number(mask[index]) & 255;
            return netmask === MASK_OF_TWO_NODES ? Number(octet) ^ hostBits : Number(octet) | hostBits;
        })
        .join('.');
}
