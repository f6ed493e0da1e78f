/*
 * Holds the Audit Log object: its settings, its buffer of records, and the way a received audit
 * notification gets into it. Each object's log is also entered in one module-wide collection by
 * device, so noteAudit can record with nothing but the device at hand. The system's two functions
 * differ in path: one adjusts the log itself, the other leaves that to setLog.
 */
import type { ValueOf } from '../../Codec/Type';
import { auditLogRecord } from '../../Types/Logs';
import type { auditNotification } from '../../Types/Notifications';
import { isBufferSize, Log, rowsOfLogs, savedLogEnable, setLog } from '../Logs/Log';
import { LogsByDevice } from '../Logs/LogsByDevice';
import { areFlags, type HostedDevice } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { heldType, type Building } from '../Properties/HeldType';

/**
 * What a record says without its time, which callers here don't supply.
 */
type Content = Omit<ValueOf<typeof auditLogRecord>, 'timestamp'>;
export type AuditNotification = ValueOf<typeof auditNotification>;

const logs = new LogsByDevice<Content>();

/** Clause 12.64. */
export const auditLog = heldType<{ log: Log<Content> }>({
    type: 61,
    begin(object, hosting) {
        // A change of the log's own status is put in the same record type as a notification, under
        // logStatus instead of auditNotification.
        const form = { type: auditLogRecord, status: (logStatus: boolean[]): Content => ({ logDatum: { logStatus } }) };
        const log = logs.add(object, new Log(form, object, hosting));
        log.isEnabled = true;
        return { log };
    },
    rows: { ...rowsOfLogs, [properties.logEnable]: savedLogEnable },
    writable: [properties.logEnable],
});

/** Every audit notification that a device receives. */
export function noteAudit(device: HostedDevice, notification: AuditNotification): void {
    logs.record(device, { logDatum: { auditNotification: notification } });
}

export function auditLogFunctions(building: Building) {
    return {
        // Both arguments are checked before building.change runs, so a bad buffer size or flag
        // leaves the building untouched.
        AddAuditLog: (device: number, instance: number, bufferSize: number, isEnabled = true): boolean =>
            isBufferSize(bufferSize) &&
            areFlags(isEnabled) &&
            building.change(auditLog, device, instance, ({ state: { log } }) => {
                log.records.size = bufferSize;
                log.isEnabled = isEnabled;
                return true;
            }),

        SetAuditLogSettings: (device: number, instance: number, bufferSize: number, isEnabled = true): boolean =>
            setLog(building, auditLog, [device, instance, bufferSize, isEnabled]),
    };
}
