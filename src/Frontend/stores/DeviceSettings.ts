import { defineStore } from 'pinia';
import { computed, reactive } from 'vue';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { DeviceSettings } from '../../Common/Settings';
import { isRecord } from '../../Common/Unknown';
import { ApplicationSettings, logger } from '../bridge';

export type DeviceReadModeValue = 'auto' | 'readProperty';

/** Such as "IP:17800": it outlasts a new address. Null for a key above a device. */
export function DeviceSettingsKey(networkKey: string): string | null {
    const [, type, instance] = /^\/([^/]+)(?:\/[^/]*){3}\/(\d+)(?:\/|$)/.exec(networkKey) ?? [];
    return type ? `${type}:${instance}` : null;
}

const savedDevices = () => (isRecord(ApplicationSettings.settings.devices) ? ApplicationSettings.settings.devices : {});
const recordOf = (networkKey: string): DeviceSettings | undefined => savedDevices()[DeviceSettingsKey(networkKey) ?? ''];

export const DeviceReadMode = (networkKey: string): DeviceReadModeValue =>
    recordOf(networkKey)?.readMode === 'readProperty' ? 'readProperty' : 'auto';

const stationOf = (networkKey: string) => networkKeyDecoder.GetRouterNetworkKey(networkKey) || networkKey;
/** While the window is open a device is known by its address too: it may be chosen there before its instance is known. */
const awaitingStations = reactive(new Set<string>());

/** What outlasts a restart of the program: the user's own marks on devices, and that a certificate is on its way to one. */
export const useDeviceSettingsStore = defineStore('deviceSettings', () => {
    const isStarred = (networkKey: string) => Boolean(recordOf(networkKey)?.starred);

    /** A record without fields is dropped. */
    function store(key: string, next: DeviceSettings): void {
        const fields = Object.entries(next).filter(([, value]) => value !== undefined);
        const devices = { ...savedDevices(), [key]: Object.fromEntries(fields) };
        if (fields.length === 0) delete devices[key];
        ApplicationSettings.settings.devices = devices;
        if (!ApplicationSettings.save()) logger.warn("Couldn't save the device settings: the settings file was not written.");
    }

    return {
        devices: computed(savedDevices),
        isStarred,
        readMode: DeviceReadMode,
        store,
        awaitsCertificate: (networkKey: string): boolean =>
            awaitingStations.has(stationOf(networkKey)) ||
            [DeviceSettingsKey(networkKey), stationOf(networkKey)].some(key => key && savedDevices()[key]?.awaitsCertificate),
        setAwaitsCertificate(networkKey: string, awaits: boolean): void {
            const station = stationOf(networkKey);
            awaitingStations[awaits ? 'add' : 'delete'](station);
            const own = DeviceSettingsKey(networkKey) ?? station;
            for (const key of awaits ? [own] : new Set([own, station])) {
                const { awaitsCertificate = false, ...others } = savedDevices()[key] ?? {};
                if (awaitsCertificate !== awaits) store(key, { ...others, awaitsCertificate: awaits || undefined });
            }
        },
        /** Answers whether the device is starred now. */
        toggleStar(networkKey: string): boolean {
            const key = DeviceSettingsKey(networkKey);
            if (!key) return false;
            const starred = !isStarred(networkKey);
            store(key, { ...recordOf(networkKey), starred: starred || undefined });
            logger.info(`${starred ? 'Starred' : 'Unstarred'} device ${key}.`);
            return starred;
        },
        setReadMode(networkKey: string, mode: DeviceReadModeValue): void {
            const key = DeviceSettingsKey(networkKey);
            if (!key) return;
            const readMode = mode === 'readProperty' ? mode : undefined;
            store(key, { ...recordOf(networkKey), readMode });
            logger.info(`Device ${key} reads: ${readMode ? 'ReadProperty only' : 'automatic'}.`);
        },
    };
});
