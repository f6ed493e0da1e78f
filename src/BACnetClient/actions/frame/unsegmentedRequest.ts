import {
    NETWORK_KEY_DELIMITER,
    NETWORK_TYPE_MSTP,
    NETWORK_TYPE_MSTP_ENUMERATION,
    networkKeyDecoder,
} from '../../../Common/NetworkKey';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { ActionContext } from '../../contracts';

/** We send no segmented request, so each must fit one APDU of the link and of the device. */

export const CONFIRMED_REQUEST_HEADER_BYTES = 4;
export const MAX_APDU_IP = 1476;
export const MAX_APDU_MSTP = 480;
/** Clause 20.1.2.5: no device may declare less. */
const MIN_APDU = 50;
const PROPERTY_MAX_APDU_LENGTH_ACCEPTED = PROPERTY.MAX_APDU_LENGTH_ACCEPTED;

type Cache = Pick<ActionContext, 'networkCatch'>;

export function MaxUnsegmentedRequestBytes(networkType: unknown, deviceMaxApdu?: unknown): number {
    const isMstp = networkType === NETWORK_TYPE_MSTP_ENUMERATION || String(networkType).toUpperCase() === NETWORK_TYPE_MSTP;
    const ofNetwork = isMstp ? MAX_APDU_MSTP : MAX_APDU_IP;
    const ofDevice = Number(deviceMaxApdu);
    return Number.isInteger(ofDevice) && ofDevice >= MIN_APDU ? Math.min(ofDevice, ofNetwork) : ofNetwork;
}

/** What the device that a key names has told of itself; undefined when it hasn't, or when the key names none. */
export function KnownDeviceProperty(networkKey: string, propertyIdentifier: number, { networkCatch }: Cache): unknown {
    const deviceKey =
        networkKeyDecoder.GetDeviceInstance(networkKey) !== false && networkKeyDecoder.GetDeviceNetworkKey(networkKey);
    return deviceKey ? networkCatch.get(deviceKey, propertyIdentifier) : undefined;
}

export function MaxRequestBytesFor(networkKey: string, context: Cache): number {
    const [, networkType] = networkKey.split(NETWORK_KEY_DELIMITER);
    return MaxUnsegmentedRequestBytes(networkType, KnownDeviceProperty(networkKey, PROPERTY_MAX_APDU_LENGTH_ACCEPTED, context));
}

/** Null when an APDU of that many octets, header included, fits. */
export function OversizedRequestReason(networkKey: string, apduBytes: number, what: string, context: Cache): string | null {
    const maximum = MaxRequestBytesFor(networkKey, context);
    if (apduBytes <= maximum) return null;
    return (
        `${what} would be ${apduBytes} octets, more than the ${maximum} the device takes in one message. ` +
        "The Brindor can't send a segmented request yet, so make it smaller."
    );
}
