import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';
import { ClockText } from '../../Common/BACnetDateFormat';
import type { PropertyNode } from '../../Common/Records/Properties';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import { AnsweredAt } from '../Common/Values/PropertyNodes';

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
    /** Polls in a row that nobody has answered. The first may be a lost frame: it changes nothing else here. */
    missed?: number;
    /**
     * Who has answered the last poll, if anybody has. Another device is one that has no Device object of this instance: it has
     * the address until this one answers there again, whatever else becomes of a poll.
     */
    answeredBy?: 'itself' | 'another';
    /** When it last was there for certain, in milliseconds since 1970: what its address gave before came from itself. */
    provenAt?: number;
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
    const isReplaced = (networkKey: string): boolean => getRecord(DeviceNetworkKey(networkKey)).answeredBy === 'another';
    /** Its last poll, if it is silent: nobody has answered two in a row. Takes the key of a device or of an object. */
    function silenceOf(networkKey: string): DeviceHealthRecord | undefined {
        const record = getRecord(DeviceNetworkKey(networkKey));
        return record.state === 'bad' && !record.answeredBy ? record : undefined;
    }
    /** What a device said before it fell silent may be so no longer. */
    const isDoubtful = (networkKey: string, property: PropertyNode): boolean =>
        (AnsweredAt(property) ?? '') < (silenceOf(networkKey)?.lastPolledAt ?? '');
    const setResult = (
        deviceKey: string,
        lastResultText: string,
        systemStatusValue: number | null,
        answeredBy: DeviceHealthRecord['answeredBy'],
        missed?: number,
    ) =>
        set(deviceKey, {
            state: systemStatusValue === OPERATIONAL ? 'good' : 'bad',
            lastPolledAt: new Date().toISOString(),
            lastResultText,
            systemStatusValue,
            inFlight: false,
            missed,
            answeredBy,
            provenAt: systemStatusValue === null ? getRecord(deviceKey).provenAt : Date.now(),
        });

    return {
        records,
        getRecord,
        /** Takes the key of a device or of an object. */
        isReplaced,
        silenceOf,
        isDoubtful,
        ensureRecord: (deviceKey: string) => set(deviceKey, getRecord(deviceKey)),
        markInFlight: (deviceKey: string, inFlight: boolean) => set(deviceKey, { ...getRecord(deviceKey), inFlight }),
        recordSuccess(deviceKey: string, systemStatusValue: number, statusName = ''): void {
            const status =
                systemStatusValue === OPERATIONAL ? 'Operational' : `System_Status: ${statusName || systemStatusValue}`;
            setResult(deviceKey, `${status} · last polled ${LocalTimeText()}`, systemStatusValue, 'itself');
        },
        /** It has answered, but hasn't told its status. */
        recordNoStatus: (deviceKey: string, reason: string) =>
            setResult(deviceKey, reason, null, isReplaced(deviceKey) ? 'another' : 'itself'),
        /** Without a reason a poll has had no answer. */
        recordFailure(deviceKey: string, reason = ''): void {
            const record = getRecord(deviceKey);
            const missed = reason ? undefined : (record.missed ?? 0) + 1;
            if (missed === 1) return set(deviceKey, { ...record, missed, inFlight: false });
            const text = reason || `Timed out at ${LocalTimeText()}`;
            setResult(deviceKey, text, null, isReplaced(deviceKey) ? 'another' : undefined, missed);
        },
        recordReplaced: (deviceKey: string) =>
            setResult(deviceKey, `Another device answered at this address at ${LocalTimeText()}`, null, 'another'),
        /** It answers at its address again. How it is, the next poll tells. */
        recordReturn: (deviceKey: string) => set(deviceKey, { ...DEFAULT_RECORD, answeredBy: 'itself', provenAt: Date.now() }),
        forget: (deviceKey: string) => void records.delete(deviceKey),
        /** Our link is gone, or the tree is cleared. Who has the address is still true then, and so is when the device was there. */
        forgetResult(deviceKey: string): void {
            const { provenAt } = getRecord(deviceKey);
            const answeredBy = isReplaced(deviceKey) ? 'another' : undefined;
            if (answeredBy || provenAt) set(deviceKey, { ...DEFAULT_RECORD, answeredBy, provenAt });
            else records.delete(deviceKey);
        },
    };
});

export type DeviceHealthStore = ReturnType<typeof useDeviceHealthStore>;
