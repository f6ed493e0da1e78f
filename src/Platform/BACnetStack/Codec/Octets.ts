/** Whether both hold the same octets, or both are missing. */
export function isSame(one: Uint8Array | undefined, other: Uint8Array | undefined): boolean {
    return one === other || (one !== undefined && other !== undefined && Buffer.compare(one, other) === 0);
}
