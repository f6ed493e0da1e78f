import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { NetworkOf } from '../../Common/Networks';
import type { HostedDeviceSummary } from '../../Common/Records/BrindorState';
import { BuildDefaultSettings, MergeMonitorList, type MonitorListRecord, type MovedKeys } from '../../Common/Records/MonitorList';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { ApplicationSettings, EventNames, logger, MessageChannels, MonitorListSettings, NetworkKeyDecoder } from '../bridge';
import { SelectedTransport } from '../Common/NetworkSelection';
import { DeviceNetworkKey, IsKeyWithin } from '../Common/Values/KeyParts';
import { useBrindorStore } from './Brindor';
import { NotificationsInstance } from './Notifications';
import { propertyMap } from './PropertyMap';

/** Read whatever the headings are: a value is shown with its units, a state by its text. */
const MONITOR_DISPLAY_PROPERTIES = [PROPERTY.UNITS, PROPERTY.STATE_TEXT, PROPERTY.NUMBER_OF_STATES];
const NOT_SAVED_NOTIFICATION = 'monitor-list-not-saved';

const withoutLastSlash = (key: string) => key.replace(/\/+$/, '');

/** A device is watched as its Device object. */
export function NormalizeMonitorPath(key: string): string {
    const instance = NetworkKeyDecoder.IsDeviceNetworkKey(key) && NetworkKeyDecoder.GetDeviceInstance(key);
    return instance === false ? key : `${withoutLastSlash(key)}/8/${instance}`;
}

export const NormalizeMonitorPaths = (keys: readonly string[]): string[] => [...new Set(keys.map(NormalizeMonitorPath))];

export function KeysOnActiveTransport(keys: readonly string[], transport: string | null): readonly string[] {
    const type = NetworkOf(transport)?.type;
    return type ? keys.filter(key => NetworkKeyDecoder.GetNetworkType(key) === type) : keys;
}

function warn(name: string, heading: string, message: string): void {
    NotificationsInstance.push(name, { type: 'warning', heading, message, isDismissable: true });
}

