import { shallowRef, watch } from 'vue';
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { NetworkOf } from '../../../Common/Networks';
import { useChannel } from '../../../PageCommon/useChannel';
import { DeviceHealthPoller } from '../../BACnetActions/DeviceHealthPoller';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { IsKeyWithin } from '../../Common/Values/KeyParts';
import { useTopic } from '../../composables/useTopic';
import { useBrindorStore } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import {
    ClearEventNotifications,
    MoveEventNotifications,
    RemoveEventNotificationsForDevice,
} from '../../stores/EventNotificationLog';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import { useOwnDevicesStore } from '../../stores/OwnDevices';
import { propertyMap } from '../../stores/PropertyMap';

interface TreeUpkeepOptions {
    selectedKey: () => string;
    ClearBreadcrumbs: () => void;
    /** Ends the scans and empties queues, values and tree. */
    ClearData: () => void;
}

/** What takes devices out of the tree: the user, a change of network or of an identity, the deletion of a virtual device. */
export function useTreeUpkeep({ selectedKey, ClearBreadcrumbs, ClearData }: TreeUpkeepOptions) {
    const brindor = useBrindorStore();
    /** While the user is asked: what the tree held at that moment. */
    const clearTreeConfirm = shallowRef<{ devices: number; objects: number }>();
    const { IsAtThisComputer } = useOwnDevicesStore();
    const monitorList = useMonitorListWatchersStore();

    const RequestClearTree = () => void (clearTreeConfirm.value = deviceTree.CountContents());
    const CancelClearTree = () => void (clearTreeConfirm.value = undefined);

    function ClearTree(): void {
        CancelClearTree();
        ClearBreadcrumbs();
        ClearData();
    }

    /** Only the user knows that he is in another building, where other devices have the addresses that the alarms came from. */
    function ConfirmClearTree(): void {
        ClearTree();
        ClearEventNotifications();
    }

    function forget(deviceKey: string): void {
        if (IsKeyWithin(selectedKey(), deviceKey)) ClearBreadcrumbs();
        DeviceHealthPoller.UnregisterDevice(deviceKey);
        propertyMap.RemoveDevice(deviceKey);
    }

    /** Under its former instance or address, our own device would stay as one that fails its polls, or as its own duplicate. */
    function ForgetFormerSelf(instance: number | null): void {
        for (const { _meta } of deviceTree.Devices()) {
            if (_meta.deviceInstance === instance && IsAtThisComputer(_meta.path))
                deviceTree.RemoveDevice(instance, 0, _meta.path).forEach(forget);
        }
    }

    /** A reply that was under way when the tree was cleared has brought its device back. */
    function ForgetOtherNetworks(active: string | null): void {
        const type = NetworkOf(active)?.type;
        if (!type) return;
        for (const { _meta } of deviceTree.Devices()) {
            if (networkKeyDecoder.GetNetworkType(_meta.path) !== type)
                deviceTree.RemoveDevice(_meta.deviceInstance, 0, _meta.path).forEach(forget);
        }
    }

    function removeVirtualDevice(instance: number): string[] {
        const keys = deviceTree.RemoveDevice(instance, brindor.virtualNetworkNumber);
        keys.forEach(forget);
        return keys;
    }

    function ForgetVirtualDevice(instance: number): void {
        const keys = removeVirtualDevice(instance);
        // A real device on another network may have the same instance, and keeps its alarms.
        const alarms = !deviceTree.HasDevice(instance) && RemoveEventNotificationsForDevice(instance);
        if (keys.length === 0) return;
        const watched = monitorList.removeDevicePaths(keys);
        const outcome = [
            'removed from the tree',
            alarms && `${alarms} of its alarm notifications were cleared`,
            watched && `${watched} of its objects were taken off the Monitor List`,
        ];
        logger.info(`Virtual device ${instance} was deleted: ${outcome.filter(Boolean).join(', ')}.`);
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE, RequestClearTree);
    watch(() => brindor.treeClearRequest, ClearTree);
    watch(() => brindor.activeTransport, ForgetOtherNetworks);
    watch(
        () => brindor.brindorInstance,
        (_, before) => ForgetFormerSelf(before),
    );
    useTopic('tree:forgetDevice', ({ path, deviceInstance }) =>
        deviceTree.RemoveDevice(deviceInstance, null, path).forEach(forget),
    );
    // Each connect announces the device anew.
    useTopic('network:connect', () => ForgetFormerSelf(brindor.brindorInstance));
    watch(
        () => brindor.hostedDevices,
        devices => {
            const moved = monitorList.FollowHostedDevices(devices);
            if (moved.size > 0) MoveEventNotifications(moved);
            // Where they were nobody answers any longer, and their new rows would pass for duplicates.
            for (const [before, now] of moved) {
                const { deviceInstance } = networkKeyDecoder.GetNetworkObject(before);
                if (before !== now) deviceTree.RemoveDevice(Number(deviceInstance), null, before).forEach(forget);
            }
        },
        { immediate: true },
    );
    watch(
        () => new Map(brindor.virtualDevices.map(({ id, instance }) => [id, Number(instance)])),
        (now, before) => {
            for (const [id, instance] of before) {
                if (!now.has(id)) ForgetVirtualDevice(instance);
                else if (now.get(id) !== instance) removeVirtualDevice(instance);
            }
        },
    );

    return { clearTreeConfirm, RequestClearTree, CancelClearTree, ConfirmClearTree };
}
