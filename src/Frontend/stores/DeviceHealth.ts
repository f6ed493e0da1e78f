import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';
import { ClockText } from '../../Common/BACnetDateFormat';

export type DeviceHealthState = 'good' | 'bad' | 'unknown';

export interface DeviceHealthRecord {
    state: DeviceHealthState;
    /** Of the last result, good or bad. */
    lastPolledAt: string | null;
    /** The tooltip of the device's mark. */
    lastResultText: string;
    systemStatusValue: number | null;
    /** A poll has gone out and has no result yet. */
    inFlight: boolean;
    /** Who has answered the last poll, if anybody has. Another device is one that has no Device object of this instance. */
    answeredBy?: 'itself' | 'another';
}

const DEFAULT_RECORD: Readonly<DeviceHealthRecord> = {
    state: 'unknown',
    lastPolledAt: null,
    lastResultText: 'Awaiting first poll',
    systemStatusValue: null,
    inFlight: false,
};

const OPERATIONAL = 0;

/** "HH:MM:SS" on this computer's clock. */
export const LocalTimeText = (): string => ClockText(new Date());

/** The outcome of each device's last poll. A new record redraws the views of that device alone. */
export const useDeviceHealthStore = defineStore('deviceHealth', () => {
    const records = shallowReactive(new Map<string, DeviceHealthRecord>());

    const getRecord = (deviceKey: string): DeviceHealthRecord => records.get(deviceKey) ?? { ...DEFAULT_RECORD };
    const set = (deviceKey: string, record: DeviceHealthRecord) => void (deviceKey && records.set(deviceKey, record));
    const setResult = (
        deviceKey: string,
        lastResultText: string,
        systemStatusValue: number | null,
        answeredBy?: DeviceHealthRecord['answeredBy'],
    ) =>
        set(deviceKey, {
            state: systemStatusValue === OPERATIONAL ? 'good' : 'bad',
            lastPolledAt: new Date().toISOString(),
            lastResultText,
            systemStatusValue,
            inFlight: false,
            answeredBy,
        });

    return {
        records,
        getRecord,
        ensureRecord: (deviceKey: string) => set(deviceKey, getRecord(deviceKey)),
        markInFlight: (deviceKey: string, inFlight: boolean) => set(deviceKey, { ...getRecord(deviceKey), inFlight }),
        recordSuccess(deviceKey: string, systemStatusValue: number, statusName = ''): void {
            const status =
                systemStatusValue === OPERATIONAL ? 'Operational' : `System_Status: ${statusName || systemStatusValue}`;
            setResult(deviceKey, `${status} · last polled ${LocalTimeText()}`, systemStatusValue, 'itself');
        },
        /** It has answered, but hasn't told its status. */
        recordNoStatus: (deviceKey: string, reason: string) => setResult(deviceKey, reason, null, 'itself'),
        recordFailure: (deviceKey: string, reason = '') =>
            setResult(deviceKey, reason || `Timed out at ${LocalTimeText()}`, null),
        recordReplaced: (deviceKey: string) =>
            setResult(deviceKey, `Another device answered at this address at ${LocalTimeText()}`, null, 'another'),
        forget: (deviceKey: string) => void records.delete(deviceKey),
        clear: () => records.clear(),
    };
});

export type DeviceHealthStore = ReturnType<typeof useDeviceHealthStore>;
