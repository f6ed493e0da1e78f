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

export function BroadcastAddressOf(address: string, netmask: string): string {
    const mask = netmask.split('.');
    return address
        .split('.')
        .map((octet, index) => Number(octet) | (~Number(mask[index]) & 255))
        .join('.');
}
