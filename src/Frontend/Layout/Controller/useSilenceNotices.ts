/** What the user reads of devices that don't answer, or whose address another one has: of each one notice, however often it was asked. */
import { watch } from 'vue';
import { BACNET_OBJECT_TYPE_DEVICE } from '../../../Common/NetworkKey';
import { ErrorOf, InvokeIdOf, TextOf, type BACnetJSONPacket } from '../../../Common/Packet';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import type { RequestData } from '../../../Common/Records/Replies';
import { IsBackgroundOrigin, type PropertyElement, type TaskParameters } from '../../../Common/Tasks';
import { POLL_ORIGIN } from '../../BACnetActions/DeviceHealthPoller';
import { BuildSourceLabel, ReviewDuplicates } from '../../BACnetResponse/IAm';
import { NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import * as Wording from '../../Common/Wording/BackgroundTimeouts';
import { AdviseOnSilence, MUTE_ADVICE, ReplaceAdvice } from '../../Common/Wording/BACnetFailureDetails';
import { FormatNetworkKeyDisplay, type FailureNotice } from '../../Common/Wording/BACnetFailureHeading';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { IsFromBefore } from '../../stores/FromBefore';
import { IsMute, NoteAnswered } from '../../stores/MuteDevices';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { NotificationsInstance } from '../../stores/Notifications';
import { HeardElsewhere } from './HeardElsewhere';
import { useMissingDevices } from './useMissingDevices';

/**
 * The key of the device that a request went to. One that was sent to an address, as an acknowledgement or a renewal is, names none:
 * the tree may know who is there. Else it is the key of the address.
 */
export function KeyOfAsked(networkKey: string): string {
    const station = NetworkKeyDecoder.GetRouterNetworkKey(networkKey);
    if (!station || NetworkKeyDecoder.GetDeviceInstance(networkKey) !== false) return DeviceNetworkKey(networkKey);
    const known = deviceTree.AtStationOf(station).filter(({ _meta }) => _meta.path === `${station}/${_meta.deviceInstance}`);
    const present = known.filter(device => !IsFromBefore(device) && !useDeviceHealthStore().isReplaced(device._meta.path));
    const [device, ...others] = present.length > 0 ? present : known;
    return device && others.length === 0 ? device._meta.path : station;
}

const labelOf = (key: string): string =>
    (NetworkKeyDecoder.GetNetworkKeyType(key) === 'router' ? BuildSourceLabel : FormatNetworkKeyDisplay)(key);

const lacksObject = (packet: Partial<BACnetJSONPacket> | undefined): boolean =>
    TextOf(ErrorOf(packet?.BACnetPacket), 'ErrorCode') === 'unknownObject';

/** A reply comes from an address. Who lacks the object may be another device, and who lacks the Device object is. */
function isFromAnother(
    deviceKey: string,
    { properties = [] }: Partial<TaskParameters> = {},
    packet?: Partial<BACnetJSONPacket>,
): boolean {
    const isOwnObject = ({ objectType, objectInstance }: PropertyElement) =>
        Number(objectType) === BACNET_OBJECT_TYPE_DEVICE &&
        Number(objectInstance) === NetworkKeyDecoder.GetDeviceInstance(deviceKey);
    const lacksItself = lacksObject(packet) && properties.length > 0 && properties.every(isOwnObject);
    return lacksItself || useDeviceHealthStore().isReplaced(deviceKey);
}

/** The last request that each notice of a timeout tells of, with the name of that notice: its answer may still come. */
const unanswered = new Map<string, string>();

const identityOf = ({ parameters, timeStamp }: RequestData, invokeId: number | undefined): string =>
    [parameters?.networkKey, invokeId, timeStamp].join(' ');

/** `name` is that of the notice that tells of it. */
export function NoteTimeoutTold({ requestData = {}, _timeoutInvokeId }: FailureNotice, name: string): void {
    for (const [request, told] of unanswered)
        if (told === name || !NotificationsInstance.list.has(told)) unanswered.delete(request);
    unanswered.set(identityOf(requestData, _timeoutInvokeId), name);
}

function push(name: string, heading: string, record: NotificationRecord): void {
    if (NotificationsInstance.list.get(name)?.heading === heading) return;
    NotificationsInstance.push(name, { ...record, heading, message: heading, isOfTree: true });
}

function remove(names: readonly string[]): void {
    for (const name of names) if (NotificationsInstance.list.has(name)) NotificationsInstance.remove(name);
}

/** What is known of its silence, in the notice of a single request too. */
export const WithReason = (deviceKey: string, record: NotificationRecord): NotificationRecord =>
    AdviseOnSilence(record, deviceKey, IsMute(deviceKey) ? MUTE_ADVICE : undefined);

function withAdvice(name: string, deviceKey: string, record: NotificationRecord): NotificationRecord {
    const place = HeardElsewhere(deviceKey);
    if (!place) return WithReason(deviceKey, record);
    const device = NetworkKeyDecoder.GetDeviceInstance(deviceKey);
    const isInTree = deviceTree.GetDevice(deviceKey) !== undefined;
    return AdviseOnSilence(record, deviceKey, Wording.MovedAdvice(name, device, BuildSourceLabel(place), isInTree));
}

/** The devices that are silent may have been heard elsewhere since, or are so no longer. */
function reviewAdvice(): void {
    for (const [name, record] of NotificationsInstance.list) {
        const deviceKey = Wording.SilentDeviceOf(name);
        const advised = deviceKey ? withAdvice(name, deviceKey, record) : record;
        if (advised !== record) NotificationsInstance.push(name, advised);
    }
}

/** The Monitor List, renewals and virtual objects ask for their devices whether or not the tree holds them. */
const isForTree = (notice: FailureNotice): boolean =>
    Wording.IsOneOfMany(notice) || [POLL_ORIGIN, 'auto-refresh'].includes(Wording.RequestOrigin(notice) ?? '');

/** That notice takes the place of those that say that the device is silent. */
function tellOfAnother(deviceKey: string, record: NotificationRecord): void {
    const [name, ...others] = Wording.SilenceNames(deviceKey) as [string, string];
    const { count } = NotificationsInstance.list.get(name) ?? {};
    remove(others);
    push(name, Wording.ReplacedHeading(labelOf(deviceKey)), {
        ...ReplaceAdvice(record, Wording.REPLACED_ADVICE),
        type: 'error',
        count,
    });
}

/** The answer to a request of which a notice says that none came. */
function tellOfLate(answered: RequestData, packet: BACnetJSONPacket): void {
    const identity = identityOf(answered, InvokeIdOf(packet.BACnetPacket));
    const name = unanswered.get(identity) ?? '';
    unanswered.delete(identity);
    const record = NotificationsInstance.list.get(name);
    const isAccepted = packet.BACnetPacket.SimpleAckPDU !== undefined;
    if (record) NotificationsInstance.push(name, ReplaceAdvice(record, Wording.LateAdvice(isAccepted, answered.parameters)));
}

/** A device that has replied is no longer said to be silent. Its count stays: it tells of a link that loses frames. */
export function NoteDeviceAnswered(answered: RequestData, packet: BACnetJSONPacket): void {
    const { parameters: request } = answered;
    if (!request) return;
    const deviceKey = KeyOfAsked(request.networkKey);
    NoteAnswered(deviceKey);
    if (NotificationsInstance.length() === 0) return;
    const station = NetworkKeyDecoder.GetRouterNetworkKey(deviceKey) || '';
    const isAnother = isFromAnother(deviceKey, request, packet);
    if (!isAnother && lacksObject(packet)) return;
    for (const name of [deviceKey, station].flatMap(Wording.SilenceNames)) {
        const record = NotificationsInstance.list.get(name);
        if (!record) continue;
        if (isAnother) tellOfAnother(deviceKey, record);
        else
            push(name, Wording.AnswersAgainHeading(labelOf(deviceKey), name, record.count), {
                ...ReplaceAdvice(record),
                type: 'info',
            });
    }
    if (!isAnother) tellOfLate(answered, packet);
}

/** `isOfOneDevice` tells whether the user has asked for that device alone, and waits for what comes of it. */
export function useSilenceNotices(isOfOneDevice: (request: RequestData | undefined) => boolean) {
    const networkState = useNetworkStateStore();
    let clearedAt = -Infinity;
    useMissingDevices();
    watch(deviceTree.revision, reviewAdvice);

    // One notice says that nobody is heard: it stands for all of these.
    watch(
        () => networkState.linkTrouble?.kind === 'unheard',
        isUnheard => {
            if (!isUnheard) return;
            deviceTree.missing.clear();
            remove([...NotificationsInstance.list.keys()].filter(Wording.IsTrunkTimeout));
        },
    );

    return {
        /** What is still asked for the cleared tree says nothing of the next one. */
        ForgetTree(): void {
            clearedAt = performance.now();
            NotificationsInstance.ForgetTree();
        },
        /** True: the failure has been told of, as far as there is anything to tell. */
        TakeFailure(notice: FailureNotice, subType: string, details: () => NotificationRecord): boolean {
            const { payload, requestData } = notice;
            const deviceKey = KeyOfAsked(Wording.RequestNetworkKey(notice));
            const group = Wording.BackgroundTimeoutNotificationName(notice, subType, deviceKey);
            const isSilent = group !== null && subType === 'bacnetTimeout';
            // The link's own notice stands for it.
            if (isSilent && networkState.linkTrouble) return true;

            const sentAt = performance.now() - Number(notice._timeoutAgeSeconds) * 1000;
            if (isSilent && isForTree(notice) && sentAt < clearedAt) return true;

            const isInPassing = IsBackgroundOrigin(Wording.RequestOrigin(notice)) || Wording.IsOneOfMany(notice);
            const isUnknown = isInPassing && lacksObject(payload);
            const isAnother = isUnknown && isFromAnother(deviceKey, requestData?.parameters, payload);
            const device = deviceTree.GetDevice(deviceKey);
            // Polled for its card in the monitor list, which says it.
            if (!device && Wording.RequestOrigin(notice) === POLL_ORIGIN) return true;
            // It has left the tree since it was asked.
            if (!device && isAnother && isForTree(notice) && !isOfOneDevice(requestData)) return true;
            if (device && (isSilent || isUnknown) && IsFromBefore(device) && !isOfOneDevice(requestData)) {
                const { path, deviceInstance } = device._meta;
                // Who lacks another object hasn't said yet who it is.
                if ((!isSilent && !isAnother) || deviceTree.missing.has(path)) return true;
                deviceTree.missing.add(path);
                ReviewDuplicates(deviceInstance, deviceTree);
                remove(Wording.SilenceNames(path));
            } else if (isAnother) {
                tellOfAnother(deviceKey, details());
            } else if (group) {
                // The count lives in the notification: it starts again when the user has dismissed that.
                const count = (NotificationsInstance.list.get(group)?.count ?? 0) + 1;
                push(group, Wording.BackgroundTimeoutHeading(labelOf(deviceKey), count, group), {
                    ...withAdvice(group, deviceKey, details()),
                    count,
                });
                NoteTimeoutTold(notice, group);
            } else return false;
            return true;
        },
    };
}
