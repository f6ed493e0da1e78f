const VMAC_LENGTH = 6;

export const isValidUuid = (text: string): boolean =>
    /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(text);

export const parseUuidBytes = (uuid: string): Uint8Array => Buffer.from(uuid.replaceAll('-', ''), 'hex');

/** The UUID's last octets, but never the address of nobody or of all. */
export function deriveVmacFromUuid(uuid: Uint8Array): Uint8Array {
    const vmac = Uint8Array.from(uuid.subarray(-VMAC_LENGTH));
    const [first] = vmac;
    if ((first === 0 || first === 0xff) && vmac.every(octet => octet === first)) vmac[VMAC_LENGTH - 1]! ^= 1;
    return vmac;
}
