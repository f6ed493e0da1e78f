import { RENEW_REFERENCE } from '../../../Common/Records/CovSubscriptions';
import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import { IsBackgroundOrigin, type TaskOrigin } from '../../../Common/Tasks';
import { DeviceNetworkKey } from '../Values/KeyParts';
import { Plural } from './Words';

/** Requests that repeat by themselves fail again and again: their failures share one notification for each device. */

type Notice = Partial<BACnetErrorNotice>;

export const REMOTE_FOLLOW_SOURCE_ORIGIN = 'remoteFollowSource';
const ONE_OF_MANY_ORIGINS: (TaskOrigin | undefined)[] = ['decode-follow-up', 'deviceHealthPoller-refresh'];
const BACKGROUND_FAILURE_PREFIX = 'background-failure:';
const BACKGROUND_TIMEOUT_PREFIX = 'background-timeout:';
const RENEWAL_TIMEOUT_PREFIX = 'renewal-timeout:';

export const BackgroundTimeoutName = (deviceKey: string): string => BACKGROUND_TIMEOUT_PREFIX + deviceKey;

export const RequestOrigin = ({ requestData }: Notice): TaskOrigin | undefined => requestData?.parameters?._meta?.origin;

export const RequestNetworkKey = ({ requestData, networkKey }: Notice): string =>
    requestData?.parameters?.networkKey || networkKey || '';

/** Of reads that come by the dozen, or that nobody has asked for: those of a scan, of a refresh and after an I-Am. */
export function IsOneOfMany(notice: Notice): boolean {
    const { discoveryRunId } = notice.requestData?.parameters?._meta ?? {};
    return Boolean(discoveryRunId) || ONE_OF_MANY_ORIGINS.includes(RequestOrigin(notice));
}

/** Null when the failure gets a notification of its own. */
export function BackgroundTimeoutNotificationName(notice: Notice, subType: string): string | null {
    const origin = RequestOrigin(notice);
    const deviceKey = DeviceNetworkKey(RequestNetworkKey(notice));
    // What has not been sent says nothing of the device.
    if (deviceKey === '' || (notice._synthetic && notice.outcome === 'noTurn')) return null;
    const isRenewal = notice.requestData?.parameters?._meta?.reference === RENEW_REFERENCE;
    if (subType === 'bacnetTimeout' && isRenewal) return RENEWAL_TIMEOUT_PREFIX + deviceKey;
    if (subType === 'bacnetTimeout')
        return IsBackgroundOrigin(origin) || IsOneOfMany(notice) ? BackgroundTimeoutName(deviceKey) : null;
    return origin === REMOTE_FOLLOW_SOURCE_ORIGIN ? BACKGROUND_FAILURE_PREFIX + deviceKey : null;
}

/** Whether it blames a device of an MS/TP trunk for its silence. */
export const IsTrunkTimeout = (name: string): boolean =>
    [BACKGROUND_TIMEOUT_PREFIX, RENEWAL_TIMEOUT_PREFIX].some(prefix => name.startsWith(`${prefix}/MSTP/`));

export function BackgroundTimeoutHeading(deviceLabel: string, count: number, name = ''): string {
    const device = deviceLabel || 'A device';
    if (name.startsWith(RENEWAL_TIMEOUT_PREFIX))
        return `${device} isn't answering: ${Plural(count, 'renewal')} of a COV subscription timed out (see COV Subscriptions)`;
    return name.startsWith(BACKGROUND_FAILURE_PREFIX)
        ? `${device} refused ${Plural(count, 'read')} of an object a virtual object follows (Settings, Virtual devices shows why)`
        : `${device} isn't answering: ${Plural(count, 'background read')} timed out (scan, Monitor List, health polls, auto-refresh or followed objects)`;
}

export const AnswersAgainHeading = (deviceLabel: string, count: number): string =>
    `${deviceLabel} answers again, after ${Plural(count, 'background read')} timed out`;

export const ReplacedHeading = (deviceLabel: string): string =>
    `${deviceLabel} isn't answering: another device replies at its address`;
