/** Major, minor, patch and build number; hosted devices report them as their Firmware_Revision. */
export const layerVersion = [1, 0, 0, 0] as const;

/** The revision of the standard by which the hosted devices answer. */
export const PROTOCOL_REVISION = 22;
