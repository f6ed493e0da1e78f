/** A serial port of this computer, with what the operating system says about it. */
export interface SerialPortInfo {
    path: string;
    friendlyName?: string;
    manufacturer?: string;
    pnpId?: string;
    vendorId?: string;
    productId?: string;
    serialNumber?: string;
}

const WINDOWS_DEVICE = /^\\\\\.\\/;

export const DisplayPortName = (name: string | null | undefined) => (name ?? '').trim().replace(WINDOWS_DEVICE, '');

/** Equal for two names of one port. */
export const NormalizePortName = (name: string | null | undefined) => DisplayPortName(name).toLowerCase();
