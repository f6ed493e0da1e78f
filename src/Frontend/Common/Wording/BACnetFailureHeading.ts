/*
 * Builds the one-line heading of a failure, and the short names of device, service and properties
 * that go into it. FormatBACnetErrorHeading joins the parts: the device from the network key or
 * the request, the service from the action, and the outcome from the notice's state or its PDU.
 * Since a notice may lack any field, the helpers give an empty text or a stock word instead of
 * failing.
 */
import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';
import { InvokeIdOf, TextOf } from '../../../Common/Packet';
import type { FailedReplyNotice, RequestData, TimeoutNotice } from '../../../Common/Records/Replies';
import type { NotificationKind } from '../../../Common/Settings';
import { Transform } from '../../../Common/TextTransforms';
import { NetworkKeyDecoder } from '../../bridge';
import { FindBACnetError } from './BACnetErrorParts';
import { RequestNetworkKey } from './BackgroundTimeouts';

/** A failure as it may arrive: of either form, and with any field absent. */
export type FailureNotice = Partial<Omit<FailedReplyNotice, '_synthetic'> & TimeoutNotice>;

export const ToTitleCase = (name: string): string => Transform(name, [{ transform: 'titleCase' }]);

/**
 * A notice without a packet also ends as 'bacnetError', the kind for whatever is neither a
 * timeout, a Reject nor an Abort.
 */
export function KindOfFailure({ _synthetic, payload }: FailureNotice): NotificationKind {
    if (_synthetic === 'timeout') return 'bacnetTimeout';
    if (payload?.BACnetPacket?.RejectPDU) return 'bacnetReject';
    return payload?.BACnetPacket?.AbortPDU ? 'bacnetAbort' : 'bacnetError';
}

/** The connection string without its port; of a hub's address the host. */
const hostOf = (connection: string): string =>
    (URL.canParse(connection) && new URL(connection).hostname) || connection.replace(/:.*/, '');

/** Such as "IP (192.168.2.105) Device: 1200"; a key that names no device stays as it is. */
export function FormatNetworkKeyDisplay(networkKey: string): string {
    const { physicalLayer, connectionString, deviceInstance } = NetworkKeyDecoder.GetNetworkObject(networkKey);
    return connectionString && deviceInstance !== false
        ? `${physicalLayer} (${hostOf(connectionString)}) Device: ${deviceInstance}`
        : networkKey;
}

export function ExtractDeviceIdFromNetworkKey(networkKey: string): string {
    const instance = NetworkKeyDecoder.GetDeviceInstance(networkKey);
    return instance === false ? (/\/\/(\d+)(?:\/|$)/.exec(networkKey)?.[1] ?? '') : String(instance);
}

/**
 * The network key goes first. The request helps out when its first property belongs to a Device
 * object, whose instance is the device's number.
 */
export function ExtractDeviceIdFromPayload(notice: FailureNotice): string {
    const [first] = notice.requestData?.parameters?.properties ?? [];
    const named = first?.objectType === BACNET_OBJECT_TYPE_DEVICE ? String(first.objectInstance ?? '') : '';
    return ExtractDeviceIdFromNetworkKey(RequestNetworkKey(notice)) || named;
}

/** "bacnetClient:SendReadProperty" is "ReadProperty". */
export const SummarizeRequestServiceName = (action: string | undefined): string =>
    !action || action === 'unknown' ? 'Unknown request' : action.replace(/^bacnetClient:(Send)?/, '');

export function SummarizeRequestProperties(requestData: RequestData | undefined): string {
    const elements = requestData?.parameters?.properties ?? [];
    const shown = elements
        .slice(0, 2)
        .map(
            ({ objectType, objectInstance, propertyIdentifier: property }) =>
                `${objectType ?? '?'}:${objectInstance ?? '?'}${property == null ? '' : `.${property}`}`,
        )
        .join(', ');
    // No elements give the empty text, one gives "(1:3.85)". From two on the count goes in front,
    // and from three on an ellipsis shows that some are left out.
    if (elements.length < 2) return shown && `(${shown})`;
    return `(${elements.length} properties: ${shown}${elements.length > 2 ? ', …' : ''})`;
}

/**
 * A timeout has no packet, so its ID stands on the notice. `??` lets an ID of 0 through.
 */
const InvokeIdOfFailure = (notice: FailureNotice) => notice._timeoutInvokeId ?? InvokeIdOf(notice.payload?.BACnetPacket);

/**
 * 'unanswered' has no word of its own, so outcomeOf goes on and calls it a timeout.
 */
const OBSTACLES = { unanswered: undefined, undelivered: 'Not delivered', noTurn: 'Not sent' };

/** In a word, why nobody could answer the request; nothing where the device kept silent. */
export const ObstacleOf = ({ outcome }: FailureNotice): string | undefined => outcome && OBSTACLES[outcome];

/** What happened, and what follows the request in the heading. */
function outcomeOf(notice: FailureNotice): [string, string] {
    const { _synthetic, _timeoutAgeSeconds: age, payload } = notice;
    const obstacle = ObstacleOf(notice);
    // Must come before the timeout check: an undelivered request is marked as a timeout too, and
    // would otherwise read "Timeout (1.0s)".
    if (obstacle) return [obstacle, ''];
    if (_synthetic === 'timeout') return ['Timeout', typeof age === 'number' ? ` (${age.toFixed(1)}s)` : ''];
    const { RejectPDU, AbortPDU, ErrorPDU } = payload?.BACnetPacket ?? {};
    if (RejectPDU) return ['Reject', ` - ${ToTitleCase(RejectPDU._rejectReason ?? 'unknownRejectReason')}`];
    if (AbortPDU) return ['Abort', ` - ${AbortPDU._abortReason || 'unknownAbortReason'}`];
    // The heading still needs a word when no PDU is known; an empty notice reads "BACnet Error -
    // Unknown request".
    if (!ErrorPDU) return ['BACnet Error', ''];
    const { error } = FindBACnetError(ErrorPDU);
    return [
        'Error',
        ` - ${ToTitleCase(TextOf(error, 'ErrorClass') ?? 'UnknownClass')}/${ToTitleCase(TextOf(error, 'ErrorCode') ?? 'UnknownCode')}`,
    ];
}

export function FormatBACnetErrorHeading(notice: FailureNotice): string {
    const device = ExtractDeviceIdFromPayload(notice);
    const summary = SummarizeRequestProperties(notice.requestData);
    const invokeId = InvokeIdOfFailure(notice);
    const [kind, reason] = outcomeOf(notice);
    // Missing parts are empty strings and vanish in the join, so each part brings its own spaces
    // and dashes.
    return [
        device && `Device: ${device} - `,
        `${kind} - ${SummarizeRequestServiceName(notice.requestData?.action)}`,
        summary && ` ${summary}`,
        invokeId === undefined ? '' : ` [InvokeID: ${invokeId}]`,
        reason,
    ].join('');
}
