import { watch } from 'vue';
import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';
import { ErrorOf, TextOf, type BACnetJSONPacket } from '../../../Common/Packet';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import { IsBackgroundOrigin, type PropertyElement, type TaskParameters } from '../../../Common/Tasks';
import { useChannel } from '../../../PageCommon/useChannel';
import { BuildSourceLabel } from '../../BACnetResponse/IAm';
import { ApplicationSettings, EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { IsRefusedEnlarging } from '../../Common/Commands/Enlarging';
import { ActivityLogFilterFor } from '../../Common/Logs/ActivityLogFilter';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { EstimatePayloadBytes } from '../../Common/Values/MemoryEstimates';
import {
    AnswersAgainHeading,
    BackgroundTimeoutHeading,
    BackgroundTimeoutName,
    BackgroundTimeoutNotificationName,
    IsOneOfMany,
    IsTrunkTimeout,
    ReplacedHeading,
    RequestNetworkKey,
    RequestOrigin,
} from '../../Common/Wording/BackgroundTimeouts';
import {
    ExplainFailure,
    FormatBACnetErrorDescription,
    FormatBACnetErrorMarkdown,
} from '../../Common/Wording/BACnetFailureDetails';
import {
    ExtractDeviceIdFromPayload,
    FormatBACnetErrorHeading,
    FormatNetworkKeyDisplay,
    KindOfFailure,
    ObstacleOf,
    type FailureNotice,
} from '../../Common/Wording/BACnetFailureHeading';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { FAILURE_KINDS } from '../../stores/FailureKinds';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { NotificationsInstance } from '../../stores/Notifications';
import { IsSilenced } from '../../stores/NotificationSilencer';
import { RunOf } from '../../stores/Queue';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';
import { memoryCounters } from './useMemoryDiagnostics';

function logLinkOf(notice: FailureNotice): NotificationRecord['action'] {
    const filter = ActivityLogFilterFor(notice);
    return filter ? { type: 'activityLog', label: 'View in Activity Log', filter } : undefined;
}

const detailsOf = (notice: FailureNotice, rawJson: string): NotificationRecord => ({
    advice: ExplainFailure(notice),
    fullDescription: FormatBACnetErrorDescription(notice),
    htmlDescription: true,
    fullDescriptionMarkdown: FormatBACnetErrorMarkdown(notice),
    action: logLinkOf(notice),
    rawJson,
    timestamp: notice.timeStamp || notice.requestData?.timeStamp,
});

/** A command that was sent to an address, as an acknowledgement is, names no device: the tree may know who is there. */
function headingOf(notice: FailureNotice): string {
    const heading = FormatBACnetErrorHeading(notice);
    const station = !ExtractDeviceIdFromPayload(notice) && NetworkKeyDecoder.GetRouterNetworkKey(RequestNetworkKey(notice));
    if (!station) return heading;
    const [device, ...others] = deviceTree.Devices().filter(({ _meta }) => _meta.path === `${station}/${_meta.deviceInstance}`);
    return `${device && others.length === 0 ? `Device: ${device._meta.deviceInstance}` : BuildSourceLabel(station)} - ${heading}`;
}

/** A refused poll is refused again every few seconds, and a scan by the hundred: neither may fill the list. */
function nameOf(notice: FailureNotice, isPoll: boolean, isOneOfMany: boolean): string | false {
    const networkKey = RequestNetworkKey(notice);
    if (isPoll) return `${RequestOrigin(notice)}-failure:${networkKey}`;
    const { ErrorPDU, AbortPDU, RejectPDU } = notice.payload?.BACnetPacket ?? {};
    const code = ErrorPDU ? TextOf(ErrorOf(notice.payload?.BACnetPacket), 'ErrorCode') : AbortPDU?._abortReason;
    return isOneOfMany && `refused:${DeviceNetworkKey(networkKey)}:${code ?? RejectPDU?._rejectReason}`;
}

/** What a device is asked because it has announced itself. */
const isUnasked = (notice: FailureNotice): boolean =>
    notice.requestData?.parameters?._meta?.discoveryPhase === 'i-am-bootstrap' || RequestOrigin(notice) === 'decode-follow-up';

/** A device that has replied is no longer said to be silent. Its count stays: it tells of a link that loses frames. */
export function NoteDeviceAnswered({ networkKey, properties = [] }: TaskParameters, { BACnetPacket }: BACnetJSONPacket): void {
    if (NotificationsInstance.length() === 0) return;
    const deviceKey = DeviceNetworkKey(networkKey);
    const name = BackgroundTimeoutName(deviceKey);
    const record = NotificationsInstance.list.get(name);
    if (!record) return;

    // A reply comes from an address. Who lacks the object may be another device, and who lacks the Device object is.
    const lacksObject = TextOf(ErrorOf(BACnetPacket), 'ErrorCode') === 'unknownObject';
    const isOwnObject = ({ objectType, objectInstance }: PropertyElement) =>
        Number(objectType) === BACNET_OBJECT_TYPE_DEVICE &&
        Number(objectInstance) === NetworkKeyDecoder.GetDeviceInstance(deviceKey);
    const isReplaced =
        (lacksObject && properties.length > 0 && properties.every(isOwnObject)) || useDeviceHealthStore().isReplaced(deviceKey);
    if (lacksObject && !isReplaced) return;

    const label = FormatNetworkKeyDisplay(deviceKey);
    const heading = isReplaced ? ReplacedHeading(label) : AnswersAgainHeading(label, record.count ?? 1);
    if (heading === record.heading) return;
    NotificationsInstance.push(name, {
        ...record,
        type: isReplaced ? 'error' : 'info',
        heading,
        message: heading,
        advice: undefined,
    });
}

/** Files every failed request as a notification, unless the user has silenced its kind or the monitor list can do without it. */
export function useFailureNotices(takePollFailure: (notice: BACnetErrorNotice) => boolean): void {
    let drawerOpenedForRun: string | undefined;
    const networkState = useNetworkStateStore();
    const isUnheard = () => networkState.linkTrouble?.kind === 'unheard';

    // One notice says that nobody is heard: it stands for all of these.
    watch(isUnheard, isSo => {
        const names = isSo ? [...NotificationsInstance.list.keys()].filter(IsTrunkTimeout) : [];
        for (const name of names) NotificationsInstance.remove(name);
    });

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ id, error }) => {
        const notice: FailureNotice = typeof error === 'string' ? {} : (error ?? {});
        if (typeof error === 'object' && IsRefusedEnlarging(error)) return;
        const origin = RequestOrigin(notice);
        const isPoll = IsBackgroundOrigin(origin);
        if (origin === 'monitor' && typeof error === 'object' && takePollFailure(error)) return;
        const subType = KindOfFailure(notice);
        const rawJson = JSON.stringify(notice, null, 2);
        memoryCounters.bacnetErrorNotificationCount++;
        memoryCounters.bacnetErrorRawJsonBytes += EstimatePayloadBytes(rawJson);
        if (IsSilenced(subType)) return;
        const type = FAILURE_KINDS[subType].severity;
        const record = { type, subType, isDismissable: true, ...(typeof error === 'string' ? {} : detailsOf(notice, rawJson)) };

        const group = BackgroundTimeoutNotificationName(notice, subType);
        if (group && isUnheard() && IsTrunkTimeout(group)) return;
        if (group) {
            // The count lives in the notification: it starts again when the user has dismissed that.
            const count = (NotificationsInstance.list.get(group)?.count ?? 0) + 1;
            const heading = BackgroundTimeoutHeading(FormatNetworkKeyDisplay(RequestNetworkKey(notice)), count, group);
            return NotificationsInstance.push(group, { ...record, heading, message: heading, count });
        }

        const isOneOfMany = IsOneOfMany(notice);
        const name =
            nameOf(notice, isPoll, isOneOfMany) || id || `bacnet-error-${Date.now()}-${Math.round(Math.random() * 100_000)}`;
        const count = isOneOfMany ? (NotificationsInstance.list.get(name)?.count ?? 0) + 1 : undefined;
        const times = count && count > 1 ? ` (${count} times)` : '';
        const heading = typeof error === 'string' ? error : headingOf(notice) + times;
        NotificationsInstance.push(name, { ...record, badge: ObstacleOf(notice), heading, message: heading, count });
        if (isPoll || isUnasked(notice) || IsRequestOnShow(notice.requestData?.parameters)) return;

        // A scan's failures come for minutes: a drawer that each of them opened could not be closed.
        const run = RunOf(notice.requestData);
        if (ApplicationSettings.settings.showNotificationWindowOnError === false || (run && run === drawerOpenedForRun)) return;
        drawerOpenedForRun = run ?? drawerOpenedForRun;
        // The drawer's filter "error" would hide a warning.
        emitter.emit('notifications:openDrawer', { filterType: type === 'error' ? 'error' : 'all', highlightName: name });
    });
}
