/** Bits per second. */
export const BAUD_RATES: readonly number[] = [9600, 19200, 38400, 57600, 76800, 115200];
/** From here on stations only answer; 255 is the broadcast address. */
export const LAST_MANAGER_ADDRESS = 127;

export const LEFT_OUT = 'This station has lost its turn on the trunk, and waits to be let in again.';
export const UNHEARD = 'No other station is heard. Check the cable, and that the others are switched on.';

/** A station above the highest address that the others look for is never let in. */
export const NO_TOKEN =
    "No station passes us the token, so nothing can be asked. Try a lower MAC address: controllers don't look for others above their own Max Manager.";

/** Said by the diagnostics page, and by the client at a connect that ends so. */
export const RX_NO_TOKEN = {
    title: 'Traffic seen but token not owned',
    message: 'This station sees bus traffic but has not taken token ownership yet.',
    action: 'Wait for token rotation; if persistent, check local MAC address and Max Manager settings.',
} as const;
