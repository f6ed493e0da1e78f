/*
 * Holds Event Log objects, whose records carry either a notification or the log's own status.
 * Starting an object adds its log to one collection for all devices, and noteNotification hands
 * that collection each notification together with the device it concerns. The rows, the buffer and
 * the settings come from what all kinds of log share.
 */
import type { ValueOf } from '../../Codec/Type';
import { eventLogRecord } from '../../Types/Logs';
import type { eventNotification } from '../../Types/Notifications';
import { isBufferSize, Log, rowsOfLogs, savedLogEnable, setLog, writableOfLogs } from '../Logs/Log';
import { LogsByDevice } from '../Logs/LogsByDevice';
import { areFlags, type HostedDevice } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { heldType, type Building } from '../Properties/HeldType';

/**
 * Without the timestamp, which neither noteNotification nor the status form supplies.
 */
type Content = Omit<ValueOf<typeof eventLogRecord>, 'timestamp'>;

/**
 * Shared by the whole module, so noteNotification needs only the device to reach its logs.
 */
const logs = new LogsByDevice<Content>();

/** Clause 12.27. */
export const eventLog = heldType<{ log: Log<Content> }>({
    type: 25,
    begin(object, hosting) {
        const form = { type: eventLogRecord, status: (logStatus: boolean[]): Content => ({ logDatum: { logStatus } }) };
        return { log: logs.add(object, new Log(form, object, hosting)) };
    },
    rows: { ...rowsOfLogs, [properties.logEnable]: savedLogEnable },
    writable: writableOfLogs,
});

/** Every notification that a device sends or receives. */
export function noteNotification(device: HostedDevice, notification: ValueOf<typeof eventNotification>): void {
    logs.record(device, { logDatum: { notification } });
}

export function eventLogFunctions(building: Building) {
    return {
        /** A new log waits for a peer to enable it. */
        AddEventLogObject: (device: number, instance: number, bufferSize: number, isEnabled = false): boolean =>
            isBufferSize(bufferSize) &&
            areFlags(isEnabled) &&
            building.create(eventLog, device, instance, ({ state: { log } }) => {
                // Reached only when the size and the flag have passed their checks; a refused call
                // creates nothing.
                log.records.size = bufferSize;
                log.isEnabled = isEnabled;
            }),

        // Leaving out isEnabled is the same as passing false, and setLog can't tell the two apart.
        // A caller who only wants another size has to repeat the flag of an enabled log.
        SetEventLogSettings: (device: number, instance: number, bufferSize: number, isEnabled = false): boolean =>
            setLog(building, eventLog, [device, instance, bufferSize, isEnabled]),
    };
}
