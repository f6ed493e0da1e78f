import { RENEW_REFERENCE } from '../../../Common/Records/CovSubscriptions';
import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import { IsBackgroundOrigin, type TaskOrigin, type TaskParameters } from '../../../Common/Tasks';
import { DeviceNetworkKey } from '../Values/KeyParts';
import { Plural } from './Words';

/** Requests that repeat by themselves fail again and again: their failures share one notification for each device. */

type Notice = Partial<BACnetErrorNotice>;

export const REMOTE_FOLLOW_SOURCE_ORIGIN = 'remoteFollowSource';
const ONE_OF_MANY_ORIGINS: (TaskOrigin | undefined)[] = ['decode-follow-up', 'deviceHealthPoller-refresh'];
const BACKGROUND_FAILURE_PREFIX = 'background-failure:';
const BACKGROUND_TIMEOUT_PREFIX = 'background-timeout:';
const RENEWAL_TIMEOUT_PREFIX = 'renewal-timeout:';

const SILENCE_PREFIXES = [BACKGROUND_TIMEOUT_PREFIX, RENEWAL_TIMEOUT_PREFIX];

/** Of the notifications that say that a device is silent: of its background reads, and of the renewals. */
export const SilenceNames = (deviceKey: string): string[] => SILENCE_PREFIXES.map(prefix => prefix + deviceKey);

/** The device that such a notification speaks of; undefined for any other. */
export function SilentDeviceOf(name: string): string | undefined {
    const prefix = SILENCE_PREFIXES.find(each => name.startsWith(each));
    return prefix && name.slice(prefix.length);
}

export const RequestOrigin = ({ requestData }: Notice): TaskOrigin | undefined => requestData?.parameters?._meta?.origin;

export const RequestNetworkKey = ({ requestData, networkKey }: Notice): string =>
    requestData?.parameters?.networkKey || networkKey || '';

/** Of reads that come by the dozen, or that nobody has asked for: those of a scan, of a refresh and after an I-Am. */
export function IsOneOfMany(notice: Notice): boolean {
    const { discoveryRunId } = notice.requestData?.parameters?._meta ?? {};
    return Boolean(discoveryRunId) || ONE_OF_MANY_ORIGINS.includes(RequestOrigin(notice));
}

/** Of a COV subscription. It is asked for again until the device agrees, and whether or not the tree holds that. */
export const IsRenewal = ({ requestData }: Notice): boolean => requestData?.parameters?._meta?.reference === RENEW_REFERENCE;

/** Null when the failure gets a notification of its own. */
export function BackgroundTimeoutNotificationName(
    notice: Notice,
    subType: string,
    deviceKey = DeviceNetworkKey(RequestNetworkKey(notice)),
): string | null {
    const origin = RequestOrigin(notice);
    // What has not been sent says nothing of the device.
    if (deviceKey === '' || (notice._synthetic && notice.outcome === 'noTurn')) return null;
    if (subType === 'bacnetTimeout' && IsRenewal(notice)) return RENEWAL_TIMEOUT_PREFIX + deviceKey;
    if (subType === 'bacnetTimeout')
        return IsBackgroundOrigin(origin) || IsOneOfMany(notice) ? BACKGROUND_TIMEOUT_PREFIX + deviceKey : null;
    return origin === REMOTE_FOLLOW_SOURCE_ORIGIN ? BACKGROUND_FAILURE_PREFIX + deviceKey : null;
}

/** Whether it blames a device of an MS/TP trunk for its silence. */
export const IsTrunkTimeout = (name: string): boolean => SilentDeviceOf(name)?.startsWith('/MSTP/') ?? false;

const renewals = (count: number) => Plural(count, 'renewal');
const backgroundReads = (count: number) => Plural(count, 'background read');

export function BackgroundTimeoutHeading(deviceLabel: string, count: number, name = ''): string {
    const device = deviceLabel || 'A device';
    if (name.startsWith(RENEWAL_TIMEOUT_PREFIX))
        return `${device} isn't answering: ${renewals(count)} of a COV subscription timed out (see COV Subscriptions)`;
    return name.startsWith(BACKGROUND_FAILURE_PREFIX)
        ? `${device} refused ${Plural(count, 'read')} of an object a virtual object follows (Settings, Virtual devices shows why)`
        : `${device} isn't answering: ${backgroundReads(count)} timed out (scan, Monitor List, health polls, auto-refresh or followed objects)`;
}

/** Without a count it hasn't been silent: another device had its address. */
export function AnswersAgainHeading(deviceLabel: string, name: string, count?: number): string {
    const timedOut = name.startsWith(RENEWAL_TIMEOUT_PREFIX) ? renewals : backgroundReads;
    return `${deviceLabel} answers again${count ? `, after ${timedOut(count)} timed out` : ''}`;
}

/** The commands window gives its requests a timeout of their own. A change that was accepted needs no second try. */
export const LateAdvice = (isAccepted: boolean, { _meta }: Partial<TaskParameters> = {}): string =>
    `${isAccepted ? 'The device has accepted it' : 'An answer came'}, but after the timeout. Set a longer ${_meta?.timeoutMs ? 'Timeout (ms) on the page of the request' : 'APDU Timeout (Settings, General)'}.`;

export const ReplacedHeading = (deviceLabel: string): string =>
    `${deviceLabel} isn't answering: another device replies at its address`;
export const REPLACED_ADVICE =
    'What is read or written under its name goes to that device. Choose Clear Network Tree and scan again. ' +
    'If both are found again, they share one address: give each its own.';

/** A cleared tree has forgotten the device's old address. What the notice `name` tells of still asks there. */
export function MovedAdvice(name: string, device: number | false, place: string, isInTree: boolean): string {
    const anew = name.startsWith(RENEWAL_TIMEOUT_PREFIX)
        ? 'subscribe to its objects anew and forget the old subscriptions'
        : 'remove its objects from the Monitor List and add them anew';
    const steps = isInTree ? `choose Clear Network Tree and scan again. After that, ${anew}` : anew;
    return `Device ${device} is heard at ${place}. If it has moved there, ${steps}.`;
}

export const MissingHeading = (count: number): string => `No longer answering: ${Plural(count, 'device')} of the tree`;
export const IN_ANOTHER_BUILDING = 'If you have come to another building, choose Clear Network Tree and scan again.';
