/** Checks of where a request goes. Each answers true, or the message for the user. */
import { BROADCAST_CONNECTION_STRINGS, GLOBAL_BROADCAST_NETWORK } from '../../../Common/RequestEnvelope';
import { IsUnsignedIntegerInRange, MAX_BACNET_OBJECT_INSTANCE, MAX_UINT16, MAX_UINT8 } from '../../../Common/taskParameters';
import { ApplicationSettings, globalSettings } from '../../bridge';
import { GetError, GetLocalizationFromPath } from '../../lang/Localization';

/**
 * A refusal is a non-empty text and therefore truthy, so a verdict has to be compared with true
 * and not just tested.
 */
export type Verdict = true | string;

/**
 * Counted in hex digits, so 20 digits make 10 octets.
 */
const MAX_ADDRESS_DIGITS = 20;
const TEXTS = 'validation.BACnetParameters';

const check = (holds: boolean, key: string): Verdict => holds || GetError(`${TEXTS}.${key}`);
/**
 * The arguments are all evaluated before the call, so each check must cope with input that an
 * earlier one refuses. The order only decides which message is shown.
 */
const firstRefusal = (...verdicts: Verdict[]): Verdict => verdicts.find(verdict => verdict !== true) ?? true;
/**
 * The typeof test keeps out numbers given as text: "12" is refused as an MS/TP address, although
 * it reads as a number in range.
 */
const isNumberUpTo = (value: unknown, max: number) => typeof value === 'number' && IsUnsignedIntegerInRange(value, max);

export function ValidateIpAddress(connectionString: unknown): Verdict {
    const text = String(connectionString ?? '');
    const [address = '', port = '0'] = text.split(':');
    const parts = address.split('.');
    const isOctet = (part: string) => /^(0|[1-9]\d*)$/.test(part) && Number(part) <= MAX_UINT8;
    return firstRefusal(
        check(text !== '', 'ConnectionString.IpAddress.Empty'),
        check(parts.length === 4 && parts.every(isOctet), 'ConnectionString.IpAddress.InvalidIp'),
        check(/^\d+$/.test(port) && Number(port) <= MAX_UINT16, 'ConnectionString.IpAddress.InvalidPort'),
    );
}

export const ValidateMacAddress = (mac: unknown): Verdict =>
    check(isNumberUpTo(mac, MAX_UINT8), 'ConnectionString.MacAddress.InvalidMstpAddress');
/**
 * Any hub address passes here. The entry still has to exist, so that SC counts as a known network
 * type.
 */
export const ValidateHubAddress = (): Verdict => true;

/**
 * Serves both as the list of known network types and as the choice of address check, so a type
 * added here is accepted by ValidateNetworkType at once.
 */
const byNetworkType = new Map<unknown, (connectionString: unknown) => Verdict>([
    ['IP', ValidateIpAddress],
    ['MSTP', ValidateMacAddress],
    ['SC', ValidateHubAddress],
]);

/**
 * For both of these networks ValidateDestinationAddress accepts any address, even an empty one.
 */
export const IsDestinationNetworkBroadcast = (network: unknown): boolean => network === 0 || network === GLOBAL_BROADCAST_NETWORK;
/**
 * With inclusive set to false, both ends drop out and what is left are the networks that need a
 * destination address.
 */
export const IsDestinationRangeValid = (network: unknown, inclusive = true): boolean =>
    isNumberUpTo(network, GLOBAL_BROADCAST_NETWORK) && (inclusive || !IsDestinationNetworkBroadcast(network));

/**
 * Written as a negation so that a limit which is not a number passes here, as comparisons with NaN
 * are false. The range check in limit then refuses it with a message of its own.
 */
export const ValidateDeviceInstanceRange = (high: number, low: number): Verdict =>
    check(!(low > high), 'DeviceInstance.OutOfRange');

/**
 * Checks the order of the pair, but the range of one value only. With a high of 4194304 and a low
 * of 0 the low limit is fine, and only the high limit is refused.
 */
const limit = (name: string, value: number, high: number, low: number) =>
    firstRefusal(
        ValidateDeviceInstanceRange(high, low),
        check(isNumberUpTo(value, MAX_BACNET_OBJECT_INSTANCE), `DeviceInstance.${name}.OutOfRange`),
    );

function BroadcastedMessageWarning(networkType?: string, connectionString?: string, broadcasted = false): string {
    const adapter = globalSettings.networks.interfaces[ApplicationSettings.settings.network.BACnetIP.adapter];
    const addresses = [adapter?.broadcastIpAddress, BROADCAST_CONNECTION_STRINGS.IP.split(':')[0]];
    // An adapter that is not found leaves undefined in the addresses. The Boolean test keeps a
    // missing connection string from matching it.
    const warns = broadcasted || (networkType === 'IP' && Boolean(connectionString) && addresses.includes(connectionString));
    return warns ? GetLocalizationFromPath(`${TEXTS}.ConnectionString.BroadcastedAddress.message`) : '';
}

export const ValidatorBACnetParameters = {
    ValidateNetworkType: (networkType: unknown) => check(byNetworkType.has(networkType), 'NetworkType.InvalidNetworkType'),
    ValidateBroadcast: (broadcast: unknown) => check(typeof broadcast === 'boolean', 'Broadcast.InvalidBroadcast'),
    /** No answer for an unknown network type: refusing that is the first check's work. */
    ValidateConnectionString: (networkType: unknown, connectionString: unknown) =>
        byNetworkType.get(networkType)?.(connectionString),
    ValidateDestinationNetwork: (network: unknown) => check(IsDestinationRangeValid(network), 'DestinationNetwork.OutOfRange'),
    // A broadcast returns before the address is looked at. A network out of range, such as -1,
    // skips the message about an empty address, and the empty text then fails the hex test.
    ValidateDestinationAddress(address: string | null | undefined, network: unknown): Verdict {
        if (IsDestinationNetworkBroadcast(network)) return true;
        const digits = address ?? '';
        return firstRefusal(
            check(digits !== '' || !IsDestinationRangeValid(network, false), 'DestinationAddress.Empty'),
            check(digits.length <= MAX_ADDRESS_DIGITS, 'DestinationAddress.InvalidLength'),
            check(/^[\da-f]+$/i.test(digits), 'DestinationAddress.InvalidString'),
        );
    },
    // The high limit is passed twice, as the value to check and as the upper end of the pair.
    ValidateDeviceInstanceHighLimit: (high: number, low: number) => limit('HighLimit', high, high, low),
    ValidateDeviceInstanceLowLimit: (high: number, low: number) => limit('LowLimit', low, high, low),
    // A warning refuses nothing, so the answer is a list, empty when there is nothing to say, and
    // not a Verdict.
    CheckForWarnings({ networkType, connectionString }: { networkType?: string; connectionString?: string }) {
        const broadcastedMessage = BroadcastedMessageWarning(networkType, connectionString);
        return broadcastedMessage ? [{ broadcastedMessage }] : [];
    },
    BroadcastedMessageWarning,
};
