import { defineStore } from 'pinia';
import { computed } from 'vue';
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

/** The user's own marks on devices: the star and the way a device is read. They stand in the settings. */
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
