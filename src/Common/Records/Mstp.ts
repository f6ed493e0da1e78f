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

/** Who keeps stations of the trunk from being found, by the list in the line's status. Said in both places, too. */
export const STATION_TROUBLES = {
    shared: {
        title: 'Two stations with one MAC address',
        message: 'More than one station seems to answer at the MAC address {shared}.',
        action: 'Give each controller a MAC address of its own. If each has one, check the wiring at this controller.',
    },
    keepingToken: {
        title: 'A controller keeps the token',
        message:
            'Again and again the trunk falls silent after the turn of the MAC address {keepingToken}, so that others never get theirs.',
        action: 'Restart this controller, and check its wiring and its supply. If it does so again, disconnect it: then the others answer.',
    },
} as const;

/** Puts the addresses in the place of their list's name. */
export const NameStations = (message: string, lists: Partial<Record<keyof typeof STATION_TROUBLES, string>>) =>
    message.replace(/\{(\w+)\}/, (_, name: keyof typeof STATION_TROUBLES) => lists[name] ?? '');
