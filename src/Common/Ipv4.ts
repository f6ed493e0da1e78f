export const LIMITED_BROADCAST_ADDRESS = '255.255.255.255';

/** The octets of four decimal numbers with dots between them, none left out and no blanks around; else none. */
export function Ipv4Octets(text: string | null | undefined): number[] | undefined {
    const octets = text && /^\d{1,3}(\.\d{1,3}){3}$/.test(text) ? text.split('.').map(Number) : undefined;
    return octets?.every(octet => octet <= 255) ? octets : undefined;
}
