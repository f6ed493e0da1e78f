import { GetActionClassification } from '../../../Common/ActionClassification';
import { ErrorOf, TextOf } from '../../../Common/Packet';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { BACnetErrorNotice } from '../../../Common/Records/Replies';
import { IsBackgroundOrigin } from '../../../Common/Tasks';
import { useChannel } from '../../../PageCommon/useChannel';
import { IsReadInTurn } from '../../BACnetActions/ReadsInTurn';
import { BuildSourceLabel } from '../../BACnetResponse/IAm';
import { ApplicationSettings, EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { emitter } from '../../Common/EventBus';
import { IsRefusedEnlarging } from '../../Common/Commands/Enlarging';
import { ActivityLogFilterFor } from '../../Common/Logs/ActivityLogFilter';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { EstimatePayloadBytes } from '../../Common/Values/MemoryEstimates';
import { IsOneOfMany, IsRenewal, RequestNetworkKey, RequestOrigin } from '../../Common/Wording/BackgroundTimeouts';
import {
    ExplainFailure,
    FormatBACnetErrorDescription,
    FormatBACnetErrorMarkdown,
} from '../../Common/Wording/BACnetFailureDetails';
import {
    ExtractDeviceIdFromPayload,
    FormatBACnetErrorHeading,
    KindOfFailure,
    ObstacleOf,
    type FailureNotice,
} from '../../Common/Wording/BACnetFailureHeading';
import { FAILURE_KINDS } from '../../stores/FailureKinds';
import { NoteUnanswered } from '../../stores/MuteDevices';
import { NotificationsInstance } from '../../stores/Notifications';
import { IsSilenced } from '../../stores/NotificationSilencer';
import { RunOf } from '../../stores/Queue';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';
import { memoryCounters } from './useMemoryDiagnostics';
import { KeyOfAsked, NoteTimeoutTold, WithReason, type useSilenceNotices } from './useSilenceNotices';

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

/** A command that was sent to an address names no device: the tree may know who is there. */
function headingOf(notice: FailureNotice): string {
    const heading = FormatBACnetErrorHeading(notice);
    const asked = !ExtractDeviceIdFromPayload(notice) && KeyOfAsked(RequestNetworkKey(notice));
    if (!asked || !NetworkKeyDecoder.IsValid(asked)) return heading;
    const instance = NetworkKeyDecoder.GetDeviceInstance(asked);
    return `${instance === false ? BuildSourceLabel(asked) : `Device: ${instance}`} - ${heading}`;
}

/** Refusals that come by the hundred are counted in one notice of each kind. */
function kindOfMany(notice: FailureNotice): string | false {
    return IsRenewal(notice) ? 'refused-renewal' : IsOneOfMany(notice) && 'refused';
}

/** A refused poll is refused again every few seconds, a renewal every minute, and a scan by the hundred: none may fill the list. */
function nameOf(notice: FailureNotice, isPoll: boolean, kind: string | false): string | false {
    const networkKey = RequestNetworkKey(notice);
    if (isPoll) return `${RequestOrigin(notice)}-failure:${networkKey}`;
    const { ErrorPDU, AbortPDU, RejectPDU } = notice.payload?.BACnetPacket ?? {};
    const code = ErrorPDU ? TextOf(ErrorOf(notice.payload?.BACnetPacket), 'ErrorCode') : AbortPDU?._abortReason;
    return kind && `${kind}:${DeviceNetworkKey(networkKey)}:${code ?? RejectPDU?._rejectReason}`;
}

/** What a device is asked because it has announced itself. */
const isUnasked = (notice: FailureNotice): boolean =>
    notice.requestData?.parameters?._meta?.discoveryPhase === 'i-am-bootstrap' || RequestOrigin(notice) === 'decode-follow-up';

interface FailureSources {
    /** What the property pane shows; empty while it is covered. */
    shownKey: () => string;
    /** True: the monitor list can do without it. */
    takePollFailure(notice: BACnetErrorNotice): boolean;
    takeSilence: ReturnType<typeof useSilenceNotices>['TakeFailure'];
}

/** Files every failed request as a notification, unless the user has silenced its kind or the monitor list can do without it. */
export function useFailureNotices({ shownKey, takePollFailure, takeSilence }: FailureSources): void {
    let drawerOpenedForRun: string | undefined;

    /** A read for the property pane, which nobody else waits for. Its user is elsewhere by now, where the drawer would be in his way. */
    function isOfPageLeft(notice: FailureNotice): boolean {
        const { action = '', parameters } = notice.requestData ?? {};
        const isForPane = GetActionClassification(action).kind === 'confirmed-read' && !parameters?._meta?.requestId;
        const key = RequestNetworkKey(notice);
        return isForPane && ![key, DeviceNetworkKey(key)].includes(shownKey());
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ id, error }) => {
        const notice: FailureNotice = typeof error === 'string' ? {} : (error ?? {});
        if (typeof error === 'object' && (IsRefusedEnlarging(error) || IsReadInTurn(error.requestData.parameters))) return;
        const origin = RequestOrigin(notice);
        const isPoll = IsBackgroundOrigin(origin);
        const asked = KeyOfAsked(RequestNetworkKey(notice));
        if (notice.outcome === 'unanswered') NoteUnanswered(asked);
        if (origin === 'monitor' && typeof error === 'object' && takePollFailure(error)) return;
        const subType = KindOfFailure(notice);
        const rawJson = JSON.stringify(notice, null, 2);
        memoryCounters.bacnetErrorNotificationCount++;
        memoryCounters.bacnetErrorRawJsonBytes += EstimatePayloadBytes(rawJson);
        if (IsSilenced(subType)) return;
        const type = FAILURE_KINDS[subType].severity;
        const details = () => ({
            ...{ type, subType, isDismissable: true },
            ...(typeof error === 'string' ? {} : detailsOf(notice, rawJson)),
        });
        if (takeSilence(notice, subType, details)) return;

        const kind = kindOfMany(notice);
        const name = nameOf(notice, isPoll, kind) || id || `bacnet-error-${Date.now()}-${Math.round(Math.random() * 100_000)}`;
        const count = kind ? (NotificationsInstance.list.get(name)?.count ?? 0) + 1 : undefined;
        const times = count && count > 1 ? ` (${count} times)` : '';
        const heading = typeof error === 'string' ? error : headingOf(notice) + times;
        NotificationsInstance.push(name, {
            ...WithReason(asked, details()),
            badge: ObstacleOf(notice),
            heading,
            message: heading,
            count,
        });
        if (subType === 'bacnetTimeout') NoteTimeoutTold(notice, name);
        if (isPoll || IsRenewal(notice) || isUnasked(notice) || IsRequestOnShow(notice.requestData?.parameters)) return;

        // A scan's failures come for minutes: a drawer that each of them opened could not be closed.
        const run = RunOf(notice.requestData);
        if (!run && isOfPageLeft(notice)) return;
        if (ApplicationSettings.settings.showNotificationWindowOnError === false || (run && run === drawerOpenedForRun)) return;
        drawerOpenedForRun = run ?? drawerOpenedForRun;
        // The drawer's filter "error" would hide a warning.
        emitter.emit('notifications:openDrawer', { filterType: type === 'error' ? 'error' : 'all', highlightName: name });
    });
}
