import { computed, onScopeDispose, toValue, watch, type MaybeRefOrGetter } from 'vue';
import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import { useChannel } from '../../../PageCommon/useChannel';
import { DeviceHealthPoller } from '../../BACnetActions/DeviceHealthPoller';
import { SendDiscoverObjects } from '../../BACnetActions/Senders';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { NetworkSession, useBrindorStore } from '../../stores/Brindor';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { deviceTree, type DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useMonitorListWatchersStore } from '../../stores/monitorStore';
import { SettingSeconds } from '../../stores/SettingSeconds';

const HEALTH_REGISTRATION_MS = 4000;

const NOT_POLLED = {
    running: null,
    silent: 'Virtual device silent: this network has its number already (Settings, Virtual devices). Not polled.',
    stopped: 'Virtual device stopped (Settings, Virtual devices). Not polled.',
    'restart-required': 'Virtual device stopped: it starts again after the Brindor restarts. Not polled.',
};

/** Keeps every device of the tree polled for its health, while the window has the focus; those on show in the monitor list always. */
export function useDeviceHealthPolling(deviceTree: DeviceTreeDatabase): void {
    const brindor = useBrindorStore();
    DeviceHealthPoller.SetHealthStore(useDeviceHealthStore());
    DeviceHealthPoller.SetSkipCheck(polled => {
        // A real device may have the same instance.
        if (NetworkKeyDecoder.GetDestinationNetwork(polled) !== brindor.virtualNetworkNumber) return null;
        const wanted = NetworkKeyDecoder.GetDeviceInstance(polled);
        return NOT_POLLED[brindor.virtualDevices.find(({ instance }) => instance === wanted)?.status ?? 'running'];
    });
    const monitorList = useMonitorListWatchersStore();
    const onShow = computed(() => new Set(monitorList.isOpen ? monitorList.activePaths.map(DeviceNetworkKey) : []));
    DeviceHealthPoller.SetAlwaysCheck(deviceKey => onShow.value.has(deviceKey));
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, DeviceHealthPoller.HandleCommandResult);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, ({ error }) => {
        if (typeof error === 'object' && !error._synthetic) DeviceHealthPoller.HandleRefusal(error);
    });

    function register(): void {
        if (!brindor.activeTransport) return;
        for (const { _meta } of deviceTree.Devices()) DeviceHealthPoller.RegisterDevice(_meta.path);
        // The monitor list doesn't read them: nobody else would notice that they are back, once the tree has been cleared.
        for (const watched of onShow.value)
            if (DeviceHealthPoller.IsReplaced(watched)) DeviceHealthPoller.RegisterDevice(watched);
    }
    // Our own lost link says nothing about the devices: their health is unknown until it is back, and asked for then. After a sleep
    // another device may have the address of one that is on show.
    watch(
        [() => brindor.activeTransport, NetworkSession],
        () => {
            DeviceHealthPoller.ClearAll();
            register();
        },
        { immediate: true },
    );
    const timer = setInterval(register, HEALTH_REGISTRATION_MS);
    window.addEventListener('blur', DeviceHealthPoller.Pause);
    window.addEventListener('focus', DeviceHealthPoller.Resume);
    if (!document.hasFocus()) DeviceHealthPoller.Pause();

    onScopeDispose(() => {
        clearInterval(timer);
        window.removeEventListener('blur', DeviceHealthPoller.Pause);
        window.removeEventListener('focus', DeviceHealthPoller.Resume);
        DeviceHealthPoller.ClearAll();
    });
}

/**
 * Reads whatever device or object is selected again and again while it is on; and once when its device answers again, which may have
 * been without power and have lost what it was told.
 */
export function useAutoRefresh(selectedKey: MaybeRefOrGetter<string>) {
    const brindor = useBrindorStore();
    const health = useDeviceHealthStore();
    let timer: ReturnType<typeof setInterval> | undefined;

    function refresh(): void {
        const networkKey = toValue(selectedKey);
        if (!brindor.activeTransport || NetworkKeyDecoder.GetDeviceInstance(networkKey) === false) return;
        SendDiscoverObjects({
            networkKey,
            _meta: { reference: `auto-refresh-${networkKey}`, priority: TASK_PRIORITY.MONITOR, origin: 'auto-refresh' },
        });
    }

    function UpdateAutoRefresh(on: boolean): void {
        clearInterval(timer);
        if (on) timer = setInterval(refresh, SettingSeconds('pollingRate') * 1000);
    }

    watch(
        [() => toValue(selectedKey), () => Boolean(health.silenceOf(toValue(selectedKey)))],
        ([key, isSilent], [before, wasSilent]) => {
            if (key !== before || !wasSilent || isSilent || !brindor.activeTransport) return;
            refresh();
            // The page of a device shows the values of its objects.
            if (NetworkKeyDecoder.IsDeviceNetworkKey(key))
                DeviceHealthPoller.RefreshDeviceObjects(key, deviceTree.GetDevice(key)?.objects);
        },
    );
    onScopeDispose(() => clearInterval(timer));
    return { UpdateAutoRefresh };
}
