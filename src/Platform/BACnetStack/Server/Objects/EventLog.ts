import type { ValueOf } from '../../Codec/Type';
import { eventLogRecord } from '../../Types/Logs';
import type { eventNotification } from '../../Types/Notifications';
import type { HostedDevice } from '../Devices';
import { heldType, type Building } from '../HeldType';
import { isBufferSize, Log, rowsOfLogs, writableOfLogs } from '../Logs/Log';
import { LogsByDevice } from '../Logs/LogsByDevice';

type Content = Omit<ValueOf<typeof eventLogRecord>, 'timestamp'>;

const logs = new LogsByDevice<Content>();

/** Clause 12.27. */
export const eventLog = heldType<{ log: Log<Content> }>({
    type: 25,
    begin(object, hosting) {
        const form = { type: eventLogRecord, status: (logStatus: boolean[]): Content => ({ logDatum: { logStatus } }) };
        return { log: logs.add(object, new Log(form, object, hosting)) };
    },
    rows: rowsOfLogs,
    writable: writableOfLogs,
});

/** Every notification that a device sends or receives. */
export function noteNotification(device: HostedDevice, notification: ValueOf<typeof eventNotification>): void {
    logs.record(device, { logDatum: { notification } });
}

export function eventLogFunctions(building: Building) {
    return {
        AddEventLogObject: (device: number, instance: number, bufferSize: number): boolean =>
            isBufferSize(bufferSize) &&
            building.create(eventLog, device, instance, ({ state }) => {
                state.log.records.size = bufferSize;
            }),
    };
}