/** What is watched, and how. Every change is saved at once; the window's controller polls by what stands here. */
export const useMonitorListWatchersStore = defineStore('monitorListWatchers', () => {
    const brindor = useBrindorStore();
    const { settings: loaded, problem } = MonitorListSettings.Load();
    if (problem) warn('monitor-list-unreadable', 'The monitor list starts empty', problem);

    const restorePointFromAppLoad = { ...loaded, monitoredNetworkKeys: NormalizeMonitorPaths(loaded.monitoredNetworkKeys) };
    const settings = shallowRef<MonitorListRecord>(restorePointFromAppLoad);
    /** The monitor list window is shown. */
    const isOpen = ref(false);
    let isUnsaved = false;
    /** Of all our own devices; the file has those that are watched. */
    const hostedDeviceKeys = new Map(Object.entries(loaded.hostedDeviceKeys));

    const getMonitoredPaths = computed(() => settings.value.monitoredNetworkKeys);
    const getMonitoredHeadings = computed(() => settings.value.userHeadingKeys);
    const watched = computed(() => new Set(getMonitoredPaths.value));
    // The choice counts even when connecting failed: the network before it has been left all the same.
    const ActiveTransport = computed(() => SelectedTransport(ApplicationSettings.settings.network) ?? brindor.activeTransport);

    /** Objects of another network stay on the list, but are neither read nor shown. */
    const activePaths = computed(() => KeysOnActiveTransport(getMonitoredPaths.value, ActiveTransport.value));

    /** For the end of the program: a list that could not be saved may find room by then. */
    function SaveAgainIfUnsaved(): void {
        if (isUnsaved) SaveSettings({});
    }

    function SaveSettings(change: Partial<MonitorListRecord>, moved?: MovedKeys): void {
        const { pollingRate, userHeadingKeys, monitoredNetworkKeys } = { ...settings.value, ...change };
        const devices = new Set(monitoredNetworkKeys.map(DeviceNetworkKey));
        const hosted = Object.fromEntries([...hostedDeviceKeys].filter(([, key]) => devices.has(key)));
        settings.value = { pollingRate, userHeadingKeys, monitoredNetworkKeys, hostedDeviceKeys: hosted };
        const summary = { pollingRate, userHeadingKeys, watched: monitoredNetworkKeys.length };
        logger.debug(`Saving settings from monitor list ${JSON.stringify(summary)}`);
        isUnsaved = !MonitorListSettings.Save(settings.value, moved);
        if (isUnsaved)
            warn(
                NOT_SAVED_NOTIFICATION,
                "The monitor list couldn't be saved",
                'It is tried again at the next change and when the program ends.',
            );
        else if (NotificationsInstance.list.has(NOT_SAVED_NOTIFICATION)) NotificationsInstance.remove(NOT_SAVED_NOTIFICATION);
    }

    /** Takes the rate and the headings, as far as they are of use; the watched objects stay. */
    function setSettings(given: Partial<MonitorListRecord> | undefined): void {
        const { pollingRate, userHeadingKeys } = MergeMonitorList(given, settings.value);
        SaveSettings({ pollingRate, userHeadingKeys });
    }

    function addPaths(keys: readonly string[]): void {
        const monitoredNetworkKeys = NormalizeMonitorPaths([...getMonitoredPaths.value, ...keys]);
        if (monitoredNetworkKeys.length > watched.value.size) SaveSettings({ monitoredNetworkKeys });
        if (!isOpen.value) MessageChannels.send(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW, { background: true });
    }

    /** Answers how many were watched. */
    function removeWhere(isGone: (key: string) => boolean): number {
        const monitoredNetworkKeys = getMonitoredPaths.value.filter(key => !isGone(key));
        const count = watched.value.size - monitoredNetworkKeys.length;
        if (count > 0) SaveSettings({ monitoredNetworkKeys });
        return count;
    }

    /**
     * Our own devices stay watched when they get another instance, or this computer another address. Answers the device keys
     * that have changed.
     */
    function FollowHostedDevices(devices: readonly HostedDeviceSummary[]): ReadonlyMap<string, string> {
        const placed = new Map<string, string>();
        for (const { id, role, networkKey } of devices) {
            if (!networkKey) continue;
            const identity = `${NetworkKeyDecoder.GetNetworkType(networkKey)}/${id ?? role}`;
            const before = hostedDeviceKeys.get(identity);
            if (before === networkKey) continue;
            hostedDeviceKeys.set(identity, networkKey);
            // One that is seen for the first time stays where it is, and is saved.
            placed.set(before ?? networkKey, networkKey);
        }
        const moved: Record<string, string> = {};
        for (const key of getMonitoredPaths.value) {
            const device = DeviceNetworkKey(key);
            const now = placed.get(device);
            if (now)
                moved[key] = key === NormalizeMonitorPath(device) ? NormalizeMonitorPath(now) : now + key.slice(device.length);
        }
        if (Object.keys(moved).length > 0) {
            MessageChannels.send(EventNames.EVENT_MONITOR_LIST_MOVE_KEYS, moved);
            SaveSettings(
                { monitoredNetworkKeys: NormalizeMonitorPaths(getMonitoredPaths.value.map(key => moved[key] ?? key)) },
                moved,
            );
        }
        return placed;
    }

    return {
        isOpen,
        getMonitoredPaths,
        getMonitoredHeadings,
        getPolledHeadings: computed(() => [...new Set([...getMonitoredHeadings.value, ...MONITOR_DISPLAY_PROPERTIES])]),
        getPollingRate: computed(() => settings.value.pollingRate),
        activePaths,
        /** While the network is being changed, the one that they belong to is chosen and not yet joined. */
        canReadActivePaths: computed(() => brindor.activeTransport !== null && brindor.activeTransport === ActiveTransport.value),
        isWatching: (key: string) => watched.value.has(key),

        addPaths,
        addPath: (key: string) => addPaths([key]),
        /** With every object that the device has listed. */
        addDevice: (deviceKey: string) =>
            addPaths([...propertyMap.keys()].filter(key => IsKeyWithin(key, withoutLastSlash(deviceKey)))),
        removePath(key: string): void {
            const gone = NormalizeMonitorPath(key);
            removeWhere(each => each === gone);
        },
        removeDevicePaths: (deviceKeys: readonly string[]) =>
            removeWhere(key => deviceKeys.some(device => device !== '' && IsKeyWithin(key, device))),
        /** Objects of another network, which the window doesn't show, stay. */
        clearMonitorList(): void {
            const shown = new Set(activePaths.value);
            removeWhere(key => shown.has(key));
        },
        FollowHostedDevices,

        SaveAgainIfUnsaved,
        setSettings,
        setHeadings: (userHeadingKeys: readonly number[]) => setSettings({ userHeadingKeys }),
        SetPollingRate(pollingRate: number): void {
            if (pollingRate !== settings.value.pollingRate) setSettings({ pollingRate });
        },
        resetSettings: (toDefault = false) => setSettings(toDefault ? BuildDefaultSettings() : restorePointFromAppLoad),

        /** Shows the window, and gives it the focus. */
        OpenMonitorList: () => void MessageChannels.send(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW),
    };
});
